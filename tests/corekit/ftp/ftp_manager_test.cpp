/*
 * Drives the FTP client against real servers and against a scripted one that misbehaves on demand,
 * then checks the parsers of listings and the limit on connections. Servers work on a temporary
 * folder, so a test can prepare files on the disk, act through the client and look at the disk
 * again. FtpRoute runs one long round trip over each combination of server, mode and proxy, and
 * lends its fixture to tests of single faults. The others mostly use Client, which is logged in
 * once it is constructed. Many tests ask after a failure whether the server refused, the
 * connection broke or the client stopped by itself, because callers have to tell these apart.
 */
#include "corekit/files/folder_listing.h"
#include "corekit/ftp/ftp_connections.h"
#include "corekit/ftp/ftp_listing.h"
#include "corekit/ftp/ftp_manager.h"
#include "corekit/test_server.h"
#include "support/disk_shortage.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include <thread>

using namespace ZECore;

namespace {

// A failed login is reported but does not end the test, because a constructor cannot use the fatal
// assertions.
struct Client : FtpManager
{
    explicit Client(const TestServer &server)
    {
        const bool isIn = connectToHost("127.0.0.1", server.port) && login("anna", "secret");
        EXPECT_TRUE(isIn) << getLastError();
    }
};

// A name on the wire has one character per byte.
QString remoteName(const char *utf8)
{
    // The é takes two bytes in UTF-8, so "café" becomes five characters here. Paths given to the
    // client are in this form, while paths on the disk use the real letters.
    return QString::fromLatin1(utf8);
}

class FtpManagerTest : public testing::Test
{
protected:
    FtpManagerTest() { QDir().mkpath(home); }
    QTemporaryDir root;
    // Built from root and therefore declared after it. The scripted servers get root and the
    // user's home lies below it, which is why a path from the top of the server reads //home/anna.
    const QString home = root.filePath("home/anna");
};

struct Route
{
    // Becomes part of the test's name, where only letters, digits and underscores are allowed.
    const char *name;
    QString server;
    bool isPassive = true;
    QString proxy = {};
    QString proxyType = {};
};

// GoogleTest finds this by its argument, so it has to stay in the namespace of Route. Without it a
// failure would show the row as raw bytes.
void PrintTo(const Route &row, std::ostream *out)
{
    *out << row.name;
}

const Route routes[] = {{"Vsftpd", "vsftpd"},
                        {"VsftpdActive", "vsftpd", false},
                        {"Pyftpdlib", "pyftpdlib"},
                        {"PyftpdlibActive", "pyftpdlib", false},
                        {"ThroughTunnel", "vsftpd", true, "tinyproxy", "Tunneling proxy"},
                        {"ThroughSocks5", "pyftpdlib", true, "microsocks", "SOCKS5 proxy"},
                        {"WithoutEpsvMdtmOrListOptions", "old"}};

// Tests declared with TEST_F use this fixture without a row and must not call GetParam().
class FtpRoute : public FtpManagerTest, public testing::WithParamInterface<Route>
{
protected:
    void logIn(const QString &kind, const QStringList &options = {})
    {
        // The scripted server gets the root and its kind, a real one only the home folder. A
        // second call in the same test replaces the server while the client stays the same.
        server = kind == "old" ? std::make_unique<TestServer>("ftp/ftp_server.py", QStringList{root.path(), kind})
                               : std::make_unique<RealServer>(kind, home, options);
        // A failure here leaves only logIn(). The test itself goes on.
        ASSERT_TRUE(client.connectToHost("127.0.0.1", server->port) && client.login(kind == "vsftpd" ? "ftp" : "anna", "secret"))
            << client.getLastError();
    }

    // Members are destroyed in reverse order, so the client goes while its server still exists.
    std::unique_ptr<TestServer> server;
    FtpManager client;
    QTemporaryDir local;
};

} // namespace

