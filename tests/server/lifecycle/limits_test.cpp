// What the system withholds from the server for a while.
#include "server/support/flow_maker.h"
#include "server/support/numbered_jobs.h"
#include "server/support/server_process.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>

#include <sys/resource.h>
#include <unistd.h>

namespace {

qint64 addressSpaceOf(qint64 process)
{
    QFile file(QStringLiteral("/proc/%1/statm").arg(process));
    return file.open(QIODevice::ReadOnly) ? file.readAll().split(' ').first().toLongLong() * ::sysconf(_SC_PAGESIZE) : 0;
}

void limitAddressSpace(qint64 process, rlim_t bytes)
{
    const rlimit limit{bytes, RLIM_INFINITY};
    ASSERT_EQ(::prlimit(pid_t(process), RLIMIT_AS, &limit, nullptr), 0);
}

} // namespace

TEST(Limits, JobsGoOnWhenTheSystemHasThreadsAgain)
{
    ServerProcess server;
    const auto path = [&](const char *name) { return server.root() + '/' + QLatin1StringView(name); };
    FlowMaker maker("1", "Shop");
    maker.connect(maker.folder("In", path("in")), maker.folder("Out", path("out")));
    ASSERT_TRUE(maker.save(server.dataFolder("flows")));
    server.reactivate("1");
    ASSERT_TRUE(server.start());
    dropJobs(path("in"), 0, 1);
    ASSERT_TRUE(waitFor([&] { return filesIn(path("out")).size() == 1; }));

    // Enough for all but the stack of a new thread.
    constexpr qint64 lessThanStack = 6 << 20;
    limitAddressSpace(server.processId(), rlim_t(addressSpaceOf(server.processId()) + lessThanStack));
    dropJobs(path("in"), 1, 30);
    EXPECT_TRUE(waitFor([&] { return QDir(path("in")).entryList({"job*"}).isEmpty(); }));
    limitAddressSpace(server.processId(), RLIM_INFINITY);
    EXPECT_TRUE(waitFor([&] { return filesIn(path("out")).size() == 30; }));
    expectEachJobOnce(path("out"), 30);
}
