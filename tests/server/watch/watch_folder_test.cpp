/*
 * Checks how watch folders list files, wait for them and hand them to an observer. The folders
 * differ in kind: plain ones, hierarchies with subfolders, and the input folders of applications.
 * Most tests call scan() themselves, so that what one scan does can be told from the next; failing
 * system calls, missing rights, foreign owners and hanging shares are brought about on purpose.
 * The period for which a file must rest is shared by all folders, so tests that change it save it
 * first and restore it at the end.
 */
#include "corekit/files/file_handler.h"
#include "corekit/files/ignored_names.h"
#include "corekit/files/job_name.h"
#include "corekit/files/known_mounts.h"
#include "corekit/jobs/job_places.h"
#include "corekit/log/log_manager.h"
#include "server/support/scratch_volume.h"
#include "server/watch/application_folders.h"
#include "server/watch/submit_hierarchy.h"
#include "server/watch/watch_folder_manager.h"
#include "support/files.h"
#include "support/handle_shortage.h"
#include "support/refused_calls.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QScopeGuard>
#include <QTemporaryDir>

#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

using namespace ZECore;
using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

namespace {

// Takes files as the server does: they get another name.
class Taker : public Observer
{
public:
    // The new name is hidden, so later scans skip the file and the old name is free for another
    // one.
    bool update(BasicWatchFolder &, const QString &path) override
    {
        ++taken;
        QFile::rename(path, QFileInfo(path).path() + "/.taken" + QString::number(taken));
        return true;
    }
    // Atomic, because under the manager another thread counts while the test reads.
    std::atomic<int> taken{0};
};

// Its first item takes longer than an owner's turn, and has to be tried again.
class SlowStarter : public Observer
{
public:
    // Refuses the first item after three seconds, and takes later ones by deleting them.
    bool update(BasicWatchFolder &, const QString &path) override
    {
        names << QFileInfo(path).fileName();
        if (names.size() == 1)
            std::this_thread::sleep_for(3s);
        return names.size() > 1 && QFile::remove(path);
    }
    QStringList names;
};

// Refuses everything and counts how often it is asked. The files stay where they are.
class Refuser : public Observer
{
public:
    bool update(BasicWatchFolder &, const QString &) override
    {
        ++asked;
        return false;
    }
    int asked = 0;
};

class WatchFolders : public testing::Test
{
protected:
    void drop(const QString &name) const { writeFile(m_root.filePath(name), {}); }

    // Nothing seems to have come into the folder for a minute.
    void letRest(const QString &folder) const
    {
        // Goes back by a minute, so that the folder does not look freshly changed and a scan may
        // rely on its earlier listing.
        const timespec earlier{.tv_sec = ::time(nullptr) - 60, .tv_nsec = 0};
        const timespec times[] = {earlier, earlier};
        ASSERT_EQ(::utimensat(AT_FDCWD, QFile::encodeName(m_root.filePath(folder)), times, 0), 0);
    }

    QTemporaryDir m_root;
    const std::shared_ptr<Taker> m_taker = std::make_shared<Taker>();
};

// As the listing of a share that no longer answers.
class HangingFolder : public WatchFolder
{
public:
    HangingFolder(const QString &path, std::atomic<bool> &answers) : WatchFolder(path, 1), m_answers(answers) {}

protected:
    // Blocks the thread that scans until the test sets the flag and notifies it.
    bool takes(const QString &, bool) const override
    {
        m_answers.wait(false);
        return true;
    }

private:
    std::atomic<bool> &m_answers;
};

class CountingFolder : public WatchFolder
{
public:
    using WatchFolder::WatchFolder;
    // Mutable because takes() is const.
    mutable int questions = 0;

protected:
    // The comparison is true for each count from 1 on, so the folder takes all files while it
    // counts.
    bool takes(const QString &, bool) const override { return ++questions > 0; }
};

} // namespace

