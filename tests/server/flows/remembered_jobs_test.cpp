/*
 * Checks what the server still knows about jobs after a restart, a change of the flow or its
 * removal, and what it writes to its statistics. Each test builds a flow with the bench, drops a
 * file into the input folder and waits for a visible effect before the next step, because the
 * server works on its own in the meantime. No application runs behind the Application elements, so
 * a job stays in the folder before them until the test moves things on.
 */
#include "corekit/base/sqlite_file.h"
#include "server/support/designer_caller.h"
#include "server/support/flow_bench.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>

using namespace ZECore;
using namespace ostrelservice;

namespace {

class RememberedJobs : public testing::Test, protected FlowBench
{
};

} // namespace

TEST_F(RememberedJobs, AnApplicationsOutputKeepsItsJobStateOverARestart)
{
    const QString hotFolder = server.root() + "/hot";
    const QString doneFolder = server.root() + "/done";
    const FlowObject input = maker.folder("In", in());
    const FlowObject hot = maker.folder("Hot", hotFolder);
    const FlowObject application = maker.element("Application", "RIP");
    const FlowObject done = maker.folder("Done", doneFolder);
    setFields(input, {{"JobState", "ripping"}});
    maker.connect(input, hot);
    maker.connect(hot, application, "NoOp");
    maker.connect(application, done, "NoOp");
    maker.connect(done, maker.folder("Out", out()));
    writeFile(in() + "/a.ps");
    start();
    ASSERT_TRUE(waitFor([&] { return !QDir(hotFolder).isEmpty(); }));
    // The name the server gave the job in the hot folder. The output must keep it apart from the
    // extension, as it is the only link back to the job.
    const QString taken = QDir(hotFolder).entryList(QDir::Files).first();
    ASSERT_TRUE(server.stop());
    // The test plays the application here: it takes the input away while the server is down and
    // delivers the output after the restart. The state can then only come from what the server has
    // stored.
    ASSERT_TRUE(QFile::remove(hotFolder + '/' + taken));

    ASSERT_TRUE(server.start());
    ASSERT_TRUE(waitFor([&] { return server.answers(); }));
    writeFile(doneFolder + '/' + QString(taken).replace(".ps", ".pdf"));
    FilesPaneJobInfo info;
    EXPECT_TRUE(waitFor([&] {
        // While there is no result, value(0) gives an empty name and the path is just the folder,
        // so the wait goes on until a real job has a valid ticket.
        const std::string job = (out() + '/' + results().value(0)).toStdString();
        Designer{server}(soap_call_ostrelservice__GetJobInfo, job, std::vector<CustomColumn>(), info);
        return info.jobTicketIsValid;
    }));
    EXPECT_EQ(info.jobState, "ripping");
}

TEST_F(RememberedJobs, OriginalsAreReprocessedWhileAFlowThatIgnoresUpdatesRuns)
{
    const FlowObject input = maker.folder("In", in());
    setFields(input, {{"LeaveOriginals", "Yes"}, {"LeaveOriginalsIgnoreUpdates", "Yes"}});
    maker.connect(input, maker.folder("Out", out()));
    writeFile(in() + "/a.pdf");
    start();
    // The list may be cleared only after the first pass. Cleared earlier, it would not yet hold
    // the file, and the second result would never come.
    ASSERT_TRUE(waitFor([&] { return results().size() == 1; }));
    bool isCleared = false;
    Designer{server}(soap_call_ostrelservice__ClearLeaveOriginalsList, "1", input.getId().toStdString(), isCleared);
    EXPECT_TRUE(isCleared);
    // No new file was written, so the second result can only come from the original still lying in
    // the input folder.
    EXPECT_TRUE(waitFor([&] { return results().size() == 2; }));
}

TEST_F(RememberedJobs, AJobInTheFolderOfARemovedElementIsAProblemJob)
{
    const FlowObject hot = maker.element("Folder", "Hot");
    const FlowObject application = maker.element("Application", "RIP");
    maker.connect(maker.folder("In", in()), hot);
    maker.connect(hot, application, "NoOp");
    maker.connect(application, maker.folder("Out", out()), "NoOp");
    writeFile(in() + "/a.ps");
    start();
    // Hot was given no path of its own, so the server keeps its jobs in a folder under its backing
    // folder, named after the flow and the element.
    const QString hotFolder = server.dataFolder("backing") + "/Bench/automanaged/Hot";
    ASSERT_TRUE(waitFor([&] { return !QDir(hotFolder).isEmpty(); }));
    ASSERT_TRUE(server.stop());

    // Removed while the server is down and a job still lies in the folder, so the server finds a
    // job without an element when it starts.
    maker.flow().removeFlowObject(hot.getId());
    start();
    EXPECT_TRUE(waitFor([&] { return problemFiles().size() == 1; }));
}

TEST_F(RememberedJobs, ProblemJobsLeaveTheDashboardWithTheirFlow)
{
    build("Uncompress");
    writeFile(in() + "/broken.zip", "no archive");
    start();
    ASSERT_EQ(dashboardItem().attribute("Module"), "Uncompress");
    bool isDone = false;
    Designer{server}(soap_call_ostrelservice__StopFlow, "1", isDone);
    // Removal is tried again until it is reported as done, since the flow may still be stopping.
    ASSERT_TRUE(waitFor([&] {
        Designer{server}(soap_call_ostrelservice__RemoveFlow, "1", isDone);
        return isDone;
    }));
    EXPECT_TRUE(problemFiles().isEmpty());
    // An answer of the dashboard counts for a while.
    EXPECT_TRUE(waitFor([&] { return dashboard().children.empty(); })) << dashboard().toXml().constData();
}

TEST_F(RememberedJobs, StatisticsCountAJobOnceAndNoStateOfALastFolder)
{
    const FlowObject input = maker.folder("In", in());
    setFields(input, {{"JobState", "ripping"}, {"MiniStat", "Yes"}});
    // Two connections leave the input, so one job gives two results, yet it must count once for
    // In.
    for (const char *name : {"Out", "Copy"}) {
        const FlowObject last = maker.folder(name, out() + '/' + name);
        setFields(last, {{"JobState", "printed"}});
        maker.connect(input, last);
    }
    writeFile(in() + "/a.ps");
    start();
    ASSERT_TRUE(waitFor([&] { return results().size() == 2; }));
    ASSERT_TRUE(server.stop());
    SqliteFile log;
    ASSERT_TRUE(log.open(server.dataFolder("logs") + "/logmessages.db", SqliteFile::Mode::ReadOnly));
    // Returns the first column of the last row, or 0 if the query finds no row.
    const auto count = [&](const char *query) {
        int number = 0;
        log.exec(query, {}, [&](const QVariantList &row) { number = row[0].toInt(); });
        return number;
    };
    EXPECT_EQ(count("SELECT count FROM folderstat WHERE folder='In'"), 1);
    // The job has left In, so "ripping" is over, and "printed" belongs to folders where the flow
    // ends, so no row may remain.
    EXPECT_EQ(count("SELECT count(*) FROM jobstate"), 0) << "the designer shows none there";
}
