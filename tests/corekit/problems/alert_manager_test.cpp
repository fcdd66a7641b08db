#include "corekit/problems/alert_manager.h"
#include "corekit/test_server.h"
#include "support/files.h"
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
    settings.recipients = {{{"nobody@x", "anna@x", "ben@x"}, "Dear all,"}};
    alerts.setAlertSettings(settings);
    alerts.start("Nevaro");
    const auto count = [&] { return QDir(sent.path()).entryList(QDir::Files).size(); };
    alerts.addMessage("Job 'a.pdf' has a problem");
    EXPECT_TRUE(waitFor([&] { return count() == 2; }));
    // A new message also makes the manager try the first again.
    alerts.addMessage("second");
    EXPECT_TRUE(waitFor([&] { return count() == 4; }));
    AlertManager::finalize();
    EXPECT_EQ(count(), 4);
    const QByteArray text = contentOf(sent.filePath("sent-2"));
    EXPECT_TRUE(text.contains("Subject: Nevaro") && text.contains("Dear all,") && text.contains("RCPT TO:<ben@x>"))
        << text.constData();
}
