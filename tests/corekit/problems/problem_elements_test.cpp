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
    problems.setRetryIntervals(60, 60, 60, 60);
    ProblemProcessInfo problem;
    problem.time = QDateTime::currentDateTime().addSecs(-1800);
    problems.addProblemObject(problem);
    problems.addProblemObject({.jobPath = "later.pdf"});
    ASSERT_EQ(problems.getProblemObjects().size(), 1);
    EXPECT_EQ(problems.getProblemObjects().first().time, problem.time);
    EXPECT_EQ(problems.getProblemObjects().first().jobPath, "later.pdf");
    problems.resetFlow({});
}
