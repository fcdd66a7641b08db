/*
 * Runs a whole server process on flows that are saved to its data folder, and judges it from
 * outside: by the files that arrive in the out folder, those that stay behind, the tickets and the
 * log. A test draws its flow, and the fixture adds the last folder, saves the flow and starts the
 * server. What should happen is polled with waitFor, and what should not happen is given a fixed
 * time, which such a check then uses up. Some tests kill or stop the server and start it again on
 * the same data, to see what it remembers.
 */
#include "corekit/files/file_handler.h"
#include "corekit/values/value_document.h"
#include "server/support/flow_maker.h"
#include "server/support/server_process.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QDirIterator>
#include <QElapsedTimer>
#include <QFile>
#include <QThread>

#include <fcntl.h>
#include <fstream>
#include <sys/stat.h>
#include <unistd.h>

using namespace ZECore;

namespace {

class FolderIntake : public testing::Test
{
protected:
    FolderIntake() = default;
    explicit FolderIntake(const QMap<QString, QString> &preferences) : m_server(ServerProcess::Pace::Quick, preferences) {}

    QString in() const { return m_server.root() + "/in"; }
    QString out() const { return m_server.root() + "/out"; }
    // The paths are relative to the out folder and reach into its subfolders, so a folder that
    // arrives as one job counts with each file in it.
    QStringList arrived() const { return FileHandler::getFileList(out()); }

    // Connects the given element to the folder Out, where jobs arrive under their plain names,
    // then saves the flow and starts the server. The test has to draw its other connections
    // before, as the flow is saved here, and its maker needs the id 1, which is the flow that is
    // activated. A failed ASSERT ends only this method, not the test that has called it.
    void start(FlowMaker &maker, const FlowObject &from)
    {
        FlowObject last = maker.folder("Out", out());
        setFields(last, {{"StripUnikName", "Yes"}});
        maker.connect(from, last);
        ASSERT_TRUE(maker.save(m_server.dataFolder("flows")));
        m_server.reactivate("1");
        ASSERT_TRUE(m_server.start());
    }

    ServerProcess m_server;
};

// A file that grows each half second may grow more slowly on a busy machine.
class SlowIntake : public FolderIntake
{
protected:
    // Three seconds of rest are six times the 500 ms between two pieces of the growing file.
    SlowIntake() : FolderIntake({{"Processing/ProcessFileOnlyAfterSeconds", "3"}}) {}
};

} // namespace

TEST_F(SlowIntake, AFileIsTakenOnlyWhenItIsComplete)
{
    FlowMaker maker("1", "Slow");
    start(maker, maker.folder("In", in()));
    QFile open(in() + "/still open.txt");
    QFile growing(in() + "/growing.txt");
    ASSERT_TRUE(open.open(QIODevice::WriteOnly));
    open.write("begin ");
    // Without the flush, the bytes would stay in QFile's buffer, and the server would see an empty
    // file.
    open.flush();
    const QByteArray piece(100, 'x');
    // The file is closed between the pieces, as a copy over a share may look.
    for (int i = 0; i < 8; ++i) {
        // Eight pieces of 100 bytes make the 800 that are expected below. The loop takes at least
        // 4 s, longer than the 3 s of rest, so a server that counted from the creation of the
        // file, not from its last change, would take it too early.
        ASSERT_TRUE(growing.open(QIODevice::WriteOnly | QIODevice::Append));
        growing.write(piece);
        growing.close();
        QThread::msleep(500);
        ASSERT_TRUE(arrived().isEmpty());
    }
    // By now the other file has not changed for longer than the rest either. Only the handle that
    // the test still has open keeps it back.
    EXPECT_TRUE(waitFor([&] { return arrived() == QStringList{"growing.txt"}; }));
    EXPECT_EQ(contentOf(out() + "/growing.txt").size(), 800);
    open.write("end");
    open.close();
    EXPECT_TRUE(waitFor([&] { return arrived().size() == 2; }));
    EXPECT_EQ(contentOf(out() + "/still open.txt"), "begin end");
}