TEST_F(WatchFolders, TakeOneFileAfterTheOtherUnderTheSameName)
{
    // The period is a static setting. At 0 a file can be taken in the scan that finds it.
    const auto rest = BasicWatchFolder::checkSizeThenMovePeriod();
    BasicWatchFolder::setCheckSizeThenMovePeriod(0);
    WatchFolder folder(m_root.path(), 1);
    folder.addObserver(m_taker);
    folder.start();
    for (int number = 1; number <= 3; ++number) {
        drop("a.pdf");
        folder.scan();
        // Each scan takes exactly the new file, although the name was known from the round before.
        EXPECT_EQ(m_taker->taken, number);
    }
    BasicWatchFolder::setCheckSizeThenMovePeriod(int(rest.count()));
}

// Otherwise somebody waits until a hundred thousand files of another customer are taken.
TEST_F(WatchFolders, TakeTheFilesOfAllOwnersInTurn)
{
    if (::geteuid() != 0)
        GTEST_SKIP() << "only root can make files of several owners";
    const auto rest = BasicWatchFolder::checkSizeThenMovePeriod();
    BasicWatchFolder::setCheckSizeThenMovePeriod(0);
    for (const char *name : {"a", "b", "y", "z"})
        drop(name);
    // The group stays as it is with -1. Now a and b belong to root, y and z to somebody else.
    for (const char *name : {"y", "z"})
        ASSERT_EQ(::chown(QFile::encodeName(m_root.filePath(name)), 1002, gid_t(-1)), 0);
    WatchFolder folder(m_root.path(), 1);
    const auto observer = std::make_shared<SlowStarter>();
    folder.addObserver(observer);
    folder.start();
    folder.scan();
    // The three seconds for a use up the turn of its owner, so the other one gets y and z before b
    // is looked at.
    EXPECT_EQ(observer->names, QStringList({"a", "y", "z"}));
    std::this_thread::sleep_for(1s); // Then the first one is due again.
    drop("0");
    folder.scan();
    // b was left over and comes first, then a for its second try. The new file comes last although
    // its name sorts first.
    EXPECT_EQ(observer->names, QStringList({"a", "y", "z", "b", "a", "0"}));
    BasicWatchFolder::setCheckSizeThenMovePeriod(int(rest.count()));
}

// It may lead to the whole disk. To look for writers there would keep all other files waiting.
TEST_F(WatchFolders, TakeALinkWithoutLookingForWritersBehindIt)
{
    const auto rest = BasicWatchFolder::checkSizeThenMovePeriod();
    BasicWatchFolder::setCheckSizeThenMovePeriod(0);
    drop("others/a.pdf");
    // Stays open for writing during the whole test, so a search behind the link would find a
    // writer and hold the link back.
    QFile written(m_root.filePath("others/a.pdf"));
    ASSERT_TRUE(written.open(QIODevice::WriteOnly) && QDir(m_root.path()).mkdir("in"));
    ASSERT_TRUE(QFile::link(m_root.filePath("others"), m_root.filePath("in/link")));
    WatchFolder folder(m_root.filePath("in"), 1);
    folder.addObserver(m_taker);
    folder.start();
    folder.scan();
    // The link itself is the job and is taken in the first scan.
    EXPECT_EQ(m_taker->taken, 1);
    BasicWatchFolder::setCheckSizeThenMovePeriod(int(rest.count()));
}

