#include "server/watch/watch_folder.h"

#include "corekit/files/file_handler.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/log/log_message.h"
#include "corekit/text/encode.h"
#include "corekit/text/name_text.h"
#include "server/watch/watch_folder_manager.h"

#include <QFile>
#include <QFileInfo>

#include <cstdio>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/vfs.h>

namespace ZECore {

namespace {

using namespace std::chrono_literals;

constexpr int listAnywayEvery = 10; // some file systems keep lazy times
constexpr auto longestPause = 32s;  // between two tries with a file that nobody takes
constexpr auto stampNeedsRest = 2s; // a change within one tick of the clock leaves the time as it is

std::atomic<int> restSeconds{5};

qint64 nanoseconds(const timespec &time)
{
    return qint64(time.tv_sec) * 1'000'000'000 + time.tv_nsec;
}

bool isOnNetwork(const QString &folder)
{
    struct statfs system;
    if (::statfs(QFile::encodeName(folder), &system) != 0)
        return true;
    switch (quint32(system.f_type)) {
    case 0x6969:     // NFS
    case 0x517B:     // SMB
    case 0xFE534D42: // SMB2
    case 0xFF534D42: // CIFS
    case 0x65735546: // FUSE
        return true;
    }
    return false;
}

struct Directory
{
    explicit Directory(const QByteArray &path) : stream(::opendir(path)) {}
    ~Directory()
    {
        if (stream)
            ::closedir(stream);
    }
    DIR *stream;
};

} // namespace

BasicWatchFolder::BasicWatchFolder(const QString &folder) : folder_(folder) {}
void BasicWatchFolder::addObserver(std::shared_ptr<Observer> observer)
{
    observers_.push_back(std::move(observer));
}

void BasicWatchFolder::setFlowObject(const QString &flowId, const QString &objectId)
{
    flowId_ = flowId;
    objectId_ = objectId;
}

void BasicWatchFolder::setTimeWindow(const TimeWindow &window)
{
    window_ = window;
}

void BasicWatchFolder::setLeaveOriginals(std::shared_ptr<LeaveOriginalsList> list, bool leave, bool ignoreUpdates)
{
    originals_ = std::move(list);
    leave_ = leave;
    ignoreUpdates_ = ignoreUpdates;
}

void BasicWatchFolder::setCheckSizeThenMovePeriod(int seconds)
{
    restSeconds = std::max(0, seconds);
}
std::chrono::seconds BasicWatchFolder::checkSizeThenMovePeriod()
{
    return std::chrono::seconds(restSeconds.load());
}

void BasicWatchFolder::resume()
{
    stopping_ = false;
}
void BasicWatchFolder::stop()
{
    stopping_ = true;
}
bool BasicWatchFolder::hasStopped() const
{
    return stopping_ && !isReporting_;
}

bool BasicWatchFolder::report(FolderEvent event, const QString &path)
{
    const std::lock_guard lock(reporting_);
    isReporting_ = true;
    bool taken = !stopping_;
    for (const auto &observer : observers_)
        taken = taken && observer->update(*this, event, path);
    isReporting_ = false;
    return taken;
}

WatchFolder::WatchFolder(const QString &path, int periodSeconds) : BasicWatchFolder(path), period_(std::max(1, periodSeconds)) {}

void WatchFolder::start()
{
    resume();
    forceUpdate();
}

void WatchFolder::forceUpdate()
{
    forced_ = true;
    WatchFolderManager::instance().forceQuickUpdate(getFolder());
}

bool WatchFolder::searches(int) const
{
    return false;
}
bool WatchFolder::takes(const QString &, bool) const
{
    return true;
}
void WatchFolder::sawEmptyFolder(const QString &, int) {}

std::chrono::milliseconds WatchFolder::scan()
{
    const std::lock_guard lock(scanning_);
    if (isStopping())
        return period_;
    const bool forced = forced_.exchange(false);
    if (!isOpenNow())
        return std::min<std::chrono::milliseconds>(period_, 60s);
    if (folders_.isEmpty() && !meet())
        return period_;
    if (forced || ++scans_ % listAnywayEvery == 0 || !hasRested(folders_)) {
        QHash<QString, bool> found;
        Folders folders;
        listed_ = std::chrono::system_clock::now();
        list(QFile::encodeName(getFolder()), {}, 1, found, folders);
        if (folders.isEmpty())
            return period_; // the folder is gone, or cannot be read now: what we know of it stays
        folders_ = folders;
        compare(found);
    } else if (leavesOriginals() && !ignoresUpdates()) {
        lookAtOriginals();
    }
    return settle();
}

// The first look: the folder may not be there yet, or be on a share that does not answer.
bool WatchFolder::meet()
{
    struct stat info;
    if (!FileHandler::isReachable(getFolder()) || ::stat(QFile::encodeName(getFolder()), &info) != 0)
        return false;
    device_ = info.st_dev;
    trustsClock_ = !isOnNetwork(getFolder());
    return true;
}

// True when nothing can have come or gone since the last listing.
bool WatchFolder::hasRested(const Folders &folders) const
{
    const qint64 listed = std::chrono::duration_cast<std::chrono::nanoseconds>(listed_.time_since_epoch()).count();
    for (auto folder = folders.cbegin(); folder != folders.cend(); ++folder) {
        struct stat now;
        if (::stat(QFile::encodeName(folder.key()), &now) != 0 || nanoseconds(now.st_mtim) != folder.value() ||
            folder.value() + std::chrono::nanoseconds(stampNeedsRest).count() > listed)
            return false;
    }
    return !folders.isEmpty();
}

void WatchFolder::list(const QByteArray &folder, const QString &relative, int level, QHash<QString, bool> &found,
                       Folders &folders)
{
    struct stat now;
    const Directory directory(folder);
    if (!directory.stream || ::fstat(::dirfd(directory.stream), &now) != 0)
        return;
    folders.insert(QFile::decodeName(folder), nanoseconds(now.st_mtim));
    bool isEmpty = true;
    while (const dirent *entry = ::readdir(directory.stream)) {
        const QByteArray bytes(entry->d_name);
        if (bytes == "." || bytes == "..")
            continue;
        isEmpty = false;
        if (bytes.startsWith('.'))
            continue;
        const QString name = nameOf(folder, bytes);
        const QByteArray path = folder + '/' + QFile::encodeName(name);
        bool isFolder = entry->d_type == DT_DIR;
        struct stat target; // a link counts as what it leads to
        if ((entry->d_type == DT_LNK || entry->d_type == DT_UNKNOWN) && ::stat(path, &target) == 0)
            isFolder = S_ISDIR(target.st_mode);
        const QString item = relative.isEmpty() ? name : relative + u'/' + name;
        if (isFolder && searches(level) && entry->d_type != DT_LNK && JobName::getPrefix(name).isEmpty())
            list(path, item, level + 1, found, folders);
        else if (takes(item, isFolder))
            found.insert(item, isFolder);
    }
    if (isEmpty && level > 1)
        sawEmptyFolder(QFile::decodeName(folder), level - 1);
}

// Names from other systems may not be UTF-8. The item first gets the name that can be read in it.
QString WatchFolder::nameOf(const QByteArray &folder, const QByteArray &bytes) const
{
    const QString name = QFile::decodeName(bytes);
    if (QFile::encodeName(name) == bytes)
        return name;
    const QString readable = sanitizeNameKeepTail(Helmfern::Encode::decode(bytes));
    const QByteArray from = folder + '/' + bytes, to = folder + '/' + QFile::encodeName(readable);
    if (::renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) != 0)
        log_debug(QStringLiteral("Name is not valid and can't be changed: ") + readable, "WatchFolder::scan");
    return readable;
}

