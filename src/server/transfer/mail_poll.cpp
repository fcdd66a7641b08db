#include "server/transfer/mail_poll.h"

#include "corekit/files/disk_room.h"
#include "corekit/files/file_handler.h"
#include "corekit/flow/flow.h"
#include "corekit/log/message_text.h"
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/element_problems.h"
#include "corekit/text/name_text.h"
#include "env/xml_key.h"
#include "server/settings/settings_values.h"
#include "server/transfer/received_mail.h"
#include "server/watch/silent_sites.h"

#include <QCryptographicHash>
#include <QDir>
#include <QFile>

#include <algorithm>
#include <thread>

using namespace Qt::StringLiterals;
using namespace ZECore;

static const QString cannotRemoveText = u"Failed to remove message; error message: %1"_s;

// A port stands in the name of the server.
static constexpr int mailboxPortInName = 0;

static constexpr std::chrono::milliseconds pauseAfterFailure(100);

// The machine may just have been busy.
static constexpr int mostFailedReadings = 3;

// By its sender and its subject, people find a message in the mailbox.
static QString describeMessage(const QString &path)
{
    constexpr qint64 mostOfHeaders = 64 << 10;
    constexpr int longestValue = 200;
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return {};
    QByteArray headers = file.read(mostOfHeaders).replace('\r', "");
    if (const qsizetype end = headers.indexOf("\n\n"); end >= 0)
        headers.truncate(end);
    headers.replace("\n\t", " ").replace("\n ", " ");
    QStringList values;
    for (const QByteArray &line : headers.split('\n')) {
        const QByteArray name = line.first(line.indexOf(':') + 1).toLower();
        if (name != "from:" && name != "subject:")
            continue;
        values << decodeMailHeaderText(line.mid(name.size()).trimmed()).left(longestValue);
    }
    return values.join(", "_L1);
}

// Each mailbox has outages of its own.
static QString accountName(const MailboxLogin &login)
{
    return u"%1 (%2)"_s.arg(login.server, login.login);
}

// A server may confirm a removal that it can't do, and then list the message again. One that was moved, or has lost its index,
// gives all messages other ids. So the list of originals also has an entry for the content of each, until a poll no longer finds
// it.
static QString contentKey(const QString &key, const QString &path)
{
    QFile file(path);
    QCryptographicHash hash(QCryptographicHash::Sha1);
    const bool isRead = file.open(QIODevice::ReadOnly) && hash.addData(&file);
    return isRead ? key + u'/' + QString::fromLatin1(hash.result().toHex()) : QString();
}

static QString describeAttachments(const ReceivedMail &mail, const QString &letter)
{
    const QStringList names = mail.attachmentNames();
    if (names.isEmpty())
        return u"There are no attached files in the %1; message subject: %2"_s.arg(letter, mail.subject());
    return u"There are %1 attached files in the %2 ;filelist: %3; message subject: %4"_s.arg(
        QString::number(names.size()), letter, names.join("; "_L1), mail.subject());
}

MailPoll::MailPoll(const FlowObject &element, const SettingsValues &settings, SilentSites &silentSites,
                   std::shared_ptr<LeaveOriginalsList> originals, QHash<QString, UnreadableMail> &unreadable, ILogInterface &log,
                   std::stop_token stop)
    : m_element(element), m_settings(settings), m_silentSites(silentSites), m_originals(std::move(originals)),
      m_unreadable(unreadable), m_log(log), m_stop(stop), m_leavesOriginals(element.getFieldAsBool(XMLKey::LEAVEORIGINALS)),
      m_server(MailProtocolManager::create(element.getFieldAsString(XMLKey::SERVERTYPE)))
{
}