// Operators turn on debug messages when a file waits already.
TEST_F(WatchFolders, SayAnewWhyAFileWaitsWhenTheyAreAsked)
{
    const auto rest = BasicWatchFolder::checkSizeThenMovePeriod();
    BasicWatchFolder::setCheckSizeThenMovePeriod(0);
    drop("in/a.pdf");
    QFile written(m_root.filePath("in/a.pdf"));
    // The open handle keeps the file waiting for as long as the test runs.
    ASSERT_TRUE(written.open(QIODevice::WriteOnly));
    WatchFolder folder(m_root.filePath("in"), 1);
    folder.addObserver(m_taker);
    folder.start();
    // This scan finds the reason for the wait while debug messages are still off, so nothing is
    // recorded.
    folder.scan();
    LogManager &log = LogManager::instance();
    log.setDatabaseFiles(m_root.filePath("logs"));
    log.setLogDebugMessages(true);
    // Without this request the reason would count as told, and no record would come.
    folder.forceUpdate();
    QList<LogRecord> records;
    EXPECT_TRUE(waitFor([&] {
        folder.scan();
        records = log.getLogRecords({}, RecDebug);
        return !records.isEmpty();
    }));
    EXPECT_EQ(records.value(0).file, "a.pdf");
    log.setLogDebugMessages(false);
    // The files of the log lie in m_root and have to be closed before it is removed.
    log.closeDatabase();
    BasicWatchFolder::setCheckSizeThenMovePeriod(int(rest.count()));
}

TEST_F(WatchFolders, TryARefusedFileAgainOnceItMayBeRenamed)
{
    const auto rest = BasicWatchFolder::checkSizeThenMovePeriod();
    BasicWatchFolder::setCheckSizeThenMovePeriod(0);
    const auto refuser = std::make_shared<Refuser>();
    WatchFolder folder(m_root.path(), 1);
    folder.addObserver(refuser);
    folder.start();
    drop("a.pdf");
    std::chrono::milliseconds pause;
    // The refusal is set up in a thread that ends after this scan, so later scans on the test's
    // own thread run without it.
    std::thread([&] {
        // On a share, access() may allow what its server then refuses.
        refuseCall(SYS_openat, 2, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC | O_NOFOLLOW, EACCES);
        // scan() returns how long to wait until the next one is due.
        pause = folder.scan();
    }).join();
    EXPECT_EQ(folder.closedFolders(), QStringList{m_root.path()});
    std::this_thread::sleep_for(pause);
    std::thread([&] {
        // Now access() refuses as well, so the folder still counts as closed.
        refuseCall(SYS_access, 1, W_OK, EACCES);
        folder.scan();
    }).join();
    // Two scans have led to a single question: while the folder is closed, the file is not offered
    // again.
    EXPECT_EQ(refuser->asked, 1);
    EXPECT_TRUE(waitFor([&] {
        folder.scan();
        // With both refusals gone the file is offered a second time, without anybody having
        // touched it.
        return refuser->asked == 2;
    }));
    EXPECT_EQ(folder.closedFolders(), QStringList());
    BasicWatchFolder::setCheckSizeThenMovePeriod(int(rest.count()));
}

// It was listed, so only a tenth scan would look for it again: after a quarter of an hour between two elements.
TEST_F(WatchFolders, GoOnWithAJobOfWhichItsShareHasOnceNotToldWhetherItIsThere)
{
    const auto rest = BasicWatchFolder::checkSizeThenMovePeriod();
    BasicWatchFolder::setCheckSizeThenMovePeriod(0);
    drop("_0000017_a.pdf");
    // An old time gives the next scan no reason to list the folder anew.
    letRest("");
    WatchFolder folder(m_root.path(), 1);
    folder.addObserver(m_taker);
    folder.start();
    std::thread([&] {
        // Makes the question about the file itself fail with an input error, which does not say
        // that the file is gone.
        refuseCall(SYS_newfstatat, 3, AT_SYMLINK_NOFOLLOW, EIO);
        folder.scan();
    }).join();
    folder.scan();
    EXPECT_EQ(m_taker->taken, 1);
    BasicWatchFolder::setCheckSizeThenMovePeriod(int(rest.count()));
}

