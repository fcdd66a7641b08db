#pragma once

#include "corekit/mail/mail_protocol_manager.h"
#include "corekit/mail/mail_session.h"

#include <QByteArray>

#include <chrono>
#include <optional>

class QIODevice;

namespace ZECore {

// Lines and bytes to and from a mail server that has let us in. After the stop, or once the time is up, every call
// fails; a farewell gets ten more seconds.
class MailConnection
{
public:
    explicit MailConnection(MailProtocol protocol) : session(protocol) {}
    bool open(const MailboxLogin &, std::stop_token);
    void close();
    bool isOpen() const { return isConnected; }
    void allow(std::chrono::seconds); // for what comes next
    void beginFarewell();

    bool send(const QByteArray &line);
    std::optional<QByteArray> readLine(); // without its end
    bool readBytes(qint64 count, QIODevice &into);
    QString lastError() const { return error; }

private:
    bool receive();
    bool wait(bool toSend);
    bool fail(const QString &reason);

    MailSession session;
    std::stop_token stop;
    std::chrono::steady_clock::time_point deadline;
    QByteArray received; // and not read yet
    bool isConnected = false, isLeaving = false;
    QString error;
};

} // namespace ZECore