TEST_F(FolderIntake, NamesOfAnyKindArrive)
{
    FlowMaker maker("1", "Names");
    const QStringList names{"two  blanks .pdf", "\"quoted\" 'name'.pdf", "Prüfung ß 日本.pdf", "-rf.pdf",
                            "no suffix",        "a;b&c|d$(e).pdf",       "_draft_v2.pdf",      "a%1b%20.pdf"};
    for (const QString &name : names)
        writeFile(in() + '/' + name, name.toUtf8());
    writeFile(in() + "/empty.txt", {});
    // 251 letters and the suffix make 255 bytes, the longest name that common Linux file systems
    // allow, so the server can't put anything in front of it without shortening it.
    writeFile(in() + '/' + QString(251, 'n') + ".pdf", "long");
    // The byte E9 is no valid UTF-8 here, and a QString can't carry it to the file system. So the
    // file is made with fopen from raw bytes, with a line break in its name as well.
    QByteArray odd = QFile::encodeName(in()) + "/caf\xe9\nline.txt";
    FILE *file = ::fopen(odd, "w");
    ASSERT_TRUE(file);
    ::fputs("latin", file);
    ::fclose(file);
    writeFile(in() + "/folder job/inner/a.txt", "inner");
    start(maker, maker.folder("In", in()));

    // To the eight names come the empty file, the long name, the odd bytes and the one file in the
    // folder job, which makes twelve.
    EXPECT_TRUE(waitFor([&] { return arrived().size() == names.size() + 4; })) << arrived().join(" | ");
    // A name may be changed on its way, so the files are known by their contents, and each one
    // holds the name that it was given.
    QSet<QByteArray> contents;
    for (const QString &file : arrived())
        contents.insert(contentOf(out() + '/' + file));
    for (const QString &name : names)
        EXPECT_TRUE(contents.contains(name.toUtf8())) << name;
    EXPECT_EQ(contentOf(out() + "/folder job/inner/a.txt"), "inner");
    EXPECT_TRUE(QDir(in()).isEmpty());
}

TEST_F(FolderIntake, OriginalsStayAndAreTakenAgainOnlyWhenTheyChange)
{
    FlowMaker maker("1", "Originals");
    const FlowObject folder = maker.folder("In", in());
    setFields(folder, {{"LeaveOriginals", "Yes"},
                       {"InjectedPath", m_server.root() + "/hidden"},
                       {"LeaveOriginalsListPathExported", m_server.root() + "/lists/1/leaveOriginalsList.xml"}});
    writeFile(in() + "/a.txt", "one");
    start(maker, folder);
    EXPECT_TRUE(waitFor([&] { return contentOf(out() + "/a.txt") == "one"; }));
    EXPECT_EQ(contentOf(in() + "/a.txt"), "one");
    // With the delivery out of the way, a second copy of the same original would show up. The
    // server is killed and not stopped, so what it knows of the originals must already be on disk.
    FileHandler::remove(out() + "/a.txt");
    m_server.kill();
    ASSERT_TRUE(m_server.start());
    EXPECT_FALSE(waitFor([&] { return !arrived().isEmpty(); }, std::chrono::seconds(5))) << "it was taken once";
    writeFile(in() + "/a.txt", "changed");
    EXPECT_TRUE(waitFor([&] { return contentOf(out() + "/a.txt") == "changed"; }));
}

TEST_F(FolderIntake, OriginalsWhoseFolderHasMovedAreNotTakenAgain)
{
    const auto place = [this](const char *name) { return m_server.root() + '/' + name; };
    FlowMaker maker("1", "Moved");
    const FlowObject middle = maker.folder("Middle", place("middle"));
    const FlowObject byTime = maker.folder("By time", place("old/times"));
    const FlowObject byName = maker.folder("By name", place("old/names"));
    setFields(byTime, {{"LeaveOriginals", "Yes"}});
    setFields(byName, {{"LeaveOriginals", "Yes"}, {"LeaveOriginalsIgnoreUpdates", "Yes"}});
    maker.connect(byTime, middle);
    maker.connect(byName, middle);
    writeFile(place("old/times/a.txt"));
    writeFile(place("old/names/b.txt"));
    start(maker, middle);
    // The removal succeeds only once the file is there, so one condition both waits for the
    // arrival and empties the out folder for the second half.
    ASSERT_TRUE(waitFor([&] { return QFile::remove(out() + "/a.txt"); }));
    ASSERT_TRUE(waitFor([&] { return QFile::remove(out() + "/b.txt"); }));
    EXPECT_TRUE(m_server.stop());

    // Renaming the folder above them leaves the files and their times as they were. So a.txt is
    // unchanged, b.txt is then written anew, and c.txt is added.
    ASSERT_TRUE(QDir().rename(place("old"), place("new")));
    const QString flow = m_server.dataFolder("flows") + "/Flow_1.xml";
    ASSERT_TRUE(changeStoredFlow(flow, "By time", {{"Path", place("new/times")}}));
    ASSERT_TRUE(changeStoredFlow(flow, "By name", {{"Path", place("new/names")}}));
    writeFile(place("new/names/b.txt"), "another file");
    writeFile(place("new/times/c.txt"));
    ASSERT_TRUE(m_server.start());
    // c.txt is new, so its arrival shows that the folder with a.txt has been scanned, and that
    // a.txt was left out because it is known.
    EXPECT_TRUE(waitFor([&] { return arrived().contains("b.txt") && arrived().contains("c.txt"); }));
    EXPECT_FALSE(arrived().contains("a.txt"));
    EXPECT_TRUE(waitFor([&] { return m_server.logHolds("Reprocess originals"); }));
}

