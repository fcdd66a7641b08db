#pragma once

#include "corekit/mail/mail_protocol_manager.h"
#include "corekit/mail/mail_session.h"

#include <QByteArray>

#include <chrono>
#include <optional>

class QIODevice;

namespace ZECore {

// Sends and reads lines and bytes on a connection that is logged in. After a stop request or a timeout every call fails.
class MailConnection
{
public:
    static constexpr std::chrono::seconds commandTimeout{60};

    explicit MailConnection(MailProtocol protocol) : m_session(protocol) {}
    bool open(const MailboxLogin &, std::stop_token);
    void close();
    bool isOpen() const { return m_isConnected; }

    // Sets the timeout for the calls that follow.
    void allow(std::chrono::seconds time);

    // Allows ten seconds for logging out, also after a stop request.
    void beginLogout();

    bool send(const QByteArray &line);

    // The line comes without its line end.
    std::optional<QByteArray> readLine();

    bool readBytes(qint64 count, QIODevice &into);
    QString lastError() const { return m_error; }

private:
    bool receive();
    bool wait(bool toSend);
    bool fail(const QString &reason);

    MailSession m_session;
    std::stop_token m_stop;
    std::chrono::steady_clock::time_point m_deadline;

    // What has arrived and has not been read yet.
    QByteArray m_received;

    bool m_isConnected = false;
    bool m_isLeaving = false;
    QString m_error;
};

} // namespace ZECore
