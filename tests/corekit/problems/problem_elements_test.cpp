/*
 * Feeds failures into two problem managers, which are singletons, and checks when an entry is
 * retried, merged or gone. The process tests set the retry intervals first and finalize or reset
 * the manager at the end, so that their entries are not left to a later test.
 */
#include "corekit/problems/problem_managers.h"
#include "support/thread_shortage.h"
#include "support/wait.h"

#include <gtest/gtest.h>

using namespace ZECore;

TEST(ProblemProcessManager, TriesAgainAlsoWithoutASpareThreadAndWhenTheClockHasBeenSetBack)
{
    ProblemProcessManager &problems = ProblemProcessManager::instance();
    problems.setRetryIntervals(60, 60, 60, 60);
    ProblemProcessInfo problem;
    // The failure lies a day in the future, so a wait worked out from the clock alone would far
    // outlast the ten seconds allowed below.
    problem.time = QDateTime::currentDateTime().addDays(1);
    {
        const ThreadShortage shortage;
        problems.addProblemObject(problem);
    }
    EXPECT_TRUE(waitFor([&] { return problems.getProblemObjects().isEmpty(); }, std::chrono::seconds(10)));
    ProblemProcessManager::finalize();
}

TEST(ProblemProcessManager, TriesAgainOneIntervalAfterTheFirstFailure)
{
    ProblemProcessManager &problems = ProblemProcessManager::instance();
    problems.setRetryIntervals(60, 0, 60, 60);
    ProblemProcessInfo problem;
    problem.time = QDateTime::currentDateTime().addSecs(-1800);
    problem.kind = ProblemKind::Folder;
    problems.addProblemObject(problem);
    // This failure joins the entry of the first: the path becomes "later.pdf", while the time of
    // 1800 seconds ago and the kind stay.
    problems.addProblemObject({.jobPath = "later.pdf"});
    ASSERT_EQ(problems.getProblemObjects().size(), 1);
    EXPECT_EQ(problems.getProblemObjects().first().time, problem.time);
    EXPECT_EQ(problems.getProblemObjects().first().jobPath, "later.pdf");
    EXPECT_EQ(problems.getProblemObjects().first().kind, ProblemKind::Folder) << "the other has no interval";
    problems.resetFlow({});
}

TEST(ProblemTransferManager, ARetryOfOneFileLeavesTheOthersToBeRetried)
{
    ProblemTransferManager &problems = ProblemTransferManager::instance();
    for (const char *path : {"/a.pdf", "/b.pdf"})
        problems.addProblemObject("1", "FTPReceive", "2", {}, {.jobPath = path});
    // The key holds both ids and the path: "1", "2" and "/a.pdf" give "Transfer_1_2_/a.pdf".
    // Asking for b a second time returns false.
    EXPECT_TRUE(problems.retryTransferOnDemand("Transfer_1_2_/a.pdf"));
    EXPECT_TRUE(problems.retryTransferOnDemand("Transfer_1_2_/b.pdf"));
    EXPECT_FALSE(problems.retryTransferOnDemand("Transfer_1_2_/b.pdf"));
}
