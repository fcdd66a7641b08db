#include "server/transfer/mail_poll.h"

#include "corekit/files/file_handler.h"
#include "corekit/log/message_text.h"
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/problem_managers.h"
#include "server/settings/settings_values.h"
#include "server/transfer/received_mail.h"

#include <QDir>

using namespace ZECore;

MailPoll::MailPoll(const FlowObject &element, const SettingsValues &settings, std::shared_ptr<LeaveOriginalsList> originals,
                   ILogInterface &log, std::stop_token stop)
    : m_element(element), m_settings(settings), m_originals(std::move(originals)), m_log(log), m_stop(stop),
      m_leavesOriginals(element.getFieldAsBool(QStringLiteral("LeaveOriginals"))),
      m_server(MailProtocolManager::create(element.getFieldAsString(QStringLiteral("ServerType"))))
{
}

void MailPoll::run()
{
    m_log.log(LogType::Started, QStringLiteral("Mail receive was started"));
    if (m_element.getFieldAsString(QStringLiteral("POP3Server")).trimmed().isEmpty()) {
        fail(QStringLiteral("No mail server specified in Mail receive properties"));
    } else {
        for (const QString &account : m_element.getPOP3Accounts())
            lookInto(account);
    }
    if (m_stop.stop_requested())
        m_log.log(LogType::Info, QStringLiteral("Mail receive was aborted"));
    m_log.log(LogType::Finished, QStringLiteral("Mail receive was finished"));
}

void MailPoll::lookInto(const QString &account)
{
    const qsizetype end = account.indexOf(u';'); // a password may hold one
    const MailboxLogin login{.server = m_element.getFieldAsString(QStringLiteral("POP3Server")).trimmed(),
                             .login = account.left(end),
                             .password = account.mid(end + 1),
                             .securePasswordVerification =
                                 m_element.getFieldAsBool(QStringLiteral("UseSecurePasswordVerification")),
                             .secureConnection = m_element.getFieldAsBool(QStringLiteral("UseSecureConnection")),
                             .leaveOriginals = m_leavesOriginals,
                             .secondsPerMessage = 60 * m_settings.abortTransfersMinutes};
    if (login.login.isEmpty())
        return fail(QStringLiteral("No login specified in Mail receive properties"));
    if (login.password.isEmpty())
        return fail(QStringLiteral("No password specified in Mail receive properties"));
    m_passedOver.clear();
    while (connect(login) && !receiveMessages(login)) {
    }
}

bool MailPoll::connect(const MailboxLogin &login)
{
    if (m_stop.stop_requested())
        return false;
    m_log.log(LogType::Progress, QStringLiteral("Connecting to mail server %1..."), login.server);
    if (m_server->connectToHost(login, m_stop)) {
        AlertManager::instance().setServerUp(login.server, AlertManager::Mail);
        m_log.log(LogType::Info, QStringLiteral("Connected to mail server %1"), login.server);
        return true;
    }
    if (!m_stop.stop_requested()) {
        AlertManager::instance().setServerDown(login.server, AlertManager::Mail);
        fail(QStringLiteral("Failed to connect to mail server; error message: %1"), m_server->getLastError());
    }
    return false;
}

// False: the connection was lost over a message. The others are fetched over a new one.
bool MailPoll::receiveMessages(const MailboxLogin &login)
{
    Mailbox mailbox;
    for (int message = 1; message <= m_server->getMessageCount(); ++message) {
        const QString key = m_stop.stop_requested() ? QString() : m_server->getMessageKey(message);
        if (key.isEmpty()) {
            if (!m_stop.stop_requested())
                fail(QStringLiteral("Failed to receive message; error message: %1"), m_server->getLastError());
            leave(login, mailbox);
            return true;
        }
        mailbox.messages << key;
        if (m_passedOver.contains(key))
            continue;
        const Taken taken = m_originals->hasFile(key) ? Taken::Yes : take(message, key, login.login);
        if (taken == Taken::ConnectionLost) {
            m_passedOver.insert(key);
            leave(login, mailbox);
            return false;
        }
        if (taken == Taken::No || m_leavesOriginals)
            continue;
        if (m_server->deleteMessage(message))
            mailbox.removed << key;
        else
            fail(QStringLiteral("Failed to remove message; error message: %1"), m_server->getLastError());
    }
    mailbox.isComplete = true;
    leave(login, mailbox);
    return true;
}

MailPoll::Taken MailPoll::take(int message, const QString &key, const QString &login)
{
    m_log.log(LogType::Progress, QStringLiteral("Started receiving message..."));
    const QString folder = FileHandler::createTempFolderForFile(QStringLiteral("mailrecv"), m_settings.temp);
    const FileAutoCleaner cleaner(folder);
    const QString file = folder + QStringLiteral("/message.eml"), parts = folder + QStringLiteral("/parts");
    if (folder.isEmpty() || !QDir().mkpath(parts)) {
        fail(QStringLiteral("Can't create temp folder"));
        return Taken::No;
    }
    if (!m_server->fetchMessage(message, file)) {
        if (!m_stop.stop_requested())
            fail(QStringLiteral("Failed to receive message; error message: %1"), m_server->getLastError());
        return Taken::ConnectionLost;
    }
    ReceivedMail mail(m_element, login, m_log);
    if (!mail.read(file, parts)) {
        fail(QStringLiteral("Failed to receive message; error message: %1"), mail.error());
        return Taken::No;
    }
    if (!mail.becomeJobs(m_originals, key))
        return Taken::No;
    m_log.log(LogType::Info, QStringLiteral("Finished receiving message"));
    return Taken::Yes;
}

// Only now the server removes what was deleted, and the list can forget it.
void MailPoll::leave(const MailboxLogin &login, const Mailbox &mailbox)
{
    m_log.log(LogType::Progress, QStringLiteral("Disconnecting from mail server %1..."), login.server);
    if (!m_server->disconnectFromHost()) {
        if (!m_stop.stop_requested())
            fail(QStringLiteral("Failed to disconnect from mail server; error message: %1"), m_server->getLastError());
        return;
    }
    m_log.log(LogType::Info, QStringLiteral("Disconnected from mail server %1"), login.server);
    for (const QString &key : mailbox.removed)
        m_originals->removeFile(key);
    for (const QString &key : mailbox.isComplete ? m_originals->getStoredFilesPath() : QStringList()) // somebody has removed it
        if (key.startsWith(login.login + u'/') && !mailbox.messages.contains(key))
            m_originals->removeFile(key);
}

void MailPoll::fail(const QString &text, const QString &reason)
{
    m_log.log(LogType::Error, text, reason, LogWeight::Decisive);
    ProblemTransferManager::instance().addProblemObject(
        m_element.getFlow()->getId(), QStringLiteral("MailReceive"), m_element.getId(), m_log.moduleName(),
        {.message = fillMessage(m_log.lastRecord()), .logMessage = m_log.lastRecord()});
}