TEST_P(FtpRoute, SendsListsFetchesAndRemoves)
{
    const Route &route = GetParam();
    // Stays empty for a direct route and otherwise keeps the proxy running until the end of the
    // test.
    std::optional<RealServer> proxy;
    if (!route.proxy.isEmpty())
        client.setProxySettings("127.0.0.1", route.proxyType, "anna", "secret", proxy.emplace(route.proxy, home).port);
    client.setPassive(route.isPassive);
    logIn(route.server);

    // Large enough for many reads, with a line end that a transfer as text could change. The
    // comparison of size and content would show it.
    const QByteArray content = QByteArray(300000, 'x') + "\r\n end";
    // Each special character has a reason: # and %41 would change the name if it were treated as
    // part of a URL, where %41 means A, and the é takes two bytes.
    const QString name = remoteName("café #1%41.pdf");
    const QString path = "/in/deep [e]r/" + name;
    writeFile(local.filePath("a.pdf"), content);
    // Both start with the value that is not expected, so the call has to set them.
    bool existed = true;
    bool created = false;
    EXPECT_TRUE(client.checkAndMakeDir("/in/deep [e]r", false, &existed, &created));
    EXPECT_TRUE(created && !existed);
    // The rename has to replace a file that is already there.
    writeFile(home + "/in/deep [e]r/café #1%41.pdf", "older");
    ASSERT_TRUE(client.store(diskPath(local.filePath("a.pdf")), path + ".part") && client.rename(path + ".part", path))
        << client.getLastError();
    EXPECT_EQ(client.sizeOf(path), content.size());
    EXPECT_EQ(contentOf(home + "/in/deep [e]r/café #1%41.pdf"), content);

    writeFile(home + "/in/._companion");
    const auto tree = client.listTree("/in");
    ASSERT_TRUE(tree) << client.getLastError();
    // The tree holds folders as well as files, with full paths and hidden names, but not the
    // folder that was asked for.
    EXPECT_EQ(tree->keys(), (QStringList{"/in/._companion", "/in/deep [e]r", path}));
    EXPECT_EQ(tree->value(path).size, content.size());
    EXPECT_EQ(client.statFile(path).value_or(FtpItem()).size, content.size());
    EXPECT_FALSE(client.statFile("/in/missing") || client.listTree("/in/missing"));
    // "Missing" is an answer of the server and counts as a refusal, unlike a broken connection.
    EXPECT_TRUE(client.wasRefused());
    EXPECT_TRUE(client.isFileExists(path));
    EXPECT_FALSE(client.isFileExists("/in/other.pdf"));
    EXPECT_TRUE(client.isDirExists(FtpManager::childPath(client.requestAbsoluteRemotePath(), "in")));

    ASSERT_TRUE(client.get(path, local.filePath("b.pdf"))) << client.getLastError();
    // b.pdf exists by now. This fetch has to fail and leave its content alone, as the next line
    // checks.
    EXPECT_FALSE(client.get("/in/._companion", local.filePath("b.pdf")));
    EXPECT_EQ(contentOf(local.filePath("b.pdf")), content);
    EXPECT_FALSE(client.get("/in/missing", local.filePath("c.pdf")));
    // A failed fetch leaves no empty file behind.
    EXPECT_FALSE(QFile::exists(local.filePath("c.pdf")));

    // With true as the second argument an existing folder is emptied, hidden files included, and
    // the folder itself remains.
    EXPECT_TRUE(client.checkAndMakeDir("/in", true, &existed));
    EXPECT_TRUE(existed && QDir(home + "/in").isEmpty(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot));
    EXPECT_TRUE(client.removeTree("/in"));
    EXPECT_FALSE(QFileInfo::exists(home + "/in"));
}

INSTANTIATE_TEST_SUITE_P(Servers, FtpRoute, testing::ValuesIn(routes), [](const auto &info) { return info.param.name; });

TEST_F(FtpRoute, ReceivesFromAServerThatAllowsFewCommands)
{
    writeFile(home + "/in/a.pdf", "plates");
    // The list has neither SIZE, MDTM, EPSV nor MLSD, so the client has to manage with PASV and
    // LIST and must not take a refused command for a failure.
    logIn("vsftpd", {"commands=USER,PASS,PWD,CWD,TYPE,PASV,LIST,RETR,DELE,QUIT"});
    const auto tree = client.listTree("/in");
    ASSERT_TRUE(tree) << client.getLastError();
    EXPECT_EQ(tree->keys(), QStringList{"/in/a.pdf"});
    EXPECT_TRUE(client.get("/in/a.pdf", local.filePath("a.pdf"))) << client.getLastError();
    EXPECT_EQ(contentOf(local.filePath("a.pdf")), "plates");
}

