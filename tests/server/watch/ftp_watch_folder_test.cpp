/*
 * Runs an FtpWatchFolder against a scripted FTP server whose files lie in a temporary folder, so
 * that a test can change the site directly on the disk. The folder scans in the background and
 * hands paths to a Listener, from which the tests collect them. Most tests go through nextPaths(),
 * which starts or forces a scan and waits for its end. The list of originals, the reported
 * problems, the disk room and the connection limit decide what is announced, held back or removed.
 * Several of these settings belong to the whole process, so tests that change them put them back.
 */
#include "corekit/files/disk_room.h"
#include "corekit/ftp/ftp_connections.h"
#include "corekit/log/log_manager.h"
#include "corekit/problems/element_problems.h"
#include "corekit/test_server.h"
#include "server/watch/ftp_originals.h"
#include "server/watch/ftp_watch_folder.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include <thread>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;
using namespace ZECore;

namespace {

// Accepts whatever it is told. The folder calls update() from its own thread while the test reads,
// hence the lock.
struct Listener : Observer
{
    bool update(BasicWatchFolder &, const QString &path) override
    {
        const std::lock_guard lock(mutex);
        paths.append(path);
        return true;
    }

    QStringList takePaths()
    {
        const std::lock_guard lock(mutex);
        // Leaves an empty list behind, so a path is handed out once and a second announcement
        // shows up as a new entry.
        return std::exchange(paths, {});
    }

    std::mutex mutex;
    QStringList paths;
};

class FtpWatchFolderTest : public testing::Test
{
protected:
    // Lays out the site but does not start the folder, so that a test can still change its
    // settings before the first scan.
    void SetUp() override
    {
        FtpWatchFolder::setRestOfUploads(0s);
        write("a.pdf");
        write(".hidden");
        write("b.pdf.part");
        write("ads/c.pdf");
        write("ads/job/d.pdf");
        write("lost+found/e.pdf"); // not for us
        write("ads/job 2/lost+found/f.pdf");
        folder.addObserver(listener);
        // Tests in which files on the server are to be renamed or removed pass false as the second
        // argument instead.
        folder.setLeaveOriginals(originals, true, false);
    }

    void TearDown() override
    {
        folder.stop();
        // The rest is a static setting and would otherwise stay at the value of the last test.
        FtpWatchFolder::setRestOfUploads(30s);
    }

    void write(const QString &name, const QByteArray &content = "x")
    {
        // The login "anna" sees home/anna as its root, so this file is "/in/" + name for the watch
        // folder.
        writeFile(root.path() + "/home/anna/in/" + name, content);
    }

    bool exists(const QString &name) const { return QFileInfo::exists(root.path() + "/home/anna/in/" + name); }

    // Runs a scan and gives the paths that it reports. A scan announces in the order of the names, so a marker file that sorts
    // last tells its end.
    QStringList nextPaths()
    {
        // The number makes the marker new for each scan, because an item that was announced stays
        // marked and is not reported again.
        const QString marker = u"zz%1"_s.arg(++scans);
        write(marker);
        if (scans == 1)
            folder.start();
        else
            folder.forceUpdate();
        QStringList paths;
        EXPECT_TRUE(waitFor([&] {
            paths += listener->takePaths();
            // Takes the marker out of the result as well, so that callers compare their own files
            // only.
            return paths.removeOne("/in/" + marker);
        }));
        paths.sort();
        return paths;
    }

    // The order of these members matters: the server and the list need the folder of root, access
    // needs the port of the server, and the watch folder comes last so that it is destroyed before
    // what it uses.
    int scans = 0;
    QTemporaryDir root;
    const TestServer server{"ftp/ftp_server.py", {root.path(), "impatient"}};
    const std::shared_ptr<Listener> listener = std::make_shared<Listener>();
    const std::shared_ptr<LeaveOriginalsList> originals = LeaveOriginalsList::create(root.filePath("list.xml"), "in");
    const FtpAccess access{.server = "127.0.0.1", .login = "anna", .password = "secret", .directory = "/in", .port = server.port};
    // The access is given as a function, so that it can change between scans. With an hour as the
    // interval, a further scan during a test comes from forceUpdate().
    FtpWatchFolder folder{[this] { return access; }, 1, std::chrono::hours(1), nullptr};
};

} // namespace