TEST_F(WatchFolders, ListAgainWhatOnceCouldNotBeListed)
{
    const auto rest = BasicWatchFolder::checkSizeThenMovePeriod();
    BasicWatchFolder::setCheckSizeThenMovePeriod(0);
    drop("customer/a.pdf");
    // Both levels look old, so a failed listing that was remembered as an empty one would not be
    // corrected by a newer time.
    letRest("customer");
    letRest("");
    SubmitHierarchy folder(m_root.path(), FlowObject(), 1, 1);
    folder.addObserver(m_taker);
    folder.start();
    std::thread([&] {
        // Opening the folder still works, but reading its entries fails.
        refuseCalls({{SYS_getdents64, EIO}});
        folder.scan();
    }).join();
    {
        // One handle is enough for the upper folder but not for the subfolder below it.
        const HandleShortage shortage(1);
        folder.scan();
    }
    EXPECT_EQ(m_taker->taken, 0) << "to list the subfolder, it needs a second file handle";
    // Nothing fails any more. Neither earlier scan may have left the customer's folder marked as
    // listed.
    folder.scan();
    EXPECT_EQ(m_taker->taken, 1);
    BasicWatchFolder::setCheckSizeThenMovePeriod(int(rest.count()));
}

TEST_F(WatchFolders, TakeNoSubfolderForAJobWhenItsShareHasOnceNotToldWhatItIs)
{
    ScratchVolume share = ScratchVolume::disk(m_root.filePath("share"));
    // Mounting needs rights and devices that not every machine offers, so the test is skipped
    // where they are missing.
    if (!enterMountNamespace() || !share.mount())
        GTEST_SKIP() << "This user may not mount file systems, or the machine has no loop devices.";
    const auto rest = BasicWatchFolder::checkSizeThenMovePeriod();
    BasicWatchFolder::setCheckSizeThenMovePeriod(0);
    drop("share/in/customer/a.pdf");
    letRest("share/in");
    SubmitHierarchy folder(m_root.filePath("share/in"), FlowObject(), 1, 1);
    folder.addObserver(m_taker);
    folder.start();
    std::thread([&] {
        // Fails the question that follows links, so the scan cannot learn whether "customer" is a
        // folder or a file.
        refuseCall(SYS_newfstatat, 3, 0, EIO);
        folder.scan();
    }).join();
    folder.scan();
    EXPECT_EQ(m_taker->taken, 1);
    // Taken as a job, the folder would have got a ".taken" name from the observer. The one job has
    // to be the file in it.
    EXPECT_TRUE(QFile::exists(m_root.filePath("share/in/customer")));
    BasicWatchFolder::setCheckSizeThenMovePeriod(int(rest.count()));
}

TEST_F(WatchFolders, NameThoseFromWhichTheServerMayTakeNoJobs)
{
    const auto rest = BasicWatchFolder::checkSizeThenMovePeriod();
    BasicWatchFolder::setCheckSizeThenMovePeriod(0);
    for (const char *name : {"in/open/a.pdf", "in/unreadable/a.pdf", "in/unwritable/a.pdf"})
        drop(name);
    const auto allow = [this](const char *name, int rights) { return ::chmod(QFile::encodeName(m_root.filePath(name)), rights); };
    // 0300 allows entering and writing but no listing, 0500 entering and listing but no writing.
    // chmod() gives 0 or -1, so the sum is 0 only when all three calls have worked.
    ASSERT_EQ(allow("in/unreadable", 0300) + allow("in/unwritable", 0500) + allow("in", 0500), 0);
    SubmitHierarchy folder(m_root.filePath("in"), FlowObject(), 1, 1);
    folder.addObserver(std::make_shared<Refuser>());
    folder.start();
    std::thread([&] {
        // Root may otherwise pass over the rights that this test sets.
        obeyFilePermissions();
        const QString in = m_root.filePath("in");
        folder.scan();
        // "in" cannot be written either, but no file lies directly in it, so it is not named.
        EXPECT_EQ(folder.closedFolders(), QStringList({in + "/unreadable", in + "/unwritable"})) << "the first only leads there";
        // Opened for a moment, since the next file could not be put there otherwise.
        ASSERT_EQ(allow("in", 0700), 0);
        drop("in/top.pdf");
        ASSERT_EQ(allow("in", 0500) + allow("in/unreadable", 0700) + allow("in/unwritable", 0700), 0);
        EXPECT_TRUE(waitFor([&] {
            folder.forceUpdate();
            folder.scan();
            // Now there is a file directly in "in" that may not be taken, while both subfolders
            // have been opened.
            return folder.closedFolders() == QStringList{in};
        }));
        // Without any rights the folder cannot even be listed, and it must still be named.
        ASSERT_EQ(allow("in", 0), 0);
        folder.scan();
        EXPECT_EQ(folder.closedFolders(), QStringList{in});
        ASSERT_EQ(allow("in", 0700), 0);
        folder.scan();
        EXPECT_TRUE(folder.closedFolders().isEmpty());
    }).join();
    BasicWatchFolder::setCheckSizeThenMovePeriod(int(rest.count()));
}