TEST_F(FtpRoute, MakesAFolderInOneThatAnotherClientMakesAtTheSameTime)
{
    logIn("old");
    EXPECT_TRUE(client.checkAndMakeDir("/contested/own")) << client.getLastError();
}

TEST_F(FtpRoute, ActiveModeRecoversFromAMissedDataConnection)
{
    client.setPassive(false);
    logIn("old");
    // Each name stands for another way in which the data connection goes wrong. The fetch must
    // still end with the whole file.
    for (const QString name : {"never connects", "done too early", "replies together"}) {
        writeFile(home + '/' + name, "plates");
        EXPECT_TRUE(client.get('/' + name, local.filePath(name))) << name << ": " << client.getLastError();
        EXPECT_EQ(contentOf(local.filePath(name)), "plates") << name;
    }
}

TEST_F(FtpRoute, ActiveModeRecoversFromASessionThatTheServerStopsPolling)
{
    writeFile(local.filePath("a.pdf"), "plates");
    client.setPassive(false);
    // The command also serves as the name of the file, so no round meets a file left by another.
    // Each round starts a new server, and the same client logs in again.
    for (const QString command : {"PASS", "STOR", "RETR"}) {
        SCOPED_TRACE(qPrintable(command));
        logIn("pyftpdlib", {"deaf_after=" + command});
        EXPECT_TRUE(client.store(diskPath(local.filePath("a.pdf")), command)) << client.getLastError();
        EXPECT_TRUE(client.get(command, local.filePath(command))) << client.getLastError();
        EXPECT_EQ(contentOf(local.filePath(command)), "plates");
    }
}

TEST_F(FtpRoute, ActiveModeFetchesManyFilesInARow)
{
    client.setPassive(false);
    logIn("pyftpdlib");
    writeFile(home + "/small.pdf");
    // Each transfer in active mode needs a data connection of its own, so whatever is not given
    // back adds up over 500 rounds. The first failure ends the loop.
    for (int i = 0; i < 500; ++i) {
        ASSERT_TRUE(client.get("small.pdf", local.filePath(QString::number(i)))) << i << ": " << client.getLastError();
        ASSERT_EQ(contentOf(local.filePath(QString::number(i))), "content");
    }
}

TEST_F(FtpManagerTest, InActiveModeAStrangerWhoIsQuickerThanTheServerGetsNothing)
{
    const TestServer server("ftp/ftp_server.py", {root.path(), "raced"});
    Client client(server);
    // In active mode the client listens and the server connects to it, so somebody else could be
    // first at the open port. The file must still go whole to the server.
    client.setPassive(false);
    writeFile(root.filePath("a.pdf"), "plates");
    EXPECT_TRUE(client.store(diskPath(root.filePath("a.pdf")), "/a.pdf")) << client.getLastError();
    EXPECT_EQ(contentOf(home + "/a.pdf"), "plates");
}

TEST_F(FtpRoute, AListingWithAnUnreadableEntryFails)
{
    logIn("old");
    writeFile(home + "/job/a.pdf");
    writeFile(home + "/job/odd date");
    // One line that cannot be read makes the whole listing fail. Leaving it out would make the
    // folder look complete without that file, so the error names the entry instead.
    EXPECT_FALSE(client.listTree("/job"));
    EXPECT_TRUE(client.getLastError().endsWith("odd date")) << client.getLastError();
}

TEST_F(FtpRoute, ANameWithALineBreakDoesNotHideTheOthers)
{
    logIn("old");
    writeFile(home + "/a.pdf");
    // In a listing this name spreads over two lines. Neither half may appear as a file.
    writeFile(home + "/new\nline 1 2 3 4.pdf");
    writeFile(home + "/z.pdf");
    QList<FtpItem> items;
    ASSERT_TRUE(client.listDir("/", items)) << client.getLastError();
    // The listing succeeds with the two intact names, and this flag is the only sign that
    // something is missing from it.
    EXPECT_TRUE(client.isListingCut());
    ASSERT_EQ(items.size(), 2);
    EXPECT_EQ(items.first().name + items.last().name, "a.pdfz.pdf");
}

