#include "corekit/ftp/ftp_connection.h"

#include "corekit/text/encode.h"

#include <QBuffer>
#include <QDeadlineTimer>

#include <fcntl.h>
#include <functional>
#include <poll.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr long ftpStalledSeconds = 60;
constexpr long ftpCleanUpSeconds = 10;
constexpr int ftpPollMilliseconds = 20;
constexpr std::chrono::seconds ftpEarlyAttemptSilence(3);
constexpr int ftpAttempts = 4;

// The asterisk lets servers refuse the command.
constexpr char askForUtf8[] = "*OPTS UTF8 ON";

// A server may refuse each file with as many words as fill the disk with the log.
constexpr int longestFtpReason = 500;

// A million files, and not all the memory, if a server never ends.
constexpr qint64 longestListing = 100'000'000;
constexpr std::chrono::milliseconds ftpPausesWhileFull[] = {std::chrono::milliseconds(100), std::chrono::seconds(1),
                                                            std::chrono::seconds(4)};

using FtpCommandList = std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)>;

FtpCommandList makeCommandList(const QByteArrayList &commands)
{
    curl_slist *list = nullptr;
    for (const QByteArray &command : commands)
        list = curl_slist_append(list, command);
    return {list, curl_slist_free_all};
}

size_t readFromDevice(char *buffer, size_t size, size_t count, void *device)
{
    const qint64 given = static_cast<QIODevice *>(device)->read(buffer, qint64(size * count));
    return given < 0 ? CURL_READFUNC_ABORT : size_t(given);
}

size_t writeToIntake(char *buffer, size_t size, size_t count, void *data)
{
    auto &intake = *static_cast<FtpIntake *>(data);
    const auto bytes = qint64(size * count);
    intake.isOverrun = intake.device.pos() + bytes > intake.most;
    return intake.isOverrun ? 0 : size_t(std::max<qint64>(0, intake.device.write(buffer, bytes)));
}

void receiveInto(CURL *handle, FtpIntake &intake)
{
    curl_easy_setopt(handle, CURLOPT_WRITEFUNCTION, writeToIntake);
    curl_easy_setopt(handle, CURLOPT_WRITEDATA, &intake);
}

// libcurl makes a line end of each carriage return in a listing, also of one in a name. So whoever may upload could add entries
// to it by a name. What libcurl shows for debugging is as the server has sent it.
int takeListing(CURL *, curl_infotype type, char *data, size_t size, void *intake)
{
    if (type == CURLINFO_DATA_IN)
        writeToIntake(data, 1, size, intake);
    return 0;
}

size_t goOnWithListing(char *, size_t size, size_t count, void *intake)
{
    return static_cast<FtpIntake *>(intake)->isOverrun ? 0 : size * count;
}

// Notes the sockets that are open, so that they can be shut.
curl_socket_t openSocket(void *sockets, curlsocktype, curl_sockaddr *address)
{
    const int socket = ::socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
    if (socket >= 0)
        static_cast<QSet<int> *>(sockets)->insert(socket);
    return socket;
}

int closeSocket(void *sockets, curl_socket_t socket)
{
    static_cast<QSet<int> *>(sockets)->remove(socket);
    return ::close(socket);
}

// A server whose disk is full or broken cuts the data connection, and says why on the other one. libcurl closes that without
// reading it, and calls it a reset connection or a partial file.
bool isCutOff(CURLcode result)
{
    return result == CURLE_SEND_ERROR || result == CURLE_RECV_ERROR || result == CURLE_PARTIAL_FILE;
}

// What the server still has to say on a connection that libcurl has given up.
QByteArray lastWordsOn(int connection)
{
    constexpr std::chrono::milliseconds patience(2000);
    constexpr int longestReply = 1000;
    pollfd arrival{.fd = connection, .events = POLLIN};
    if (connection < 0 || ::poll(&arrival, 1, int(patience.count())) <= 0)
        return {};
    char words[longestReply];
    return QByteArray(words, std::max<qsizetype>(0, ::recv(connection, words, sizeof words, MSG_DONTWAIT))).trimmed();
}

