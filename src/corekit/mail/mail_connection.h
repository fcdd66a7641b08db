#pragma once

#include "corekit/mail/mail_protocol_manager.h"
#include "corekit/mail/mail_session.h"

#include <QByteArray>

#include <chrono>
#include <limits>
#include <optional>

class QIODevice;

namespace ZECore {

// Sends and reads lines and bytes on a connection that is logged in. After a stop request or a timeout every call fails.
class MailConnection
{
public:
    static constexpr std::chrono::seconds commandTimeout{60};
    static constexpr qint64 usualBytes = 64 << 20;
    static constexpr qint64 anyBytes = std::numeric_limits<qint64>::max();

    explicit MailConnection(MailProtocol protocol) : m_session(protocol) {}

    // Without a login, the caller has to log in.
    bool open(const MailboxLogin &, std::stop_token);

    // True when the login was refused, but perhaps only for its mechanism, and the password need not be secured.
    bool mayTakeReadablePassword() const { return m_session.mayTakeReadablePassword(); }

    void close();
    bool isOpen() const { return m_isConnected; }

    // False once a call has failed because of the connection, a timeout or a stop request. The rest of an answer may then precede
    // the next one.
    bool isReady() const { return m_isConnected && !m_hasFailed; }

    // Sets how long the calls that follow may take together, and how much may come.
    void allow(std::chrono::seconds time, qint64 bytes = usualBytes);

    // Allows ten seconds for logging out, also after a stop request.
    void beginLogout();

    bool send(const QByteArray &line);

    // The line comes without its line end.
    std::optional<QByteArray> readLine();

    // The line comes as it was sent.
    std::optional<QByteArray> readRawLine();

    // Reads them all, also when they can't be written.
    bool readBytes(qint64 count, QIODevice &into);

    QString lastError() const { return m_error; }

private:
    bool receive();
    bool mayGoOn();
    bool wait(bool toSend);
    bool fail(const QString &reason);

    MailSession m_session;
    std::stop_token m_stop;
    std::chrono::steady_clock::time_point m_deadline;
    qint64 m_bytesLeft = 0;

    // What has arrived and has not been read yet.
    QByteArray m_received;

    bool m_isConnected = false;
    bool m_isLeaving = false;
    bool m_hasFailed = false;
    QString m_error;
};

} // namespace ZECore
