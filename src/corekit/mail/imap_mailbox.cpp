#include "corekit/files/disk_room.h"
#include "corekit/mail/mailboxes.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// "* 1 FETCH (UID 5 BODY[] {1234}": so many bytes follow the line.
std::optional<qint64> announcedBytes(const QByteArray &line)
{
    const qsizetype open = line.lastIndexOf('{');
    bool isNumber = false;
    const qint64 size = open >= 0 && line.endsWith('}') ? line.mid(open + 1).chopped(1).toLongLong(&isNumber) : 0;
    return isNumber ? std::optional(size) : std::nullopt;
}

// Behind the message stand ")" or further items. A server that has announced too few bytes sends the rest of the message there.
bool endsFetch(const QByteArray &line)
{
    static const QRegularExpression end(u"^(?: [A-Z].*)?\\)$"_s);
    return end.match(QString::fromLatin1(line)).hasMatch();
}

// Servers refuse commands that are too long.
bool forEachPart(const QList<QByteArray> &uids, const std::function<bool(const QByteArray &)> &run)
{
    constexpr int mostInOneCommand = 500;
    for (qsizetype first = 0; first < uids.size(); first += mostInOneCommand) {
        if (!run(uids.mid(first, mostInOneCommand).join(',')))
            return false;
    }
    return true;
}

// Such as the 3 of "* OK [UIDVALIDITY 3] ...". It becomes a part of each message's key, so it must not be endless.
QByteArray codeIn(const QByteArray &line, const char *name)
{
    constexpr int mostDigits = 20;
    const QByteArray start = QByteArray("[") + name + ' ';
    const qsizetype at = line.indexOf(start);
    return at < 0 ? QByteArray() : line.mid(at + start.size(), mostDigits).split(']').front();
}

} // namespace

// Runs a command to its end; untagged lines go to `answer`.
bool ImapMailbox::command(const QByteArray &text, const Answer &answer)
{
    const QByteArray tag = 'N' + QByteArray::number(++m_commands);
    bool isGood = true;
    if (!m_connection.send(tag + ' ' + text))
        return fail(m_connection.lastError());
    while (const auto line = m_connection.readLine()) {
        if (line->startsWith(tag + ' '))
            return isGood && (line->startsWith(tag + " OK") || fail(QString::fromUtf8(line->mid(tag.size() + 1))));
        isGood = isGood && (!answer || answer(*line));
        if (!isGood && !m_connection.isReady()) // The server has fallen silent within this line.
            return false;
    }
    return fail(m_connection.lastError());
}

bool ImapMailbox::connectToHost(const MailboxLogin &login, std::stop_token stop)
{
    disconnectFromHost();
    m_account = login;
    m_uids.clear();
    m_nextUid = 0;
    if (!m_connection.open(login, stop))
        return fail(m_connection.lastError());
    const bool isSelected = command(login.leaveOriginals ? "EXAMINE INBOX" : "SELECT INBOX", [this](const QByteArray &line) {
        if (const QByteArray value = codeIn(line, "UIDVALIDITY"); !value.isEmpty())
            m_validity = value;
        if (const QByteArray value = codeIn(line, "UIDNEXT"); !value.isEmpty())
            m_nextUid = value.toLongLong();
        return true;
    });
    QList<QByteArray> marked;
    if (!isSelected || !search("ALL", m_uids) || !search("DELETED", marked))
        return false;
    m_markedEarlier = {marked.begin(), marked.end()};
    return true;
}

bool ImapMailbox::search(const QByteArray &criteria, QList<QByteArray> &found)
{
    static const QByteArray start = "* SEARCH";
    return command("UID SEARCH " + criteria, [&](const QByteArray &line) {
        if (!line.startsWith(start))
            return true;
        if (found.size() + line.count(' ') > mostMessagesListed)
            return fail(u"The mail server lists messages without end"_s);
        QList<QByteArray> uids = line.mid(start.size()).simplified().split(' ');
        uids.removeAll(QByteArray());
        found += uids;
        return true;
    });
}

bool ImapMailbox::isMarkedDeleted(int message) const
{
    return m_markedEarlier.contains(m_uids.value(message - 1));
}

