#pragma once

#include "corekit/mail/mail_connection.h"

#include <QHash>
#include <QList>
#include <QSet>

#include <functional>

namespace ZECore {

// More than any mailbox holds. A server that lists messages without end would take all the memory.
constexpr qsizetype mostMessagesListed = 1'000'000;

class ImapMailbox final : public MailProtocolManager
{
public:
    bool connectToHost(const MailboxLogin &, std::stop_token) override;
    int getMessageCount() const override { return int(m_uids.size()); }
    bool isReady() const override { return m_connection.isReady(); }
    QString getMessageKey(int message) override;
    bool mayReuseKey(const QString &key) const override;
    bool mayHaveChangedKey(const QString &key) const override;
    qint64 getMessageSize(int message) override;
    bool isMarkedDeleted(int message) const override;
    bool fetchMessage(int message, const QString &file) override;
    bool deleteMessage(int message) override;
    bool disconnectFromHost() override;

private:
    // Handles one line of a reply. Returning false fails the command; the reply is still read to its end.
    using Answer = std::function<bool(const QByteArray &line)>;

    bool command(const QByteArray &text, const Answer & = {});
    bool search(const QByteArray &criteria, QList<QByteArray> &found);
    bool expunge(const QList<QByteArray> &uids);
    bool expungeWithoutNames(const QList<QByteArray> &uids);
    bool mark(const char *change, const QList<QByteArray> &uids);

    MailConnection m_connection{MailProtocol::Imap4};
    MailboxLogin m_account;
    QByteArray m_validity;

    // New messages get this id or a higher one. 0 when the server does not tell it.
    qint64 m_nextUid = 0;

    // Indexed by the number of the message.
    QList<QByteArray> m_uids;

    QSet<QByteArray> m_markedEarlier;
    QList<QByteArray> m_deleted;
    int m_commands = 0;
};

class PopMailbox final : public MailProtocolManager
{
public:
    bool connectToHost(const MailboxLogin &, std::stop_token) override;
    int getMessageCount() const override { return m_messages; }
    bool isReady() const override { return m_connection.isReady(); }
    QString getMessageKey(int message) override;
    bool mayReuseKey(const QString &) const override { return true; }
    bool mayHaveChangedKey(const QString &) const override { return true; }
    qint64 getMessageSize(int message) override;
    bool isMarkedDeleted(int) const override { return false; }
    bool fetchMessage(int message, const QString &file) override;
    bool deleteMessage(int message) override;
    bool disconnectFromHost() override;

private:
    bool logIn(std::stop_token);
    bool isWithoutIds();
    bool command(const QByteArray &text, QByteArray *answer = nullptr);
    bool readText(QIODevice &into);
    QByteArray makeId(int message);

    MailConnection m_connection{MailProtocol::Pop3};
    MailboxLogin m_account;
    int m_messages = 0;
    QHash<int, QByteArray> m_ids;

    // How many messages have got the same id from their content.
    QHash<QByteArray, int> m_namesakes;

    // How the server ends its lines. Some do so with a line feed alone.
    QByteArray m_lineEnd;

    // True while the rest of an interrupted message precedes the next reply.
    bool m_isInText = false;
};

} // namespace ZECore
