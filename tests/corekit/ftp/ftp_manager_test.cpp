#include "corekit/ftp/ftp_listing.h"
#include "corekit/ftp/ftp_manager.h"
#include "corekit/test_server.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include <thread>

using namespace ZECore;

namespace {

struct Client : FtpManager
{
    explicit Client(const TestServer &server)
    {
        const bool isIn = connectToHost("127.0.0.1", server.port) && login("anna", "secret");
        EXPECT_TRUE(isIn) << getLastError().toStdString();
    }
};

// What the name is on the wire: one character per byte.
QString remoteName(const char *utf8)
{
    return QString::fromLatin1(utf8);
}

class FtpManagerTest : public testing::TestWithParam<const char *>
{
protected:
    FtpManagerTest() { QDir().mkpath(home); }
    QTemporaryDir root;
    const QString home = root.filePath("home/anna");
};

} // namespace

TEST_P(FtpManagerTest, SendsListsFetchesAndRemoves)
{
    const TestServer server("ftp/ftp_server.py", {root.path(), GetParam()});
    Client client(server);
    client.setPassive(qstrcmp(GetParam(), "active") != 0);
    EXPECT_EQ(client.requestAbsoluteRemotePath(), "//home/anna");

    QTemporaryDir local;
    const QByteArray content = QByteArray(300000, 'x') + "\r\n\0 end";
    writeFile(local.filePath("a.pdf"), content);
    bool existed = true, created = false;
    EXPECT_TRUE(client.checkAndMakeDir("/in/deep er", false, &existed, &created));
    EXPECT_FALSE(existed);
    EXPECT_TRUE(created);
    QString path;
    ASSERT_TRUE(client.put(local.filePath("a.pdf"), "/in/deep er", remoteName("caf\xC3\xA9 #1%41.pdf"), path))
        << client.getLastError().toStdString();
    EXPECT_EQ(contentOf(home + "/in/deep er/caf\u00E9 #1%41.pdf"), content);

    QList<FtpItem> items;
    ASSERT_TRUE(client.listDir("in/deep er", items)) << client.getLastError().toStdString();
    ASSERT_EQ(items.size(), 1);
    EXPECT_EQ(items[0].name, remoteName("caf\xC3\xA9 #1%41.pdf"));
    EXPECT_EQ(items[0].size, content.size());
    EXPECT_LT(std::abs(items[0].modified.secsTo(QDateTime::currentDateTime())), 120);
    EXPECT_TRUE(client.isFileExists(path));
    EXPECT_FALSE(client.isFileExists("/in/other.pdf"));
    EXPECT_TRUE(client.isDirExists("//home/anna/in"));
    EXPECT_FALSE(client.isDirExists("/home"));

    QString fetched;
    ASSERT_TRUE(client.get(path, local.path(), fetched)) << client.getLastError().toStdString();
    EXPECT_EQ(fetched, local.path() + u"/café #1%41.pdf"_qs);
    EXPECT_EQ(contentOf(fetched), content);
    EXPECT_FALSE(client.get(path, local.path(), fetched));
    EXPECT_FALSE(client.get("/in/missing", local.path(), fetched));
    EXPECT_EQ(QDir(local.path()).entryList(QDir::Files | QDir::Hidden).size(), 2);

    EXPECT_TRUE(client.checkAndMakeDir("/in", true, &existed));
    EXPECT_TRUE(existed);
    EXPECT_TRUE(QDir(home + "/in").isEmpty());
    EXPECT_TRUE(client.removeTree("/in"));
    EXPECT_FALSE(QFileInfo::exists(home + "/in"));
}

INSTANTIATE_TEST_SUITE_P(Servers, FtpManagerTest, testing::Values("new", "old", "active"),
                         [](const auto &info) { return std::string(info.param); });

TEST_F(FtpManagerTest, RefusesWhatLeadsElsewhere)
{
    const TestServer server("ftp/ftp_server.py", {root.path()});
    Client client(server);
    writeFile(home + "/keep", "x");
    for (const char *folder : {"", "/", "//", "/..", "in/../..", "a\r\nDELE keep"})
        EXPECT_FALSE(client.removeTree(folder)) << folder;
    QString path;
    for (const char *name : {"", "..", "a/b", "a\nDELE keep"})
        EXPECT_FALSE(client.put(home + "/keep", "/", name, path)) << name;
    EXPECT_TRUE(QFileInfo::exists(home + "/keep"));
    EXPECT_FALSE(parseMlsdLine("type=file; ../../etc/passwd"));
    EXPECT_FALSE(parseListLine("-rw-r--r-- 1 a b 1 May 2 10:15 .."));
}

TEST_F(FtpManagerTest, SaysWhyALoginFailedButNotThePassword)
{
    const TestServer server("ftp/ftp_server.py", {root.path()});
    FtpManager client;
    EXPECT_TRUE(client.connectToHost("127.0.0.1", server.port));
    EXPECT_FALSE(client.login("anna", "hunter2"));
    EXPECT_TRUE(client.getLastError().contains("530")) << client.getLastError().toStdString();
    EXPECT_FALSE(client.getLastError().contains("hunter2"));
    EXPECT_FALSE(client.connectToHost("127.0.0.1", 1));
}

TEST_F(FtpManagerTest, ARunningTransferIsAbortedFromAnotherThread)
{
    const TestServer server("ftp/ftp_server.py", {root.path()});
    Client client(server);
    writeFile(home + "/endless", QByteArray(1000000, 'x'));
    QTemporaryDir local;
    const auto start = std::chrono::steady_clock::now();
    std::jthread other([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        client.abort();
    });
    QString path;
    EXPECT_FALSE(client.get("endless", local.path(), path));
    EXPECT_TRUE(client.isAborted());
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(4));
    EXPECT_TRUE(QDir(local.path()).isEmpty(QDir::Files | QDir::Hidden));
}

TEST(FtpListing, ReadsWhatServersPrint)
{
    const struct
    {
        const char *line, *name;
        bool isDir;
        qint64 size;
    } cases[] = {
        {"drwxr-xr-x   2 anna press     4096 May  2  2023 my folder", "my folder", true, 4096},
        {"-rw-r--r--   1 ftp      ftp        123 Jan 12 10:30  a.pdf", " a.pdf", false, 123},
        {"lrwxrwxrwx   1 0 0 5 Jan 12 10:30 in -> /data/in", "in", false, -1},
        {"05-02-24  10:15AM       <DIR>          Jobs", "Jobs", true, -1},
        {"05-02-2024  10:15PM            4711 a b.pdf", "a b.pdf", false, 4711},
    };
    for (const auto &c : cases) {
        const auto item = parseListLine(c.line);
        ASSERT_TRUE(item) << c.line;
        EXPECT_EQ(item->name, c.name);
        EXPECT_EQ(item->isDir, c.isDir);
        EXPECT_EQ(item->size, c.size);
        EXPECT_TRUE(item->modified.isValid());
    }
    EXPECT_EQ(parseListLine("05-02-24  12:15AM  1 a.pdf")->modified.time(), QTime(0, 15));
    EXPECT_FALSE(parseListLine("total 12"));
}

TEST(FtpServersAcquisition, CountsConnectionsPerServer)
{
    auto &servers = FtpServersAcquisition::instance();
    servers.setMaxConnections(1);
    Lease one = servers.acquire("Press.example");
    EXPECT_TRUE(one);
    EXPECT_FALSE(servers.acquire("press.example"));
    EXPECT_TRUE(servers.acquire("other.example"));
    one.release();
    EXPECT_TRUE(servers.acquire("press.example"));
    FtpServersAcquisition::finalize();
}
