#include "server/watch/ftp_watch_folder.h"

#include "corekit/text/encode.h"

#include <QDir>

#include <condition_variable>

namespace ZECore {

namespace {

using namespace std::chrono_literals;

constexpr int deepestSearch = 100;

QString childOf(const QString &folder, const QString &name)
{
    return folder.endsWith(u'/') ? folder + name : folder + u'/' + name;
}

// Hidden files and companions are no jobs, and neither is what a client like ours is still sending.
bool isPassedOver(const FtpItem &item)
{
    return item.name.startsWith(u'.') || (!item.isDir && item.name.endsWith(u".part"));
}

// A taken folder on its way out: hidden first, then removed.
const QString outgoing = QStringLiteral(".taken");

QString outgoingPath(const QString &path)
{
    const qsizetype name = path.lastIndexOf(u'/') + 1;
    return path.left(name) + u'.' + path.mid(name) + outgoing;
}

// False when the stop came first.
bool waitFor(std::stop_token stop, std::chrono::milliseconds time)
{
    std::mutex mutex;
    std::condition_variable_any nobody;
    std::unique_lock lock(mutex);
    nobody.wait_for(lock, stop, time, [] { return false; });
    return !stop.stop_requested();
}

} // namespace

FtpWatchFolder::FtpWatchFolder(const FtpAccess &theAccess, int searchedLevels, std::chrono::milliseconds every,
                               std::shared_ptr<ILogInterface> theLog)
    : BasicWatchFolder(theAccess.directory.isEmpty() ? QStringLiteral("/") : theAccess.directory), access(theAccess),
      levels(searchedLevels), interval(std::max(every, 1000ms)), log(std::move(theLog)),
      timer(interval, [this](std::stop_token stop) { look(stop); })
{
}

FtpWatchFolder::~FtpWatchFolder()
{
    FtpWatchFolder::stop();
    timer.stopAndWait();
}

void FtpWatchFolder::start()
{
    resume();
    timer.start();
}

void FtpWatchFolder::stop()
{
    BasicWatchFolder::stop();
    timer.stop();
    abort();
}

bool FtpWatchFolder::hasStopped() const
{
    return BasicWatchFolder::hasStopped() && !timer.isRunning();
}

void FtpWatchFolder::forceUpdate()
{
    timer.wake();
}

int FtpWatchFolder::getNumberOfItems() const
{
    const std::lock_guard lock(mutex);
    return int(items.size());
}

void FtpWatchFolder::allowCleanUp(bool allow, int startingLevel)
{
    cleanUp = allow;
    cleanUpFrom = std::max(1, startingLevel);
}

bool FtpWatchFolder::setDownloadFolder(const QString &folder)
{
    downloadFolder = folder;
    return !folder.isEmpty() && QDir().mkpath(folder);
}

QString FtpWatchFolder::getDownloadFolder() const
{
    return downloadFolder;
}

bool FtpWatchFolder::isDir(const QString &remote) const
{
    const std::lock_guard lock(mutex);
    return items.value(remote).isDir;
}

QUrl FtpWatchFolder::getUrl() const
{
    QUrl url;
    url.setScheme(QStringLiteral("ftp"));
    url.setHost(access.server);
    url.setPort(access.port);
    url.setUserName(access.login);
    url.setPath(u'/' + access.directory.mid(access.directory.startsWith(u'/')));
    return url;
}

std::optional<qint64> FtpWatchFolder::getItemSize(const QString &remote) const
{
    const std::lock_guard lock(mutex);
    const auto item = items.constFind(remote);
    return item == items.cend() ? std::nullopt : std::optional(item->size);
}

QDateTime FtpWatchFolder::getItemLastModified(const QString &remote) const
{
    const std::lock_guard lock(mutex);
    return items.value(remote).modified;
}

void FtpWatchFolder::setUnmarked(const QString &remote)
{
    const std::lock_guard lock(mutex);
    marked.remove(remote);
}

void FtpWatchFolder::abort()
{
    const std::lock_guard lock(mutex);
    if (client)
        client->abort();
}

void FtpWatchFolder::look(std::stop_token stop)
{
    const Lease connection = isOpenNow() ? FtpServersAcquisition::instance().acquire(access.server) : Lease();
    timer.setInterval(connection ? interval : std::min<std::chrono::milliseconds>(interval, 1min));
    if (!connection)
        return;
    const auto server = std::make_shared<FtpManager>();
    {
        const std::lock_guard lock(mutex);
        client = server;
    }
    QSet<QString> inWork; // these may be gone before the listing is read
    {
        const std::lock_guard lock(mutex);
        inWork = marked;
    }
    const auto before = !stop.stop_requested() && connect(*server) ? list(*server) : std::nullopt;
    const bool hasNews = before && std::any_of(before->keyValueBegin(), before->keyValueEnd(),
                                               [&](const auto &item) { return !isDone(item.first, item.second); });
    const auto now = !hasNews ? before : waitFor(stop, checkSizeThenMovePeriod()) ? list(*server) : std::nullopt;
    if (now) {
        {
            const std::lock_guard lock(mutex);
            items = *now;
            marked.removeIf([&](const QString &path) { return !now->contains(path) && !isConcealed(path); });
        }
        forgetRemoved(*now);
        for (auto item = now->cbegin(); item != now->cend() && !stop.stop_requested(); ++item) {
            if (inWork.contains(item.key()) || isDone(item.key(), *item))
                continue;
            if (before->contains(item.key()) && before->value(item.key()) == *item)
                announce(*server, item.key(), *item);
            else // somebody is still sending it
                timer.setInterval(std::min<std::chrono::milliseconds>(interval, 1min));
        }
    }
    const std::lock_guard lock(mutex);
    client.reset();
}

bool FtpWatchFolder::connect(FtpManager &server)
{
    server.setPassive(access.passive);
    const bool isConnected =
        server.setProxySettings(access.proxyHost, access.proxyType, access.proxyUser, access.proxyPassword, access.proxyPort) &&
        server.connectToHost(access.server, access.port);
    if (!isConnected)
        reportTrouble(QStringLiteral("Can't connect to the FTP server; error message: %1"), server.getLastError());
    else if (!server.login(access.login, access.password))
        reportTrouble(QStringLiteral("Can't login to the FTP server; error message: %1"), server.getLastError());
    else
        return true;
    return false;
}

// A server may be away for days: its trouble is told once.
void FtpWatchFolder::reportTrouble(const QString &text, const QString &reason)
{
    if (log && !isStopping() && !std::exchange(isTroubleTold, true))
        log->log(LogType::Error, text, reason);
}

std::optional<FtpWatchFolder::Items> FtpWatchFolder::list(FtpManager &server)
{
    Items found;
    concealed.clear();
    if (!search(server, getFolder(), 1, found)) {
        reportTrouble(QStringLiteral("Can't list the folder on the FTP server; error message: %1"), server.getLastError());
        return std::nullopt;
    }
    isTroubleTold = isTroubleTold && !concealed.isEmpty();
    return found;
}

bool FtpWatchFolder::search(FtpManager &server, const QString &folder, int level, Items &found)
{
    QList<FtpItem> entries;
    if (!server.listDir(folder, entries))
        return level > 1 && passOver(server, folder);
    for (const FtpItem &entry : entries) {
        const QString path = childOf(folder, entry.name);
        if (entry.isDir && entry.name.startsWith(u'.') && entry.name.endsWith(outgoing) && !leavesOriginals())
            finishRemoval(server, path);
        if (isPassedOver(entry))
            continue;
        if (entry.isDir && level <= levels) {
            if (level > deepestSearch || !search(server, path, level + 1, found))
                return false;
            continue;
        }
        Item item{entry.isDir, entry.isDir ? 0 : entry.size, entry.modified};
        if (entry.isDir && isMarked(path))
            item = itemAt(path);
        else if (entry.isDir && !measure(server, path, item)) {
            if (!passOver(server, path))
                return false;
            continue;
        }
        found.insert(path, item);
    }
    if (cleanUp && level > cleanUpFrom)
        removeWhenEmpty(server, folder, entries.isEmpty());
    return true;
}

// A folder that is not for us, or has just gone, is no reason to leave the others.
bool FtpWatchFolder::passOver(FtpManager &server, const QString &folder)
{
    if (!server.wasRefused())
        return false;
    reportTrouble(QStringLiteral("Can't list the folder on the FTP server; error message: %1"),
                  Helmfern::Encode::decode(folder.toLatin1()) + QStringLiteral(": ") + server.getLastError());
    concealed.append(folder);
    return true;
}

bool FtpWatchFolder::isConcealed(const QString &path) const
{
    return std::any_of(concealed.begin(), concealed.end(),
                       [&](const QString &folder) { return path == folder || path.startsWith(folder + u'/'); });
}

// After a minute, for somebody may just have made it to fill it.
void FtpWatchFolder::removeWhenEmpty(FtpManager &server, const QString &folder, bool isEmpty)
{
    const auto now = std::chrono::steady_clock::now();
    if (!isEmpty)
        emptySince.remove(folder);
    else if (!emptySince.contains(folder))
        emptySince.insert(folder, now);
    else if (now - emptySince.value(folder) >= 1min && server.removeEmptyDir(folder))
        emptySince.remove(folder);
}

bool FtpWatchFolder::measure(FtpManager &server, const QString &folder, Item &sum)
{
    QList<FtpItem> entries;
    if (folder.count(u'/') > deepestSearch || !server.listDir(folder, entries))
        return false;
    for (const FtpItem &entry : entries) {
        const qint64 size = entry.isDir ? 0 : entry.size;
        sum.size = sum.size < 0 || size < 0 ? -1 : sum.size + size;
        sum.modified = sum.modified.isValid() ? std::max(sum.modified, entry.modified) : entry.modified;
        if (entry.isDir && !measure(server, childOf(folder, entry.name), sum))
            return false;
    }
    return true;
}

void FtpWatchFolder::announce(FtpManager &server, const QString &path, const Item &item)
{
    const auto originals = getLeaveOriginals();
    const bool wasTaken = originals && originals->hasFile(path);
    if (wasTaken && !leavesOriginals() && !originals->hasChanged(path, item.modified, item.size)) {
        if (!removeOriginal(server, path, item.isDir))
            reportTrouble(QStringLiteral("Can't remove a received job from the FTP server; error message: %1"),
                          server.getLastError());
        return;
    }
    {
        const std::lock_guard lock(mutex);
        marked.insert(path);
    }
    if (!report(wasTaken && leavesOriginals() ? FolderEvent::Changed : FolderEvent::Found, path))
        setUnmarked(path);
}

// Of what is gone from the server no entry may stay: a new file of that name would count as taken.
void FtpWatchFolder::forgetRemoved(const Items &now)
{
    const auto originals = leavesOriginals() ? nullptr : getLeaveOriginals();
    for (const QString &path : originals ? originals->getStoredFilesPath() : QStringList())
        if (!now.contains(path) && !isConcealed(path))
            originals->removeFile(path);
}

bool FtpWatchFolder::removeOriginal(FtpManager &server, const QString &path, bool isDir)
{
    if (!(isDir ? server.rename(path, outgoingPath(path)) : server.del(path)))
        return false;
    getLeaveOriginals()->removeFile(path);
    return !isDir || server.removeTree(outgoingPath(path));
}

// A kill or a lost connection came between.
void FtpWatchFolder::finishRemoval(FtpManager &server, const QString &path)
{
    const qsizetype name = path.lastIndexOf(u'/') + 1;
    const QString original = path.left(name) + path.mid(name + 1).chopped(outgoing.size());
    if (!isMarked(original)) // else it is being removed right now
        (void)server.removeTree(path);
}

// Somebody works on it, or it was taken and stays.
bool FtpWatchFolder::isDone(const QString &path, const Item &item) const
{
    const auto originals = leavesOriginals() ? getLeaveOriginals() : nullptr;
    return isMarked(path) || (originals && originals->hasFile(path) &&
                              (ignoresUpdates() || !originals->hasChanged(path, item.modified, item.size)));
}

bool FtpWatchFolder::isMarked(const QString &path) const
{
    const std::lock_guard lock(mutex);
    return marked.contains(path);
}

FtpWatchFolder::Item FtpWatchFolder::itemAt(const QString &path) const
{
    const std::lock_guard lock(mutex);
    return items.value(path);
}

} // namespace ZECore
