/*
 * Turns reports from any thread into alert mails. Messages become alerts at once, while outages
 * and long runs wait in m_troubles until a check finds them older than their limit. A check takes
 * the waiting alerts out under m_mutex, mails them without it, then puts back what failed and
 * rewrites the record file. The mutex is not recursive, so code that holds it calls write() and
 * not addMessage(). openRecord() replaces the list of alerts, so it has to come before the first
 * report.
 */
#include "corekit/problems/alert_manager.h"

#include "corekit/base/stoppable_sleep.h"
#include "corekit/files/file_handler.h"
#include "corekit/log/localize_manager.h"
#include "corekit/log/log_interface.h"
#include "corekit/log/message_text.h"
#include "corekit/mail/file_mailer_manager.h"
#include "corekit/problems/element_problems.h"

#include <QFile>
#include <QSaveFile>

#include <algorithm>
#include <system_error>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr auto checkEvery = std::chrono::seconds(60);
constexpr auto triedFor = std::chrono::days(7);

// What the dashboard's entry is about.
const QString alertsName = u"alerts"_s;

// A shutdown waits no longer for a silent mail server.
constexpr auto longestLastCheck = std::chrono::seconds(5);

QString translated(const char *text)
{
    return LocalizeManager::instance().translate(QLatin1String(text), u"Alert"_s);
}

struct Outage
{
    const char *text;
    int AlertSettings::*limit;
};
// Indexed by ServerKind, so the order must follow the values of that enum: Ftp is 0, Mail 1,
// Folder 2.
const Outage outages[] = {{"FTP site '%1' is down\n", &AlertSettings::ftpSiteDownHours},
                          {"Mail server '%1' is down\n", &AlertSettings::mailServerDownHours},
                          {"Folder '%1' can't be reached\n", &AlertSettings::folderUnreachableMinutes}};

// The kind keeps an FTP site and a mail server of the same name apart: Mail and "mx" give "server
// 1 mx". Long runs share the map under keys that begin with "process".
QString keyOf(const QString &server, AlertManager::ServerKind kind)
{
    return u"server %1 %2"_s.arg(int(kind)).arg(server);
}

// The settings hold plain numbers in two units: 2 for an FTP site becomes 7200 seconds, 30 for a
// folder 1800. A new limit in hours has to be added to this test, or it counts as minutes.
std::chrono::seconds limitOf(const AlertSettings &settings, int AlertSettings::*limit)
{
    const bool isInHours = limit == &AlertSettings::ftpSiteDownHours || limit == &AlertSettings::mailServerDownHours;
    const int length = settings.*limit;
    return isInHours ? std::chrono::seconds(std::chrono::hours(length)) : std::chrono::seconds(std::chrono::minutes(length));
}

} // namespace

AlertManager &AlertManager::instance()
{
    // Never deleted, so threads that still report while the process exits find a living object.
    static AlertManager *manager = new AlertManager;
    return *manager;
}

void AlertManager::finalize()
{
    // The timer thread ends first, so the last check below has no rival. When that check returns
    // early, the destructor of the jthread requests its stop and so cuts the sleep short.
    instance().m_thread.stopAndWait();
    std::stop_source timeIsUp;
    try {
        const std::jthread limit([&](std::stop_token isDone) {
            sleepUnlessStopped(longestLastCheck, isDone);
            timeIsUp.request_stop();
        });
        instance().sendDueAlerts(timeIsUp.get_token());
    } catch (const std::system_error &) {
        log_debug(u"No thread for the last alerts"_s, "AlertManager::finalize");
    }
}

AlertManager::AlertManager() : m_thread(checkEvery, [this](std::stop_token stop) { sendDueAlerts(stop); }) {}

// Three texts that end with a zero.
QByteArray AlertManager::recordOf(const Alert &alert)
{
    const QString tried = QString::number(alert.tried.count());
    return QStringList{alert.text, tried, alert.reached.join(u'\n'), QString()}.join(QChar(0)).toUtf8();
}

void AlertManager::openRecord(const QString &path)
{
    const QStringList texts = QString::fromUtf8(FileHandler::readFile(path).value_or(QByteArray())).split(QChar(0));
    const std::lock_guard lock(m_mutex);
    m_record = path;
    m_alerts.clear();
    // Each record ends with a zero, so split() yields one text more than the records hold: two
    // records give 7 texts, read at 0 and 3. A last record that was cut off is skipped, and so is
    // a missing file, which gives a single empty text.
    for (qsizetype i = 0; i + 3 < texts.size(); i += 3)
        m_alerts << Alert{texts[i], std::chrono::seconds(texts[i + 1].toInt()), texts[i + 2].split(u'\n')};
}

void AlertManager::start()
{
    m_thread.start();
}

