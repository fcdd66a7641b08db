#include "corekit/ftp/ftp_manager.h"

#include "corekit/ftp/ftp_listing.h"
#include "corekit/text/encode.h"
#include "corekit/text/name_text.h"
#include "platform/files.h"

#include <QBuffer>
#include <QFile>
#include <QFileInfo>
#include <QHash>

#include <atomic>
#include <curl/curl.h>
#include <mutex>

namespace ZECore {

namespace {

constexpr long connectSeconds = 30, stalledSeconds = 60;
constexpr int deepestFolders = 100;

void initializeCurl()
{
    static const CURLcode done = curl_global_init(CURL_GLOBAL_DEFAULT);
    (void)done;
}

struct CommandList
{
    explicit CommandList(const QList<QByteArray> &commands)
    {
        for (const QByteArray &command : commands)
            list = curl_slist_append(list, command);
    }
    ~CommandList() { curl_slist_free_all(list); }
    CommandList(const CommandList &) = delete;
    CommandList &operator=(const CommandList &) = delete;
    curl_slist *list = nullptr;
};

// A line break would begin another command.
bool isSafePath(const QString &path)
{
    return std::all_of(path.begin(), path.end(), [](QChar c) { return c.unicode() >= 0x20 && c.unicode() < 0x100; });
}

// In front of a rest that stands below it.
QString joined(const QString &folder, const QString &name)
{
    return folder.endsWith(u'/') || folder.isEmpty() ? folder + name : folder + u'/' + name;
}

QString withoutTail(QString path)
{
    while (path.endsWith(u'/') && path != u"//" && path != u"/")
        path.chop(1);
    return path;
}

// As a command says it: from the root with a slash, else relative to the folder after login.
QByteArray commandPath(const QString &path)
{
    const bool isAbsolute = path.startsWith(u"//");
    QByteArray rest = withoutTail(path).toLatin1();
    while (rest.startsWith('/'))
        rest.remove(0, 1);
    if (isAbsolute)
        return '/' + rest;
    return rest.isEmpty() ? "." : rest.startsWith('-') ? "./" + rest : rest;
}

} // namespace

struct FtpManager::Private
{
    Private()
    {
        initializeCurl();
        handle = curl_easy_init();
        connections = curl_multi_init();
    }
    ~Private()
    {
        curl_easy_cleanup(handle);
        curl_multi_cleanup(connections);
    }

    struct Transfer // what goes through the data connection
    {
        QIODevice *from = nullptr, *to = nullptr;
        QByteArray url;
        const char *listCommand = nullptr;
    };
    bool transfer(const Transfer &);
    bool command(const QList<QByteArray> &commands);
    void prepare(CURL *, const QByteArray &path);
    bool perform();
    CURLcode run();
    bool refuse(const QString &reason);
    QByteArray urlOf(const QString &path) const;
    bool list(const QString &folder, QList<FtpItem> &);
    bool removeTree(const QString &folder, int depth);
    void reportProgress(curl_off_t done);

    static size_t readFrom(char *buffer, size_t size, size_t count, void *device);
    static size_t writeTo(char *buffer, size_t size, size_t count, void *device);
    static size_t takeReply(char *buffer, size_t size, size_t count, void *self);
    static int watch(void *self, curl_off_t, curl_off_t downloaded, curl_off_t, curl_off_t uploaded);

