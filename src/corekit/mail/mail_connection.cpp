#include "corekit/mail/mail_connection.h"

#include <QIODevice>

#include <poll.h>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

using namespace std::chrono_literals;

constexpr int longestLine = 64 << 20; // Some mailers put a whole picture into one line.
constexpr auto stalledAfter = 60s;
constexpr auto logoutTimeout = 10s;
constexpr int mailPollMilliseconds = 250;
constexpr int mailBlockBytes = 16 << 10;

} // namespace

bool MailConnection::open(const MailboxLogin &login, std::stop_token stopToken)
{
    close();
    stop = std::move(stopToken);
    isLeaving = false;
    const std::stop_callback end(stop, [this] { session.abort(); });
    session.setServer(login.server, 0, login.secureConnection);
    session.setLogin(login.login, login.password, login.securePasswordVerification);
    isConnected = session.logIn([](CURL *curl) { curl_easy_setopt(curl, CURLOPT_CONNECT_ONLY, 1L); });
    allow(commandTimeout);
    return isConnected || fail(session.lastError());
}

void MailConnection::close()
{
    if (std::exchange(isConnected, false))
        session.close();
    received.clear();
}

void MailConnection::allow(std::chrono::seconds time)
{
    deadline = std::chrono::steady_clock::now() + time;
}

void MailConnection::beginLogout()
{
    isLeaving = true;
    allow(logoutTimeout);
}

bool MailConnection::fail(const QString &reason)
{
    error = reason;
    return false;
}

// Waits until the socket is ready, and checks for a stop request every quarter of a second.
bool MailConnection::wait(bool toSend)
{
    curl_socket_t socket = CURL_SOCKET_BAD;
    curl_easy_getinfo(session.handle(), CURLINFO_ACTIVESOCKET, &socket);
    const auto stalled = std::min(deadline, std::chrono::steady_clock::now() + stalledAfter);
    while (isConnected && socket != CURL_SOCKET_BAD) {
        if (stop.stop_requested() && !isLeaving)
            return fail(u"The operation was aborted"_s);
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
    if (stop.stop_requested() && !isLeaving)
        return fail(u"The operation was aborted"_s);
    const QByteArray bytes = line + "\r\n";
    for (qsizetype done = 0; done < bytes.size();) {
        size_t sent = 0;
        const CURLcode result = curl_easy_send(session.handle(), bytes.constData() + done, size_t(bytes.size() - done), &sent);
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
    while (true) {
        size_t size = 0;
        const CURLcode result = curl_easy_recv(session.handle(), piece, sizeof piece, &size);
        received.append(piece, qsizetype(size));
        if (result == CURLE_OK && size > 0)
            return true;
        if (result == CURLE_OK)
            return fail(u"The mail server has closed the connection"_s);
        if (result != CURLE_AGAIN)
            return fail(QString::fromUtf8(curl_easy_strerror(result)));
        if (!wait(false))
            return false;
    }
}

std::optional<QByteArray> MailConnection::readLine()
{
    qsizetype end = 0;
    for (qsizetype searched = 0; (end = received.indexOf('\n', searched)) < 0;) {
        searched = received.size();
        if (searched > longestLine) {
            fail(u"The mail server sends a line without end"_s);
            return std::nullopt;
        }
        if (!receive())
            return std::nullopt;
    }
    QByteArray line = received.left(end);
    received.remove(0, end + 1);
    if (line.endsWith('\r'))
        line.chop(1);
    return line;
}

bool MailConnection::readBytes(qint64 count, QIODevice &into)
{
    while (count > 0) {
        if (received.isEmpty() && !receive())
            return false;
        const qint64 size = std::min<qint64>(count, received.size());
        if (into.write(received.constData(), size) != size)
            return fail(u"Can't write the message: %1"_s.arg(into.errorString()));
        received.remove(0, size);
        count -= size;
    }
    return true;
}

} // namespace ZECore