QHostAddress peerOf(int connection)
{
    sockaddr_storage peer{};
    socklen_t size = sizeof peer;
    auto *const address = reinterpret_cast<sockaddr *>(&peer);
    return ::getpeername(connection, address, &size) == 0 ? QHostAddress(address) : QHostAddress();
}

// Runs the request to its end, or until isStuck says so. curl_easy_perform is not used because it sometimes sleeps for a second
// before it opens a data connection.
CURLcode runFtpRequest(CURLM *multi, CURL *handle, const std::function<bool()> &isStuck)
{
    curl_multi_add_handle(multi, handle);
    CURLcode result = CURLE_FAILED_INIT;
    int running = 0;
    while (curl_multi_perform(multi, &running) == CURLM_OK && running > 0) {
        if (isStuck()) {
            result = CURLE_FTP_ACCEPT_TIMEOUT;
            break;
        }
        curl_multi_poll(multi, nullptr, 0, ftpPollMilliseconds, nullptr);
    }
    int messagesLeft = 0;
    if (const CURLMsg *end = curl_multi_info_read(multi, &messagesLeft))
        result = end->data.result;
    curl_multi_remove_handle(multi, handle);
    return result;
}

bool isRefusal(const QByteArray &reply)
{
    return reply.startsWith('4') || reply.startsWith('5');
}

// ProFTPD says "530", as for a wrong password.
bool isFull(const QByteArray &reply)
{
    return reply.startsWith("421") || reply.contains("the maximum number");
}

bool isConnectionLoss(CURLcode result)
{
    return result == CURLE_RECV_ERROR || result == CURLE_SEND_ERROR || result == CURLE_GOT_NOTHING ||
           result == CURLE_OPERATION_TIMEDOUT || result == CURLE_COULDNT_CONNECT;
}

bool isTimeOut(CURLcode result)
{
    return result == CURLE_OPERATION_TIMEDOUT || result == CURLE_FTP_ACCEPT_TIMEOUT;
}

// libcurl calls a reply weird when it reads "226" before it has accepted the data connection.
bool isMissedDataConnection(CURLcode result)
{
    return result == CURLE_FTP_ACCEPT_TIMEOUT || result == CURLE_WEIRD_SERVER_REPLY;
}

} // namespace

FtpConnection::FtpConnection()
{
    [[maybe_unused]] static const CURLcode initialized = curl_global_init(CURL_GLOBAL_DEFAULT);
    m_handle = curl_easy_init();
    m_multi = curl_multi_init();
}

// libcurl says goodbye and waits a minute for the reply. After an abort nobody has that time.
FtpConnection::~FtpConnection()
{
    if (m_aborted) {
        for (const int socket : std::as_const(m_sockets))
            ::shutdown(socket, SHUT_RDWR);
    }
    curl_easy_cleanup(m_handle);
    curl_multi_cleanup(m_multi);
}

QByteArray FtpConnection::commandPath(const QString &path)
{
    QByteArray rest = path.toLatin1();
    while (rest.startsWith('/'))
        rest.remove(0, 1);
    while (rest.endsWith('/'))
        rest.chop(1);
    if (path.startsWith(u"//"))
        return '/' + rest;
    if (rest.isEmpty())
        return ".";
    // A server could take "-x" for an option, and "~x" for the home of a user.
    return rest.startsWith('-') || rest.startsWith('~') ? "./" + rest : rest;
}

bool FtpConnection::probe()
{
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> handle(curl_easy_init(), curl_easy_cleanup);
    // For HTTP, libcurl stops when the socket is connected; for FTP it would log in as well.
    prepare(handle.get(), "http" + urlOf({}).mid(qstrlen("ftp")));
    curl_easy_setopt(handle.get(), CURLOPT_CONNECT_ONLY, 1L);
    const CURLcode result = m_aborted ? CURLE_ABORTED_BY_CALLBACK : curl_easy_perform(handle.get());
    return result == CURLE_OK || fail(QString::fromLatin1(curl_easy_strerror(result)));
}