TEST_F(FtpWatchFolderTest, AnnouncesEachJobOnceUntilItIsUnmarked)
{
    // "ads/job" comes as one job and not as its file d.pdf, while c.pdf, which lies directly in
    // "ads", comes by itself. "job 2" has nothing but a "lost+found" in it and is left out.
    EXPECT_EQ(nextPaths(), (QStringList{"/in/a.pdf", "/in/ads/c.pdf", "/in/ads/job"}));
    EXPECT_TRUE(folder.isDir("/in/ads/job"));
    EXPECT_EQ(folder.getItemSize("/in/a.pdf"), 1);
    EXPECT_EQ(folder.getItemSize("/in/nothing"), std::nullopt);
    // Three jobs and the marker zz1.
    EXPECT_EQ(folder.getNumberOfItems(), 4) << "with the marker";
    EXPECT_FALSE(folder.getUrl().toString().contains("secret"));
    folder.setUnmarked("/in/a.pdf");
    // The other two are still marked and stay silent.
    EXPECT_EQ(nextPaths(), QStringList{"/in/a.pdf"});
    folder.stop();
    // stop() may return while the thread is still at work, so the end is waited for.
    EXPECT_TRUE(waitFor([&] { return folder.hasStopped(); }));
}

TEST_F(FtpWatchFolderTest, NobodyWaitsForTheListingOfAnothersFolders)
{
    // Notes how many folders had been listed when the first item was announced.
    struct FirstCome : Observer
    {
        explicit FirstCome(const QString &listings) : file(listings) {}
        bool update(BasicWatchFolder &, const QString &) override
        {
            // Only the first item sets the number; later calls find it above zero and leave it
            // alone.
            if (listings == 0)
                listings = QFileInfo(file).size();
            return true;
        }
        // The server that is started with "counts" makes this file grow with its listings, so its
        // size serves as their number.
        const QString file;
        std::atomic<qint64> listings = 0;
    };
    constexpr int folders = 100;
    for (int i = 0; i < folders; ++i)
        ASSERT_TRUE(QDir(root.path()).mkpath(u"home/anna/in/many/%1"_s.arg(i)));
    const TestServer counter("ftp/ftp_server.py", {root.path(), "counts"});
    // The second server shows the same files under another port.
    FtpAccess site = access;
    site.port = counter.port;
    const auto first = std::make_shared<FirstCome>(root.filePath("listings"));
    // The function refers to site, which therefore has to be declared before the folder and
    // outlive it.
    FtpWatchFolder crowded([&] { return site; }, 1, 1h, nullptr);
    crowded.addObserver(first);
    crowded.start();
    EXPECT_TRUE(waitFor([&] { return first->listings > 0; }));
    // One scan lists the 100 folders and a few others. At 200 listings a second round would be
    // nearly through, so the first item must have come before that.
    EXPECT_LT(first->listings, 2 * folders) << "a second scan announces what the first one has found";
}

TEST_F(FtpWatchFolderTest, AFolderThatTheServerCannotReadHoldsUpNoOthers)
{
    write("ads/on a broken disk/g.pdf");
    write("beta on a broken disk/h.pdf");
    // The result is that of the undisturbed site: neither the folder inside "ads" nor the one
    // beside it keeps the others back.
    EXPECT_EQ(nextPaths(), (QStringList{"/in/a.pdf", "/in/ads/c.pdf", "/in/ads/job"}));
    // value(0) gives an empty problem while there is none, so the message can be asked for at any
    // time.
    const auto shown = [] { return ElementProblems::instance().all().value(0).message; };
    EXPECT_TRUE(waitFor([&] { return shown().contains("/in/ads/on a broken disk: "); })) << shown();
    // The problems are kept in one instance for all tests, and some tests wait until it is empty
    // or count its entries.
    ElementProblems::instance().remove({}, {});
}

