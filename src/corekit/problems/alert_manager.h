#pragma once

#include "corekit/base/lease.h"
#include "corekit/base/timer_thread.h"
#include "corekit/log/log_message.h"
#include "corekit/values/value_document.h"

#include <QHash>
#include <QList>
#include <QString>

#include <chrono>
#include <mutex>

namespace ZECore {

struct AlertSettings
{
    QString smtpServer;
    int smtpPort = 25;
    QString smtpUser;
    QString smtpPassword;
    bool smtpAuthentication = false;
    QString mailUserName;
    QString replyAddress;
    bool secureConnection = false;
    bool securePasswordVerification = false;
    QList<EmailInfo> recipients;
    bool problemJobArrives = false;
    bool logNotFinalized = false;
    bool externalProcessFails = false;

    // For this limit and the following ones, 0 means that no alert is sent.
    int ftpSiteDownHours = 0;

    int mailServerDownHours = 0;
    int folderUnreachableMinutes = 0;
    int longProcessMinutes = 0;
};

// Sends alert mails from a thread of its own; one that fails is tried again for a week, and the dashboard says why. The first
// alert goes at once, those of the minute after it go in one mail: hundreds of jobs may fail together. Any thread may report to
// it.
class AlertManager
{
public:
    // For a folder, its path takes the place of the server's name.
    enum ServerKind { Ftp = 0, Mail = 1, Folder = 2 };

    static AlertManager &instance();

    // Sends the alerts that wait for the next check, and ends the thread.
    static void finalize();

    // Takes up the alerts that a killed server has not mailed, and notes new ones in this file until they are.
    void openRecord(const QString &path);

    void start();

    // The server's name is the subject of the mails.
    void setAlertSettings(const AlertSettings &, const QString &serverName = {});

    // Does nothing while nobody is to get alerts.
    void addMessage(const QString &text);

    // Tells of trouble that the server has itself: log and mail say it once, and the dashboard shows it under this name until the
    // caller removes it from the ElementProblems. In a flow, the name is an element's id, or empty for the whole flow, and the
    // trouble also ends when somebody starts, stops or removes the flow.
    void addTrouble(const QString &name, const LogMessage &, const QString &flowId = {});

    // The outage also ends with resetFlow() for the flow that has found it.
    void setServerDown(const QString &server, ServerKind, const QString &flowId = {});
    void setServerUp(const QString &server, ServerKind);

    // Somebody has started, stopped or removed the flow, perhaps to correct a login: it may never ask that server again.
    void resetFlow(const QString &flowId);

    bool acceptNotFinalizedMessage() const;
    void setProblemJob(const QString &jobName, const QString &flowName, const QString &reason);
    void setProblemProcess(const QString &module, const QString &flowName, const QString &reason);

    // The caller keeps the lease until the run has ended.
    Lease setLongProcessStart(const QString &module, const QString &flowName, const QString &elementName);

private:
    using Clock = std::chrono::steady_clock;

    // An outage or a long run. It is reported once, when it has lasted longer than its limit.
    struct Trouble
    {
        Clock::time_point since;

        // The setting that holds the limit. It is read at each check, so that changes apply at once.
        int AlertSettings::*limit = nullptr;

        QString text;
        QString flowId;
        bool isReported = false;
    };

    struct Alert
    {
        QString text;

        // Counts only while the server runs: the mail server may start later than this machine, and the clock may be set then.
        std::chrono::seconds tried{0};

        // These addresses have got it. Nobody gets it twice because another one can't be reached.
        QStringList reached;
    };
    AlertManager();

    static QByteArray recordOf(const Alert &);

    // The caller holds the lock.
    void write(const QString &text);

    void alertIfWanted(bool AlertSettings::*wanted, const QString &text);
    void sendDueAlerts(std::stop_token);

    // Each address gets all its alerts in one mail. Returns why that failed, or nothing.
    QString send(const AlertSettings &, QList<Alert> &, std::stop_token) const;

    // Says so in the log.
    static bool isGivenUp(const Alert &);

    static void showFailure(const QString &reason);

    mutable std::mutex m_mutex;
    AlertSettings m_settings;
    QString m_serverName;
    QHash<QString, Trouble> m_troubles;
    QList<Alert> m_alerts;
    QString m_record;
    Clock::time_point m_lastCheck = Clock::now();

    // True during a check, and after one that has found alerts. New ones then wait for the next check.
    bool m_isGathering = false;

    quint64 m_lastProcess = 0;
    TimerThread m_thread;
};

} // namespace ZECore