TEST_F(FtpRoute, ANameCannotAddEntriesToAListing)
{
    // What follows the line break looks like an entry for z.pdf with a size of 3, in the first two
    // names in the form of MLSD and in the third in that of LIST. The fourth name differs from the
    // real z.pdf only by a carriage return and holds one byte. Only the real file, with the 6
    // bytes of "plates", may come through.
    writeFile(home + "/a\rtype=file;size=3;modify=20200101000000; z.pdf");
    writeFile(home + "/a\ntype=file;size=3;modify=20200101000000; z.pdf");
    writeFile(home + "/b\r-rw-r--r-- 1 anna press 3 Jan 12  2020 z.pdf");
    writeFile(home + "/z.pdf\r", "x");
    writeFile(home + "/z.pdf", "plates");
    for (const char *kind : {"pyftpdlib", "vsftpd"}) {
        logIn(kind);
        QList<FtpItem> items;
        ASSERT_TRUE(client.listDir("/", items)) << client.getLastError();
        EXPECT_TRUE(client.isListingCut());
        ASSERT_EQ(items.size(), 1) << kind;
        EXPECT_EQ(items.first().size, 6);
    }
}

TEST_F(FtpManagerTest, AListingWithoutEndDoesNotTakeTheMemory)
{
    const TestServer server("ftp/ftp_server.py", {root.path()});
    Client client(server);
    QDir().mkpath(home + "/without end");
    QList<FtpItem> items;
    EXPECT_FALSE(client.listDir("without end", items));
    // The client gives up by itself here. That counts as a refusal, not as a lost connection.
    EXPECT_TRUE(client.wasRefused()) << client.getLastError();
    EXPECT_FALSE(client.listTree("/long names"));
    EXPECT_TRUE(client.wasRefused()) << client.getLastError();
}

TEST_F(FtpManagerTest, NoMoreIsReceivedThanWasAnnounced)
{
    const TestServer server("ftp/ftp_server.py", {root.path()});
    Client client(server);
    writeFile(home + "/endless");
    // The last argument is the size that was announced. Once more arrives the fetch fails, and the
    // part that was already received is removed.
    EXPECT_FALSE(client.get("endless", root.filePath("a"), 5));
    EXPECT_TRUE(client.hasSentTooMuch());
    EXPECT_FALSE(QFile::exists(root.filePath("a")));
}

TEST_F(FtpManagerTest, WhatIsFetchedLeavesTheFlowsTheirSpace)
{
    const TestServer server("ftp/ftp_server.py", {root.path()});
    Client client(server);
    writeFile(home + "/a", "x");
    // Begins only after the file on the server is written and lasts until the end of the test.
    const DiskShortage shortage;
    // The space is checked for an announced size, even a single byte, and also when the size is
    // unknown.
    for (const qint64 announced : {qint64(1), FtpItem::unknownSize}) {
        EXPECT_FALSE(client.get("a", root.filePath("a"), announced));
        EXPECT_TRUE(client.getLastError().endsWith("There is not enough free disk space")) << client.getLastError();
        EXPECT_FALSE(QFile::exists(root.filePath("a")));
    }
}

TEST_F(FtpManagerTest, ARefusalIsSeenAlsoAfterTheConnectionWasLost)
{
    const TestServer server("ftp/ftp_server.py", {root.path()});
    Client client(server);
    writeFile(home + "/endless");
    writeFile(home + "/a.pdf", "plates");
    // Two slashes lead from the top of the server, a single one from the folder of the login:
    // //home/anna/a.pdf and /a.pdf are the same file. The endless file cannot be read to its end,
    // yet it is already known to be another one.
    EXPECT_EQ(client.compare(diskPath(home + "/a.pdf"), "//home/anna/endless"), FtpLikeness::Other);
    EXPECT_EQ(client.compare(diskPath(home + "/a.pdf"), "//home/anna/a.pdf"), FtpLikeness::Whole);
    EXPECT_FALSE(client.del("//home/anna/missing"));
    EXPECT_TRUE(client.wasRefused());
}

