#pragma once

#include <QString>

#include <memory>
#include <stop_token>

namespace ZECore {

class FetchedFile;

struct MailboxLogin
{
    // The server's name may include a port: "mail.example:1143".
    QString server;

    QString login;
    QString password;
    bool securePasswordVerification = false;
    bool secureConnection = false;

    // When set, the mailbox stays as it is, including its read marks.
    bool leaveOriginals = false;

    int secondsPerMessage = 86400;
};

// One mailbox, for mail receive and the designer's account test; used by one thread. Messages count from 1 and keep
// their numbers until disconnectFromHost. What fails answers false or empty and leaves its reason in getLastError.
class MailProtocolManager
{
public:
    // The type is "POP3" or "IMAP4". Any other gives null.
    static std::unique_ptr<MailProtocolManager> create(const QString &serverType);

    virtual ~MailProtocolManager() = default;
    [[nodiscard]] virtual bool connectToHost(const MailboxLogin &, std::stop_token) = 0;
    virtual int getMessageCount() const = 0;

    // False when the connection is lost, or still busy with what has failed. After a plain refusal the next call may succeed.
    virtual bool isReady() const = 0;

    // Identifies the message for good. The key is made of the login, the mailbox's validity and the message's id.
    virtual QString getMessageKey(int message) = 0;

    // True when a new message could get the key of one that has gone.
    virtual bool mayReuseKey(const QString &key) const = 0;

    // True when the message that had this key could have another one now.
    virtual bool mayHaveChangedKey(const QString &key) const = 0;

    // The size in bytes, or 0 when the server does not tell it.
    virtual qint64 getMessageSize(int message) = 0;

    // True for a message that somebody has deleted, but that is still in the mailbox.
    virtual bool isMarkedDeleted(int message) const = 0;

    // A failure leaves no file behind.
    [[nodiscard]] virtual bool fetchMessage(int message, const QString &file) = 0;

    // The least size of the message for which the disk had no room when it was fetched last. 0 when that was not the problem.
    qint64 sizeWithoutRoom() const { return m_sizeWithoutRoom; }

    // Marks the message. It is removed by disconnectFromHost.
    [[nodiscard]] virtual bool deleteMessage(int message) = 0;

    // Removes the marked messages and logs out. After a stop request it still tries this for ten seconds.
    virtual bool disconnectFromHost() = 0;

    QString getLastError() const { return m_error; }

protected:
    // Records the reason and returns false.
    bool fail(const QString &reason);

    // Removes what has come of a message, and returns false.
    bool discard(FetchedFile &);

    QString m_error;

private:
    qint64 m_sizeWithoutRoom = 0;
};

} // namespace ZECore