TEST_F(FtpWatchFolderTest, TheLogAlsoTellsThatTheWholeSiteIsGone)
{
    const auto log = LogManager::instance().createLogInterface("FTP");
    FtpWatchFolder logging([this] { return access; }, 1, 1h, log);
    logging.addObserver(listener);
    logging.start();
    // Of this scan the log has a warning with the same text, about "lost+found".
    ASSERT_TRUE(waitFor([&] { return listener->takePaths().contains("/in/ads/job"); }));
    // With the watched directory itself gone, the whole scan fails and not just one subfolder.
    ASSERT_TRUE(QDir().rename(root.path() + "/home/anna/in", root.path() + "/home/anna/gone"));
    logging.forceUpdate();
    EXPECT_TRUE(waitFor([] { return !ElementProblems::instance().all().isEmpty(); }));
    // The earlier warning must not make this record look like a mere repetition: it has to be
    // written, and as an error.
    EXPECT_EQ(log->lastRecord().type, LogType::Error);
    logging.stop();
    ElementProblems::instance().remove({}, {});
}

TEST_F(FtpWatchFolderTest, ManySlowFoldersAreNotListedAgainAndAgain)
{
    constexpr int customers = 30;
    // Each customer has a folder of its own with three below it, so 30 customers make 120 folders
    // and 90 files.
    constexpr int folders = 4 * customers;
    const TestServer counter("ftp/ftp_server.py", {root.path(), "counts"});
    FtpAccess site = access;
    site.port = counter.port;
    FtpWatchFolder slow([&] { return site; }, 2, std::chrono::hours(1), nullptr);
    // So short a turn ends long before all folders are listed, and the scan has to go on where it
    // stopped.
    slow.setLongestTurn(1ms);
    slow.setLeaveOriginals(originals, true, false);
    slow.addObserver(listener);
    for (int i = 0; i < customers; ++i) {
        for (const char *name : {"a/first", "b/second", "c/third"})
            write(u"customer %1/%2.pdf"_s.arg(i).arg(QLatin1String(name)));
    }
    slow.start();
    QStringList paths;
    // The paths gather over many turns, and files of the basic site are filtered out of the count.
    EXPECT_TRUE(waitFor([&] { return (paths += listener->takePaths()).filter("customer").size() == 3 * customers; }, 60s));
    // removeDuplicates() returns how many it has removed, so 0 means that no path came twice.
    EXPECT_EQ(paths.removeDuplicates(), 0);
    // 1200 listings leave room for several of each folder, but not for beginning at the first
    // folder with every turn.
    EXPECT_LT(QFileInfo(root.filePath("listings")).size(), 10 * folders) << "two scans";
}

TEST_F(FtpWatchFolderTest, AFileWithATabInItsNameIsRenamedWhereThatReplacesNoOther)
{
    // Files on the server may be changed now, which renaming needs.
    folder.setLeaveOriginals(originals, false, false);
    write("a\tb.pdf");
    write("c\td.pdf");
    write("c_d.pdf", "another");
    QStringList paths = nextPaths();
    // "c_d.pdf" exists already, so "c\td.pdf" keeps its name and both are announced.
    EXPECT_TRUE(paths.contains("/in/c\td.pdf") && paths.contains("/in/c_d.pdf")) << paths.join(' ');
    // The new name may be found by a later scan than the one that renames, so the scans are
    // repeated and their paths collected.
    EXPECT_TRUE(waitFor([&] { return (paths += nextPaths()).contains("/in/a_b.pdf"); }));
    EXPECT_FALSE(paths.contains("/in/a\tb.pdf"));
}

TEST_F(FtpWatchFolderTest, AnEmptyFolderIsRemovedOnlyAfterAWhile)
{
    constexpr auto emptyFor = 500ms;
    folder.allowCleanUp(true, 1, 1h); // Scans may take longer than `emptyFor`.
    const QDir site(root.path() + "/home/anna/in");
    ASSERT_TRUE(site.mkpath("New folder"));
    // The folder looks empty to whoever skips this name, yet it must not be removed.
    write("careless/Logo\a"); // We can't ask for such a name.
    // From this scan on, "New folder" is known to be empty.
    nextPaths();
    ASSERT_TRUE(QDir(site).rename("New folder", "acme"));
    // This scan finds "New folder" missing. What was noted about its emptiness has to be dropped
    // here.
    nextPaths();
    // Lets the old note grow older than the limit. If it were still there, the folder made below
    // would be removed at once.
    std::this_thread::sleep_for(emptyFor);
    folder.allowCleanUp(true, 1, emptyFor);
    // Taken before the folder is made, so the measured time is at least as long as the folder has
    // existed.
    const auto madeAgain = std::chrono::steady_clock::now();
    write("New folder/.DS_Store"); // A Mac shows it.
    nextPaths();
    // On a slow machine the scan itself may take the 500 ms; then the folder may rightly be gone.
    EXPECT_TRUE(exists("New folder") || std::chrono::steady_clock::now() - madeAgain >= emptyFor) << "it is another one";
    EXPECT_TRUE(waitFor([&] {
        nextPaths();
        return !exists("New folder");
    }));
    EXPECT_TRUE(exists("careless/Logo\a"));
}