TEST_F(FtpManagerTest, OfAFileThatCannotBeReadOnlyThatIsSaid)
{
    const TestServer server("ftp/ftp_server.py", {root.path()});
    Client client(server);
    writeFile(home + "/a.pdf");
    const char *const brokenFile = "/sys/class/net/lo/speed"; // It has a size, and each attempt to read it fails.
    // No value means that the comparison could not be made. Other would claim that the files
    // differ.
    EXPECT_EQ(client.compare(brokenFile, "//home/anna/a.pdf"), std::nullopt);
    EXPECT_FALSE(client.store(brokenFile, "//home/anna/b.pdf"));
    // The error names the local file, so the fault is not looked for at the server.
    EXPECT_TRUE(client.getLastError().contains(brokenFile)) << client.getLastError();
}

TEST_F(FtpManagerTest, ALostConnectionIsNoRefusal)
{
    const TestServer server("ftp/ftp_server.py", {root.path(), "old", "falters"});
    Client client(server);
    writeFile(home + "/a.pdf");
    EXPECT_FALSE(client.get("a.pdf", root.filePath("a.pdf")));
    // Nothing was refused, so a caller may try again.
    EXPECT_FALSE(client.wasRefused()) << client.getLastError();
    // The same client works again without another login by the test.
    EXPECT_TRUE(client.get("a.pdf", root.filePath("a.pdf"))) << client.getLastError();
}

TEST_F(FtpRoute, TellsWhatAServerWithAFullDiskSays)
{
    logIn("old");
    // 20 << 20 are 20 MiB, which the server does not take in full.
    writeFile(local.filePath("too large.tif"), QByteArray(20 << 20, 'x'));
    EXPECT_FALSE(client.store(diskPath(local.filePath("too large.tif")), "/too large.tif"));
    // The server's own words have to reach the user, not just the fact that the upload broke off.
    EXPECT_TRUE(client.getLastError().contains("(452 disk full)")) << client.getLastError();
}

TEST_F(FtpRoute, TellsWhyAServerBreaksOffADownload)
{
    logIn("old");
    writeFile(home + "/on a broken disk", QByteArray(1 << 20, 'x'));
    EXPECT_FALSE(client.get("on a broken disk", local.filePath("a.tif")));
    EXPECT_TRUE(client.getLastError().contains("(551 Input/output error)")) << client.getLastError();
    // The file cannot be read to its end, so there is no verdict about it, neither Whole nor
    // Other.
    EXPECT_EQ(client.compare(diskPath(home + "/on a broken disk"), "on a broken disk"), std::nullopt);
}

TEST_F(FtpManagerTest, OnWindowsAFileExistsInAnyCase)
{
    writeFile(home + "/Flyer.PDF");
    const TestServer windows("ftp/ftp_server.py", {root.path(), "windows"});
    const TestServer other("ftp/ftp_server.py", {root.path()});
    // Both servers show the same folder, in which the file is called Flyer.PDF. Only the kind of
    // server decides whether another spelling counts as the same name.
    EXPECT_TRUE(Client(windows).isFileExists("/flyer.pdf"));
    EXPECT_FALSE(Client(other).isFileExists("/flyer.pdf"));
}

TEST_F(FtpManagerTest, NamesKeepTheirLetters)
{
    for (const char *kind : {"windows", "old", "strict"}) {
        const TestServer server("ftp/ftp_server.py", {root.path(), kind});
        FtpManager client;
        // Comes before the login, and each kind of server has to end up with the same name on its
        // disk whatever it makes of the request.
        client.askForUtf8(true);
        ASSERT_TRUE(client.connectToHost("127.0.0.1", server.port) && client.login("anna", "secret")) << client.getLastError();
        // The session breaks here, so the name below is sent in a later one, where the letters
        // have to be right as well.
        EXPECT_FALSE(client.isDirExists("breaks off"));
        ASSERT_TRUE(client.store(diskPath("/etc/hostname"), remoteName("café.pdf"))) << client.getLastError();
        // The name on the disk has a real é. Removing the file also makes sure that the next kind
        // cannot pass with this one.
        EXPECT_TRUE(QFile::remove(home + "/café.pdf")) << kind;
    }
}

