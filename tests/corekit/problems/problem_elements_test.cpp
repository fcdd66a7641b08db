#include "corekit/problems/problem_managers.h"
#include "support/wait.h"

#include <gtest/gtest.h>

using namespace ZECore;

TEST(ProblemProcessManager, TriesAgainWhenTheClockHasBeenSetBack)
{
    ProblemProcessManager &problems = ProblemProcessManager::instance();
    problems.setRetryIntervals(60, 60, 60, 60);
    ProblemProcessInfo problem;
    problem.time = QDateTime::currentDateTime().addDays(1);
    problems.addProblemObject(problem);
    EXPECT_TRUE(waitFor([&] { return problems.getProblemObjects().isEmpty(); }, std::chrono::seconds(10)));
    ProblemProcessManager::finalize();
}
