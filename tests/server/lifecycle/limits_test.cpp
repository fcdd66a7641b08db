// What the system withholds from the server for a while.
#include "corekit/values/value_document.h"
#include "platform/process.h"
#include "server/support/flow_bench.h"
#include "server/support/flow_maker.h"
#include "server/support/numbered_jobs.h"
#include "server/support/server_process.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>

#include <sys/resource.h>
#include <thread>
#include <unistd.h>

namespace {

// Enough for all but the stack of a new thread, which takes 8 MB.
constexpr qint64 lessThanStack = 8'000'000;

// The first number in statm is the size in pages: 50,000 pages of 4096 bytes make 204,800,000
// bytes. The result is 0 when the process is gone.
qint64 addressSpaceOf(qint64 process)
{
    QFile file(QStringLiteral("/proc/%1/statm").arg(process));
    return file.open(QIODevice::ReadOnly) ? file.readAll().split(' ').first().toLongLong() * ::sysconf(_SC_PAGESIZE) : 0;
}

// Only the soft limit is lowered. With the hard one at infinity, a later call can raise the soft
// limit again without special rights.
void limitAddressSpace(qint64 process, rlim_t bytes)
{
    const rlimit limit{bytes, RLIM_INFINITY};
    ASSERT_EQ(::prlimit(pid_t(process), RLIMIT_AS, &limit, nullptr), 0);
}

// A start goes on for a moment when the server answers already.
void leaveNoRoomForThreads(qint64 process)
{
    // The size must be the same twice, 300 milliseconds apart. If threads of the start were still
    // to come, the limit would hit them instead of those that the test is about.
    const auto rests = [&] {
        const qint64 before = addressSpaceOf(process);
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        return addressSpaceOf(process) == before;
    };
    ASSERT_TRUE(waitFor(rests));
    // A stack of 8 MiB takes 8,388,608 bytes and no longer fits into the 8,000,000 that are left,
    // while small allocations still do.
    limitAddressSpace(process, rlim_t(addressSpaceOf(process) + lessThanStack));
}

// Runners of other servers on the machine have the same name. The root folder in the environment
// tells which ones belong to this server.
void killScriptRunnersOf(const ServerProcess &server)
{
    for (const ProcessRef &runner : SystemProcess::find("NevaroScriptRunner"))
        if (contentOf(QStringLiteral("/proc/%1/environ").arg(runner.pid)).contains(server.root().toUtf8()))
            SystemProcess::kill(runner);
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
    // One job must have passed before the limit is set, or a flow that never worked would look
    // like one that lacks threads.
    ASSERT_TRUE(waitFor([&] { return filesIn(path("out")).size() == 1 && server.answers(); }));

    leaveNoRoomForThreads(server.processId());
    dropJobs(path("in"), 1, 30);
    // The server has to take up the jobs while threads are lacking. If the limit were lifted
    // earlier, they might never meet it.
    EXPECT_TRUE(waitFor([&] { return QDir(path("in")).entryList({"job*"}).isEmpty(); }));
    limitAddressSpace(server.processId(), RLIM_INFINITY);
    EXPECT_TRUE(waitFor([&] { return filesIn(path("out")).size() == 30; }));
    expectEachJobOnce(path("out"), 30);
}

TEST(Limits, AFileBeyondTheSizeLimitEndsOnlyItsJob)
{
    // Without compression the packed file is about as large as its 20,000,000 bytes and passes the
    // limit of 10,000,000. Compressed, that many equal bytes would stay far below it.
    constexpr int size = 20'000'000;
    FlowBench bench;
    bench.build("Compress", {{"CompressionLevel", "No"}});
    bench.start();
    ASSERT_TRUE(waitFor([&] { return bench.server.answers(); }));
    const rlimit limit{size / 2, RLIM_INFINITY};
    // The limit holds for the server process alone, so the test can still write the large file
    // itself. A write beyond it raises SIGXFSZ, which ends a process that neither handles nor
    // ignores it.
    ASSERT_EQ(::prlimit(pid_t(bench.server.processId()), RLIMIT_FSIZE, &limit, nullptr), 0);
    writeFile(bench.in() + "/large.pdf", QByteArray(size, 'x'));
    writeFile(bench.in() + "/small.pdf");
    bench.expectResults({"small.pdf.zip"});
    EXPECT_TRUE(waitFor([&] { return bench.problemFiles().size() == 1; }));
}

// The limit goes with the process it was set for, so the second start has threads again. The log
// is searched after that start, to include what it may say about the stop before.
TEST(Limits, AServerWithoutFurtherThreadsStopsInGoodOrder)
{
    ServerProcess server;
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(waitFor([&] { return server.answers(); }));
    leaveNoRoomForThreads(server.processId());
    ASSERT_TRUE(server.stop());
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(waitFor([&] { return server.answers(); }));
    ASSERT_TRUE(server.stop());
    EXPECT_FALSE(server.logHolds("not properly finalized"));
}

// The job would fail anyway, but as long as something is lacking, nobody can tell.
TEST(Limits, AFailedJobIsTriedAgainWhereFileHandlesOrTheTemporaryFolderWereLacking)
{
    FlowBench bench;
    bench.build("Compress");
    bench.start();
    // The link leads nowhere, which makes the job unfit. The folder is put together elsewhere and
    // renamed into place in one step, so the server can't see it without its link.
    const auto dropUnfitJob = [&](const QString &name) {
        const QString job = bench.server.root() + '/' + name;
        ASSERT_TRUE(QDir().mkdir(job) && QFile::link("nowhere", job + "/link") && QDir().rename(job, bench.in() + '/' + name));
    };
    writeFile(bench.in() + "/a.txt");
    bench.expectResults({"a.txt.zip"});
    const QString temporary = bench.server.dataFolder("temp");
    ASSERT_TRUE(QDir().rename(temporary, temporary + " is away"));
    // A plain file now has the name of the temporary folder, so the folder can't simply be made
    // anew.
    writeFile(temporary);
    dropUnfitJob("b");
    const QString message = bench.dashboardItem().attribute("Message");
    EXPECT_TRUE(message.contains("can't be created")) << message;
    ASSERT_TRUE(QFile::remove(temporary) && QDir().rename(temporary + " is away", temporary));

    const pid_t process = pid_t(bench.server.processId());
    const auto handles = rlim_t(QDir(QStringLiteral("/proc/%1/fd").arg(process)).count());
    // If 40 entries are listed, the limit becomes 60. The server can go on, but soon runs out when
    // it works on a job.
    const rlimit limit{handles + 20, 1024};
    ASSERT_EQ(::prlimit(process, RLIMIT_NOFILE, &limit, nullptr), 0);
    dropUnfitJob("c");
    EXPECT_TRUE(waitFor([&] { return bench.server.logHolds("The system allows no further open files"); }));
    // Neither "b" nor "c" may have been given up, though both are unfit.
    EXPECT_EQ(bench.problemFiles().join(' '), "");
}

TEST(Limits, AJobWaitsWhenTheScriptOfAFilterIsKilledOrNeverEnds)
{
    FlowBench bench;
    const ZECore::FlowObject in = bench.maker.folder("In", bench.in());
    const QString script = ZECore::XMLValueProcessor::generateXMLValue("scriptexp", {"while (true);"});
    setFields(bench.maker.connect(in, bench.maker.folder("Approve", bench.server.root() + "/approve")),
              {{"IncludeMask", script}});
    setFields(bench.maker.connect(in, bench.maker.folder("Print", bench.out())), {{"IncludeMask", "All Other Files"}});
    writeFile(bench.in() + "/proof.pdf");
    bench.start();
    EXPECT_TRUE(waitFor([&] {
        // Killed in each round of the wait, because the server may start another runner for the
        // same script.
        killScriptRunnersOf(bench.server);
        return !bench.dashboard().children.empty();
    }));
    // From here on the runners are left alone, so the script really never ends. The file must stay
    // where it is and not pass to the connection for all other files.
    EXPECT_TRUE(bench.retry(bench.dashboardItem().attribute("ID")));
    EXPECT_EQ(bench.dashboardItem().name, "Process");
    EXPECT_EQ(filesIn(bench.in()).size(), 1);
}