TEST_F(WatchFolders, WaitForFilesThatOnlyLookLikeJobs)
{
    WatchFolder folder(m_root.path(), 1);
    folder.addObserver(m_taker);
    folder.start();
    // The prefix of a job stands in the name, but the file has just been written. The rest period
    // is not set to 0 here, so the first scan has to let it wait.
    drop('_' + JobName::prefixFor(5) + "_still being copied.pdf");
    folder.scan();
    EXPECT_EQ(m_taker->taken, 0);
}

TEST_F(WatchFolders, LeaveTemporaryAndSystemFilesAlone)
{
    for (const char *name :
         {".hidden", "Thumbs.db", "desktop.ini", "Icon\r", "Icon\uF00D", "lost+found", "#recycle", "~$order.docx", "~WRD0001.tmp",
          "~order~3k_p1x.idlk", "a.pdf.part", "a.pdf.filepart", "a.PDF.crdownload"})
        EXPECT_TRUE(isIgnoredName(name)) << name;
    // These come close to the names above but lack what marks them: the "$", the dot before
    // "part", or the last character after "Icon".
    for (const char *name : {"a.pdf", "~a.pdf", "part", "Icon"})
        EXPECT_FALSE(isIgnoredName(name)) << name;
    // Without its prefix this name would be ignored because of its ending. A job that carries the
    // prefix must not get lost that way.
    EXPECT_FALSE(isIgnoredName('_' + JobName::prefixFor(5) + "_a.part")) << "it is a job already";
}

TEST_F(WatchFolders, LeaveJobsInFoldersBelowAlone)
{
    SubmitHierarchy folder(m_root.path(), FlowObject(), 1, 1);
    folder.addObserver(m_taker);
    folder.start();
    for (const char *name : {"one/a.pdf", "one/two/a.pdf"})
        drop(name);
    // An arrival is taken without a scan, but only from a folder that the hierarchy searches. The
    // second file lies one level too deep.
    EXPECT_TRUE(folder.takeArrival(m_root.filePath("one/a.pdf")));
    EXPECT_FALSE(folder.takeArrival(m_root.filePath("one/two/a.pdf")));
}

// Otherwise a job folder that waits would be taken to pieces, and whoever may upload a link would get the files behind it.
TEST_F(WatchFolders, SearchNeitherJobFoldersNorLinks)
{
    const QString job = u'_' + JobName::prefixFor(5) + "_job";
    for (const QString &name : {"in/" + job + "/a.pdf", "in/" + job + "/b.pdf", u"others/a.pdf"_s, u"others/b.pdf"_s})
        drop(name);
    ASSERT_TRUE(QFile::link(m_root.filePath("others"), m_root.filePath("in/link")));
    SubmitHierarchy folder(m_root.filePath("in"), FlowObject(), 1, 1);
    folder.addObserver(m_taker);
    folder.start();
    folder.scan();
    // The job folder and the link count as one item each, whatever lies behind them.
    EXPECT_EQ(folder.getNumberOfItems(), 2) << "each of them is one";
    // An arrival inside one of them must not get past the rule that the scan obeys.
    for (const QString &name : {job, u"link"_s})
        EXPECT_FALSE(folder.takeArrival(m_root.filePath("in/" + name + "/a.pdf"))) << name;
}

