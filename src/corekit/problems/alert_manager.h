#pragma once

#include "corekit/base/lease.h"
#include "corekit/base/timer_thread.h"
#include "corekit/values/value_document.h"

#include <QDateTime>
#include <QHash>
#include <QList>
#include <QString>

#include <mutex>

namespace ZECore {

struct AlertSettings
{
    QString smtpServer;
    int smtpPort = 25;
    QString smtpUser, smtpPassword;
    bool smtpAuthentication = false;
    QString mailUserName, replyAddress;
    bool secureConnection = false, securePasswordVerification = false;
    QList<EmailInfo> recipients;
    bool problemJobArrives = false, logNotFinalized = false, externalProcessFails = false;
    int ftpSiteDownHours = 0, mailServerDownHours = 0, folderUnreachableMinutes = 0, longProcessMinutes = 0; // 0: no alert
};

// Mails about trouble. One thread; a mail that fails is tried again for a day. Any thread may tell it something.
class AlertManager
{
public:
    enum ServerKind { Ftp = 0, Mail = 1, Folder = 2 }; // Folder: its path stands for the server
    static AlertManager &instance();                   // never dies
    static void finalize();
    void start(const QString &applicationName), abort();
    void setAlertSettings(const AlertSettings &);
    void addMessage(const QString &);
    void setServerDown(const QString &server, ServerKind), setServerUp(const QString &server, ServerKind);
    bool acceptNotFinalizedMessage() const;
    void setProblemJob(const QString &jobName, const QString &flowName, const QString &reason);
    void setProblemProcess(const QString &module, const QString &flowName, const QString &reason);
    Lease setLongProcessStart(const QString &module, const QString &flowName, const QString &elementName); // ends with the run

private:
    struct Trouble // told once, when it has lasted long enough
    {
        QDateTime since;
        int AlertSettings::*limit = nullptr; // how long it may last, as it is set when somebody looks
        QString text;
        bool isTold = false;
    };
    struct Letter // to one recipient, so that nobody gets one twice because another can't be reached
    {
        EmailInfo recipient;
        QString text;
        QDateTime written;
    };
    AlertManager();
    void write(const QString &text); // the lock is held
    void tell(bool AlertSettings::*wanted, const QString &text);
    void look(std::stop_token);
    QList<Letter> send(const AlertSettings &, const QList<Letter> &, std::stop_token) const; // those that did not go

    mutable std::mutex mutex_;
    AlertSettings settings_;
    QString applicationName_;
    QHash<QString, Trouble> troubles_;
    QList<Letter> letters_;
    quint64 lastProcess_ = 0;
    TimerThread thread_;
};

} // namespace ZECore