void MailPoll::run()
{
    m_log.log(LogType::Started, u"Mail receive was started"_s);
    m_log.log(LogType::Progress, u"Preparing for mail downloading..."_s);
    if (m_element.getFieldAsString(XMLKey::POP3SERVER).trimmed().isEmpty()) {
        fail({}, u"No mail server specified in Mail receive properties"_s);
    } else {
        for (const QString &account : m_element.getPOP3Accounts())
            pollAccount(account);
    }
    if (m_stop.stop_requested())
        m_log.log(LogType::Info, u"Mail receive was aborted"_s);
    else if (!m_hasFailed)
        ElementProblems::instance().remove(m_element.getFlow()->getId(), m_element.getId());
    m_log.log(LogType::Finished, u"Mail receive was finished"_s);
}

void MailPoll::pollAccount(const QString &account)
{
    const qsizetype end = account.indexOf(u';'); // The password may hold further semicolons.
    const std::chrono::seconds limit = std::chrono::minutes(m_settings.abortTransfersMinutes);
    const MailboxLogin login{.server = m_element.getFieldAsString(XMLKey::POP3SERVER).trimmed(),
                             .login = account.left(end),
                             .password = account.mid(end + 1),
                             .securePasswordVerification = m_element.getFieldAsBool(XMLKey::USESECUREPASSWORDVERIF),
                             .secureConnection = m_element.getFieldAsBool(XMLKey::USESECURECONNECTION),
                             .leaveOriginals = m_leavesOriginals,
                             .secondsPerMessage = int(std::min<qint64>(limit.count(), std::numeric_limits<int>::max()))};
    if (login.login.isEmpty())
        return fail({}, u"No login specified in Mail receive properties"_s);
    if (login.password.isEmpty())
        return fail(login.login, u"No password specified in Mail receive properties"_s);
    m_passedOver.clear();
    while (connect(login) && !receiveMessages(login)) {
    }
}

bool MailPoll::connect(const MailboxLogin &login)
{
    if (m_stop.stop_requested())
        return false;
    m_log.log(LogType::Progress, u"Connecting to mail server %1..."_s, login.server);
    if (!m_silentSites.isWorthATry(login.server, mailboxPortInName)) {
        noteOutage(login, SilentSites::explanation.toString());
        return false;
    }
    const auto began = SilentSites::Clock::now();
    const bool isConnected = m_server->connectToHost(login, m_stop);
    if (!m_stop.stop_requested())
        m_silentSites.noteTry(login.server, mailboxPortInName, began, isConnected);
    if (isConnected) {
        AlertManager::instance().setServerUp(accountName(login), AlertManager::Mail);
        m_log.log(LogType::Info, u"Connected to mail server %1"_s, login.server);
        return true;
    }
    if (!m_stop.stop_requested())
        noteOutage(login, m_server->getLastError());
    return false;
}

void MailPoll::noteOutage(const MailboxLogin &login, const QString &reason)
{
    AlertManager::instance().setServerDown(accountName(login), AlertManager::Mail, m_element.getFlow()->getId());
    fail(login.login, u"Failed to connect to mail server; error message: %1"_s, reason);
}

// Returns false when the connection was lost over a message. The others are then fetched over a new one.
bool MailPoll::receiveMessages(const MailboxLogin &login)
{
    log_debug(u"There are %1 messages in the box; flow: %2; flowelement: %3; login: %4; host: %5"_s.arg(
                  QString::number(m_server->getMessageCount()), m_element.getFlow()->getFlowName(), m_element.getName(),
                  login.login, login.server),
              "MailReceive::onTimer");
    Mailbox mailbox{.login = login.login};
    for (int message = 1; message <= m_server->getMessageCount(); ++message) {
        const QString key = m_stop.stop_requested() ? QString() : m_server->getMessageKey(message);
        if (key.isEmpty()) {
            if (!m_stop.stop_requested())
                fail(login.login, u"Failed to receive message; error message: %1"_s, m_server->getLastError());
            logOut(login, mailbox);
            return true;
        }
        mailbox.messages << key;
        // A marked message that is in the list is one whose removal a kill has cut short. Other marks are somebody else's.
        if (m_passedOver.contains(key) || (m_server->isMarkedDeleted(message) && !m_originals->hasFile(key)))
            continue;
        if (take(message, key, mailbox) && !m_leavesOriginals) {
            if (m_server->deleteMessage(message))
                mailbox.removed << key;
            else
                fail(key, cannotRemoveText, m_server->getLastError());
        }
        if (!m_server->isReady()) {
            m_passedOver.insert(key);
            logOut(login, mailbox);
            return false;
        }
    }
    mailbox.isComplete = true;
    logOut(login, mailbox);
    return true;
}