    CURL *handle;
    CURLM *connections; // outlive each call
    QByteArray host, user, password, proxyHost, proxyUser, proxyPassword;
    long port = 21, proxyPort = 0, proxyType = CURLPROXY_HTTP;
    bool passive = true, binary = true, knowsMlsd = true, isCleaningUp = false;
    QString lastError, fileInTransfer;
    QByteArray lastReply;
    std::shared_ptr<ILogInterface> log;
    qint64 transferSize = 0, transferred = 0;
    int reportedPercent = -1;
    std::atomic<bool> aborted = false;
};

size_t FtpManager::Private::readFrom(char *buffer, size_t size, size_t count, void *device)
{
    const qint64 given = static_cast<QIODevice *>(device)->read(buffer, qint64(size * count));
    return given < 0 ? CURL_READFUNC_ABORT : size_t(given);
}

size_t FtpManager::Private::writeTo(char *buffer, size_t size, size_t count, void *device)
{
    return size_t(std::max<qint64>(0, static_cast<QIODevice *>(device)->write(buffer, qint64(size * count))));
}

size_t FtpManager::Private::takeReply(char *buffer, size_t size, size_t count, void *self)
{
    static_cast<Private *>(self)->lastReply = QByteArray(buffer, qsizetype(size * count)).trimmed();
    return size * count;
}

int FtpManager::Private::watch(void *self, curl_off_t, curl_off_t downloaded, curl_off_t, curl_off_t uploaded)
{
    auto &client = *static_cast<Private *>(self);
    client.reportProgress(downloaded + uploaded);
    return client.aborted && !client.isCleaningUp;
}

void FtpManager::Private::reportProgress(curl_off_t done)
{
    if (!log || transferSize <= 0 || fileInTransfer.isEmpty())
        return;
    const int percent = int(std::min<qint64>(100, (transferred + done) * 100 / transferSize));
    if (percent == reportedPercent)
        return;
    reportedPercent = percent;
    log->log({.type = LogType::Progress,
              .text = QStringLiteral("Transferring file '%4'..."),
              .argument = QString::number(percent),
              .outfile = fileInTransfer});
}

void FtpManager::Private::prepare(CURL *curl, const QByteArray &url)
{
    curl_easy_reset(curl); // the connection stays
    curl_easy_setopt(curl, CURLOPT_URL, url.constData());
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, connectSeconds);
    curl_easy_setopt(curl, CURLOPT_SERVER_RESPONSE_TIMEOUT, isCleaningUp ? 10L : stalledSeconds);
    curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, 1L);
    curl_easy_setopt(curl, CURLOPT_LOW_SPEED_TIME, stalledSeconds);
    curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, watch);
    curl_easy_setopt(curl, CURLOPT_XFERINFODATA, this);
    curl_easy_setopt(curl, CURLOPT_PROXY, proxyHost.constData()); // also "": none, whatever the environment says
    curl_easy_setopt(curl, CURLOPT_PROXYPORT, proxyPort);
    curl_easy_setopt(curl, CURLOPT_PROXYTYPE, proxyType);
    curl_easy_setopt(curl, CURLOPT_HTTPPROXYTUNNEL, 1L);
    if (!proxyUser.isEmpty()) {
        curl_easy_setopt(curl, CURLOPT_PROXYUSERNAME, proxyUser.constData());
        curl_easy_setopt(curl, CURLOPT_PROXYPASSWORD, proxyPassword.constData());
    }
}

bool FtpManager::Private::perform()
{
    char problem[CURL_ERROR_SIZE] = "";
    curl_easy_setopt(handle, CURLOPT_USERNAME, user.constData());
    curl_easy_setopt(handle, CURLOPT_PASSWORD, password.constData());
    curl_easy_setopt(handle, CURLOPT_FTP_FILEMETHOD, CURLFTPMETHOD_NOCWD);
    curl_easy_setopt(handle, CURLOPT_FTPPORT, passive ? nullptr : "-");
    curl_easy_setopt(handle, CURLOPT_HEADERFUNCTION, takeReply);
    curl_easy_setopt(handle, CURLOPT_HEADERDATA, this);
    curl_easy_setopt(handle, CURLOPT_ERRORBUFFER, problem);
    lastReply.clear();
    const CURLcode result = aborted && !isCleaningUp ? CURLE_ABORTED_BY_CALLBACK : run();
    curl_easy_setopt(handle, CURLOPT_ERRORBUFFER, nullptr);
    if (result == CURLE_OK)
        return true;
    lastError = QString::fromLatin1(*problem ? problem : curl_easy_strerror(result));
    if (lastReply.startsWith('4') || lastReply.startsWith('5'))
        lastError += QStringLiteral(" (%1)").arg(Helmfern::Encode::decode(lastReply));
    return false;
}

// curl_easy_perform now and then sleeps a second before it opens a data connection.
CURLcode FtpManager::Private::run()
{
    curl_multi_add_handle(connections, handle);
    for (int running = 1; running > 0;) {
        if (curl_multi_perform(connections, &running) != CURLM_OK)
            break;
        if (running > 0)
            curl_multi_poll(connections, nullptr, 0, 20, nullptr);
    }
    int left = 0;
    const CURLMsg *end = curl_multi_info_read(connections, &left);
    const CURLcode result = end ? end->data.result : CURLE_FAILED_INIT;
    curl_multi_remove_handle(connections, handle);
    return result;
}

bool FtpManager::Private::refuse(const QString &reason)
{
    lastError = reason;
    return false;
}