// What could not be mailed is tried at once, for somebody who has just corrected them. Nobody will ask a former mail server
// whether it is up again.
void AlertManager::setAlertSettings(const AlertSettings &settings, const QString &serverName)
{
    ElementProblems::instance().remove({}, alertsName);
    const std::lock_guard lock(m_mutex);
    if (settings.smtpServer != m_settings.smtpServer)
        m_troubles.remove(keyOf(m_settings.smtpServer, Mail));
    m_settings = settings;
    m_serverName = serverName;
    m_thread.wake();
}

void AlertManager::addMessage(const QString &text)
{
    const std::lock_guard lock(m_mutex);
    write(text);
}

void AlertManager::addTrouble(const QString &name, const LogMessage &record, const QString &flowId)
{
    if (!ElementProblems::instance().add(name, ProblemKind::Server, record, flowId))
        return;
    Logging::instance().log(record);
    addMessage(fillMessage(record));
}

void AlertManager::write(const QString &text)
{
    // Holds for outages and long runs too, since they also pass through here.
    if (m_settings.recipients.isEmpty())
        return;
    // The mail may come days later.
    m_alerts << Alert{QDateTime::currentDateTime().toString(u"yyyy-MM-dd hh:mm  "_s) + text};
    // Not flushed to disk: a power cut may cost the alerts of the last seconds.
    QFile record(m_record);
    if (!record.open(QIODevice::Append) || record.write(recordOf(m_alerts.last())) < 0)
        log_debug(u"Can't write '%1': %2"_s.arg(m_record, record.errorString()), "AlertManager::write");
    // During a check this stays quiet, because the check itself picks up what it writes.
    if (!m_isGathering)
        m_thread.wake();
}

void AlertManager::setServerDown(const QString &server, ServerKind kind, const QString &flowId)
{
    const std::lock_guard lock(m_mutex);
    const QString key = keyOf(server, kind);
    // Repeated reports keep the first time, so an outage is measured from its beginning.
    if (m_troubles.contains(key))
        return;
    const Outage &outage = outages[kind];
    m_troubles.insert(key, {Clock::now(), outage.limit, translated(outage.text).arg(server), flowId});
}

void AlertManager::setServerUp(const QString &server, ServerKind kind)
{
    const std::lock_guard lock(m_mutex);
    m_troubles.remove(keyOf(server, kind));
}

void AlertManager::resetFlow(const QString &flowId)
{
    const std::lock_guard lock(m_mutex);
    // Long runs carry an empty flow id, so the id of a real flow never ends them.
    m_troubles.removeIf([&](const auto &trouble) { return trouble->flowId == flowId; });
}

bool AlertManager::acceptNotFinalizedMessage() const
{
    const std::lock_guard lock(m_mutex);
    return m_settings.logNotFinalized;
}

void AlertManager::alertIfWanted(bool AlertSettings::*wanted, const QString &text)
{
    const std::lock_guard lock(m_mutex);
    if (m_settings.*wanted)
        write(text);
}

void AlertManager::setProblemJob(const QString &jobName, const QString &flowName, const QString &reason)
{
    // The texts go into one arg() call, which leaves a "%2" inside a job name as it is.
    alertIfWanted(
        &AlertSettings::problemJobArrives,
        translated("Job was moved to the problem jobs; job: '%1', flow: '%2', reason: %3\n").arg(jobName, flowName, reason));
}

void AlertManager::setProblemProcess(const QString &module, const QString &flowName, const QString &reason)
{
    alertIfWanted(&AlertSettings::externalProcessFails,
                  translated("Process failed; process: '%1', flow: '%2', reason: %3\n").arg(module, flowName, reason));
}

Lease AlertManager::setLongProcessStart(const QString &module, const QString &flowName, const QString &elementName)
{
    const std::lock_guard lock(m_mutex);
    // The counter gives each run its own key, so two runs of the same process don't end each
    // other's entry.
    const QString key = u"process %1"_s.arg(++m_lastProcess);
    const QString text = translated("Processing takes a long time; process: '%1', flow: '%2', element: '%3'\n");
    m_troubles.insert(key, {Clock::now(), &AlertSettings::longProcessMinutes, text.arg(module, flowName, elementName)});
    return Lease([this, key] {
        const std::lock_guard lock(m_mutex);
        m_troubles.remove(key);
    });
}

