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
    build("Compress");
    std::vector<int> leased;
    const auto drop = [&](const char *name) {
        writeFile(in() + name);
        const QByteArray path = QFile::encodeName(in() + name);
        EXPECT_EQ(::chown(path, stranger, stranger), 0);
        return path;
    };
    for (const char *name : {"/a.txt", "/b.txt", "/c.txt"}) {
        leased.push_back(::open(drop(name), O_RDONLY | O_CLOEXEC));
        // The signal that asks for the lease is ignored.
        ASSERT_EQ(::fcntl(leased.back(), F_SETSIG, SIGURG), 0);
        ASSERT_EQ(::fcntl(leased.back(), F_SETLEASE, F_WRLCK), 0);
    }
    start();
    ASSERT_TRUE(waitFor([&] { return QDir(in()).entryList({"_*"}).size() == qsizetype(leased.size()); }));
    QElapsedTimer time;
    time.start();
    drop("/d.txt");
    expectResults({"d.txt.zip"});
    EXPECT_LT(time.elapsed(), 30'000);
    for (const int file : leased)
        ::close(file);
}