void WatchFolder::compare(const QHash<QString, bool> &found)
{
    items_ = int(found.size());
    for (auto name = known_.begin(); name != known_.end();) {
        if (found.contains(*name)) {
            ++name;
            continue;
        }
        report(FolderEvent::Gone, getFolder() + u'/' + *name);
        name = known_.erase(name);
    }
    settling_.removeIf([&](const auto &item) { return !found.contains(item.key()); });
    for (auto item = found.cbegin(); item != found.cend(); ++item) {
        if (!known_.contains(item.key()) && !settling_.contains(item.key()))
            settling_.insert(item.key(), {Look(), std::chrono::steady_clock::now()});
    }
    if (leavesOriginals() && !ignoresUpdates())
        lookAtOriginals();
}

// Originals stay under their names; a new content makes them new jobs.
void WatchFolder::lookAtOriginals()
{
    const auto list = getLeaveOriginals();
    for (auto name = known_.begin(); list && name != known_.end();) {
        const QString path = getFolder() + u'/' + *name;
        if (!list->hasFile(*name) || list->hasChanged(*name, QFileInfo(path).lastModified(), FileHandler::getByteCount(path))) {
            settling_.insert(*name, {Look(), std::chrono::steady_clock::now()});
            name = known_.erase(name);
        } else {
            ++name;
        }
    }
}

WatchFolder::Look WatchFolder::lookAt(const QByteArray &path)
{
    struct stat now;
    if (::stat(path, &now) != 0)
        return {};
    Look look{now.st_size, std::max(nanoseconds(now.st_mtim), nanoseconds(now.st_ctim)), 1};
    if (!S_ISDIR(now.st_mode))
        return look;
    const Directory directory(path);
    while (const dirent *entry = directory.stream ? ::readdir(directory.stream) : nullptr) {
        const QByteArray name(entry->d_name);
        if (name == "." || name == ".." || entry->d_type == DT_LNK)
            continue;
        const Look inner = lookAt(path + '/' + name);
        look.size += inner.size;
        look.changed = std::max(look.changed, inner.changed);
        look.entries += inner.entries;
    }
    return look;
}