TEST_F(FtpManagerTest, TellsAMissingFileFromOneThatMayNotBeRenamed)
{
    const TestServer server("ftp/ftp_server.py", {root.path()});
    // The file does not exist, and that alone is no sign that renaming is forbidden. In /dropbox
    // below the same question has to be answered with no.
    EXPECT_TRUE(Client(server).mayRename("/missing.part"));

    writeFile(home + "/left.part");
    Client client(server);
    // Asking must not move the file: del() still finds it under its old name.
    EXPECT_TRUE(client.mayRename("/left.part") && client.del("/left.part"));
    EXPECT_FALSE(Client(server).mayRename("/dropbox/missing.part"));
}

TEST_F(FtpManagerTest, SaysThatAFileMayHaveArrivedWhenItWasFetchedBeforeTheAnswerCame)
{
    const TestServer server("ftp/ftp_server.py", {root.path()});
    Client client(server);
    writeFile(home + "/a.part");
    // Without an answer and without a file at the destination the client cannot know whether the
    // rename worked. It reports a failure but says that the file may be there, because sending it
    // again could deliver it twice.
    EXPECT_FALSE(client.rename("/a.part", "/fetched at once.pdf"));
    EXPECT_TRUE(client.getLastError().contains("may have arrived")) << client.getLastError();
}

TEST_F(FtpManagerTest, AFolderCanBeginWithATilde)
{
    const TestServer server("ftp/ftp_server.py", {root.path()});
    Client client(server);
    // A leading tilde often means somebody's home folder. Here it is an ordinary letter of a name,
    // for fetching as well as for removing.
    writeFile(home + "/~job/a.pdf", "content");
    EXPECT_TRUE(client.get("/~job/a.pdf", root.filePath("a.pdf"))) << client.getLastError();
    EXPECT_TRUE(client.removeTree("/~job")) << client.getLastError();
}

TEST_F(FtpManagerTest, AFileCanExistWithoutBeingListed)
{
    writeFile(home + "/a.pdf");
    writeFile(home + "/b.pdf");
    const TestServer server("ftp/ftp_server.py", {root.path(), "cuts"});
    Client client(server);
    // A listing that was cut off proves nothing about a missing name, so the file has to be found
    // in another way. For the whole tree there is none, and listTree() has to fail.
    EXPECT_TRUE(client.isFileExists("/b.pdf"));
    EXPECT_FALSE(client.isFileExists("/c.pdf"));
    EXPECT_FALSE(client.listTree("/")) << "as if it were whole";
}

TEST_F(FtpManagerTest, AWholeFileCountsEvenIfTheServerNeverConfirmsIt)
{
    const TestServer server("ftp/ftp_server.py", {root.path(), "old"});
    Client client(server);
    QTemporaryDir local;
    QDir(home).mkdir("in");
    QDir(home).mkdir("deep");
    writeFile(local.filePath("unanswered.pdf"), "plates");
    // The first path starts at the folder of the login, the second at the top of the server. Both
    // lead into the home folder made above.
    for (const QString folder : {"/in", "//home/anna/deep"}) {
        const QString remote = folder + "/unanswered.pdf";
        // The upload counts as done although no confirmation comes, because the whole file has
        // arrived.
        EXPECT_TRUE(client.store(diskPath(local.filePath("unanswered.pdf")), remote)) << client.getLastError();
        EXPECT_TRUE(client.isFileExists(remote));
        EXPECT_TRUE(client.get(remote, local.filePath("back.pdf"))) << client.getLastError();
        EXPECT_EQ(contentOf(local.filePath("back.pdf")), "plates");
        // The next round would otherwise find the file of this one.
        QFile::remove(local.filePath("back.pdf"));
    }
}

