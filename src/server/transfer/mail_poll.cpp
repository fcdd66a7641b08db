#include "server/transfer/mail_poll.h"

#include "corekit/files/file_handler.h"
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/problem_managers.h"
#include "server/settings/settings_values.h"
#include "server/transfer/received_mail.h"

#include <QDir>

using namespace ZECore;

MailPoll::MailPoll(const FlowObject &element, const SettingsValues &settings, std::shared_ptr<LeaveOriginalsList> originals,
                   ILogInterface &log, std::stop_token stop)
    : element_(element), settings_(settings), originals_(std::move(originals)), log_(log), stop_(stop),
      leavesOriginals_(element.getFieldAsBool(QStringLiteral("LeaveOriginals"))),
      server_(MailProtocolManager::create(element.getFieldAsString(QStringLiteral("ServerType"))))
{
}

void MailPoll::run()
{
    log_.log(LogType::Started, QStringLiteral("Mail receive was started"));
    if (element_.getFieldAsString(QStringLiteral("POP3Server")).trimmed().isEmpty()) {
        fail(QStringLiteral("No mail server specified in Mail receive properties"));
    } else {
        for (const QString &account : element_.getPOP3Accounts())
            lookInto(account);
    }
    if (stop_.stop_requested())
        log_.log(LogType::Info, QStringLiteral("Mail receive was aborted"));
    log_.log(LogType::Finished, QStringLiteral("Mail receive was finished"));
}

void MailPoll::lookInto(const QString &account)
{
    const qsizetype end = account.indexOf(u';'); // a password may hold one
    const MailboxLogin login{.server = element_.getFieldAsString(QStringLiteral("POP3Server")).trimmed(),
                             .login = account.left(end),
                             .password = account.mid(end + 1),
                             .securePasswordVerification =
                                 element_.getFieldAsBool(QStringLiteral("UseSecurePasswordVerification")),
                             .secureConnection = element_.getFieldAsBool(QStringLiteral("UseSecureConnection")),
                             .leaveOriginals = leavesOriginals_,
                             .secondsPerMessage = 60 * settings_.abortTransfersMinutes};
    if (login.login.isEmpty())
        return fail(QStringLiteral("No login specified in Mail receive properties"));
    if (login.password.isEmpty())
        return fail(QStringLiteral("No password specified in Mail receive properties"));
    passedOver_.clear();
    while (connect(login) && !receiveMessages(login)) {
    }
}

bool MailPoll::connect(const MailboxLogin &login)
{
    if (stop_.stop_requested())
        return false;
    log_.log(LogType::Progress, QStringLiteral("Connecting to mail server %1..."), login.server);
    if (server_->connectToHost(login, stop_)) {
        AlertManager::instance().setServerUp(login.server, AlertManager::Mail);
        log_.log(LogType::Info, QStringLiteral("Connected to mail server %1"), login.server);
        return true;
    }
    if (!stop_.stop_requested()) {
        AlertManager::instance().setServerDown(login.server, AlertManager::Mail);
        fail(QStringLiteral("Failed to connect to mail server; error message: %1"), server_->getLastError());
    }
    return false;
}

// False: the connection was lost over a message. The others are fetched over a new one.
bool MailPoll::receiveMessages(const MailboxLogin &login)
{
    Mailbox mailbox;
    for (int message = 1; message <= server_->getMessageCount(); ++message) {
        const QString key = stop_.stop_requested() ? QString() : server_->getMessageKey(message);
        if (key.isEmpty()) {
            if (!stop_.stop_requested())
                fail(QStringLiteral("Failed to receive message; error message: %1"), server_->getLastError());
            leave(login, mailbox);
            return true;
        }
        mailbox.messages << key;
        if (passedOver_.contains(key))
            continue;
        const Taken taken = originals_->hasFile(key) ? Taken::Yes : take(message, key, login.login);
        if (taken == Taken::ConnectionLost) {
            passedOver_.insert(key);
            leave(login, mailbox);
            return false;
        }
        if (taken == Taken::No || leavesOriginals_)
            continue;
        if (server_->deleteMessage(message))
            mailbox.removed << key;
        else
            fail(QStringLiteral("Failed to remove message; error message: %1"), server_->getLastError());
    }
    mailbox.isComplete = true;
    leave(login, mailbox);
    return true;
}

MailPoll::Taken MailPoll::take(int message, const QString &key, const QString &login)
{
    log_.log(LogType::Progress, QStringLiteral("Started receiving message..."));
    const QString folder = FileHandler::createTempFolderForFile(QStringLiteral("mailrecv"), settings_.temp);
    const FileAutoCleaner cleaner(folder);
    const QString file = folder + QStringLiteral("/message.eml"), parts = folder + QStringLiteral("/parts");
    if (folder.isEmpty() || !QDir().mkpath(parts)) {
        fail(QStringLiteral("Can't create temp folder"));
        return Taken::No;
    }
    if (!server_->fetchMessage(message, file)) {
        if (!stop_.stop_requested())
            fail(QStringLiteral("Failed to receive message; error message: %1"), server_->getLastError());
        return Taken::ConnectionLost;
    }
    ReceivedMail mail(element_, login, log_);
    if (!mail.read(file, parts)) {
        fail(QStringLiteral("Failed to receive message; error message: %1"), mail.error());
        return Taken::No;
    }
    if (!mail.becomeJobs(originals_, key))
        return Taken::No;
    log_.log(LogType::Info, QStringLiteral("Finished receiving message"));
    return Taken::Yes;
}

// Only now the server removes what was deleted, and the list can forget it.
void MailPoll::leave(const MailboxLogin &login, const Mailbox &mailbox)
{
    log_.log(LogType::Progress, QStringLiteral("Disconnecting from mail server %1..."), login.server);
    if (!server_->disconnectFromHost()) {
        if (!stop_.stop_requested())
            fail(QStringLiteral("Failed to disconnect from mail server; error message: %1"), server_->getLastError());
        return;
    }
    log_.log(LogType::Info, QStringLiteral("Disconnected from mail server %1"), login.server);
    for (const QString &key : mailbox.removed)
        originals_->removeFile(key);
    for (const QString &key : mailbox.isComplete ? originals_->getStoredFilesPath() : QStringList()) // somebody has removed it
        if (key.startsWith(login.login + u'/') && !mailbox.messages.contains(key))
            originals_->removeFile(key);
}

void MailPoll::fail(const QString &text, const QString &reason)
{
    log_.log(LogType::Error, text, reason, LogWeight::Decisive);
    ProblemTransferManager::instance().addProblemObject(
        element_.getFlow()->getId(), QStringLiteral("MailReceive"), element_.getId(), log_.moduleName(),
        {.message = QString(text).replace(QStringLiteral("%1"), reason), .logMessage = log_.lastRecord()});
}
