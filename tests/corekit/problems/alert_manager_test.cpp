#include "corekit/problems/alert_manager.h"
#include "corekit/test_server.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QTemporaryDir>

using namespace ZECore;

TEST(AlertManager, OneUnreachableRecipientCostsTheOthersNothing)
{
    QTemporaryDir sent;
    const TestServer server("mail/mail_server.py", {"smtp", sent.path()});
    AlertManager &alerts = AlertManager::instance();
    AlertSettings settings{.smtpServer = "127.0.0.1", .smtpPort = server.port};
    settings.recipients = {{{"nobody@x"}}, {{"anna@x", "ben@x"}, "Dear both,"}};
    alerts.setAlertSettings(settings);
    alerts.start("Nevaro");
    const auto count = [&] { return QDir(sent.path()).entryList(QDir::Files).size(); };
    alerts.addMessage("Job 'a.pdf' has a problem");
    EXPECT_TRUE(waitFor([&] { return count() == 1; }));
    alerts.addMessage("second"); // also tries the first again
    EXPECT_TRUE(waitFor([&] { return count() == 2; }));
    AlertManager::finalize();
    EXPECT_EQ(count(), 2);
    QFile mail(sent.filePath("sent-1"));
    ASSERT_TRUE(mail.open(QIODevice::ReadOnly));
    const QByteArray text = mail.readAll();
    EXPECT_TRUE(text.contains("Subject: Nevaro") && text.contains("Dear both,") && text.contains("RCPT TO:<ben@x>"))
        << text.toStdString();
}
