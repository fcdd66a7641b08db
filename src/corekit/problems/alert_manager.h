#pragma once

#include "corekit/base/lease.h"
#include "corekit/values/value_document.h"

#include <QList>
#include <QString>

namespace ZECore {

// One thread; a mail that fails is tried again for a day
struct AlertSettings {
    QString smtpServer; int smtpPort = 25; QString smtpUser, smtpPassword; bool smtpAuthentication = false; QString mailUserName, replyAddress;
    bool secureConnection = false, securePasswordVerification = false; QList<EmailInfo> recipients;
    bool problemJobArrives = false, logNotFinalized = false, externalProcessFails = false;
    int ftpSiteDownHours = 0, mailServerDownHours = 0, folderUnreachableMinutes = 0, longProcessMinutes = 0;  // 0: no alert
};
class AlertManager {
public:
    static AlertManager &instance();  // never dies
    static void finalize();  // closes it; every later call is harmless and answers empty
    enum ServerKind { Ftp = 0, Mail = 1 };
    void start(const QString &applicationName), abort();
    void setAlertSettings(const AlertSettings &), addMessage(const QString &), setServerDown(const QString &server, ServerKind), setServerUp(const QString &server, ServerKind);
    bool acceptNotFinalizedMessage() const;
    Lease setLongProcessStart(const QString &module, const QString &flowName, const QString &elementName);  // ends with the run
};

} // namespace ZECore
