#pragma once

#include <QString>

#include <memory>
#include <stop_token>

namespace ZECore {

// One mailbox, for mail receive and the designer's account test; used by one thread
struct MailboxLogin { QString server, login, password; bool securePasswordVerification = false, secureConnection = false, leaveOriginals = false; int secondsPerMessage = 86400; };
class MailProtocolManager {  // messages count from 1 and keep their numbers until disconnectFromHost
public:
    static std::unique_ptr<MailProtocolManager> create(const QString &serverType);  // "POP3", "IMAP4"; else null
    virtual ~MailProtocolManager() = default;
    virtual bool connectToHost(const MailboxLogin &, std::stop_token) = 0;  // leaveOriginals: the mailbox stays as it is, read marks too
    virtual int getMessageCount() const = 0;
    virtual QString getMessageKey(int message) = 0;  // login, mailbox validity and id: the same message for ever
    virtual bool fetchMessage(int message, const QString &file) = 0, deleteMessage(int message) = 0;
    virtual bool disconnectFromHost() = 0;  // removes what was deleted; also after a stop, within 10 s
    QString getLastError() const;
};

} // namespace ZECore
