/*
 * Checks when problems of flow elements are listed, merged, retried and forgotten, and how often
 * they cause an alert. The tests work on one ElementProblems for the whole process, so they empty
 * it by a retry, remove or resetFlow before the next one begins. Times in the past or future are
 * given with the problem, which spares waiting for real intervals. The last test also counts
 * entries in the record of AlertManager, which it never starts, so that they stay there.
 */
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/element_problems.h"
#include "support/files.h"
#include "support/thread_shortage.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QTemporaryDir>

using namespace ZECore;

TEST(ElementProblems, AreTriedAgainAlsoWithoutASpareThreadAndWhenTheClockHasBeenSetBack)
{
    ElementProblems &problems = ElementProblems::instance();
    {
        const ThreadShortage shortage;
        problems.add({.time = QDateTime::currentDateTime().addDays(1)});
        problems.setRetryIntervals({.process = 60});
    }
    // Ten seconds are too short for the interval to pass. The problem has to go although its time
    // is still a day ahead, and although no thread was to be had when it was added.
    EXPECT_TRUE(waitFor([&] { return problems.all().isEmpty(); }, std::chrono::seconds(10)));
    ElementProblems::finalize();
}

TEST(ElementProblems, AreTriedAgainOneIntervalAfterTheFirstFailure)
{
    ElementProblems &problems = ElementProblems::instance();
    problems.setRetryIntervals({.folder = 60});
    const QDateTime time = QDateTime::currentDateTime().addSecs(-1800);
    problems.add({.kind = ProblemKind::Folder, .time = time});
    problems.add({.jobPath = "later.pdf"});
    // Both concern the same element, so they become one entry with the time of the first and the
    // job of the second. A later failure therefore doesn't put off the retry.
    ASSERT_EQ(problems.all().size(), 1);
    EXPECT_EQ(problems.all().first().time, time);
    EXPECT_EQ(problems.all().first().jobPath, "later.pdf");
    EXPECT_EQ(problems.all().first().kind, ProblemKind::Folder) << "the other has no interval";
    problems.resetFlow({});
}

TEST(ElementProblems, ARetryOfOneFileLeavesTheOthersToBeRetried)
{
    ElementProblems &problems = ElementProblems::instance();
    for (const char *path : {"/a.pdf", "/b.pdf"})
        problems.add({.flowId = "1", .elementId = "2", .kind = ProblemKind::FtpReceive, .jobPath = path});
    // The name is made of flow, element and path, so each file has its own. Once retried, an entry
    // is gone, and a second retry finds nothing.
    EXPECT_TRUE(problems.retry("Transfer_1_2_/a.pdf"));
    EXPECT_TRUE(problems.retry("Transfer_1_2_/b.pdf"));
    EXPECT_FALSE(problems.retry("Transfer_1_2_/b.pdf"));
}

// A share that is away, for example. A retry has nothing to do there.
TEST(ElementProblems, WhatNoJobHasMetStaysUntilItIsOver)
{
    ElementProblems &problems = ElementProblems::instance();
    const QDateTime yesterday = QDateTime::currentDateTime().addDays(-1);
    problems.add({.elementId = "/mnt/a", .kind = ProblemKind::Share, .time = yesterday});
    problems.add({.elementId = "/mnt/a", .kind = ProblemKind::Share});
    // Flow and job are empty here, which leaves two underscores before the element and one behind
    // it.
    EXPECT_TRUE(problems.retry("Transfer__/mnt/a_"));
    ASSERT_EQ(problems.all().size(), 1);
    EXPECT_EQ(problems.all().first().time, yesterday);
    problems.remove({}, "/mnt/a");
    EXPECT_TRUE(problems.all().isEmpty());
}

// Such as a script's timer that has failed since yesterday.
TEST(ElementProblems, JobsWaitForTheirRetryAlsoWhereSomethingElseHasLongBeenWrong)
{
    ElementProblems &problems = ElementProblems::instance();
    problems.setRetryIntervals({.folder = 60});
    const QDateTime yesterday = QDateTime::currentDateTime().addDays(-1);
    for (const ProblemKind kind : {ProblemKind::Server, ProblemKind::FtpReceive}) {
        problems.add({.flowId = "1", .elementId = "2", .kind = kind, .time = yesterday});
        problems.add({.flowId = "1", .elementId = "2", .kind = ProblemKind::Folder});
        // Had the new problem taken over yesterday's time, its interval would already be over and
        // the job would be retried at once.
        EXPECT_GT(problems.all().last().time, yesterday);
        problems.resetFlow("1");
    }
}

TEST(ElementProblems, AnAlertTellsOnceThatAnElementFailsUntilItHasWorkedAgain)
{
    const QTemporaryDir folder;
    AlertManager &alerts = AlertManager::instance();
    alerts.openRecord(folder.filePath("alerts"));
    alerts.setAlertSettings({.recipients = {{{"anna@x"}, {}}}, .externalProcessFails = true});
    ElementProblems &problems = ElementProblems::instance();
    // The record keeps what was written before, so the count adds up over the whole test: a number
    // that stays the same means that no new alert was made.
    const auto alertsAfter = [&](const char *job) {
        problems.add({.flowId = "1", .elementId = "2", .kind = ProblemKind::Process, .jobPath = job});
        return contentOf(folder.filePath("alerts")).count("Process failed");
    };
    EXPECT_EQ(alertsAfter("a.pdf"), 1);
    EXPECT_TRUE(problems.retry("Process_1_2"));
    EXPECT_EQ(alertsAfter("a.pdf"), 1) << "the same problem";
    // The problem is listed again at this moment, so this success doesn't end it, and b.pdf causes
    // no alert. The later success comes after a retry without a new failure, and the next failure
    // counts as new.
    problems.noteSuccess("1", "2"); // of a job that began before
    EXPECT_TRUE(problems.retry("Process_1_2"));
    EXPECT_EQ(alertsAfter("b.pdf"), 1);
    EXPECT_TRUE(problems.retry("Process_1_2"));
    problems.noteSuccess("1", "2");
    EXPECT_EQ(alertsAfter("a.pdf"), 2);
    problems.resetFlow("1");
    EXPECT_EQ(alertsAfter("a.pdf"), 3) << "somebody has started the flow again";
    problems.resetFlow("1");
    problems.add({.flowId = "1", .elementId = "2", .kind = ProblemKind::Folder});
    EXPECT_EQ(alertsAfter("a.pdf"), 4) << "its folder was away before";
    problems.resetFlow("1");
    alerts.setAlertSettings({});
}