TEST_F(FtpWatchFolderTest, AnUploadMayPause)
{
    FtpWatchFolder::setRestOfUploads(6s);
    folder.start();
    QStringList paths;
    // The file grows every two seconds and so does not reach its six seconds of rest. The loop
    // ends when two paths have come, or at 29 bytes after about a minute.
    for (QByteArray upload = "x"; paths.size() < 2 && upload.size() < 30; upload += 'x') {
        write("a.pdf", upload);
        std::this_thread::sleep_for(2s);
        paths += listener->takePaths();
    }
    // The files that nobody touches are announced meanwhile, and a.pdf is not among them.
    EXPECT_EQ(paths, (QStringList{"/in/ads/c.pdf", "/in/ads/job"}));
}

// Otherwise a second version of the same size, from the same minute, would look like the first one for ever.
TEST_F(FtpWatchFolderTest, WhatIsToStayRestsLongerWhereTheListingHasNoSeconds)
{
    const TestServer withoutSeconds("ftp/ftp_server.py", {root.path(), "old"});
    FtpAccess other = access;
    other.port = withoutSeconds.port;
    FtpWatchFolder left([&] { return other; }, 1, 1h, nullptr);
    left.addObserver(listener);
    left.setLeaveOriginals(originals, true, false);
    // The plain rest is two seconds, but four are demanded below: the longer wait comes from the
    // times without seconds.
    FtpWatchFolder::setRestOfUploads(2s);
    const auto began = std::chrono::steady_clock::now();
    left.start();
    EXPECT_TRUE(waitFor([&] { return !listener->takePaths().isEmpty(); }));
    EXPECT_GE(std::chrono::steady_clock::now() - began, 4s);
}

TEST_F(FtpWatchFolderTest, WhatIsTooLargeForTheDiskWaitsOnTheServer)
{
    constexpr qint64 missing = 2LL << 30; // Others use the disk, too.
    const qint64 keptFree = DiskRoom::bytesKeptFree();
    // DiskRoom::in() leaves out what is kept free. With 100 GiB free and 4 kept, it gives 96, and
    // the film gets 98: too large now, but it fits once nothing is kept free. That leaves 2 GiB on
    // either side for changes by others.
    DiskRoom::keepFree(2 * missing);
    ASSERT_TRUE(folder.setDownloadFolder(root.filePath("received")));
    write("film.mov");
    const QString film = root.path() + "/home/anna/in/film.mov";
    // Sets the length without writing any content, so that the disk need not hold such a file.
    ASSERT_TRUE(QFile::resize(film, DiskRoom::in(root.path()) + missing));
    write("copy.mov");
    const QString copy = root.path() + "/home/anna/in/copy.mov";
    ASSERT_TRUE(QFile::resize(copy, QFileInfo(film).size()));
    EXPECT_FALSE(nextPaths().contains("/in/film.mov"));
    EXPECT_EQ(nextPaths(), QStringList());
    EXPECT_EQ(ElementProblems::instance().all().size(), 1) << "for both";
    ASSERT_TRUE(QFile::remove(copy));
    // The download of another file has failed.
    ElementProblems::instance().add({.kind = ProblemKind::FtpReceive, .jobPath = "/in/a.pdf"});
    // Unmarked and then deleted, the file cannot come again, so its problem has to go with it.
    folder.setUnmarked("/in/a.pdf");
    ASSERT_TRUE(QFile::remove(root.path() + "/home/anna/in/a.pdf"));
    // Moved out of the site but kept, as the same film is to come back below.
    ASSERT_TRUE(QFile::rename(film, root.filePath("film.mov")));
    EXPECT_EQ(nextPaths(), QStringList());
    EXPECT_EQ(ElementProblems::instance().all().size(), 0) << "somebody has removed both";
    ASSERT_TRUE(QFile::rename(root.filePath("film.mov"), film));
    // It is held back anew, although its problem was cleared while it was away.
    EXPECT_EQ(nextPaths(), QStringList());
    // Now the film fits, and it is announced without having been touched.
    DiskRoom::keepFree(0);
    EXPECT_EQ(nextPaths(), QStringList{"/in/film.mov"});
    // The value holds for the whole process, so the one found at the beginning is put back.
    DiskRoom::keepFree(keptFree);
}