// Old FTP programs name the folder with each file.
TEST_F(WatchFolders, LeaveASubfolderItsUnreadableNameWhileSomebodyMayFillIt)
{
    const auto rest = BasicWatchFolder::checkSizeThenMovePeriod();
    // A second of rest is needed here, so that the scan right after writing finds the files too
    // fresh.
    BasicWatchFolder::setCheckSizeThenMovePeriod(1);
    // The byte E4 is an "ä" in Latin-1 but not valid UTF-8, so a QString cannot name this folder.
    // That is why std::filesystem is used for it.
    const std::filesystem::path uploads = m_root.path().toStdString() + "/Auftr\xE4ge";
    SubmitHierarchy folder(m_root.path(), FlowObject(), 1, 1);
    folder.addObserver(m_taker);
    folder.start();
    std::filesystem::create_directory(uploads);
    for (int order = 1; order <= 3; ++order) {
        // The hidden companion of a.pdf. It is no job of its own but has to follow the file into
        // the readable folder.
        std::ofstream(uploads / "._a.pdf") << order;
        std::ofstream(uploads / "a.pdf") << order;
        folder.forceUpdate();
        folder.scan();
        // The file has not rested yet, and whoever uploads must still find it under the old folder
        // name.
        EXPECT_TRUE(std::filesystem::exists(uploads / "a.pdf"));
        EXPECT_TRUE(waitFor([&] {
            folder.scan();
            return m_taker->taken == order;
        }));
        // The job was taken from a folder with a readable name, while the old folder remains for
        // the next order.
        EXPECT_TRUE(QFile::exists(m_root.filePath(u"Aufträge/.taken"_s + QString::number(order))));
        EXPECT_EQ(contentOf(m_root.filePath(u"Aufträge/._a.pdf"_s)), QByteArray::number(order)) << "it goes along";
    }
    // With no time to wait, the emptied upload folder may go as soon as a scan finds it empty.
    folder.allowCleanUp(true, 1, 0s);
    EXPECT_TRUE(waitFor([&] {
        folder.forceUpdate();
        folder.scan();
        return !std::filesystem::exists(uploads);
    }));
    BasicWatchFolder::setCheckSizeThenMovePeriod(int(rest.count()));
    EXPECT_TRUE(FileHandler::remove(m_root.path())); // QTemporaryDir can't.
}

// Whoever owns a folder can take away what comes into it.
TEST_F(WatchFolders, TakeNoJobThroughTheFolderOfAnotherCustomer)
{
    if (::geteuid() != 0)
        GTEST_SKIP() << "only root can make folders of several owners";
    const auto rest = BasicWatchFolder::checkSizeThenMovePeriod();
    BasicWatchFolder::setCheckSizeThenMovePeriod(0);
    const std::filesystem::path uploads = m_root.path().toStdString() + "/Auftr\xE4ge";
    std::filesystem::create_directory(uploads);
    std::ofstream(uploads / "a.pdf") << "1";
    // The upload and the folder with the readable name belong to different customers from here on.
    ASSERT_EQ(::chown(uploads.c_str(), 1002, 1002), 0);
    ASSERT_TRUE(QDir(m_root.path()).mkdir(u"Aufträge"_s));
    ASSERT_EQ(::chown(m_root.filePath(u"Aufträge"_s).toUtf8(), 1003, 1003), 0);
    SubmitHierarchy folder(m_root.path(), FlowObject(), 1, 1);
    folder.addObserver(m_taker);
    folder.start();
    folder.scan();
    EXPECT_EQ(m_taker->taken, 1);
    // Looks for hidden entries too, as the observer would have left the job there as ".taken1".
    EXPECT_TRUE(QDir(m_root.filePath(u"Aufträge"_s)).isEmpty(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot));
    BasicWatchFolder::setCheckSizeThenMovePeriod(int(rest.count()));
    EXPECT_TRUE(FileHandler::remove(m_root.path())); // QTemporaryDir can't.
}

