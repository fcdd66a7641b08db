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
