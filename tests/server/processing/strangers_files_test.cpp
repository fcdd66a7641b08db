#include "server/support/flow_bench.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QElapsedTimer>

#include <csignal>
#include <fcntl.h>
#include <unistd.h>

#include <vector>

class StrangersFilesInFlow : public testing::Test, protected FlowBench
{
};

// The kernel lets a reader wait for 45 seconds, and a flow packs three small jobs of one owner at a time.
TEST_F(StrangersFilesInFlow, LeasesOnThreeJobsDelayNoOther)
{
    constexpr uid_t stranger = 65534;
    if (::geteuid() != 0)
        GTEST_SKIP() << "Only root can make a file that belongs to another user.";
    const auto drop = [&](const char *name) {
        writeFile(server.root() + name);
        ASSERT_EQ(::chown(QFile::encodeName(server.root() + name), stranger, stranger), 0);
        ASSERT_TRUE(QFile::rename(server.root() + name, in() + name));
    };
    const auto held = maker.flow().getIncomingConnections(build("Compress").getId()).first();
    setFields(held, {{"Name", "Held"}, {"Hold", "Yes"}});
    maker.connect(maker.flow().getFlowObject(held.sourceId()), maker.folder("Copies", server.root() + "/copies"));
    start();
    for (const char *name : {"/a.txt", "/b.txt", "/c.txt"})
        drop(name);
    ASSERT_TRUE(waitFor([&] { return QDir(server.root() + "/copies").entryList({"_*"}).size() == 3; }));
    ASSERT_TRUE(server.stop());
    // A file that had a lease before would not come in.
    std::vector<int> leased;
    for (const QString &job : QDir(in()).entryList({"_*"})) {
        const QByteArray path = QFile::encodeName(in() + '/' + job);
        ASSERT_EQ(::chown(path, stranger, stranger), 0);
        leased.push_back(::open(path, O_RDONLY | O_CLOEXEC));
        // The signal that asks for the lease is ignored.
        ASSERT_EQ(::fcntl(leased.back(), F_SETSIG, SIGURG), 0);
        // The kernel may still have to forget the server that has watched the file.
        ASSERT_TRUE(waitFor([&] { return ::fcntl(leased.back(), F_SETLEASE, F_WRLCK) == 0; }));
    }
    ASSERT_EQ(leased.size(), 3u);
    ASSERT_TRUE(changeStoredFlow(server.dataFolder("flows/Flow_1.xml"), "Held", {{"Hold", "No"}}));
    QElapsedTimer time;
    time.start();
    ASSERT_TRUE(server.start());
    drop("/d.txt");
    expectResults({"d.txt.zip"});
    EXPECT_LT(time.elapsed(), 30'000);
    for (const int file : leased)
        ::close(file);
}