// Reports what has come to rest: unchanged since an earlier look, or last changed long enough ago by our own clock.
std::chrono::milliseconds WatchFolder::settle()
{
    const auto rest = checkSizeThenMovePeriod();
    std::chrono::milliseconds next = period_;
    const auto list = leavesOriginals() ? getLeaveOriginals() : nullptr;
    for (auto item = settling_.begin(); item != settling_.end() && !isStopping();) {
        const QString name = item.key(), path = getFolder() + u'/' + name;
        const QByteArray bytes = QFile::encodeName(path);
        const bool isListed = list && list->hasFile(name);
        if (isListed &&
            (ignoresUpdates() || !list->hasChanged(name, QFileInfo(path).lastModified(), FileHandler::getByteCount(path)))) {
            known_.insert(name);
            item = settling_.erase(item);
            continue;
        }
        const Look look = lookAt(bytes);
        const auto now = std::chrono::steady_clock::now();
        const auto wallClock = std::chrono::system_clock::now().time_since_epoch();
        if (look != item->look)
            *item = {look, now};
        const auto age = std::chrono::duration_cast<std::chrono::nanoseconds>(wallClock).count() - look.changed;
        const bool oldEnough = trustsClock_ && age >= std::chrono::nanoseconds(rest).count();
        const bool isJob = FileManager::instance().getFileIJT(path).has_value(); // jobs arrive complete
        const bool rests = look.size >= 0 && (isJob || oldEnough || now - item->since >= rest);
        if (rests && now >= item->notBefore && FileHandler::checkAccess(path)) {
            if (report(isListed ? FolderEvent::Changed : FolderEvent::Found, path)) {
                item = settling_.erase(item);
                taken(name);
                continue;
            }
            item->pause = std::clamp<std::chrono::seconds>(2 * item->pause, 1s, longestPause);
            item->notBefore = now + item->pause;
        }
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(rest - (now - item->since));
        next = std::min(next, rests ? std::chrono::milliseconds(1s) : std::max<std::chrono::milliseconds>(left, 100ms));
        ++item;
    }
    return next;
}

// Jobs and originals stay under their names. Any other file has a new name by now, and the next one under the old is new.
void WatchFolder::taken(const QString &name)
{
    const QString jobId = JobName::getPrefix(QFileInfo(name).fileName());
    if (leavesOriginals() || (!jobId.isEmpty() && FileManager::instance().getFileIJTByPrefix(jobId)))
        known_.insert(name);
}

// Jobs also come to rest in folders below this one that it does not search.
bool WatchFolder::wouldList(const QString &item) const
{
    const QStringList parents = item.split(u'/').mid(0, item.count(u'/'));
    for (int level = 1; level <= parents.size(); ++level) {
        const QString &parent = parents[level - 1];
        if (!searches(level) || parent.startsWith(u'.') || !JobName::getPrefix(parent).isEmpty())
            return false;
    }
    return takes(item, QFileInfo(getFolder() + u'/' + item).isDir());
}

bool WatchFolder::takeArrival(const QString &path)
{
    const std::lock_guard lock(scanning_);
    const QString name = path.mid(getFolder().size() + 1);
    if (isStopping() || !isOpenNow() || !wouldList(name))
        return false;
    if (!report(FolderEvent::Found, path)) {
        settling_.insert(name, {Look(), std::chrono::steady_clock::now()});
        return false;
    }
    settling_.remove(name);
    taken(name);
    return true;
}

SubmitHierarchy::SubmitHierarchy(const QString &path, const FlowObject &element, int levels, int periodSeconds)
    : WatchFolder(path, periodSeconds), element_(element), levels_(levels)
{
}

void SubmitHierarchy::attachHierarchyInfo(bool attach, bool includeName, int levels, bool fromTop)
{
    attach_ = attach;
    includeName_ = includeName;
    attachedLevels_ = levels;
    fromTop_ = fromTop;
}

void SubmitHierarchy::allowCleanUp(bool allow, int startingLevel)
{
    cleanUp_ = allow;
    cleanUpFrom_ = startingLevel;
}

bool SubmitHierarchy::searches(int level) const
{
    return level <= levels_;
}

bool SubmitHierarchy::takes(const QString &relativePath, bool isFolder) const
{
    return element_.isNull() || element_.canTransmitFile(relativePath, isFolder);
}

// A folder just made is still empty when its files are on their way.
void SubmitHierarchy::sawEmptyFolder(const QString &path, int level)
{
    if (!cleanUp_ || level < cleanUpFrom_)
        return;
    if (emptyOnce_.remove(path))
        ::rmdir(QFile::encodeName(path)); // refuses when something has come
    else
        emptyOnce_.insert(path);
}

QString SubmitHierarchy::getLocationPath(const QString &item) const
{
    QStringList folders = getFullItemPath(item).split(u'/', Qt::SkipEmptyParts);
    if (!folders.isEmpty())
        folders.removeLast();
    if (attachedLevels_ >= 0)
        folders =
            fromTop_ ? folders.mid(0, attachedLevels_) : folders.mid(std::max<qsizetype>(0, folders.size() - attachedLevels_));
    if (includeName_ && !element_.isNull())
        folders.prepend(element_.getName());
    return u'/' + folders.join(u'/');
}

QString SubmitHierarchy::getFullItemPath(const QString &item) const
{
    return item.mid(getFolder().size());
}

} // namespace ZECore