TEST_F(FolderIntake, SubfoldersSortJobsForTheArchive)
{
    FlowMaker maker("1", "Hierarchy");
    const FlowObject hierarchy = maker.element("SubmitHierarchy", "Clients", in());
    setFields(hierarchy, {{"SubfolderLevels", "2"}, {"IncludeSubfolderLevels", "2"}});
    const FlowObject middle = maker.folder("Middle", m_server.root() + "/middle");
    maker.connect(hierarchy, middle);
    const FlowObject archive = maker.element("ArchiveHierarchy", "Archive", m_server.root() + "/archive");
    setFields(archive, {{"SubfolderLevels", "0"}});
    maker.connect(middle, archive);
    maker.connect(maker.folder("Direct", m_server.root() + "/direct"), archive);
    writeFile(in() + "/Acme/ads/a.pdf", "a");
    writeFile(in() + "/Acme/ads/job/page.pdf", "page");
    writeFile(in() + "/top.pdf", "top");
    // The fixture's start wants an element to connect to Out. The jobs of this test end in the
    // archive, so it gets a folder that stays empty.
    start(maker, maker.folder("Unused", m_server.root() + "/unused"));
    const auto archived = [&] { return FileHandler::getFileList(m_server.root() + "/archive"); };
    // Acme and ads are the two levels of subfolders. What lies below them, the file a.pdf and the
    // folder job, are the jobs, and they find the same two levels in the archive. top.pdf has no
    // level above it and lands at the top.
    EXPECT_TRUE(waitFor([&] { return archived() == QStringList{"Acme/ads/a.pdf", "Acme/ads/job/page.pdf", "top.pdf"}; }))
        << archived().join(' ');

    // A job with the name of a client does not replace what was archived for him.
    writeFile(m_server.root() + "/direct/Acme/late.pdf", "late");
    EXPECT_TRUE(waitFor([&] {
        return archived() == QStringList{"Acme/ads/a.pdf", "Acme/ads/job/page.pdf", "Acme2/late.pdf", "top.pdf"};
    })) << archived().join(' ');
}

TEST_F(FolderIntake, AJobCarriesTheMailEntriesOfAllFoldersAboveIt)
{
    FlowMaker maker("1", "Hierarchy");
    const FlowObject hierarchy = maker.element("SubmitHierarchy", "Clients", in());
    const QList<EmailInfo> mails{{{"everybody@x"}, {}, false, "in"}, {{"acme@x"}, {}, false, "Acme"}};
    setFields(hierarchy, {{"SubfolderLevels", "1"}, {"EmailInfo", XMLValueProcessor::generateXMLValue("mapeinfoedit", mails)}});
    writeFile(in() + "/Acme/a.pdf");
    start(maker, hierarchy);
    ASSERT_TRUE(waitFor([&] { return arrived() == QStringList{"a.pdf"}; }));
    // The ticket gets another place once its job has arrived, maybe just now.
    QByteArray tickets;
    // A ticket may move between the listing and the reading, so each try starts with an empty
    // buffer and reads all of them again.
    EXPECT_TRUE(waitFor([&] {
        tickets.clear();
        for (const QString &file : FileHandler::getFileList(m_server.dataFolder("tickets")))
            tickets += contentOf(m_server.dataFolder("tickets") + '/' + file);
        return tickets.contains("acme@x");
    }));
    // indexOf gives -1 for a text that is absent. As acme@x has been found, a greater place also
    // proves that the entry of the upper folder is there, after that of the subfolder.
    EXPECT_GT(tickets.indexOf("everybody@x"), tickets.indexOf("acme@x"));
}

