#include "corekit/files/disk_room.h"
#include "corekit/mail/mailboxes.h"

#include <QBuffer>
#include <QCryptographicHash>

using namespace Qt::StringLiterals;

namespace ZECore {

bool PopMailbox::command(const QByteArray &text, QByteArray *answer)
{
    const auto line = m_connection.send(text) ? m_connection.readRawLine() : std::nullopt;
    if (!line)
        return fail(m_connection.lastError());
    m_lineEnd = line->endsWith("\r\n") ? "\r\n" : "\n";
    if (answer)
        *answer = line->trimmed();
    return line->startsWith("+OK") || fail(QString::fromUtf8(line->trimmed()));
}

// The text ends with a line that holds only a dot. Other lines that begin with a dot have had one added. Some servers pass on a
// message with line feeds of its own, between which a lone dot is content.
bool PopMailbox::readText(QIODevice &into)
{
    m_isInText = true;
    bool isGood = true; // What can't be written is still read to its end.
    while (const auto line = m_connection.readRawLine()) {
        if (*line == '.' + m_lineEnd) {
            m_isInText = false;
            return isGood || fail(u"Can't write the message: %1"_s.arg(into.errorString()));
        }
        const bool hasDotAdded = line->startsWith('.') && *line != ".\n";
        const QByteArray content = hasDotAdded ? line->mid(1) : *line;
        isGood = isGood && into.write(content) == content.size();
    }
    return fail(m_connection.lastError());
}

// Some servers greet as if they knew APOP, and don't. libcurl then tries nothing else.
bool PopMailbox::logIn(std::stop_token stop)
{
    if (m_connection.open(m_account, stop))
        return true;
    fail(m_connection.lastError());
    if (!m_connection.mayTakeReadablePassword())
        return false;
    MailboxLogin nobody = m_account;
    nobody.login.clear();
    if (!m_connection.open(nobody, stop) || !command("USER " + withoutLineBreaks(m_account.login)))
        return false;
    const QString &password = m_account.password;
    if (command("PASS " + withoutLineBreaks(password)))
        return true;
    // Some servers repeat what they refuse.
    return fail(password.isEmpty() ? m_error : QString(m_error).replace(password, u"***"_s));
}

// An old server is, and refuses UIDL. Another may only be unable to answer just now: under ids of our own, all messages would
// then come again.
bool PopMailbox::isWithoutIds()
{
    const QString refusal = m_error;
    QByteArray abilities;
    QBuffer buffer(&abilities);
    buffer.open(QIODevice::WriteOnly);
    const bool hasIds = command("CAPA") && readText(buffer) && abilities.contains("UIDL");
    return (!hasIds && m_connection.isReady()) || fail(refusal);
}

bool PopMailbox::connectToHost(const MailboxLogin &login, std::stop_token stop)
{
    disconnectFromHost();
    m_account = login;
    m_messages = 0;
    m_ids.clear();
    m_namesakes.clear();
    QByteArray status;
    QByteArray list;
    if (!logIn(stop) || !command("STAT", &status))
        return false;
    m_messages = status.split(' ').value(1).toInt();
    if (m_messages == 0) // Some servers then refuse to list ids.
        return true;
    if (m_messages > mostMessagesListed)
        return fail(u"The mail server lists messages without end"_s);
    QBuffer buffer(&list);
    buffer.open(QIODevice::WriteOnly);
    if (!command("UIDL"))
        return isWithoutIds(); // makeId() then makes some.
    if (!readText(buffer))
        return false;
    if (list.count('\n') > mostMessagesListed)
        return fail(u"The mail server lists messages without end"_s);
    QSet<QByteArray> ids;
    for (const QByteArray &line : list.split('\n')) {
        const qsizetype space = line.indexOf(' ');
        const QByteArray id = space < 0 ? QByteArray() : line.mid(space + 1).trimmed();
        // Some servers give one id to several messages, or none to one. The others then get ids from makeId().
        if (!id.isEmpty() && !ids.contains(id))
            m_ids.insert(line.split(' ').front().toInt(), id);
        ids.insert(id);
    }
    return true;
}

QString PopMailbox::getMessageKey(int message)
{
    if (message < 1 || message > m_messages)
        return {};
    if (!m_ids.contains(message)) {
        const QByteArray id = makeId(message);
        if (id.isEmpty())
            return {};
        m_ids.insert(message, id);
    }
    return m_account.login + u'/' + QString::fromLatin1(m_ids.value(message));
}

// Messages may have the same headers and different attachments. So the size and the beginning of the content count as well, and
// what is still the same is numbered.
QByteArray PopMailbox::makeId(int message)
{
    constexpr int linesOfContent = 200;
    QByteArray text = QByteArray::number(getMessageSize(message)) + '\n';
    QBuffer buffer(&text);
    buffer.open(QIODevice::Append);
    m_connection.allow(MailConnection::commandTimeout);
    if (!command("TOP " + QByteArray::number(message) + ' ' + QByteArray::number(linesOfContent)) || !readText(buffer))
        return {};
    const QByteArray id = QCryptographicHash::hash(text, QCryptographicHash::Sha1).toHex();
    const int earlier = m_namesakes[id]++;
    return earlier == 0 ? id : id + '-' + QByteArray::number(earlier + 1);
}

qint64 PopMailbox::getMessageSize(int message)
{
    QByteArray answer; // "+OK <number> <size>"
    // Some servers put the message together for that.
    m_connection.allow(std::chrono::seconds(m_account.secondsPerMessage));
    return command("LIST " + QByteArray::number(message), &answer) ? answer.split(' ').value(2).toLongLong() : 0;
}

bool PopMailbox::fetchMessage(int message, const QString &path)
{
    FetchedFile file(path);
    if (!file.open(QIODevice::WriteOnly)) {
        fail(u"Can't write file '%1': %2"_s.arg(path, file.errorString()));
        return discard(file);
    }
    m_connection.allow(std::chrono::seconds(m_account.secondsPerMessage), MailConnection::anyBytes);
    if (command("RETR " + QByteArray::number(message)) && readText(file) && (file.flush() || fail(file.errorString())))
        return true;
    return discard(file);
}

bool PopMailbox::deleteMessage(int message)
{
    m_connection.allow(MailConnection::commandTimeout);
    return command("DELE " + QByteArray::number(message));
}

bool PopMailbox::disconnectFromHost()
{
    if (!m_connection.isOpen())
        return true;
    m_connection.beginLogout();
    QFile rest(u"/dev/null"_s); // The rest of an interrupted message may be large.
    const bool isOut =
        (!std::exchange(m_isInText, false) || (rest.open(QIODevice::WriteOnly) && readText(rest))) && command("QUIT");
    m_connection.close();
    return isOut;
}

} // namespace ZECore