// There are too many guests. Where only one is admitted, that may still be ourselves: the server needs a moment to notice that an
// earlier connection has ended.
bool FtpConnection::logIn()
{
    // The asterisk is for servers that don't know or allow the command.
    const auto attempt = [this] { return sendCommands({"*NOOP"}, [] { return true; }); };
    for (const std::chrono::milliseconds pause : ftpPausesWhileFull) {
        if (attempt())
            return true;
        // Some old servers hang up when they don't know a command. The last reply is then that to the login, or "500 Unknown".
        const bool hasHungUp = (m_lastReply.startsWith('2') || m_lastReply.startsWith("50")) && !m_hasTimedOut;
        if (hasHungUp && std::exchange(m_options.asksForUtf8, false))
            continue;
        if (!isFull(m_lastReply))
            return false;
        const QDeadlineTimer end(pause);
        while (!end.hasExpired() && !m_aborted)
            std::this_thread::sleep_for(std::chrono::milliseconds(ftpPollMilliseconds));
    }
    return attempt();
}

// After a refused command libcurl closes the connection, unless an asterisk says that the next one may follow. A site that admits
// few connections may then refuse the next login.
bool FtpConnection::command(const QByteArrayList &commands)
{
    const auto neverRepeat = [] { return false; };
    if (commands.size() > 1)
        return sendCommands(commands, neverRepeat);
    if (!sendCommands({'*' + commands.front()}, neverRepeat))
        return false;
    return !isRefusal(m_lastReply) || failWithReply(u"The server has refused the request"_s);
}

bool FtpConnection::sendCommands(const QByteArrayList &commands, const IsRepeatable &isRepeatable)
{
    if (!beginInLoginFolder())
        return false;
    prepare(m_handle, urlOf({}));
    curl_easy_setopt(m_handle, CURLOPT_NOBODY, 1L);
    m_commands = commands;
    return perform(isRepeatable);
}

// After a request for a path from the root, libcurl may not know the working folder. It then returns to the login folder in the
// next request for a relative path, behind our commands: their replies would be lost, and a listing would be that of the login
// folder. So an empty request comes first.
bool FtpConnection::beginInLoginFolder()
{
    if (!m_hasUsedPathFromRoot)
        return true;
    prepare(m_handle, urlOf({}));
    curl_easy_setopt(m_handle, CURLOPT_NOBODY, 1L);
    return perform([] { return true; });
}

std::optional<bool> FtpConnection::cleanUp(const QByteArray &text)
{
    const auto lastCall = std::tuple(m_lastError, m_lastReply, m_wasRefused);
    m_isCleaningUp = true;
    std::optional<bool> isDone = command({text});
    if (!*isDone && !m_wasRefused)
        isDone.reset();
    m_isCleaningUp = false;
    std::tie(m_lastError, m_lastReply, m_wasRefused) = lastCall;
    return isDone;
}

bool FtpConnection::visit(const QString &folder)
{
    if (!command({"CWD " + commandPath(folder)}))
        return false;
    returnToLoginFolder();
    return true;
}

std::optional<QByteArray> FtpConnection::list(const char *command, const QString &folder)
{
    const QByteArray url = urlOf(folder);
    return receiveListing(command, url.endsWith('/') ? url : url + '/', {});
}

std::optional<QByteArray> FtpConnection::listInside(const char *command, const QString &folder)
{
    if (commandPath(folder) == ".")
        return list(command, folder);
    if (!beginInLoginFolder())
        return std::nullopt;
    const auto lines = receiveListing(command, urlOf({}), {"CWD " + commandPath(folder)});
    returnToLoginFolder();
    return lines;
}

std::optional<FtpItem> FtpConnection::stat(const QString &path)
{
    const std::optional<FtpItem> item = ask(path, true);
    if (!item || (item->size != FtpItem::unknownSize && item->modified.isValid()))
        return item;
    refuse(u"The server does not tell the size and time of a file"_s);
    return std::nullopt;
}

std::optional<qint64> FtpConnection::sizeOf(const QString &path)
{
    if (const std::optional<FtpItem> item = ask(path, false))
        return item->size;
    return m_wasRefused ? std::optional(FtpItem::unknownSize) : std::nullopt;
}