TEST_F(FolderIntake, AJobThatCannotBeMovedIsCopied)
{
    m_server.obeyFilePermissions();
    FlowMaker maker("1", "Closed");
    writeFile(in() + "/job/page.pdf", "page");
    writeFile(m_server.root() + "/elsewhere/a.pdf", "a");
    // Linux moves a folder to another parent only if the folder itself may be written, since its
    // entry for the parent changes. Root would be exempt, hence the call at the start of this
    // test.
    ASSERT_TRUE(QFile::setPermissions(in() + "/job", QFile::ReadOwner | QFile::ExeOwner));
    // The link is relative, and the next folder lies one level deeper. Moved as it is, it would
    // point to below/elsewhere, where there is nothing, so the contents of its file have to go on
    // instead.
    ASSERT_TRUE(QFile::link("../elsewhere/a.pdf", in() + "/link.pdf"));
    const FlowObject middle = maker.folder("Middle", m_server.root() + "/below/middle");
    maker.connect(maker.folder("In", in()), middle);
    start(maker, middle);
    EXPECT_TRUE(waitFor([&] { return QDir(in()).isEmpty(); }));
    EXPECT_TRUE(waitFor([&] { return contentOf(out() + "/job/page.pdf") == "page" && contentOf(out() + "/link.pdf") == "a"; }));
}

TEST_F(FolderIntake, AHeldConnectionKeepsJobsInFrontOfIt)
{
    FlowMaker maker("1", "Held");
    const FlowObject first = maker.folder("In", in());
    const FlowObject last = maker.folder("Out", out());
    const FlowObject connection = maker.connect(first, last);
    setFields(connection, {{"Hold", "Yes"}});
    writeFile(in() + "/a.txt", "held");
    ASSERT_TRUE(maker.save(m_server.dataFolder("flows")));
    m_server.reactivate("1");
    ASSERT_TRUE(m_server.start());
    EXPECT_FALSE(waitFor([&] { return !arrived().isEmpty(); }, std::chrono::seconds(4)));
    m_server.kill();
    // The connection still belongs to the maker's flow, so the change is part of the next save.
    // The server is down meanwhile and reads the flow when it starts.
    setFields(connection, {{"Hold", "No"}});
    ASSERT_TRUE(maker.save(m_server.dataFolder("flows")));
    ASSERT_TRUE(m_server.start());
    EXPECT_TRUE(waitFor([&] { return arrived().size() == 1; }));
}

TEST_F(FolderIntake, AnotherUsersFileIsNotTakenWhileItIsOpen)
{
    if (::geteuid() != 0)
        GTEST_SKIP() << "Only root can give a file to another user.";
    // A lease on a file shows whether somebody has it open, but Linux grants one on another user's
    // file only with this capability. Without it, the server has to find that out in some other
    // way.
    m_server.withholdLeaseCapability();
    FlowMaker maker("1", "Foreign");
    start(maker, maker.folder("In", in()));
    const auto isTakenAfterIt = [&](const QString &name) {
        writeFile(in() + '/' + name);
        return waitFor([&] { return arrived().contains(name); });
    };
    ASSERT_TRUE(isTakenAfterIt("first.txt"));

    constexpr uid_t nobody = 65534;
    QFile foreign(in() + "/foreign.txt");
    ASSERT_TRUE(foreign.open(QIODevice::WriteOnly | QIODevice::Unbuffered));
    ASSERT_EQ(::fchown(foreign.handle(), nobody, nobody), 0);
    foreign.write("begin ");
    // Files that come later and arrive show that the folder was scanned while foreign.txt lay
    // there. Two in a row are awaited, as the first may belong to a scan that had already begun.
    ASSERT_TRUE(isTakenAfterIt("second.txt") && isTakenAfterIt("third.txt"));
    EXPECT_TRUE(QFile::exists(foreign.fileName()));
    foreign.write("end");
    foreign.close();
    EXPECT_TRUE(waitFor([&] { return contentOf(out() + "/foreign.txt") == "begin end"; }, std::chrono::seconds(25)));
}

