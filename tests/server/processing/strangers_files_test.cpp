#include "server/support/flow_bench.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QElapsedTimer>

#include <csignal>
#include <fcntl.h>
#include <unistd.h>

class StrangersFilesInFlow : public testing::Test, protected FlowBench
{
};

// The kernel lets a reader wait for 45 seconds, and there is one slot for all that pack.
TEST_F(StrangersFilesInFlow, ALeaseOnOneJobDelaysNoOther)
{
    constexpr uid_t stranger = 65534;
    if (::geteuid() != 0)
        GTEST_SKIP() << "Only root can make a file that belongs to another user.";
    build("Compress");
    const QByteArray leased = QFile::encodeName(in() + "/a.txt");
    writeFile(in() + "/a.txt");
    writeFile(in() + "/b.txt");
    ASSERT_EQ(::chown(leased, stranger, stranger), 0);
    const int file = ::open(leased, O_RDONLY | O_CLOEXEC);
    // The signal that asks for the lease is ignored.
    ASSERT_EQ(::fcntl(file, F_SETSIG, SIGURG), 0);
    ASSERT_EQ(::fcntl(file, F_SETLEASE, F_WRLCK), 0);
    QElapsedTimer time;
    time.start();
    start();
    expectResults({"b.txt.zip"});
    EXPECT_LT(time.elapsed(), 30'000);
    ::close(file);
}