// What the server does not tell stays unknown.
std::optional<FtpItem> FtpConnection::ask(const QString &path, bool wantsTime)
{
    QBuffer summary; // libcurl writes what it has learnt as if it were content.
    summary.open(QIODevice::WriteOnly);
    FtpIntake intake{summary};
    prepare(m_handle, urlOf(path));
    receiveInto(m_handle, intake);
    curl_easy_setopt(m_handle, CURLOPT_NOBODY, 1L);
    curl_easy_setopt(m_handle, CURLOPT_FILETIME, long(wantsTime));
    if (!perform([&] { return summary.pos() == 0; }))
        return std::nullopt;
    curl_off_t size = FtpItem::unknownSize;
    curl_off_t time = -1;
    curl_easy_getinfo(m_handle, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &size);
    curl_easy_getinfo(m_handle, CURLINFO_FILETIME_T, &time);
    return FtpItem{
        .name = path.section(u'/', -1), .size = size, .modified = time >= 0 ? QDateTime::fromSecsSinceEpoch(time) : QDateTime()};
}

bool FtpConnection::download(const QString &path, FtpIntake &into)
{
    const auto transfer = [&](bool asksForSize) {
        prepare(m_handle, urlOf(path));
        receiveInto(m_handle, into);
        curl_easy_setopt(m_handle, CURLOPT_IGNORE_CONTENT_LENGTH, long(!asksForSize));
        return transferFile(path, into.device);
    };
    if (transfer(true))
        return true;
    if (into.isOverrun)
        return refuse(u"The server sends more than it has announced"_s);
    // libcurl takes a refusal of SIZE for a missing file. But some servers forbid only the command.
    const bool mayBeAboutSize = m_wasRefused && m_lastReply.startsWith("550") && into.device.pos() == 0;
    return mayBeAboutSize && transfer(false);
}

bool FtpConnection::upload(QIODevice &from, const QString &path)
{
    prepare(m_handle, urlOf(path));
    curl_easy_setopt(m_handle, CURLOPT_UPLOAD, 1L);
    curl_easy_setopt(m_handle, CURLOPT_READFUNCTION, readFromDevice);
    curl_easy_setopt(m_handle, CURLOPT_READDATA, &from);
    if (m_options.binary)
        curl_easy_setopt(m_handle, CURLOPT_INFILESIZE_LARGE, curl_off_t(from.size()));
    return transferFile(path, from);
}

void FtpConnection::setTransferSize(qint64 bytes)
{
    m_transferSize = bytes;
    m_transferred = 0;
    m_reportedPercent.reset();
}

bool FtpConnection::fail(const QString &reason)
{
    m_lastError = reason.left(longestFtpReason);
    m_wasRefused = false;
    return false;
}

bool FtpConnection::refuse(const QString &reason)
{
    m_lastError = reason.left(longestFtpReason);
    m_wasRefused = true;
    return false;
}

QByteArray FtpConnection::urlOf(const QString &path) const
{
    const QByteArray host = m_options.host.contains(':') ? '[' + m_options.host + ']' : m_options.host;
    const QByteArray base = "ftp://" + host + ':' + QByteArray::number(qlonglong(m_options.port)) + '/';
    const QByteArray place = commandPath(path);
    if (place == ".")
        return base;
    return place.startsWith('/') ? base + "%2F" + place.mid(1).toPercentEncoding("/") : base + place.toPercentEncoding("/");
}