TEST_F(FtpWatchFolderTest, ABusySiteIsScannedAsSoonAsItIsFree)
{
    setMostFtpConnections(1);
    // Takes the one connection that is allowed, as a running download would.
    Lease download = Capacity::instance().take({ftpConnectionTo(access.server)});
    folder.start();
    Need another = ftpConnectionTo(access.server);
    // Counted with two places, one is free beside the download until the folder waits for a
    // connection too.
    another.places = 2;
    EXPECT_TRUE(waitFor([&] { return !Capacity::instance().isFree(another); })) << "the folder stands in line";
    EXPECT_EQ(listener->takePaths(), QStringList());
    download.release();
    // The interval is an hour, so a scan within 30 seconds comes from the release.
    EXPECT_TRUE(waitFor([&] { return !listener->takePaths().isEmpty(); }, 30s));
    setMostFtpConnections(0);
}

TEST_F(FtpWatchFolderTest, ItsNextScanUsesTheProxyThatThePreferencesNameByThen)
{
    FtpAccess site = access;
    site.proxyHost = "127.0.0.1";
    site.proxyType = "Tunneling proxy";
    site.proxyPort = 1; // Nobody answers there.
    // site is captured by reference, so the change below reaches the folder without a new one
    // being made.
    FtpWatchFolder behindProxy([&] { return site; }, 1, 1h, nullptr);
    behindProxy.addObserver(listener);
    behindProxy.setLeaveOriginals(originals, true, false);
    behindProxy.start();
    EXPECT_TRUE(waitFor([] { return !ElementProblems::instance().all().isEmpty(); }));
    // Without a host there is no proxy, and the next scan connects directly.
    site.proxyHost.clear();
    behindProxy.forceUpdate();
    EXPECT_TRUE(waitFor([&] { return !listener->takePaths().isEmpty(); }));
    // A scan that succeeds also takes back the problem of the failed one.
    EXPECT_TRUE(waitFor([] { return ElementProblems::instance().all().isEmpty(); }));
}

TEST_F(FtpWatchFolderTest, OriginalsLeftInPlaceComeAgainOnlyWhenTheyChange)
{
    nextPaths();
    originals->addFile("/in/a.pdf", folder.getItemLastModified("/in/a.pdf"), 1);
    // Without its mark, nothing but the list of originals keeps the file back.
    folder.setUnmarked("/in/a.pdf");
    EXPECT_EQ(nextPaths(), QStringList());
    // Midnight of the same day stands for a listing that gives a date only; it must not count as a
    // change.
    const QDateTime day(folder.getItemLastModified("/in/a.pdf").date(), QTime(0, 0));
    EXPECT_FALSE(originals->hasChanged("/in/a.pdf", day, 1)) << "old files are listed without their time";
    // Six bytes instead of one, so the size differs even if the time looks the same.
    write("a.pdf", "longer");
    EXPECT_EQ(nextPaths(), QStringList{"/in/a.pdf"});

    const QString job = "/in/ads/job";
    originals->addFile(job, folder.getItemLastModified(job), 1, folder.getFingerprint(job));
    folder.setUnmarked(job);
    // The folder gets a new time from this, but an ignored name does not alter the fingerprint.
    write("ads/job/Thumbs.db");
    EXPECT_EQ(nextPaths(), QStringList()) << "somebody has looked at it";
    write("ads/job/more.pdf");
    EXPECT_EQ(nextPaths(), QStringList{job});
}