TEST_F(FtpManagerTest, RefusesWhatLeadsElsewhere)
{
    const TestServer server("ftp/ftp_server.py", {root.path()});
    Client client(server);
    writeFile(home + "/keep", "x");
    // An empty path, the top folder and paths that climb out of it must never be removed as a
    // tree. A line break ends a command in FTP, so the last name would send DELE keep as a command
    // of its own.
    for (const char *folder : {"", "/", "//", "/..", "in/../..", "a\r\nDELE keep"})
        EXPECT_FALSE(client.removeTree(folder)) << folder;
    EXPECT_FALSE(client.store(diskPath(home + "/keep"), "a\nDELE keep") || client.rename("keep", "a\r\nDELE keep"));
    EXPECT_TRUE(QFileInfo::exists(home + "/keep"));
    // Names from a listing become parts of local and remote paths, so one that contains a way
    // upwards makes the entry invalid.
    EXPECT_FALSE(parseMlsdLine("type=file; ../../etc/passwd"));
    EXPECT_FALSE(parseListLine("-rw-r--r-- 1 a b 1 May 2 10:15 .."));
}

TEST_F(FtpManagerTest, WaitsForAPlaceOnAFullServer)
{
    const TestServer server("ftp/ftp_server.py", {root.path(), "full"});
    FtpManager client;
    // The test asks once. Waiting and trying again happen inside the client.
    EXPECT_TRUE(client.connectToHost("127.0.0.1", server.port) && client.login("anna", "secret")) << client.getLastError();
}

TEST_F(FtpManagerTest, SaysWhyALoginFailedButNotThePassword)
{
    const TestServer server("ftp/ftp_server.py", {root.path()});
    FtpManager client;
    EXPECT_TRUE(client.connectToHost("127.0.0.1", server.port));
    EXPECT_TRUE(client.login("anna ", "secret")) << "nobody sees the blank behind a name that was pasted";
    EXPECT_FALSE(client.login("anna", "hunter2"));
    // The text is compared in full, so the password cannot slip in anywhere.
    EXPECT_EQ(client.getLastError().trimmed(), "The server refuses this user name or password (530 wrong login)");
    EXPECT_TRUE(client.hasAnswered());
    // Nothing is expected to listen on port 1, so the login below has no server to talk to, and
    // hasAnswered() has to forget the answer of the session before.
    EXPECT_FALSE(client.connectToHost("127.0.0.1", 1));
    EXPECT_FALSE(client.login("anna", "secret"));
    EXPECT_FALSE(client.hasAnswered());
    // Cut to 16 bits, this number would be the port of the running server again, and the login
    // would succeed.
    client.setHost("127.0.0.1", server.port + 65536);
    EXPECT_FALSE(client.login("anna", "secret")) << "that is no port";
}

TEST_F(FtpManagerTest, SaysWhyTheServerEndsASession)
{
    const TestServer server("ftp/ftp_server.py", {root.path()});
    Client client(server);
    EXPECT_FALSE(client.isDirExists("/overcrowded"));
    // The reason that came with the 421 is kept. A plain "connection lost" or a timeout would hide
    // that the server is overcrowded.
    EXPECT_EQ(client.getLastError(), "The server has closed the connection (421 Too many connections)");
    EXPECT_FALSE(client.hasTimedOut());
}

TEST_F(FtpManagerTest, ARunningTransferIsAbortedFromAnotherThread)
{
    const TestServer server("ftp/ftp_server.py", {root.path()});
    Client client(server);
    writeFile(home + "/endless", QByteArray(1000000, 'x'));
    QTemporaryDir local;
    // Waits until the local file appears, so that the abort meets a running transfer. The thread
    // is declared last and therefore joined before the folder and the client are destroyed.
    std::jthread other([&] {
        EXPECT_TRUE(waitFor([&] { return QFile::exists(local.filePath("a")); }));
        client.abort();
    });
    EXPECT_FALSE(client.get("endless", local.filePath("a")));
    EXPECT_TRUE(client.isAborted());
    // Hidden files count too, in case the part received so far had such a name.
    EXPECT_TRUE(QDir(local.path()).isEmpty(QDir::Files | QDir::Hidden));
}

