/*
 * Takes the process's one AlertManager through whole rounds: open a record, set recipients and
 * limits, start, wait for an effect and finalize. The effects are seen in three places: the mails
 * that a test server stores, the record file, and the problems that ElementProblems lists for the
 * dashboard. Manager, problem list and the clock's offset outlive a test, so tests clear what they
 * leave behind. Waiting comes before finalize, because that makes a last attempt of its own.
 */
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/element_problems.h"
#include "corekit/test_server.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

#include <sys/syscall.h>
#include <unistd.h>

using namespace ZECore;

// How far the clock that measures durations is ahead in this process.
static std::atomic<time_t> secondsAhead = 0;

// Defined in the program, this takes the place of the C library's function. It asks the kernel
// directly, since a call by name would end up here again. Calendar time stays right; only
// durations appear longer.
extern "C" int clock_gettime(clockid_t clock, timespec *time) noexcept
{
    const int result = int(::syscall(SYS_clock_gettime, clock, time));
    if (clock == CLOCK_MONOTONIC)
        time->tv_sec += secondsAhead;
    return result;
}

TEST(AlertManager, OneRecipientIsUnreachableAndManyJobsFailTogether)
{
    QTemporaryDir sent;
    const TestServer server("mail/mail_server.py", {"smtp", sent.path()});
    AlertManager &alerts = AlertManager::instance();
    AlertSettings settings{.smtpServer = "127.0.0.1", .smtpPort = server.port};
    settings.recipients = {{{"nobody@x", "anna@x", "ben@x"}, "Dear all,"}};
    alerts.setAlertSettings(settings, "Nevaro");
    const QTemporaryDir records;
    alerts.openRecord(records.filePath("alerts"));
    const auto count = [&] { return QDir(sent.path()).entryList(QDir::Files).size(); };
    for (const char *job : {"first.pdf", "second.pdf"})
        alerts.addMessage(job);
    // Both jobs are waiting by now, so they share one mail. Two files arrive, for anna@x and
    // ben@x, as the server refuses the third address.
    alerts.start();
    EXPECT_TRUE(waitFor([&] { return count() == 2; }));
    const auto shown = [] { return ElementProblems::instance().all().value(0).message; };
    EXPECT_TRUE(waitFor([&] { return shown().contains("nobody@x: RCPT failed: 550"); })) << shown();
    alerts.addMessage("third.pdf"); // Waits for the next check, or for the end.
    EXPECT_EQ(count(), 2);
    alerts.openRecord(records.filePath("alerts")); // As after a kill.
    const QByteArray text = contentOf(sent.filePath("sent-2"));
    AlertManager::finalize();
    // Two more than before: third.pdf went to both reachable recipients, and reopening the record
    // didn't send the first two jobs again.
    EXPECT_EQ(count(), 4);
    for (const char *part : {"Subject: Nevaro", "Dear all,", "RCPT TO:<ben@x>", "first.pdf", "second.pdf"})
        EXPECT_TRUE(text.contains(part)) << part << text.constData();
    ElementProblems::instance().resetFlow({});
}

TEST(AlertManager, TheDashboardDoesNotShowFailuresOfAlertsThatAreGivenUp)
{
    const QTemporaryDir folder;
    const QString record = folder.filePath("alerts");
    // 604800 seconds are 7 days of 86,400. The parts of an entry are separated by zero bytes.
    const QByteArrayList triedForAWeek{"first.pdf", "604800", "", ""};
    writeFile(record, triedForAWeek.join('\0'));
    AlertManager &alerts = AlertManager::instance();
    alerts.openRecord(record);
    AlertSettings settings{.recipients = {{{"anna@x"}}}}; // There is no mail server.
    alerts.setAlertSettings(settings);
    alerts.start();
    EXPECT_TRUE(waitFor([&] { return contentOf(record).isEmpty(); }));
    AlertManager::finalize();
    EXPECT_TRUE(ElementProblems::instance().all().isEmpty());
}

TEST(AlertManager, TheDashboardForgetsThemOnceNobodyIsToGetAny)
{
    const QTemporaryDir folder;
    AlertManager &alerts = AlertManager::instance();
    alerts.openRecord(folder.filePath("alerts"));
    alerts.setAlertSettings({.recipients = {{{"anna@x"}}}}); // There is no mail server.
    alerts.addMessage("first.pdf");
    alerts.start();
    const auto isShown = [] { return !ElementProblems::instance().all().isEmpty(); };
    EXPECT_TRUE(waitFor(isShown));
    alerts.setAlertSettings({});
    AlertManager::finalize(); // Tries once more.
    EXPECT_FALSE(isShown());
}

TEST(AlertManager, ANewLimitAlsoHoldsForWhatAlreadyRuns)
{
    const QTemporaryDir folder;
    AlertManager &alerts = AlertManager::instance();
    alerts.openRecord(folder.filePath("alerts"));
    const Lease run = alerts.setLongProcessStart("Optimizer", "Ads", "Shrink");
    alerts.start();
    // The process has begun before the clock jumps and before any limit is set. It then seems to
    // have run for 60 minutes, beyond the new limit of 30.
    secondsAhead = 3600;
    alerts.setAlertSettings({.recipients = {{{"anna@x"}}}, .longProcessMinutes = 30});
    EXPECT_TRUE(waitFor([&] { return contentOf(folder.filePath("alerts")).contains("Shrink"); }));
    secondsAhead = 0;
    AlertManager::finalize();
    ElementProblems::instance().resetFlow({});
}

TEST(AlertManager, AMailServerThatIsNoLongerUsedIsNotDown)
{
    const QTemporaryDir folder;
    AlertManager &alerts = AlertManager::instance();
    alerts.openRecord(folder.filePath("alerts"));
    AlertSettings settings{.smtpServer = "mistyped.example", .recipients = {{{"anna@x"}}}};
    settings.ftpSiteDownHours = settings.mailServerDownHours = 1;
    alerts.setAlertSettings(settings);
    alerts.setServerDown("mistyped.example", AlertManager::Mail, "1");
    alerts.setServerDown("ftp.example", AlertManager::Ftp, "1");
    settings.smtpServer.clear();
    alerts.setAlertSettings(settings);
    // Two hours exceed the limit of one for both servers, so only the change of settings can keep
    // the mail server out.
    secondsAhead = 2 * 3600;
    alerts.start();
    // This alert also proves that the check has taken place. Without it, the absence of the other
    // server below would mean nothing.
    EXPECT_TRUE(waitFor([&] { return contentOf(folder.filePath("alerts")).contains("ftp.example"); }));
    secondsAhead = 0;
    AlertManager::finalize();
    EXPECT_FALSE(contentOf(folder.filePath("alerts")).contains("mistyped.example"));
    ElementProblems::instance().resetFlow({});
    alerts.resetFlow("1");
}