qint64 ImapMailbox::getMessageSize(int message)
{
    static const QRegularExpression sizeItem(u"RFC822\\.SIZE (\\d+)"_s);
    qint64 size = 0;
    // Some servers put the message together for that.
    m_connection.allow(std::chrono::seconds(m_account.secondsPerMessage));
    command("UID FETCH " + m_uids.value(message - 1) + " (RFC822.SIZE)", [&](const QByteArray &line) {
        size = std::max(size, sizeItem.match(QString::fromLatin1(line)).captured(1).toLongLong());
        return true;
    });
    return size;
}

QString ImapMailbox::getMessageKey(int message)
{
    const QByteArray uid = m_uids.value(message - 1);
    return uid.isEmpty() ? QString()
                         : u"%1/%2/%3"_s.arg(m_account.login, QString::fromLatin1(m_validity), QString::fromLatin1(uid));
}

// A mailbox that begins its ids anew gets another validity.
bool ImapMailbox::mayReuseKey(const QString &key) const
{
    return !mayHaveChangedKey(key) && key.section(u'/', -1).toLongLong() >= m_nextUid;
}

bool ImapMailbox::mayHaveChangedKey(const QString &key) const
{
    return key.section(u'/', -2, -2) != QString::fromLatin1(m_validity);
}

bool ImapMailbox::fetchMessage(int message, const QString &path)
{
    const QByteArray uid = m_uids.value(message - 1);
    FetchedFile file(path);
    if (uid.isEmpty() || !file.open(QIODevice::WriteOnly)) {
        fail(u"Can't write file '%1': %2"_s.arg(path, file.errorString()));
        return discard(file);
    }
    m_connection.allow(std::chrono::seconds(m_account.secondsPerMessage), MailConnection::anyBytes);
    bool isHere = false;
    const bool isDone = command("UID FETCH " + uid + " (BODY.PEEK[])", [&](const QByteArray &line) {
        const auto size = line.contains(" FETCH ") ? announcedBytes(line) : std::nullopt;
        isHere = isHere || size;
        if (!size)
            return true;
        if (!m_connection.readBytes(*size, file))
            return fail(m_connection.lastError());
        const auto rest = m_connection.readLine();
        if (!rest)
            return fail(m_connection.lastError());
        return endsFetch(*rest) || fail(u"The server has announced another size than the message has"_s);
    });
    if (isDone && !isHere)
        fail(u"The message is no longer on the server"_s);
    if (isDone && isHere && (file.flush() || fail(file.errorString())))
        return true;
    return discard(file);
}

bool ImapMailbox::deleteMessage(int message)
{
    const QByteArray uid = m_uids.value(message - 1);
    m_connection.allow(MailConnection::commandTimeout);
    if (uid.isEmpty() || !mark("+FLAGS", {uid}))
        return false;
    m_deleted.append(uid);
    return true;
}

bool ImapMailbox::mark(const char *change, const QList<QByteArray> &uids)
{
    return forEachPart(
        uids, [&](const QByteArray &part) { return command("UID STORE " + part + ' ' + change + ".SILENT (\\Deleted)"); });
}

// Only our own messages are expunged, since a person may have marked others.
bool ImapMailbox::expunge(const QList<QByteArray> &uids)
{
    if (forEachPart(uids, [this](const QByteArray &part) { return command("UID EXPUNGE " + part); }))
        return true;
    return m_connection.isReady() && expungeWithoutNames(uids);
}

// Some servers can only expunge all that is marked. What others have marked loses its mark for that moment.
bool ImapMailbox::expungeWithoutNames(const QList<QByteArray> &uids)
{
    QList<QByteArray> marked;
    if (!search("DELETED", marked))
        return false;
    const QSet<QByteArray> ours(uids.begin(), uids.end());
    marked.removeIf([&](const QByteArray &uid) { return ours.contains(uid); });
    if (!mark("-FLAGS", marked))
        return false;
    const bool isDone = command("EXPUNGE");
    return mark("+FLAGS", marked) && isDone;
}

bool ImapMailbox::disconnectFromHost()
{
    const QList<QByteArray> gone = std::exchange(m_deleted, {});
    if (!m_connection.isOpen())
        return gone.isEmpty();
    m_connection.beginLogout();
    const bool areGone = expunge(gone);
    const bool isOut = command("LOGOUT");
    m_connection.close();
    return areGone && isOut;
}

} // namespace ZECore