TEST_F(WatchFolders, WorkOutARuleOnceForAllFilesOfAFolder)
{
    CountingFolder folder(m_root.path(), 1);
    folder.start();
    for (const char *name : {"a.pdf", "b.pdf", "c.pdf"})
        drop(name);
    folder.scan();
    // The three files share one folder, and the rule depends on the folder, so one question serves
    // them all.
    EXPECT_EQ(folder.questions, 1);
    EXPECT_EQ(folder.getNumberOfItems(), 3);
}

TEST_F(WatchFolders, RemoveASubfolderOnlyWhenItStaysEmpty)
{
    SubmitHierarchy folder(m_root.path(), FlowObject(), 1, 1);
    // With an hour as the limit, the first scans only note which folders are empty.
    folder.allowCleanUp(true, 1, 1h); // Two scans may take longer than the time below.
    folder.start();
    const auto scan = [&] {
        folder.forceUpdate();
        folder.scan();
    };
    QDir root(m_root.path());
    for (const char *name : {"customer", "New folder", "element", "share"})
        ASSERT_TRUE(root.mkdir(name));
    // Marks the folder as a place for jobs, which protects it although it is empty.
    JobPlaces::mark(m_root.filePath("element"));
    writeFile(m_root.filePath(".mounts"),
              QString("<Mounts><Mount Folder=\"%1\" Point=\"%1\"/></Mounts>").arg(root.filePath("share")).toUtf8());
    KnownMounts::open(m_root.filePath(".mounts"));
    // The known mounts are global, so they are emptied even when an assertion leaves the test
    // early.
    const auto forget = qScopeGuard([] { KnownMounts::open({}); });
    // A file with an ignored name does not count, so "customer" is still empty.
    drop("customer/.DS_Store");
    scan();
    scan();
    EXPECT_TRUE(root.exists("customer")) << "somebody is about to fill it";
    folder.allowCleanUp(true, 1, 1s);
    // The scans below find the folder gone and have to forget since when it was empty.
    ASSERT_TRUE(root.rmdir("New folder"));
    EXPECT_TRUE(waitFor([&] {
        scan();
        return !root.exists("customer");
    }));
    EXPECT_TRUE(root.exists("element")) << "other jobs are put into it";
    EXPECT_TRUE(root.exists("share")) << "it is to be mounted there again";
    ASSERT_TRUE(root.mkdir("New folder"));
    scan();
    // A single scan has seen the new folder. With the time of the old one it would be over the
    // limit and removed.
    EXPECT_TRUE(root.exists("New folder")) << "it is another one";
}

TEST_F(WatchFolders, GoOnWhileAllFoldersOfAShareHang)
{
    // Declared first and so destroyed last, because the hanging folders refer to it.
    std::atomic<bool> answers = false;
    WatchFolderManager manager;
    std::vector<std::shared_ptr<WatchFolder>> folders;
    for (int number = 0; number < 12; ++number) {
        const QString path = m_root.filePath("share" + QString::number(number));
        ASSERT_TRUE(QDir().mkpath(path));
        drop(QFileInfo(path).fileName() + "/a.pdf");
        folders.push_back(std::make_shared<HangingFolder>(path, answers));
    }
    // The hanging folders are registered and started first, so they can occupy the threads before
    // the other one asks for a turn.
    for (const auto &folder : folders) {
        manager.registerWatchFolder(folder);
        folder->start();
    }
    ASSERT_TRUE(QDir().mkpath(m_root.filePath("here")));
    const auto here = std::make_shared<WatchFolder>(m_root.filePath("here"), 1);
    here->addObserver(m_taker);
    manager.registerWatchFolder(here);
    here->start();
    drop("here/a.pdf");
    // All twelve still hang at this point, and the folder on the local disk has to get its turn
    // nevertheless.
    EXPECT_TRUE(waitFor([&] { return m_taker->taken == 1; }, std::chrono::seconds(40)));
    // The value has to change before the notification, since wait() goes back to sleep when it
    // still finds false. Without both, the blocked scans would not end when the manager stops.
    answers = true;
    answers.notify_all();
    manager.stop();
}