bool FtpManager::Private::transfer(const Transfer &what)
{
    prepare(handle, what.url);
    curl_easy_setopt(handle, CURLOPT_TRANSFERTEXT, binary || what.listCommand ? 0L : 1L);
    if (what.listCommand)
        curl_easy_setopt(handle, CURLOPT_CUSTOMREQUEST, what.listCommand);
    if (what.to) {
        curl_easy_setopt(handle, CURLOPT_WRITEFUNCTION, writeTo);
        curl_easy_setopt(handle, CURLOPT_WRITEDATA, what.to);
    }
    if (what.from) {
        curl_easy_setopt(handle, CURLOPT_UPLOAD, 1L);
        curl_easy_setopt(handle, CURLOPT_READFUNCTION, readFrom);
        curl_easy_setopt(handle, CURLOPT_READDATA, what.from);
        if (binary)
            curl_easy_setopt(handle, CURLOPT_INFILESIZE_LARGE, curl_off_t(what.from->size()));
    }
    return perform();
}

bool FtpManager::Private::command(const QList<QByteArray> &commands)
{
    const CommandList list(commands);
    prepare(handle, urlOf({}));
    curl_easy_setopt(handle, CURLOPT_NOBODY, 1L);
    curl_easy_setopt(handle, CURLOPT_QUOTE, list.list);
    return perform();
}

QByteArray FtpManager::Private::urlOf(const QString &path) const
{
    const QByteArray base = "ftp://" + (host.contains(':') ? '[' + host + ']' : host) + ':' + QByteArray::number(port) + '/';
    const QByteArray place = path.isEmpty() ? QByteArray(".") : commandPath(path);
    if (place == ".")
        return base;
    return place.startsWith('/') ? base + "%2F" + place.mid(1).toPercentEncoding("/") : base + place.toPercentEncoding("/");
}

bool FtpManager::Private::list(const QString &folder, QList<FtpItem> &items)
{
    QByteArray lines;
    QBuffer buffer(&lines);
    buffer.open(QIODevice::WriteOnly);
    const QByteArray url = urlOf(folder) + (urlOf(folder).endsWith('/') ? "" : "/");
    if (knowsMlsd && !transfer({.to = &buffer, .url = url, .listCommand = "MLSD"})) {
        const bool isUnknownCommand = lastReply.startsWith("500") || lastReply.startsWith("501") || lastReply.startsWith("502") ||
                                      lastReply.startsWith("504");
        if (!isUnknownCommand)
            return false;
        knowsMlsd = false;
    }
    if (!knowsMlsd && !transfer({.to = &buffer, .url = url}))
        return false;
    for (QByteArray line : lines.split('\n')) {
        if (line.endsWith('\r'))
            line.chop(1);
        if (const auto item = knowsMlsd ? parseMlsdLine(line) : parseListLine(line))
            items.append(*item);
    }
    return true;
}

FtpManager::FtpManager() : d(std::make_unique<Private>()) {}

FtpManager::~FtpManager() = default;

QString FtpManager::getLastError() const
{
    return d->lastError;
}

bool FtpManager::wasRefused() const
{
    return d->lastReply.startsWith('5') && !d->lastReply.startsWith("530"); // not let in: too many guests, for example
}

void FtpManager::setLogInterface(std::shared_ptr<ILogInterface> log)
{
    d->log = std::move(log);
}

void FtpManager::setBinary(bool binary)
{
    d->binary = binary;
}

void FtpManager::setPassive(bool passive)
{
    d->passive = passive;
}

bool FtpManager::setProxySettings(const QString &host, const QString &type, const QString &user, const QString &password,
                                  int port)
{
    static const QHash<QString, long> types{{QStringLiteral("Tunneling proxy"), CURLPROXY_HTTP},
                                            {QStringLiteral("SOCKS4 proxy"), CURLPROXY_SOCKS4A},
                                            {QStringLiteral("SOCKS5 proxy"), CURLPROXY_SOCKS5_HOSTNAME}};
    const bool isUsed = !host.isEmpty() && types.contains(type);
    if (!host.isEmpty() && !isUsed && !type.isEmpty() && type != u"No proxy")
        return d->refuse(QStringLiteral("Unknown type of proxy '%1'").arg(type));
    d->proxyHost = isUsed ? host.toUtf8() : QByteArray("");
    d->proxyType = types.value(type, CURLPROXY_HTTP);
    d->proxyPort = port;
    d->proxyUser = user.toUtf8();
    d->proxyPassword = password.toUtf8();
    return true;
}