TEST_F(FtpWatchFolderTest, WhatWasTakenButNotRemovedIsRemovedNow)
{
    folder.setLeaveOriginals(originals, false, false);
    nextPaths();
    // The record of the job itself says that it was taken; those below say which of its files were
    // fetched.
    originals->addFile("/in/ads/job", folder.getItemLastModified("/in/ads/job"), 1);
    FtpManager client;
    // logInToFtp() gives back a problem, so false means that the login has worked.
    ASSERT_FALSE(logInToFtp(client, access, FtpDirection::Receive));
    const FtpTree fetched = snapshotOfRemote(client, "/in/ads/job", true).value();
    // Time and size go along with each entry, so that a file replaced later can be told from the
    // fetched one.
    for (const auto &[path, item] : fetched.asKeyValueRange())
        originals->addFile(fetchedEntryKey(path), item.modified, item.size);
    write("ads/job/.DS_Store"); // Somebody has looked at it.
    folder.setUnmarked("/in/ads/job");
    folder.forceUpdate();
    EXPECT_TRUE(waitFor([&] { return !exists("ads/job"); }));
    EXPECT_TRUE(waitFor([&] { return !originals->hasFile("/in/ads/job"); }));
    // It has no record, so it was not taken and has to stay.
    EXPECT_TRUE(exists("ads/c.pdf"));
    // nextPaths() had collected the first announcements, so the job would show up here if it came
    // a second time.
    EXPECT_EQ(listener->takePaths(), QStringList());
}

TEST_F(FtpWatchFolderTest, WhatWasReceivedDoesNotComeAgainAfterTheServerHasLostOrKeptIt)
{
    folder.setLeaveOriginals(originals, false, false);
    write("sticky.pdf"); // the server says that it has removed it
    nextPaths();
    FtpManager client;
    ASSERT_FALSE(logInToFtp(client, access, FtpDirection::Receive));
    for (const QString name : {"/in/a.pdf", "/in/sticky.pdf"}) {
        const FtpItem item = client.statFile(name).value();
        originals->addFile(name, item.modified, item.size);
        // Both records are needed: under its name the file counts as received, and under the key
        // of the entry as fetched and free to be removed.
        originals->addFile(fetchedEntryKey(name), item.modified, item.size);
        folder.setUnmarked(name);
    }
    // The server reports success but still has the file, so its answer alone must not count as a
    // removal.
    EXPECT_EQ(removeFetchedEntries(client, *originals, "/in/sticky.pdf", false).outcome, RemoteRemoval::Outcome::Failed);
    const QString place = root.path() + "/home/anna/in";
    // Moves the file out of the watched directory, as if the server had lost it for one scan.
    ASSERT_TRUE(QDir(place).rename("a.pdf", "../a.pdf"));
    EXPECT_EQ(nextPaths(), QStringList());
    ASSERT_TRUE(QDir(place).rename("../a.pdf", "a.pdf"));
    // It is back with the same time and size. The list must still know it, or it would be received
    // twice.
    EXPECT_EQ(nextPaths(), QStringList());
    EXPECT_TRUE(waitFor([&] { return !exists("a.pdf"); }));
}

TEST_F(FtpWatchFolderTest, WhatCameAfterTheDownloadIsNeverRemoved)
{
    write("ads/job/replaced.pdf");
    FtpManager client;
    ASSERT_FALSE(logInToFtp(client, access, FtpDirection::Receive));
    const FtpTree fetched = snapshotOfRemote(client, "/in/ads/job", true).value();
    for (const auto &[path, item] : fetched.asKeyValueRange())
        originals->addFile(fetchedEntryKey(path), item.modified, item.size);
    // The snapshot has this file with one byte; now it has nine.
    write("ads/job/replaced.pdf", "version 2");
    // Neither this file nor its folder is in the snapshot, and even an empty file counts as new
    // content.
    write("ads/job/late/added.pdf", "");

    EXPECT_EQ(removeFetchedEntries(client, *originals, "/in/ads/job", true).outcome, RemoteRemoval::Outcome::NewContentLeft);
    EXPECT_TRUE(exists("ads/job/replaced.pdf") && exists("ads/job/late/added.pdf"));
    // Unchanged since the snapshot, so it goes although the job as a whole remains.
    EXPECT_FALSE(exists("ads/job/d.pdf"));
    // No record is left behind, so what remains can be taken as a new job.
    EXPECT_EQ(originals->getStoredFilesPath(), QStringList());
}