TEST_F(FolderIntake, NamesThatTheServerHasToChangeStayDifferent)
{
    // With _p001.pdf, the long names have 254 bytes and differ only near their end, so cutting
    // that off would make them one. The 251 bytes E9 would take 502 in UTF-8. The three names with
    // x and y would be the same if the colon and the question mark became underscores.
    const QByteArray longName(245, 'n');
    // Windows and old Macs spell "café" in bytes of their own.
    const QByteArrayList names{longName + "_p001.pdf",
                               longName + "_p002.pdf",
                               QByteArray(251, '\xE9') + ".pdf",
                               "x:y.pdf",
                               "x?y.pdf",
                               "x_y.pdf",
                               "\xC3\xA9.pdf",
                               "e\xCC\x81.pdf",
                               "\xE9.pdf",
                               "caf\xE9.pdf",
                               "caf\x8E.pdf",
                               "\xEF\xBB\xBFmarked.pdf"};
    FlowMaker maker("1", "Names");
    const FlowObject first = maker.folder("In", in());
    for (const QByteArray &name : names)
        std::ofstream((in().toUtf8() + '/' + name).constData()) << name.constData();
    ASSERT_TRUE(QFile::link("nowhere", in() + "/link.pdf"));
    // The open handle keeps this one file back, so eleven of the twelve names arrive at first. The
    // link that leads nowhere is not among them and only has to be told in the log.
    const int written = ::open(in().toUtf8() + "/\xE9.pdf", O_WRONLY | O_CLOEXEC);
    start(maker, first);
    EXPECT_TRUE(waitFor([&] { return arrived().size() == names.size() - 1; })) << arrived().join('\n');
    ::close(written); // Its namesake has gone on.
    EXPECT_TRUE(waitFor([&] { return arrived().size() == names.size() && m_server.logHolds("is a link that leads nowhere"); }))
        << arrived().join('\n');
}

TEST_F(FolderIntake, AnOriginalKeepsANameThatIsNotUtf8)
{
    FlowMaker maker("1", "Originals");
    const FlowObject first = maker.folder("In", in());
    setFields(first, {{"LeaveOriginals", "Yes"},
                      {"InjectedPath", m_server.dataFolder("backing/Originals/copies")},
                      {"LeaveOriginalsListPathExported", m_server.dataFolder("backing/Originals") + "/leaveOriginalsList.xml"}});
    // FC is ü in Latin-1 and no valid UTF-8. The copy arrives with the name in UTF-8, while the
    // original must keep its bytes, which is why access is asked with them further down.
    const QByteArray original = in().toUtf8() + "/Brosch\xFCre.pdf";
    std::ofstream(original.constData()) << "pages";
    std::ofstream((in().toUtf8() + "/._Brosch\xFCre.pdf").constData()) << "fonts";
    start(maker, first);
    EXPECT_TRUE(waitFor([&] { return contentOf(out() + "/._Broschüre.pdf") == "fonts"; })) << "it comes last";
    EXPECT_EQ(contentOf(out() + "/Broschüre.pdf"), "pages");
    EXPECT_EQ(::access(original, F_OK), 0);
    EXPECT_TRUE(FileHandler::remove(in())); // QTemporaryDir can't.
}

TEST_F(FolderIntake, AJobInARingWaitsForTheScan)
{
    FlowMaker maker("1", "Ring");
    const FlowObject first = maker.folder("In", in());
    const FlowObject second = maker.folder("Back", out());
    maker.connect(first, second);
    maker.connect(second, first);
    ASSERT_TRUE(maker.save(m_server.dataFolder("flows")));
    m_server.reactivate("1");
    writeFile(in() + "/a.pdf");
    ASSERT_TRUE(m_server.start());
    // Counts the stations in the first ticket that is found. One job is on its way, so one ticket
    // is enough, and without a ticket yet the count is 0.
    const auto hops = [&] {
        QDirIterator tickets(m_server.dataFolder("tickets"), {"*.xml"}, QDir::Files, QDirIterator::Subdirectories);
        return tickets.hasNext() ? contentOf(tickets.next()).count("<Occurrence ") : 0;
    };
    ASSERT_TRUE(waitFor([&] { return hops() >= 3; }));
    // If a returning job were taken at once, it would circle as fast as files can be moved.
    // Waiting for the scan keeps it to 20 stations or fewer in this time.
    EXPECT_FALSE(waitFor([&] { return hops() > 20; }, std::chrono::seconds(2)));
}
