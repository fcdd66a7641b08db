#include "corekit/mail/mail_connection.h"

#include <QIODevice>

#include <poll.h>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

using namespace std::chrono_literals;

constexpr int longestLine = 64 << 20; // Some mailers put a whole picture into one line.
constexpr auto stalledAfter = 5min;   // Some servers put a large message together only when it is fetched.
constexpr auto logoutTimeout = 10s;
constexpr int mailPollMilliseconds = 250;
constexpr int mailBlockBytes = 16 << 10;

} // namespace

bool MailConnection::open(const MailboxLogin &login, std::stop_token stopToken)
{
    close();
    m_stop = std::move(stopToken);
    m_isLeaving = false;
    m_hasFailed = false;
    const std::stop_callback end(m_stop, [this] { m_session.abort(); });
    m_session.setServer(login.server, 0, login.secureConnection);
    m_session.setLogin(login.login, login.password, login.securePasswordVerification);
    m_isConnected = m_session.logIn([](CURL *curl) { curl_easy_setopt(curl, CURLOPT_CONNECT_ONLY, 1L); });
    allow(commandTimeout);
    return m_isConnected || fail(m_session.lastError());
}

void MailConnection::close()
{
    if (std::exchange(m_isConnected, false))
        m_session.close();
    m_received.clear();
}

void MailConnection::allow(std::chrono::seconds time, qint64 bytes)
{
    m_deadline = std::chrono::steady_clock::now() + time;
    m_bytesLeft = bytes;
}

void MailConnection::beginLogout()
{
    m_isLeaving = true;
    allow(logoutTimeout, anyBytes);
}

bool MailConnection::fail(const QString &reason)
{
    m_error = reason;
    m_hasFailed = true;
    return false;
}

bool MailConnection::mayGoOn()
{
    if (m_stop.stop_requested() && !m_isLeaving)
        return fail(u"The operation was aborted"_s);
    if (std::chrono::steady_clock::now() > m_deadline)
        return fail(u"Operation timed out"_s);
    return m_bytesLeft > 0 || fail(u"The mail server sends an answer without end"_s);
}

// Waits until the socket is ready, and checks for a stop request every quarter of a second.
bool MailConnection::wait(bool toSend)
{
    curl_socket_t socket = CURL_SOCKET_BAD;
    curl_easy_getinfo(m_session.handle(), CURLINFO_ACTIVESOCKET, &socket);
    const auto stalled = std::chrono::steady_clock::now() + stalledAfter;
    while (m_isConnected && socket != CURL_SOCKET_BAD) {
        if (!mayGoOn())
            return false;
        if (std::chrono::steady_clock::now() > stalled)
            return fail(u"Operation timed out"_s);
        pollfd state{socket, short(toSend ? POLLOUT : POLLIN), 0};
        if (::poll(&state, 1, mailPollMilliseconds) > 0)
            return true;
    }
    return fail(u"There is no connection to the mail server"_s);
}

bool MailConnection::send(const QByteArray &line)
{
    if (m_stop.stop_requested() && !m_isLeaving)
        return fail(u"The operation was aborted"_s);
    if (m_hasFailed && !m_isLeaving) // A late answer would be taken for that to this line.
        return false;
    const QByteArray bytes = line + "\r\n";
    for (qsizetype done = 0; done < bytes.size();) {
        size_t sent = 0;
        const CURLcode result = curl_easy_send(m_session.handle(), bytes.constData() + done, size_t(bytes.size() - done), &sent);
        done += qsizetype(sent);
        if (result != CURLE_OK && result != CURLE_AGAIN)
            return fail(QString::fromUtf8(curl_easy_strerror(result)));
        if (result == CURLE_AGAIN && !wait(true))
            return false;
    }
    return true;
}

bool MailConnection::receive()
{
    char piece[mailBlockBytes];
    while (mayGoOn()) {
        size_t size = 0;
        const CURLcode result = curl_easy_recv(m_session.handle(), piece, sizeof piece, &size);
        m_received.append(piece, qsizetype(size));
        m_bytesLeft -= qint64(size);
        if (result == CURLE_OK && size > 0)
            return true;
        if (result == CURLE_OK)
            return fail(u"The mail server has closed the connection"_s);
        if (result != CURLE_AGAIN)
            return fail(QString::fromUtf8(curl_easy_strerror(result)));
        if (!wait(false))
            return false;
    }
    return false;
}

std::optional<QByteArray> MailConnection::readLine()
{
    std::optional<QByteArray> line = readRawLine();
    if (line)
        line->chop(line->endsWith("\r\n") ? 2 : 1);
    return line;
}

std::optional<QByteArray> MailConnection::readRawLine()
{
    qsizetype end = 0;
    for (qsizetype searched = 0; (end = m_received.indexOf('\n', searched)) < 0;) {
        searched = m_received.size();
        if (searched > longestLine) {
            fail(u"The mail server sends a line without end"_s);
            return std::nullopt;
        }
        if (!receive())
            return std::nullopt;
    }
    const QByteArray line = m_received.left(end + 1);
    m_received.remove(0, end + 1);
    return line;
}

bool MailConnection::readBytes(qint64 count, QIODevice &into)
{
    bool isWritten = true;
    while (count > 0) {
        if (m_received.isEmpty() && !receive())
            return false;
        const qint64 size = std::min<qint64>(count, m_received.size());
        isWritten = isWritten && into.write(m_received.constData(), size) == size;
        m_received.remove(0, size);
        count -= size;
    }
    if (!isWritten)
        m_error = u"Can't write the message: %1"_s.arg(into.errorString());
    return isWritten;
}

} // namespace ZECore
