#include "corekit/mail/mailboxes.h"

#include <QBuffer>
#include <QCryptographicHash>
#include <QFile>

using namespace Qt::StringLiterals;

namespace ZECore {

bool PopMailbox::command(const QByteArray &text, QByteArray *answer)
{
    const auto line = connection.send(text) ? connection.readLine() : std::nullopt;
    if (!line)
        return fail(connection.lastError());
    if (answer)
        *answer = *line;
    return line->startsWith("+OK") || fail(QString::fromUtf8(*line));
}

// The text ends with a line that holds only a dot. Other lines that begin with a dot have had one added.
bool PopMailbox::readText(QIODevice &into)
{
    isInText = true;
    bool isGood = true; // What can't be written is still read to its end.
    while (const auto line = connection.readLine()) {
        if (*line == ".") {
            isInText = false;
            return isGood || fail(u"Can't write the message: %1"_s.arg(into.errorString()));
        }
        const QByteArray content = (line->startsWith('.') ? line->mid(1) : *line) + "\r\n";
        isGood = isGood && into.write(content) == content.size();
    }
    return fail(connection.lastError());
}

bool PopMailbox::connectToHost(const MailboxLogin &login, std::stop_token stop)
{
    disconnectFromHost();
    account = login;
    messages = 0;
    ids.clear();
    QByteArray status;
    QByteArray list;
    if (!connection.open(login, stop))
        return fail(connection.lastError());
    if (!command("STAT", &status))
        return false;
    messages = status.split(' ').value(1).toInt();
    QBuffer buffer(&list);
    buffer.open(QIODevice::WriteOnly);
    if (!command("UIDL"))
        return connection.isOpen(); // An old server has no ids; keys are then made from the headers.
    if (!readText(buffer))
        return false;
    for (const QByteArray &line : list.split('\n'))
        ids.insert(line.split(' ').front().toInt(), line.mid(line.indexOf(' ') + 1).trimmed());
    return true;
}

QString PopMailbox::getMessageKey(int message)
{
    if (message < 1 || message > messages)
        return {};
    if (!ids.contains(message)) {
        QByteArray headers;
        QBuffer buffer(&headers);
        buffer.open(QIODevice::WriteOnly);
        connection.allow(MailConnection::commandTimeout);
        if (!command("TOP " + QByteArray::number(message) + " 0") || !readText(buffer))
            return {};
        ids.insert(message, QCryptographicHash::hash(headers, QCryptographicHash::Sha1).toHex());
    }
    return account.login + u'/' + QString::fromLatin1(ids.value(message));
}

qint64 PopMailbox::getMessageSize(int message)
{
    QByteArray answer; // "+OK <number> <size>"
    connection.allow(MailConnection::commandTimeout);
    return command("LIST " + QByteArray::number(message), &answer) ? answer.split(' ').value(2).toLongLong() : 0;
}

bool PopMailbox::fetchMessage(int message, const QString &path)
{
    QFile file(path);
    if (!file.open(QIODevice::WriteOnly))
        return fail(u"Can't write file '%1': %2"_s.arg(path, file.errorString()));
    connection.allow(std::chrono::seconds(account.secondsPerMessage));
    if (command("RETR " + QByteArray::number(message)) && readText(file) && (file.flush() || fail(file.errorString())))
        return true;
    file.remove();
    return false;
}

bool PopMailbox::deleteMessage(int message)
{
    connection.allow(MailConnection::commandTimeout);
    return command("DELE " + QByteArray::number(message));
}

bool PopMailbox::disconnectFromHost()
{
    if (!connection.isOpen())
        return true;
    connection.beginLogout();
    QFile rest(u"/dev/null"_s); // The rest of an interrupted message may be large.
    const bool isOut =
        (!std::exchange(isInText, false) || (rest.open(QIODevice::WriteOnly) && readText(rest))) && command("QUIT");
    connection.close();
    return isOut;
}

} // namespace ZECore
