#pragma once

#include "corekit/mail/mail_connection.h"

#include <QHash>
#include <QList>

#include <functional>

namespace ZECore {

class ImapMailbox final : public MailProtocolManager
{
public:
    bool connectToHost(const MailboxLogin &, std::stop_token) override;
    int getMessageCount() const override { return int(uids.size()); }
    QString getMessageKey(int message) override;
    bool fetchMessage(int message, const QString &file) override;
    bool deleteMessage(int message) override;
    bool disconnectFromHost() override;

private:
    using Answer = std::function<bool(const QByteArray &line)>; // false: the command has failed, but is read to its end
    bool command(const QByteArray &, const Answer & = {});

    MailConnection connection{MailProtocol::Imap4};
    MailboxLogin account;
    QByteArray validity;
    QList<QByteArray> uids; // by number of message
    QList<QByteArray> deleted;
    int commands = 0;
};

class PopMailbox final : public MailProtocolManager
{
public:
    bool connectToHost(const MailboxLogin &, std::stop_token) override;
    int getMessageCount() const override { return messages; }
    QString getMessageKey(int message) override;
    bool fetchMessage(int message, const QString &file) override;
    bool deleteMessage(int message) override;
    bool disconnectFromHost() override;

private:
    bool command(const QByteArray &, QByteArray *answer = nullptr);
    bool readText(QIODevice &into);

    MailConnection connection{MailProtocol::Pop3};
    MailboxLogin account;
    int messages = 0;
    QHash<int, QByteArray> ids;
    bool isInText = false; // an interrupted message stands between us and the next answer
};

} // namespace ZECore