// True when the message has become jobs, now or earlier.
bool MailPoll::take(int message, const QString &key, const Mailbox &mailbox)
{
    const QString letter = u"letter %1 of %2"_s.arg(message).arg(m_server->getMessageCount());
    if (m_originals->hasFile(key)) {
        log_debug(u"The %1 has already been received, continue"_s.arg(letter), "MailReceive::onTimer");
        return true;
    }
    if (const UnreadableMail mail = m_unreadable.value(key); mail.readings >= mostFailedReadings) {
        fail(key, u"A message that could not be read several times stays in the mailbox until the flow is started again: %1"_s,
             mail.title);
        return false;
    }
    const qint64 size = std::max(m_server->getMessageSize(message), m_unreadable.value(key).size);
    if (!hasRoomFor(size, key))
        return false;
    for (const LogType type : {LogType::Started, LogType::Progress})
        m_log.log(type, u"Started receiving message..."_s);
    const QString folder = FileHandler::createTempFolderForFile(u"mailrecv"_s, m_settings.temp);
    const FileAutoCleaner cleaner(folder);
    const QString file = folder + u"/message.eml"_s;
    const QString parts = folder + u"/parts"_s;
    if (folder.isEmpty() || !QDir().mkpath(parts)) {
        fail(key, u"Can't create temp folder"_s);
        return false;
    }
    m_log.log(LogType::Started, u"Starting mail transfer operation..."_s, QString::number(size));
    if (m_server->fetchMessage(message, file))
        return takeFetched(file, parts, key, letter, mailbox);
    const qint64 leastSize = m_server->sizeWithoutRoom();
    if (leastSize > 0)
        m_unreadable[key].size = leastSize;
    if (!m_stop.stop_requested() && hasRoomFor(leastSize, key))
        fail(key, u"Failed to receive message; error message: %1"_s, m_server->getLastError());
    return false;
}

// Only its content tells that a message has come before, and has another id now.
bool MailPoll::takeFetched(const QString &file, const QString &parts, const QString &key, const QString &letter,
                           const Mailbox &mailbox)
{
    const QString described = describeMessage(file);
    const QString title = described.isEmpty() ? letter : described;
    const QString content = contentKey(key, file);
    if (!m_leavesOriginals && m_originals->hasFile(content)) {
        fail(key, cannotRemoveText, u"The server has kept it (%1)"_s.arg(title));
        return true;
    }
    if (m_leavesOriginals && hasGotAnotherId(content, mailbox)) {
        log_debug(u"The %1 has already been received under another id, continue"_s.arg(letter), "MailReceive::onTimer");
        return m_originals->addFile(key, QDateTime::currentDateTime(), 0) &&
               m_originals->addFile(content, QDateTime::currentDateTime(), 0);
    }
    ReceivedMail mail(m_element, mailbox.login, m_log);
    if (!mail.read(file, parts, m_stop)) {
        if (m_stop.stop_requested())
            return false;
        fail(key, u"Failed to receive message; error message: %1"_s, u"%1 (%2)"_s.arg(mail.problem().text, title));
        m_unreadable[key].title = title;
        m_unreadable[key].readings += mail.problem().hasEndedReader;
        return false;
    }
    log_debug(describeAttachments(mail, letter), "MailReceive::onTimer");
    if (!mail.becomeJobs(m_originals, key)) {
        showFailure(m_log.lastRecord());
        return false;
    }
    if (!content.isEmpty())
        m_originals->addFile(content, QDateTime::currentDateTime(), 0);
    for (const LogType type : {LogType::Finished, LogType::Info})
        m_log.log(type, u"Finished receiving message"_s);
    return true;
}