void FtpConnection::prepare(CURL *handle, const QByteArray &url)
{
    m_commands.clear();
    curl_easy_reset(handle);
    curl_easy_setopt(handle, CURLOPT_URL, url.constData());
    curl_easy_setopt(handle, CURLOPT_PATH_AS_IS, 1L); // Or it would take "./" away.
    curl_easy_setopt(handle, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(handle, CURLOPT_OPENSOCKETFUNCTION, openSocket);
    curl_easy_setopt(handle, CURLOPT_OPENSOCKETDATA, &m_sockets);
    curl_easy_setopt(handle, CURLOPT_SOCKOPTFUNCTION, admit);
    curl_easy_setopt(handle, CURLOPT_SOCKOPTDATA, this);
    curl_easy_setopt(handle, CURLOPT_CLOSESOCKETFUNCTION, closeSocket);
    curl_easy_setopt(handle, CURLOPT_CLOSESOCKETDATA, &m_sockets);
    curl_easy_setopt(handle, CURLOPT_CONNECTTIMEOUT, m_isCleaningUp ? ftpCleanUpSeconds : long(m_options.loginLimit.count()));
    curl_easy_setopt(handle, CURLOPT_SERVER_RESPONSE_TIMEOUT, m_isCleaningUp ? ftpCleanUpSeconds : ftpStalledSeconds);
    curl_easy_setopt(handle, CURLOPT_TCP_KEEPALIVE, 1L); // Firewalls forget a control connection that is silent for long.
    curl_easy_setopt(handle, CURLOPT_LOW_SPEED_LIMIT, 1L);
    curl_easy_setopt(handle, CURLOPT_LOW_SPEED_TIME, ftpStalledSeconds);
    curl_easy_setopt(handle, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(handle, CURLOPT_XFERINFOFUNCTION, watchProgress);
    curl_easy_setopt(handle, CURLOPT_XFERINFODATA, this);
    curl_easy_setopt(handle, CURLOPT_PROXY, m_options.proxyHost.constData());
    curl_easy_setopt(handle, CURLOPT_PROXYPORT, m_options.proxyPort);
    curl_easy_setopt(handle, CURLOPT_PROXYTYPE, m_options.proxyType);
    curl_easy_setopt(handle, CURLOPT_HTTPPROXYTUNNEL, 1L);
    if (!m_options.proxyUser.isEmpty()) {
        curl_easy_setopt(handle, CURLOPT_PROXYUSERNAME, m_options.proxyUser.constData());
        curl_easy_setopt(handle, CURLOPT_PROXYPASSWORD, m_options.proxyPassword.constData());
    }
}

std::optional<QByteArray> FtpConnection::receiveListing(const char *command, const QByteArray &url,
                                                        const QByteArrayList &commandsBefore)
{
    QBuffer lines;
    lines.open(QIODevice::WriteOnly);
    FtpIntake intake{lines, longestListing};
    prepare(m_handle, url);
    curl_easy_setopt(m_handle, CURLOPT_VERBOSE, 1L);
    curl_easy_setopt(m_handle, CURLOPT_DEBUGFUNCTION, takeListing);
    curl_easy_setopt(m_handle, CURLOPT_DEBUGDATA, &intake);
    curl_easy_setopt(m_handle, CURLOPT_WRITEFUNCTION, goOnWithListing);
    curl_easy_setopt(m_handle, CURLOPT_WRITEDATA, &intake);
    m_commands = commandsBefore;
    curl_easy_setopt(m_handle, CURLOPT_CUSTOMREQUEST, command);
    if (perform([&] { return lines.pos() == 0; }))
        return lines.data();
    if (intake.isOverrun)
        refuse(u"The server sends a listing without end"_s);
    return std::nullopt;
}

bool FtpConnection::transferFile(const QString &path, const QIODevice &file)
{
    curl_easy_setopt(m_handle, CURLOPT_TRANSFERTEXT, long(!m_options.binary));
    m_fileInTransfer = Helmfern::Encode::decodeName(path.section(u'/', -1).toLatin1());
    const bool isDone = perform([&] { return file.pos() == 0; });
    m_fileInTransfer.clear();
    if (isDone)
        m_transferred += file.pos();
    return isDone;
}

bool FtpConnection::perform(const IsRepeatable &isRepeatable)
{
    char problem[CURL_ERROR_SIZE] = "";
    curl_easy_setopt(m_handle, CURLOPT_USERNAME, m_options.user.constData());
    curl_easy_setopt(m_handle, CURLOPT_PASSWORD, m_options.password.constData());
    curl_easy_setopt(m_handle, CURLOPT_FTP_FILEMETHOD, CURLFTPMETHOD_NOCWD);
    curl_easy_setopt(m_handle, CURLOPT_FTPPORT, m_options.passive ? nullptr : "-");
    curl_easy_setopt(m_handle, CURLOPT_HEADERFUNCTION, takeReply);
    curl_easy_setopt(m_handle, CURLOPT_HEADERDATA, this);
    curl_easy_setopt(m_handle, CURLOPT_ERRORBUFFER, problem);
    m_lastReply.clear();
    m_stranger.clear();
    // Between two requests only the control connection is open.
    const int control = m_sockets.size() == 1 ? ::fcntl(*m_sockets.cbegin(), F_DUPFD_CLOEXEC, 0) : -1;
    CURLcode result = CURLE_ABORTED_BY_CALLBACK;
    if (!m_aborted || m_isCleaningUp)
        result = run(isRepeatable);
    const QByteArray lastWords = isCutOff(result) && m_sockets.isEmpty() && !m_aborted ? lastWordsOn(control) : QByteArray();
    if (control >= 0)
        ::close(control);
    curl_easy_setopt(m_handle, CURLOPT_ERRORBUFFER, nullptr);
    const char *url = nullptr;
    curl_easy_getinfo(m_handle, CURLINFO_EFFECTIVE_URL, &url);
    m_hasUsedPathFromRoot = QByteArray(url).contains("/%2F");
    // With 421 a server says that it is full, or wants encryption. libcurl takes that for a timeout.
    if (result == CURLE_OPERATION_TIMEDOUT && m_lastReply.startsWith("421"))
        return failWithReply(u"The server has closed the connection"_s);
    m_hasTimedOut |= isTimeOut(result) && !m_isCleaningUp;
    return result == CURLE_OK || explainFailure(result, lastWords, problem);
}

// Records why the server has not done what it was asked for, and returns false. The last words came after libcurl had given up.
bool FtpConnection::explainFailure(CURLcode result, const QByteArray &lastWords, const QByteArray &problem)
{
    if (isRefusal(lastWords)) {
        m_lastReply = lastWords;
        return failWithReply(u"The server has broken off the transfer"_s);
    }
    if (!m_stranger.isNull() && !isRefusal(m_lastReply))
        return fail(u"%1 has connected to us in the place of the server"_s.arg(m_stranger.toString()));
    // libcurl would say "response reading failed (errno: 115)".
    if (result == CURLE_RECV_ERROR)
        return fail(u"The server has closed the connection"_s);
    // libcurl would say "Access denied: 530", which the reply says better.
    if (result == CURLE_LOGIN_DENIED && !isFull(m_lastReply))
        return failWithReply(u"The server refuses this user name or password"_s);
    // In active mode libcurl 7.88 always notes a harmless failure of inet_ntop first, which would hide the real reason.
    const bool hasDetails = !problem.isEmpty() && !problem.contains("inet_ntop");
    const QString reason = QString::fromLatin1(hasDetails ? problem : QByteArray(curl_easy_strerror(result)));
    // The last reply may have been a refusal that did not matter, such as the one to EPSV.
    return isConnectionLoss(result) ? fail(reason) : failWithReply(reason);
}

// Adds what the server has said. Some repeat the command that they refuse, and with it the password.
bool FtpConnection::failWithReply(const QString &reason)
{
    QByteArray reply = m_lastReply;
    if (!m_options.password.isEmpty())
        reply.replace(m_options.password, "***");
    const QString whole = isRefusal(reply) ? u"%1 (%2)"_s.arg(reason, Helmfern::Encode::decode(reply)) : reason;
    // 530 is about the login, not about the request: the server may have too many guests just now.
    if (m_lastReply.startsWith('5') && !m_lastReply.startsWith("530"))
        return refuse(whole);
    return fail(whole);
}

// Active mode can stall for good. pyftpdlib 1.5, for one, stops polling a socket of one session when another session ends or
// sends EPRT, because it releases a file descriptor twice. So a request that gets no answer and has moved no data is given up
// early and made again on a new connection. The last attempt has the usual timeouts, which a slow server needs. Where a stranger
// was quicker than the server, he would be so again, so the request is made again in passive mode.
CURLcode FtpConnection::run(const IsRepeatable &isRepeatable)
{
    const auto mayRepeat = [&] { return !m_options.passive && isRepeatable(); };
    CURLcode result = CURLE_OK;
    for (int attempt = 1; attempt <= ftpAttempts; ++attempt) {
        const bool asksForUtf8 = m_options.asksForUtf8 && mayConnectAnew();
        const QByteArrayList greeting = asksForUtf8 ? QByteArrayList{askForUtf8} : QByteArrayList();
        const FtpCommandList commands = makeCommandList(greeting + m_commands);
        curl_easy_setopt(m_handle, CURLOPT_QUOTE, commands.get());
        QDeadlineTimer silence(ftpEarlyAttemptSilence);
        QByteArray knownReply;
        result = runFtpRequest(m_multi, m_handle, [&] {
            if (std::exchange(knownReply, m_lastReply) != m_lastReply)
                silence.setRemainingTime(ftpEarlyAttemptSilence);
            return attempt < ftpAttempts && silence.hasExpired() && mayRepeat();
        });
        const bool isDisturbed = result == CURLE_ABORTED_BY_CALLBACK && !m_stranger.isNull() && !m_aborted;
        if (attempt == ftpAttempts || !(isMissedDataConnection(result) || isDisturbed) || !mayRepeat())
            break;
        if (isDisturbed)
            curl_easy_setopt(m_handle, CURLOPT_FTPPORT, nullptr);
        dropConnection();
        m_lastReply.clear();
    }
    m_lastUse = std::chrono::steady_clock::now();
    const char *entryPath = nullptr;
    if (result == CURLE_OK && curl_easy_getinfo(m_handle, CURLINFO_FTP_ENTRY_PATH, &entryPath) == CURLE_OK && entryPath)
        m_loginFolder = u'/' + QString::fromLatin1(entryPath);
    return result;
}

// libcurl doesn't tell beforehand whether it goes on with the connection that it has. A server closes one that is idle, and
// hardly one in use.
bool FtpConnection::mayConnectAnew() const
{
    constexpr std::chrono::seconds inUse(1);
    return m_sockets.isEmpty() || std::chrono::steady_clock::now() - m_lastUse > inUse;
}

// If the way back fails, the connection is dropped: a relative path must never be read in another folder.
void FtpConnection::returnToLoginFolder()
{
    const auto lastCall = std::tuple(m_lastError, m_lastReply, m_wasRefused);
    if (!m_loginFolder.startsWith(u"//") || !command({"CWD " + commandPath(m_loginFolder)}))
        dropConnection();
    std::tie(m_lastError, m_lastReply, m_wasRefused) = lastCall;
}

void FtpConnection::dropConnection()
{
    curl_multi_cleanup(m_multi);
    m_multi = curl_multi_init();
}

void FtpConnection::reportProgress(qint64 bytesOfFile)
{
    constexpr qint64 whole = 100;
    if (!m_log || m_transferSize <= 0 || m_fileInTransfer.isEmpty())
        return;
    const int percent = int(std::min(whole, (m_transferred + bytesOfFile) * whole / m_transferSize));
    if (std::exchange(m_reportedPercent, percent) == percent)
        return;
    m_log->log({.type = LogType::Progress,
                .text = u"Transferring file '%4'..."_s,
                .argument = QString::number(percent),
                .outfile = m_fileInTransfer});
}

// In active mode the server connects to us, and libcurl takes whoever comes first: a stranger would get the file, or send one of
// his own. Behind a proxy, the server's address is not known.
int FtpConnection::admit(void *self, curl_socket_t socket, curlsocktype purpose)
{
    auto &connection = *static_cast<FtpConnection *>(self);
    if (purpose != CURLSOCKTYPE_ACCEPT || !connection.m_options.proxyHost.isEmpty())
        return CURL_SOCKOPT_OK;
    const char *server = nullptr;
    curl_easy_getinfo(connection.m_handle, CURLINFO_PRIMARY_IP, &server);
    const QHostAddress caller = peerOf(socket);
    if (caller == QHostAddress(QString::fromLatin1(server)))
        return CURL_SOCKOPT_OK;
    connection.m_stranger = caller;
    return CURL_SOCKOPT_ERROR;
}

size_t FtpConnection::takeReply(char *buffer, size_t size, size_t count, void *self)
{
    static_cast<FtpConnection *>(self)->m_lastReply = QByteArray(buffer, qsizetype(size * count)).trimmed();
    return size * count;
}

int FtpConnection::watchProgress(void *self, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent)
{
    auto &connection = *static_cast<FtpConnection *>(self);
    connection.reportProgress(received + sent);
    return connection.m_aborted && !connection.m_isCleaningUp;
}

} // namespace ZECore