// The server is asked to log us in with the first real call; here we only see whether it is there.
bool FtpManager::connectToHost(const QString &host, quint16 port)
{
    d->host = host.trimmed().toUtf8();
    d->port = port ? port : 21;
    if (d->host.isEmpty())
        return d->refuse(QStringLiteral("No server is given"));
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> probe(curl_easy_init(), curl_easy_cleanup);
    d->prepare(probe.get(), "http" + d->urlOf({}).mid(3));
    curl_easy_setopt(probe.get(), CURLOPT_CONNECT_ONLY, 1L);
    const CURLcode result = d->aborted ? CURLE_ABORTED_BY_CALLBACK : curl_easy_perform(probe.get());
    return result == CURLE_OK || d->refuse(QString::fromLatin1(curl_easy_strerror(result)));
}

bool FtpManager::login(const QString &user, const QString &password)
{
    d->user = user.isEmpty() ? QByteArray("anonymous") : user.toUtf8();
    d->password = password.toUtf8();
    return d->command({"NOOP"});
}

QString FtpManager::requestAbsoluteRemotePath()
{
    const char *path = nullptr;
    curl_easy_getinfo(d->handle, CURLINFO_FTP_ENTRY_PATH, &path);
    return path ? u'/' + QString::fromLatin1(path) : QStringLiteral("/");
}

bool FtpManager::listDir(const QString &folder, QList<FtpItem> &items)
{
    items.clear();
    return isSafePath(folder) ? d->list(folder, items) : d->refuse(QStringLiteral("The path holds a line break"));
}

bool FtpManager::isDirExists(const QString &path)
{
    if (!isSafePath(path))
        return d->refuse(QStringLiteral("The path holds a line break"));
    // Into the folder and back again: every server can do that.
    const QByteArray home = commandPath(requestAbsoluteRemotePath());
    return d->command({"CWD " + commandPath(path), "CWD " + home});
}

bool FtpManager::isFileExists(const QString &path, bool *failed)
{
    QList<FtpItem> items;
    const bool isListed = listDir(getParentDir(path), items);
    if (failed)
        *failed = !isListed;
    const QString name = withoutTail(path).section(u'/', -1);
    return std::any_of(items.begin(), items.end(), [&](const FtpItem &item) { return item.name == name && !item.isDir; });
}

bool FtpManager::checkAndMakeDir(const QString &path, bool removeExisting, bool *existed, bool *created)
{
    if (!isSafePath(path))
        return d->refuse(QStringLiteral("The path holds a line break"));
    const bool isThere = isDirExists(path);
    if (existed)
        *existed = isThere;
    if (created)
        *created = false;
    if (d->aborted || (isThere && !removeExisting))
        return isThere && !d->aborted;
    if (isThere && !removeTree(path))
        return false;
    const QByteArray make = "MKD " + commandPath(path);
    const QString parent = getParentDir(path);
    const bool isMade = d->command({make}) ||
                        (withoutTail(parent).size() > 2 && !isDirExists(parent) && checkAndMakeDir(parent) && d->command({make}));
    if (created)
        *created = isMade;
    return isMade;
}

QString FtpManager::getParentDir(const QString &path)
{
    const QString item = withoutTail(path);
    const qsizetype slash = item.lastIndexOf(u'/');
    return slash < 0 ? QStringLiteral("/") : item.left(slash + 1);
}

void FtpManager::setTransferSize(qint64 bytes)
{
    d->transferSize = bytes;
    d->transferred = 0;
    d->reportedPercent = -1;
}

bool FtpManager::get(const QString &remote, const QString &localFolder, QString &localPath, bool required)
{
    const QString name = sanitizeNameKeepTail(Helmfern::Encode::decode(withoutTail(remote).section(u'/', -1).toLatin1()));
    if (name.isEmpty() || !isSafePath(remote))
        return d->refuse(QStringLiteral("'%1' is no file name").arg(remote));
    const QString path = localFolder + u'/' + name;
    QFile file(localFolder + QStringLiteral("/.download.part"));
    if (!file.open(QIODevice::WriteOnly))
        return d->refuse(QStringLiteral("Can't write to folder '%1': %2").arg(localFolder, file.errorString()));
    d->fileInTransfer = required ? name : QString();
    const bool isHere = d->transfer({.to = &file, .url = d->urlOf(remote)}) && file.flush();
    d->fileInTransfer.clear();
    if (file.error() != QFile::NoError)
        d->lastError = QStringLiteral("Can't write file '%1': %2").arg(path, file.errorString());
    const qint64 size = file.size();
    file.close();
    if (isHere && platform::moveWithoutReplacing(file.fileName(), path) == platform::MoveResult::Moved) {
        d->transferred += size;
        localPath = path;
        return true;
    }
    file.remove();
    return isHere ? d->refuse(QStringLiteral("File '%1' exists already").arg(path)) : false;
}