TEST(FtpListing, ReadsWhatServersPrint)
{
    // One blank separates the name, and further ones belong to it. A group can run into the size,
    // as in press4711. Feb 29 comes without a year and is valid only if a leap year is chosen for
    // it. A date inside a name stays part of the name. The size printed for a link is not taken
    // over as that of a file.
    const struct
    {
        const char *line;
        const char *name;
        bool isDir;
        qint64 size;
    } cases[] = {
        {"drwxr-xr-x   2 anna press     4096 May  2  2023 my folder", "my folder", true, 4096},
        {"-rw-r--r--   1 ftp      ftp        123 Jan 12 10:30  a.pdf", " a.pdf", false, 123},
        {"-rw-r--r--   1 ftp      ftp        123 Feb 29 10:30 leap.pdf", "leap.pdf", false, 123},
        {"-rw-r--r--   1 anna12 press4711 Jan 12 10:30 a.pdf", "a.pdf", false, 4711},
        {"-rw-r--r--   1 press 4711 2024-05-02 10:15 a.pdf", "a.pdf", false, 4711},
        {"-rw-r--r--   1 anna press 4711 Jan 12 10:30 2024-05-02 10:15 a.pdf", "2024-05-02 10:15 a.pdf", false, 4711},
        {"lrwxrwxrwx   1 0 0 5 Jan 12 10:30 in -> /data/in", "in", false, -1},
        {"05-02-24  10:15AM       <DIR>          Jobs", "Jobs", true, -1},
        {"05-02-2024  10:15PM            4711 a b.pdf", "a b.pdf", false, 4711},
        {"05-02-24  10:15AM                4711  a.pdf", " a.pdf", false, 4711},
        {"05-02-24  10:15AM       <DIR>           Jobs", " Jobs", true, -1},
    };
    for (const auto &c : cases) {
        const auto item = parseListLine(c.line);
        ASSERT_TRUE(item) << c.line;
        EXPECT_EQ(item->name, c.name);
        EXPECT_EQ(item->isDir, c.isDir);
        EXPECT_EQ(item->size, c.size);
        EXPECT_TRUE(item->modified.isValid());
    }
    // Fifteen minutes past midnight: 12 AM is hour 0.
    EXPECT_EQ(parseListLine("05-02-24  12:15AM  1 a.pdf")->modified.time(), QTime(0, 15));
    // The 11 belongs to the link and not to the file behind it. Upper and lower case make no
    // difference in these facts.
    for (const char *link : {"type=OS.unix=slink:/data/a.pdf;size=11; a.pdf", "Type=OS.UNIX=symlink;Size=11; a.pdf"})
        EXPECT_EQ(parseMlsdLine(link)->size, FtpItem::unknownSize) << link;
    const QByteArray permissions = "-rw-r--r-- 1 ";
    // Up to two million characters that could be divided into fields in very many ways. A parser
    // that tried them all would not come to an end in useful time.
    for (const char *piece : {"1", " ", "1 "})
        EXPECT_FALSE(parseListLine(permissions + QByteArray(piece).repeated(1'000'000))) << "and does not take minutes";
    for (const char *total : {"total 12", "Total of 3 files, 12 blocks"})
        EXPECT_FALSE(parseListLine(total) || isEntryLine(total)) << total;
    // These are entries in forms that the parser does not know. isEntryLine() has to recognize
    // them, so that a listing can fail instead of silently missing a file. The totals above are no
    // entries and may be skipped.
    for (const char *entry : {"02.05.2024  10:15    4711 a.pdf", "-rw-r--r-- 1 anna press 4711 2024-05-02  2025 a.pdf",
                              "- [RWCEAFMS] anna  214059 Oct 20 15:27 a.pdf", "+i8388621.48594,m825718503,r,s280,\ta.pdf"})
        EXPECT_TRUE(!parseListLine(entry) && isEntryLine(entry)) << entry;
}

TEST(FtpConnections, AreCountedForEachServer)
{
    setMostFtpConnections(1);
    Capacity &capacity = Capacity::instance();
    // Kept in a variable, so the only place stays taken while the next ones are asked for.
    Lease one = capacity.take({ftpConnectionTo("Press.example")});
    EXPECT_TRUE(one);
    // The same server in spite of the capital letter and the blank, so its single place is already
    // in use. Another server has a count of its own.
    EXPECT_FALSE(capacity.take({ftpConnectionTo("press.example ")}));
    EXPECT_TRUE(capacity.take({ftpConnectionTo("other.example")}));
    // Zero means no limit: the next connection is granted although the first is still held.
    setMostFtpConnections(0);
    EXPECT_TRUE(capacity.take({ftpConnectionTo("press.example")}));
}
