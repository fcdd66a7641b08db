#pragma once

#include <QString>

#include <memory>
#include <stop_token>

namespace ZECore {

struct MailboxLogin
{
    QString server, login, password; // the server may bring its port, "mail.example:1143"
    bool securePasswordVerification = false, secureConnection = false;
    bool leaveOriginals = false; // the mailbox stays as it is, read marks too
    int secondsPerMessage = 86400;
};

// One mailbox, for mail receive and the designer's account test; used by one thread. Messages count from 1 and keep
// their numbers until disconnectFromHost. What fails answers false or empty and leaves its reason in getLastError.
class MailProtocolManager
{
public:
    static std::unique_ptr<MailProtocolManager> create(const QString &serverType); // "POP3", "IMAP4"; else null
    virtual ~MailProtocolManager() = default;
    [[nodiscard]] virtual bool connectToHost(const MailboxLogin &, std::stop_token) = 0;
    virtual int getMessageCount() const = 0;
    virtual QString getMessageKey(int message) = 0; // login, mailbox validity and id: the same message for ever
    [[nodiscard]] virtual bool fetchMessage(int message, const QString &file) = 0; // a failure leaves no file
    [[nodiscard]] virtual bool deleteMessage(int message) = 0;                     // gone with disconnectFromHost
    virtual bool disconnectFromHost() = 0; // removes what was deleted; also after a stop, within 10 s
    QString getLastError() const { return error; }

protected:
    bool fail(const QString &reason); // false

    QString error;
};

} // namespace ZECore
