#include "corekit/problems/alert_manager.h"
#include "corekit/problems/element_problems.h"
#include "corekit/test_server.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

using namespace ZECore;

TEST(AlertManager, OneRecipientIsUnreachableAndManyJobsFailTogether)
{
    QTemporaryDir sent;
    const TestServer server("mail/mail_server.py", {"smtp", sent.path()});
    AlertManager &alerts = AlertManager::instance();
    AlertSettings settings{.smtpServer = "127.0.0.1", .smtpPort = server.port};
    settings.recipients = {{{"nobody@x", "anna@x", "ben@x"}, "Dear all,"}};
    alerts.setAlertSettings(settings);
    const QTemporaryDir records;
    alerts.openRecord(records.filePath("alerts"));
    const auto count = [&] { return QDir(sent.path()).entryList(QDir::Files).size(); };
    for (const char *job : {"first.pdf", "second.pdf"})
        alerts.addMessage(job);
    alerts.start("Nevaro");
    EXPECT_TRUE(waitFor([&] { return count() == 2; }));
    const auto shown = [] { return ElementProblems::instance().all().value(0).message; };
    EXPECT_TRUE(waitFor([&] { return shown().contains("nobody@x: RCPT failed: 550"); })) << shown();
    alerts.addMessage("third.pdf"); // Waits for the next check, or for the end.
    EXPECT_EQ(count(), 2);
    alerts.openRecord(records.filePath("alerts")); // As after a kill.
    const QByteArray text = contentOf(sent.filePath("sent-2"));
    AlertManager::finalize();
    EXPECT_EQ(count(), 4);
    for (const char *part : {"Subject: Nevaro", "Dear all,", "RCPT TO:<ben@x>", "first.pdf", "second.pdf"})
        EXPECT_TRUE(text.contains(part)) << part << text.constData();
    ElementProblems::instance().resetFlow({});
}

TEST(AlertManager, TheDashboardDoesNotShowFailuresOfAlertsThatAreGivenUp)
{
    const QTemporaryDir folder;
    const QString record = folder.filePath("alerts");
    const QByteArrayList triedForAWeek{"first.pdf", "604800", "", ""};
    writeFile(record, triedForAWeek.join('\0'));
    AlertManager &alerts = AlertManager::instance();
    alerts.openRecord(record);
    AlertSettings settings{.recipients = {{{"anna@x"}}}}; // There is no mail server.
    alerts.setAlertSettings(settings);
    alerts.start("Nevaro");
    EXPECT_TRUE(waitFor([&] { return contentOf(record).isEmpty(); }));
    AlertManager::finalize();
    EXPECT_TRUE(ElementProblems::instance().all().isEmpty());
}
