#include "corekit/problems/alert_manager.h"

#include "corekit/log/localize_manager.h"
#include "corekit/log/log_message.h"
#include "corekit/mail/file_mailer_manager.h"

#include <algorithm>
#include <system_error>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr auto checkEvery = std::chrono::seconds(60);
constexpr auto triedFor = std::chrono::days(1);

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
const Outage outages[] = {{"FTP site '%1' is down\n", &AlertSettings::ftpSiteDownHours},
                          {"Mail server '%1' is down\n", &AlertSettings::mailServerDownHours},
                          {"Folder '%1' can't be reached\n", &AlertSettings::folderUnreachableMinutes}};

QString keyOf(const QString &server, AlertManager::ServerKind kind)
{
    return u"server %1 %2"_s.arg(int(kind)).arg(server);
}

std::chrono::seconds limitOf(const AlertSettings &settings, int AlertSettings::*limit)
{
    const bool isInHours = limit == &AlertSettings::ftpSiteDownHours || limit == &AlertSettings::mailServerDownHours;
    const int length = settings.*limit;
    return isInHours ? std::chrono::seconds(std::chrono::hours(length)) : std::chrono::seconds(std::chrono::minutes(length));
}

} // namespace

AlertManager &AlertManager::instance()
{
    static AlertManager *manager = new AlertManager;
    return *manager;
}

void AlertManager::finalize()
{
    instance().m_thread.stopAndWait();
    std::stop_source timeIsUp;
    try {
        const std::jthread limit([&](std::stop_token isDone) {
            std::mutex mutex;
            std::unique_lock lock(mutex);
            std::condition_variable_any().wait_for(lock, isDone, longestLastCheck, [] { return false; });
            timeIsUp.request_stop();
        });
        instance().sendDueAlerts(timeIsUp.get_token());
    } catch (const std::system_error &) {
        log_debug(u"No thread for the last alerts"_s, "AlertManager::finalize");
    }
}

AlertManager::AlertManager() : m_thread(checkEvery, [this](std::stop_token stop) { sendDueAlerts(stop); }) {}

void AlertManager::start(const QString &applicationName)
{
    {
        const std::lock_guard lock(m_mutex);
        m_applicationName = applicationName;
    }
    m_thread.start();
}

void AlertManager::abort()
{
    m_thread.stop();
}

void AlertManager::setAlertSettings(const AlertSettings &settings)
{
    const std::lock_guard lock(m_mutex);
    m_settings = settings;
}

void AlertManager::addMessage(const QString &text)
{
    const std::lock_guard lock(m_mutex);
    write(text);
}

// Each address gets a letter of its own, since a server that refuses one address would take the letter for none of them.
void AlertManager::write(const QString &text)
{
    for (const EmailInfo &recipient : std::as_const(m_settings.recipients)) {
        for (const QString &address : recipient.addresses) {
            EmailInfo single = recipient;
            single.addresses = {address};
            m_letters << Letter{single, text, Clock::now()};
        }
    }
    if (!m_isGathering)
        m_thread.wake();
}

void AlertManager::setServerDown(const QString &server, ServerKind kind)
{
    const std::lock_guard lock(m_mutex);
    const QString key = keyOf(server, kind);
    if (m_troubles.contains(key))
        return;
    const Outage &outage = outages[kind];
    m_troubles.insert(key, {Clock::now(), outage.limit, translated(outage.text).arg(server)});
}

void AlertManager::setServerUp(const QString &server, ServerKind kind)
{
    const std::lock_guard lock(m_mutex);
    m_troubles.remove(keyOf(server, kind));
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
    if (m_settings.longProcessMinutes <= 0)
        return Lease([] {});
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
    const Clock::time_point now = Clock::now();
    QList<Letter> letters;
    AlertSettings settings;
    {
        const std::lock_guard lock(m_mutex);
        m_isGathering = true;
        for (Trouble &trouble : m_troubles) {
            const auto limit = limitOf(m_settings, trouble.limit);
            if (trouble.isReported || limit.count() <= 0 || now - trouble.since < limit)
                continue;
            trouble.isReported = true;
            write(trouble.text);
        }
        letters = std::exchange(m_letters, {});
        m_isGathering = !letters.isEmpty();
        settings = m_settings;
    }
    if (letters.isEmpty() || settings.smtpServer.isEmpty())
        return;
    for (const Letter &letter : send(settings, letters, stop)) {
        const std::lock_guard lock(m_mutex);
        if (now - letter.written < triedFor)
            m_letters << letter;
        else
            log_debug(u"Alert could not be sent: "_s + letter.text, "AlertManager::sendDueAlerts");
    }
}

QList<AlertManager::Letter> AlertManager::send(const AlertSettings &settings, QList<Letter> letters, std::stop_token stop) const
{
    FileMailerManager mailer;
    const std::stop_callback end(stop, [&] { mailer.abort(); });
    if (!mailer.connectToHost(settings.smtpServer, settings.smtpUser, settings.smtpPassword, settings.replyAddress,
                              settings.mailUserName, settings.smtpAuthentication, settings.smtpPort,
                              settings.securePasswordVerification, settings.secureConnection))
        return letters;
    FileMailerSendParams mail;
    {
        const std::lock_guard lock(m_mutex);
        mail.subject = m_applicationName;
    }
    QList<Letter> left;
    while (!letters.isEmpty()) {
        const EmailInfo recipient = letters.first().recipient;
        const auto isForHim = [&](const Letter &letter) { return letter.recipient == recipient; };
        QStringList texts{recipient.bodyText};
        QList<Letter> together;
        std::ranges::copy_if(letters, std::back_inserter(together), isForHim);
        letters.removeIf(isForHim);
        for (const Letter &letter : std::as_const(together))
            texts << letter.text;
        texts.removeAll(QString());
        mail.to = recipient.addresses.join(u';');
        mail.body = texts.join(u'\n');
        mail.html = recipient.useHtml;
        if (!mailer.send(mail))
            left << together;
    }
    return left;
}

} // namespace ZECore