void AlertManager::sendDueAlerts(std::stop_token stop)
{
    QList<Alert> alerts;
    AlertSettings settings;
    {
        const std::lock_guard lock(m_mutex);
        m_isGathering = true;
        // Rounded up to whole seconds: 60.2 count as 61. Alerts written further down start at
        // zero.
        const auto sinceLastCheck = Clock::now() - std::exchange(m_lastCheck, Clock::now());
        for (Alert &alert : m_alerts)
            alert.tried += std::chrono::ceil<std::chrono::seconds>(sinceLastCheck);
        for (Trouble &trouble : m_troubles) {
            const auto limit = limitOf(m_settings, trouble.limit);
            // A trouble with limit 0 stays in the map, so a limit that is set later counts from
            // the trouble's start.
            if (trouble.isReported || limit.count() <= 0 || Clock::now() - trouble.since < limit)
                continue;
            trouble.isReported = true;
            write(trouble.text);
        }
        // The record file still holds these alerts while they are mailed, so a killed server finds
        // them again.
        alerts = std::exchange(m_alerts, {});
        // After a check that found alerts, new ones gather until the next. A check that finds none
        // lets the next alert wake the thread again.
        m_isGathering = !alerts.isEmpty();
        settings = m_settings;
    }
    if (alerts.isEmpty())
        return;
    const QString failure = send(settings, alerts, stop);
    // On failure all alerts stay, but send() has noted in each which addresses have it.
    if (failure.isEmpty())
        alerts.clear();
    alerts.removeIf(isGivenUp);
    // Without an alert that waits, nobody would notice that the mail server is back. Whoever has taken all addresses away wants
    // to hear no more of it.
    const bool isMissed = !alerts.isEmpty() && !settings.recipients.isEmpty();
    // A stop aborts the mailer, and that failure says nothing about the mail server.
    if (!stop.stop_requested())
        showFailure(isMissed ? failure : QString());
    const std::lock_guard lock(m_mutex);
    // Older alerts go first. The lock is held until the commit, because a record that write()
    // appended meanwhile would vanish with the replaced file.
    m_alerts = alerts + m_alerts;
    QSaveFile record(m_record);
    if (record.open(QIODevice::WriteOnly)) {
        for (const Alert &alert : std::as_const(m_alerts))
            record.write(recordOf(alert));
    }
    if (!record.commit())
        log_debug(u"Can't write '%1': %2"_s.arg(m_record, record.errorString()), "AlertManager::sendDueAlerts");
}

bool AlertManager::isGivenUp(const Alert &alert)
{
    if (alert.tried < triedFor)
        return false;
    Logging::instance().log(LogType::Warning, u"This alert could not be mailed for a week and is given up: %1"_s, alert.text);
    return true;
}

// Each address gets a mail of its own, with the alerts that it lacks.
QString AlertManager::send(const AlertSettings &settings, QList<Alert> &alerts, std::stop_token stop) const
{
    if (settings.smtpServer.isEmpty())
        return u"The preferences name no mail server"_s;
    FileMailerManager mailer;
    // Declared after the mailer, so it is gone before the mailer is. If the stop has already been
    // requested, abort() runs right here.
    const std::stop_callback end(stop, [&] { mailer.abort(); });
    if (!mailer.connectToHost(settings.smtpServer, settings.smtpUser, settings.smtpPassword, settings.replyAddress,
                              settings.mailUserName, settings.smtpAuthentication, settings.smtpPort,
                              settings.securePasswordVerification, settings.secureConnection))
        return mailer.getLastError();
    FileMailerSendParams mail;
    {
        // The caller must not hold the lock.
        const std::lock_guard lock(m_mutex);
        mail.subject = m_serverName;
    }
    QString failure;
    for (const EmailInfo &recipient : settings.recipients) {
        for (const QString &address : recipient.addresses) {
            QStringList texts{recipient.bodyText};
            for (const Alert &alert : std::as_const(alerts)) {
                if (!alert.reached.contains(address))
                    texts << alert.text;
            }
            // Only the body text is there, so this address lacks nothing. The test comes before
            // empty texts are removed: an empty body text and one alert make 2 here, but 1
            // afterwards.
            if (texts.size() == 1)
                continue;
            texts.removeAll(QString());
            mail.to = address;
            mail.body = texts.join(u'\n');
            mail.html = recipient.useHtml;
            if (!mailer.send(mail)) {
                failure = address + u": "_s + mailer.getLastError();
                // The other addresses still get their mail; the last failure is the one returned.
                // If only the second of two fails, the next check writes to that one alone.
                continue;
            }
            for (Alert &alert : alerts)
                alert.reached << address;
        }
    }
    return failure;
}

// The log tells it once, the dashboard for as long as it lasts.
void AlertManager::showFailure(const QString &reason)
{
    if (reason.isEmpty())
        return ElementProblems::instance().remove({}, alertsName);
    const LogMessage record{LogType::Error, u"Alerts can't be mailed; error message: %1"_s, reason};
    if (ElementProblems::instance().add(alertsName, ProblemKind::Server, record))
        Logging::instance().log(record);
}

} // namespace ZECore