bool FtpManager::put(const QString &local, const QString &remoteFolder, const QString &name, QString &remotePath)
{
    QFile file(local);
    if (name.isEmpty() || name.contains(u'/') || name == u".." || !isSafePath(name) || !isSafePath(remoteFolder))
        return d->refuse(QStringLiteral("'%1' is no file name").arg(name));
    if (!file.open(QIODevice::ReadOnly))
        return d->refuse(QStringLiteral("Can't read file '%1': %2").arg(local, file.errorString()));
    const QString path = joined(remoteFolder, name), part = path + QStringLiteral(".part");
    d->fileInTransfer = QFileInfo(local).fileName();
    const bool isSent = d->transfer({.from = &file, .url = d->urlOf(part)});
    d->fileInTransfer.clear();
    if (isSent && d->command({"RNFR " + commandPath(part), "RNTO " + commandPath(path)})) {
        d->transferred += file.size();
        remotePath = path;
        return true;
    }
    const QString reason = std::exchange(d->lastError, {});
    d->isCleaningUp = true; // also after an abort: nobody wants half a file
    d->command({"DELE " + commandPath(part)});
    d->isCleaningUp = false;
    return d->refuse(reason);
}

bool FtpManager::del(const QString &path)
{
    if (!isSafePath(path) || path.isEmpty())
        return d->refuse(QStringLiteral("'%1' is no file name").arg(path));
    return d->command({"DELE " + commandPath(path)});
}

bool FtpManager::rename(const QString &from, const QString &to)
{
    if (!isSafePath(from) || !isSafePath(to) || from.isEmpty() || to.isEmpty())
        return d->refuse(QStringLiteral("'%1' is no file name").arg(to));
    return d->command({"RNFR " + commandPath(from), "RNTO " + commandPath(to)});
}

bool FtpManager::removeEmptyDir(const QString &folder)
{
    return isSafePath(folder) && !folder.isEmpty() && d->command({"RMD " + commandPath(folder)});
}

bool FtpManager::removeTree(const QString &folder)
{
    const QStringList parts = folder.split(u'/', Qt::SkipEmptyParts);
    if (!isSafePath(folder) || parts.isEmpty() || parts.contains(QStringLiteral("..")) || parts.contains(QStringLiteral(".")))
        return d->refuse(QStringLiteral("Folder '%1' is never removed").arg(folder));
    return d->removeTree(withoutTail(folder), 0);
}

bool FtpManager::Private::removeTree(const QString &folder, int depth)
{
    QList<FtpItem> items;
    if (depth > deepestFolders || !list(folder, items))
        return false;
    for (const FtpItem &item : items) {
        const QString path = joined(folder, item.name);
        if (!isSafePath(path) || !(item.isDir ? removeTree(path, depth + 1) : command({"DELE " + commandPath(path)})))
            return false;
    }
    return command({"RMD " + commandPath(folder)});
}

void FtpManager::abort()
{
    d->aborted = true;
}

bool FtpManager::isAborted() const
{
    return d->aborted;
}

struct FtpServersAcquisition::Private
{
    std::mutex mutex;
    QHash<QString, int> connections; // by server
    int most = 0;                    // 0: no limit
};

FtpServersAcquisition::FtpServersAcquisition() : d(std::make_shared<Private>()) {}

FtpServersAcquisition &FtpServersAcquisition::instance()
{
    static auto &servers = *new FtpServersAcquisition;
    return servers;
}

void FtpServersAcquisition::finalize()
{
    instance().setMaxConnections(0);
}

void FtpServersAcquisition::setMaxConnections(int most)
{
    const std::lock_guard lock(d->mutex);
    d->most = most;
}

Lease FtpServersAcquisition::acquire(const QString &server)
{
    const QString key = server.trimmed().toLower();
    const std::lock_guard lock(d->mutex);
    if (d->most > 0 && d->connections.value(key) >= d->most)
        return {};
    ++d->connections[key];
    return Lease([d = d, key] {
        const std::lock_guard lock(d->mutex);
        if (--d->connections[key] <= 0)
            d->connections.remove(key);
    });
}

} // namespace ZECore