TEST(GAInputFolder, FindsAJobAlsoBesideNamesThatAreNotUtf8)
{
    const QTemporaryDir folder;
    const QString jobId = JobName::prefixFor(1);
    const QString job = folder.filePath(u'_' + jobId + "_a.pdf");
    writeFile(job);
    for (const char *name : {"/\xE4", "/\xF6", "/\xFC", "/\xDF"}) // The application may write them.
        std::ofstream(folder.path().toStdString() + name) << "x";
    // Four entries that cannot be read as UTF-8 lie beside the job, and the result must hold the
    // job alone.
    EXPECT_EQ(GAInputFolder(folder.path(), true, 1, 0min, nullptr).originalsOf(jobId).files, QStringList(job));
    EXPECT_TRUE(FileHandler::remove(folder.path())); // QTemporaryDir can't.
}

TEST(GAInputFolder, TellsOfJobsThatGoBecauseTheirTimeIsOver)
{
    const QTemporaryDir folder;
    const QString job = folder.filePath(u'_' + JobName::prefixFor(1) + "_a");
    writeFile(job);
    const auto log = LogManager::instance().createLogInterface("Test");
    GAInputFolder input(folder.path(), true, 0, 1ms, log);
    // Ten times as long as the job may stay, so it is overdue when the folder looks.
    std::this_thread::sleep_for(10ms);
    input.start();
    // Waits for the record and not for the file to go, so the check below also shows that nothing
    // is reported before it is removed.
    EXPECT_TRUE(waitFor([&] { return log->lastRecord().file == QFileInfo(job).fileName(); }));
    EXPECT_FALSE(QFile::exists(job));
}

TEST(GAInputFolder, TellsThatItHasStoppedItsApplication)
{
    const auto log = LogManager::instance().createLogInterface("Test");
    GAInputFolder input({}, false, 0, 0min, log);
    // Stands for the application. It would run for a minute, so an early end comes from the kill.
    const auto application = SystemProcess::startDetached("sleep", {"60"});
    ASSERT_TRUE(application);
    input.setApplication(*application, std::chrono::steady_clock::now());
    input.killExternalApp();
    // The process may need a moment to end, so this is polled.
    EXPECT_TRUE(waitFor([&] { return !SystemProcess::isAlive(*application); }));
    EXPECT_TRUE(log->lastRecord().text.startsWith("The application was stopped"));
}

// The flow, and the application with it, may have been off for days. And the clock of a share may be slow, so that a job looks
// old when it arrives.
TEST(GAInputFolder, KeepsJobsThatLookOldForTheirTime)
{
    const QTemporaryDir folder;
    const QString job = folder.filePath(u'_' + JobName::prefixFor(1) + "_a");
    ASSERT_TRUE(QFile::link("/usr/lib/os-release", job)); // It looks as old as what it leads to.
    constexpr auto time = 1s;
    GAInputFolder input(folder.path(), true, 0, time, LogManager::instance().createLogInterface("Test"));
    // The job has now lain there for its full time, but before the folder was started, and that
    // must not count.
    std::this_thread::sleep_for(time);
    const auto began = std::chrono::steady_clock::now();
    input.start();
    // Asks about the link itself, since exists() would look at the file behind it.
    EXPECT_TRUE(waitFor([&] { return !QFileInfo(job).isSymLink(); }));
    // Counted from the start, the job has to get its whole second, however old it looked.
    EXPECT_GE(std::chrono::steady_clock::now() - began, time);
}