// While it is listed under its former id, too, or would still have that, somebody has put it there a second time.
bool MailPoll::hasGotAnotherId(const QString &content, const Mailbox &mailbox) const
{
    const QString hash = content.mid(content.lastIndexOf(u'/'));
    const auto isFormer = [&](const QString &key) { return !mailbox.messages.contains(key) && m_server->mayHaveChangedKey(key); };
    return !hash.isEmpty() && std::ranges::any_of(m_originals->getStoredFilesPath(), [&](const QString &key) {
        return key.endsWith(hash) && isOfAccount(key, mailbox.login) && isFormer(key.chopped(hash.size()));
    });
}

// The files in the message take as much space again.
bool MailPoll::hasRoomFor(qint64 size, const QString &key)
{
    if (2 * size <= DiskRoom::in(m_settings.temp))
        return true;
    fail(key, u"A message of %1 MB stays in the mailbox until there is enough free disk space"_s, QString::number(size >> 20));
    return false;
}

// The server removes deleted messages only at the logout, so only then may the list forget them.
void MailPoll::logOut(const MailboxLogin &login, const Mailbox &mailbox)
{
    m_log.log(LogType::Progress, u"Disconnecting from mail server %1..."_s, login.server);
    if (!m_server->disconnectFromHost()) {
        if (!m_stop.stop_requested())
            fail(login.login, u"Failed to disconnect from mail server; error message: %1"_s, m_server->getLastError());
        return;
    }
    m_log.log(LogType::Info, u"Disconnected from mail server %1"_s, login.server);
    for (const QString &key : mailbox.removed)
        m_originals->removeFile(key);
    // The list also forgets what somebody else has removed from the mailbox. One that is empty may be so only for a moment, while
    // its disk is away for instance.
    const auto isListed = [&](const QString &key) {
        return mailbox.messages.contains(key) || mailbox.messages.contains(key.section(u'/', 0, -2)); // Of its content.
    };
    for (const QString &key : mailbox.isComplete ? m_originals->getStoredFilesPath() : QStringList()) {
        const bool mayForget = !mailbox.messages.isEmpty() || m_server->mayReuseKey(key);
        if (!isListed(key) && mayForget && isOfAccount(key, login.login))
            m_originals->removeFile(key);
    }
    if (!mailbox.isComplete)
        return;
    m_unreadable.remove(login.login);
    // A server could give its messages other ids at each poll.
    m_unreadable.removeIf(
        [&](const auto &mail) { return isOfAccount(mail.key(), login.login) && !mailbox.messages.contains(mail.key()); });
}

// Logins may hold slashes: "office/anna" and "office/anna/orders" are two accounts.
bool MailPoll::isOfAccount(const QString &key, const QString &login) const
{
    return key.startsWith(login + u'/') && std::ranges::none_of(m_element.getPOP3Accounts(), [&](const QString &account) {
               const QString other = account.section(u';', 0, 0);
               return other.size() > login.size() && key.startsWith(other + u'/');
           });
}

// It may last for days: the log tells it once, and the dashboard shows it until a check succeeds.
void MailPoll::fail(const QString &key, const QString &text, const QString &reason)
{
    const LogMessage problem{.type = LogType::Error,
                             .text = text,
                             .argument = reason,
                             .module = m_log.moduleName(),
                             .flow = m_element.getFlow()->getFlowName(),
                             .element = m_element.getName()};
    if (std::exchange(m_unreadable[key].told, text) != text)
        m_log.log(problem, LogWeight::Decisive);
    showFailure(problem);
}

// What fails later in the same check may only be a consequence, so the dashboard keeps the first failure. A server that refuses a
// million messages would fill the disk with the log, so each takes a moment.
void MailPoll::showFailure(const LogMessage &failure)
{
    std::this_thread::sleep_for(pauseAfterFailure);
    if (std::exchange(m_hasFailed, true))
        return;
    ElementProblems::instance().add({.flowId = m_element.getFlow()->getId(),
                                     .elementId = m_element.getId(),
                                     .kind = ProblemKind::MailReceive,
                                     .module = m_log.moduleName(),
                                     .message = fillMessage(failure),
                                     .logMessage = failure});
}
