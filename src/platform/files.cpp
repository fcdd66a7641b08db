#include "platform/files.h"

#include "platform/folder_handle.h"
#include "platform/mounts.h"

#include <QFileInfo>
#include <QHash>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <csignal>
#include <fcntl.h>
#include <linux/capability.h>
#include <linux/magic.h>
#include <memory>
#include <mutex>
#include <optional>
#include <stdio.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <thread>
#include <unistd.h>

using namespace Qt::StringLiterals;

namespace platform {

namespace {

// A name in an open folder.
struct Place
{
    int folder;
    QByteArray name;
};

// False as well for a path that ends with a slash, which may mean the same.
bool liesBeside(const QString &path, const QString &other)
{
    const qsizetype slash = path.lastIndexOf(u'/');
    return slash >= 0 && slash == other.lastIndexOf(u'/') && slash < path.size() - 1 && slash < other.size() - 1 &&
           other.startsWith(QStringView(path).first(slash));
}

// A share would answer a plain stat from its cache, and so would the kernel for a second, although the file was opened.
std::optional<struct statx> askServer(const Place &place)
{
    const int file = ::openat(place.folder, place.name, O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOFOLLOW);
    struct statx status;
    const bool isKnown =
        file >= 0 && ::statx(file, "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_INO | STATX_SIZE, &status) == 0;
    if (file >= 0)
        ::close(file);
    return isKnown ? std::optional(status) : std::nullopt;
}

bool holds(const Place &place, const struct stat &item)
{
    const auto found = askServer(place);
    return found && found->stx_ino == item.st_ino;
}

bool isEmptyFile(const Place &place)
{
    const auto found = askServer(place);
    return found && found->stx_size == 0;
}

bool isSurelyFree(const Place &place)
{
    struct stat found;
    return ::fstatat(place.folder, place.name, &found, AT_SYMLINK_NOFOLLOW) != 0 && errno == ENOENT;
}

MoveResult moveResultOf(int error)
{
    if (meansNoAnswer(error))
        return MoveResult::FailedHalfway;
    if (error == EEXIST || error == ENOTEMPTY)
        return MoveResult::TargetExists;
    if (error == EXDEV)
        return MoveResult::OtherFileSystem;
    return meansNoSpace(error) ? MoveResult::NoSpace : MoveResult::Failed;
}

// Mounts of cloud storage write an empty file only some time after it was closed: over the job that has its name by then, or
// after the file was removed. When it is closed twice, they have written it afterwards.
void closeWritten(int file)
{
    ::close(::fcntl(file, F_DUPFD_CLOEXEC, 0));
    ::close(file);
}

// Network file systems refuse RENAME_NOREPLACE. There an empty file or folder of our own takes the name first, and is renamed
// over.
MoveResult moveOverPlaceholder(const Place &from, const Place &to)
{
    const int target = to.folder;
    struct stat source;
    if (::fstatat(from.folder, from.name, &source, AT_SYMLINK_NOFOLLOW) != 0)
        return moveResultOf(errno);
    const bool folder = S_ISDIR(source.st_mode);
    const int taken =
        folder ? ::mkdirat(target, to.name, 0777) : ::openat(target, to.name, O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0666);
    if (taken < 0) {
        const MoveResult result = moveResultOf(errno);
        return result != MoveResult::Failed || isSurelyFree(to) ? result : MoveResult::FailedHalfway;
    }
    if (!folder)
        closeWritten(taken);
    if (::renameat(from.folder, from.name, target, to.name) == 0)
        return MoveResult::Moved;
    const MoveResult result = moveResultOf(errno);
    // When only the answer was lost, the item has the name by now, and a server that is asked again finds it missing. It must not
    // be removed in place of the empty one.
    const bool mayHaveMoved = result == MoveResult::Failed || result == MoveResult::FailedHalfway;
    if (mayHaveMoved && holds(to, source))
        return MoveResult::Moved;
    const bool isRemoved = (folder || isEmptyFile(to)) && ::unlinkat(target, to.name, folder ? AT_REMOVEDIR : 0) == 0;
    // Some mounts of cloud storage replace no folder, not even an empty one.
    if (folder && isRemoved && result == MoveResult::TargetExists)
        return ::renameat(from.folder, from.name, target, to.name) == 0 ? MoveResult::Moved : moveResultOf(errno);
    return isRemoved || isSurelyFree(to) ? result : MoveResult::FailedHalfway;
}

// These refuse a lease whenever their server has not granted one, whether or not anybody writes.
bool leasesDependOnServer(int file)
{
    struct statfs system;
    if (::fstatfs(file, &system) != 0)
        return true;
    const auto type = quint32(system.f_type);
    return type == NFS_SUPER_MAGIC || type == CIFS_SUPER_MAGIC || type == SMB2_SUPER_MAGIC;
}

// The kernel grants a read lease only on a file that nobody has open for writing.
Writing probeWithLease(int file)
{
    // Whoever opens the file while we hold the lease makes the kernel signal us. SIGIO would end the process; SIGURG is ignored.
    if (::fcntl(file, F_SETSIG, SIGURG) != 0)
        return Writing::Unknown;
    if (::fcntl(file, F_SETLEASE, F_RDLCK) == 0) {
        // Closing would not give it back while a child that is just being started shares the descriptor.
        ::fcntl(file, F_SETLEASE, F_UNLCK);
        return Writing::Closed;
    }
    if (errno == EAGAIN && !leasesDependOnServer(file))
        return Writing::Open;
    return Writing::Unknown;
}

// In seconds: the disk of a share's server may know no parts of them, although the server tells some.
qint64 modifiedOf(int folder, const char *name, int flags)
{
    struct statx status = {};
    (void)::statx(folder, name, flags, STATX_MTIME, &status);
    return status.stx_mtime.tv_sec;
}

bool isReadOnly(int folder)
{
    struct statvfs disk;
    return ::fstatvfs(folder, &disk) == 0 && (disk.f_flag & ST_RDONLY);
}

// To take away an attribute that nobody has given changes nothing, and no program that follows the folder hears of it.
bool refusesChanges(int folder)
{
    return ::fremovexattr(folder, "user.nevaro.none") != 0 && errno == EROFS;
}

// When changes have not reached a disk with errors, ext4 tells only the first who asks, and all others that all is well. But it
// takes nothing new from then on. Shares are not asked, since each question takes them time.
bool flushFolderNow(const QString &folder)
{
    const int file = ::open(QFile::encodeName(folder), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    // A drop box may be written but not opened, so there is no way to flush it.
    if (file < 0)
        return errno == EACCES;
    const bool tookChanges = mountOf(folder, MountsAsOf::Recent).isLocal && !isReadOnly(file);
    const bool isFlushed = flushFile(file) && !(tookChanges && refusesChanges(file));
    ::close(file);
    return isFlushed;
}

// A group commit for one folder. A flush that is under way may have missed the caller's change, so the caller joins the next one.
class SharedFlush
{
public:
    bool flush(const QString &folder)
    {
        std::unique_lock lock(m_mutex);
        const std::shared_ptr<std::optional<bool>> result = m_nextResult;
        m_ended.wait(lock, [&] { return result->has_value() || !m_isFlushing; });
        if (result->has_value())
            return **result;
        m_isFlushing = true;
        m_nextResult = std::make_shared<std::optional<bool>>();
        lock.unlock();
        const bool isFlushed = flushFolderNow(folder);
        lock.lock();
        *result = isFlushed;
        m_isFlushing = false;
        m_ended.notify_all();
        return isFlushed;
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_ended;
    bool m_isFlushing = false;
    std::shared_ptr<std::optional<bool>> m_nextResult = std::make_shared<std::optional<bool>>();
};

std::shared_ptr<SharedFlush> sharedFlushOf(const QString &folder)
{
    static std::mutex mutex;
    static auto *const flushes = new QHash<QString, std::weak_ptr<SharedFlush>>;
    const std::lock_guard lock(mutex);
    if (auto running = flushes->value(folder).lock())
        return running;
    flushes->removeIf([](const auto &entry) { return entry.value().expired(); });
    const auto flush = std::make_shared<SharedFlush>();
    flushes->insert(folder, flush);
    return flush;
}

} // namespace

bool meansNoAnswer(int error)
{
    constexpr int errors[] = {EIO, EAGAIN, EINTR, ESTALE, ETIMEDOUT, EHOSTDOWN, ENOTCONN, ECONNABORTED, ECONNRESET};
    return std::ranges::count(errors, error) > 0;
}

MoveResult moveWithoutReplacing(const QString &from, const QString &to)
{
    const ItemPlace origin(from);
    if (!origin.folder.isOpen())
        return moveResultOf(errno);
    // Opening a folder is the dearest part of it, and most jobs only get another name.
    const std::optional<ItemPlace> elsewhere = liesBeside(from, to) ? std::nullopt : std::optional<ItemPlace>(to);
    if (elsewhere && !elsewhere->folder.isOpen())
        return moveResultOf(errno);
    const Place source{origin.folder.number(), origin.name};
    const Place target = elsewhere ? Place{elsewhere->folder.number(), elsewhere->name}
                                   : Place{source.folder, QFile::encodeName(to.mid(to.lastIndexOf(u'/') + 1))};
    if (::renameat2(source.folder, source.name, target.folder, target.name, RENAME_NOREPLACE) == 0)
        return MoveResult::Moved;
    if (errno == EINVAL || errno == ENOSYS)
        return moveOverPlaceholder(source, target);
    return moveResultOf(errno);
}

// The folder is opened only once. Somebody could exchange it between two looks at its path.
bool addName(const QString &file, const QString &name)
{
    const ItemPlace place(file);
    return ::linkat(place.folder.number(), place.name, place.folder.number(), QFile::encodeName(name), 0) == 0;
}

// Number, time of birth, time of the last change, size. The number of a removed file may be given to the next one, so the times
// belong to the identity. Some file systems know no time of birth. The size of a folder says nothing.
ItemMarks marksOf(const QString &path)
{
    struct statx status = {};
    constexpr auto wanted = STATX_TYPE | STATX_UID | STATX_INO | STATX_BTIME | STATX_MTIME | STATX_SIZE;
    if (::statx(AT_FDCWD, QFile::encodeName(path), AT_SYMLINK_NOFOLLOW, wanted, &status) != 0)
        return {};
    // Joined from QStrings, this would cost a dozen allocations, several times for each job.
    char identity[128];
    const int length = std::snprintf(identity, sizeof identity, "%llu %lld.%u %lld.%u %llu", status.stx_ino,
                                     status.stx_btime.tv_sec, status.stx_btime.tv_nsec, status.stx_mtime.tv_sec,
                                     status.stx_mtime.tv_nsec, S_ISDIR(status.stx_mode) ? 0 : status.stx_size);
    return {.identity = QString::fromLatin1(identity, length), .owner = QString::number(status.stx_uid)};
}

QString identityOf(const QString &path)
{
    return marksOf(path).identity;
}

qint64 sizeIn(const QString &identity)
{
    return identity.section(u' ', 3).toLongLong();
}

QString ownerOf(const QString &path)
{
    struct stat item;
    return ::lstat(QFile::encodeName(path), &item) == 0 ? QString::number(item.st_uid) : QString();
}

QString lastingPartOf(const QString &identity)
{
    const bool knowsBirth = identity.section(u' ', 1, 1) != "0.0"_L1;
    return knowsBirth ? identity.section(u' ', 0, 1) : identity;
}

bool isSameItem(const QString &path, const QString &identity)
{
    return !identity.isEmpty() && lastingPartOf(identityOf(path)) == lastingPartOf(identity);
}

bool hasIdentity(const QString &path, const QString &identity)
{
    constexpr qint64 coarsestTime = 2;
    const QString present = identityOf(path);
    if (present == identity) // As for nearly all jobs.
        return !present.isEmpty();
    const QStringList known = identity.split(u' ');
    const QStringList found = present.split(u' ');
    if (known.size() < 3 || found.size() < 4)
        return false;
    const auto secondsOf = [](const QString &time) { return time.section(u'.', 0, 0).toLongLong(); };
    const bool hasItsTime = std::abs(secondsOf(known[2]) - secondsOf(found[2])) <= coarsestTime;
    // Earlier versions noted no size.
    return lastingPartOf(identity) == lastingPartOf(present) || (hasItsTime && known.value(3, found[3]) == found[3]);
}

QString onlyOwnerOf(const QString &path)
{
    constexpr uid_t root = 0;
    struct stat item;
    struct stat folder;
    if (::lstat(QFile::encodeName(path), &item) != 0 || ::stat(QFile::encodeName(QFileInfo(path).path()), &folder) != 0)
        return {};
    const bool isProtected = (folder.st_mode & S_ISVTX) && item.st_uid != root && item.st_uid != folder.st_uid;
    return isProtected ? QString::number(item.st_uid) : QString();
}

Writing writingStateOf(const QByteArray &path)
{
    const int file = ::open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOFOLLOW);
    // Somebody has it open and holds a lease on it. This has asked for the lease, so the next answer is exact.
    // Or he writes it on a share, and lets nobody else read it meanwhile.
    if (file < 0 && (errno == EWOULDBLOCK || errno == EBUSY))
        return Writing::Open;
    // Nobody writes a link.
    if (file < 0)
        return errno == ELOOP ? Writing::Closed : Writing::Unknown;
    const Writing state = probeWithLease(file);
    const bool isOnShare = leasesDependOnServer(file);
    const qint64 told = isOnShare ? modifiedOf(file, "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC) : 0;
    ::close(file);
    // While a client writes a file, Samba tells everybody else the time at which he began. The true one comes only with the
    // answer to a close, and the system keeps it for a moment.
    const bool isWritten = isOnShare && modifiedOf(AT_FDCWD, path, AT_SYMLINK_NOFOLLOW | AT_STATX_DONT_SYNC) != told;
    return isWritten ? Writing::Open : state;
}

int openDespiteLease(int folder, const QByteArray &name, int flags)
{
    constexpr int mostTries = 20;
    constexpr auto pause = std::chrono::milliseconds(10);
    int file = -1;
    for (int tries = 0; tries < mostTries; ++tries) {
        if (tries > 0)
            std::this_thread::sleep_for(pause);
        file = ::openat(folder, name, flags | O_CLOEXEC | O_NONBLOCK, DEFFILEMODE);
        if (file >= 0 || errno != EWOULDBLOCK)
            break;
    }
    return file;
}

// The kernel grants a write lease only to the one who has the file open.
bool isAloneWithFile(int file)
{
    if (leasesDependOnServer(file) || ::fcntl(file, F_SETSIG, SIGURG) != 0)
        return true;
    if (::fcntl(file, F_SETLEASE, F_WRLCK) != 0)
        return errno != EAGAIN;
    ::fcntl(file, F_SETLEASE, F_UNLCK);
    return true;
}

bool mayAskAboutAllWriters()
{
    __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct sets[_LINUX_CAPABILITY_U32S_3] = {};
    return ::syscall(SYS_capget, &header, sets) == 0 && (sets[CAP_TO_INDEX(CAP_LEASE)].effective & CAP_TO_MASK(CAP_LEASE));
}

bool flushFolder(const QString &folder)
{
    return sharedFlushOf(folder)->flush(folder);
}

bool flushFile(int file)
{
    // These two errors say that the file system has nothing to flush.
    return ::fsync(file) == 0 || errno == EINVAL || errno == ENOTSUP;
}

static constexpr char noteAttribute[] = "user.nevaro.note";

bool setNote(const QString &path, const QByteArray &note)
{
    const ItemPlace place(path);
    const QByteArray name = pathOfOpen(place.folder.number()) + '/' + place.name;
    if (note.isEmpty())
        return ::lremovexattr(name, noteAttribute) == 0 || errno == ENODATA;
    return ::lsetxattr(name, noteAttribute, note, size_t(note.size()), 0) == 0;
}

QByteArray noteOf(const QString &path)
{
    constexpr qsizetype longestNote = 1024;
    QByteArray note(longestNote, Qt::Uninitialized);
    note.resize(std::max<qsizetype>(0, ::lgetxattr(QFile::encodeName(path), noteAttribute, note.data(), longestNote)));
    return note;
}

void copyAttributes(int from, int to)
{
    const QByteArray source = pathOfOpen(from);
    const QByteArray target = pathOfOpen(to);
    QByteArray names(std::max<ssize_t>(0, ::listxattr(source, nullptr, 0)), '\0');
    names.resize(std::max<ssize_t>(0, ::listxattr(source, names.data(), size_t(names.size()))));
    for (const QByteArray &name : names.split('\0')) {
        if (!name.startsWith("user."))
            continue;
        QByteArray value(std::max<ssize_t>(0, ::getxattr(source, name, nullptr, 0)), '\0');
        if (::getxattr(source, name, value.data(), size_t(value.size())) == value.size())
            ::setxattr(target, name, value, size_t(value.size()), 0);
    }
}

namespace {

constexpr char accessList[] = "system.posix_acl_access";
constexpr char listForNewItems[] = "system.posix_acl_default";

QByteArray listForItemsIn(const QByteArray &folder)
{
    const ssize_t size = ::getxattr(folder, listForNewItems, nullptr, 0);
    if (size <= 0)
        return {};
    QByteArray list(size, '\0');
    list.resize(std::max<ssize_t>(0, ::getxattr(folder, listForNewItems, list.data(), size_t(size))));
    return list;
}

// What a folder passes on to all that is made in it.
struct Heritage
{
    // Empty when each item gets the group of its maker.
    std::optional<gid_t> group;

    // Empty when there is none.
    QByteArray list;
};

// As the kernel does for a new item, this grants nothing that the item's own mode denies.
void setRights(int item, const struct stat &before, const Heritage &heritage)
{
    const QByteArray path = pathOfOpen(item);
    const bool isFolder = S_ISDIR(before.st_mode);
    mode_t mode = before.st_mode & ALLPERMS;
    if (heritage.group && ::chown(path, uid_t(-1), *heritage.group) == 0 && isFolder)
        mode |= S_ISGID;
    struct stat listed;
    if (!heritage.list.isEmpty() && ::setxattr(path, accessList, heritage.list, size_t(heritage.list.size()), 0) == 0 &&
        ::stat(path, &listed) == 0)
        mode &= listed.st_mode | ~mode_t(ACCESSPERMS);
    if (isFolder && !heritage.list.isEmpty())
        ::setxattr(path, listForNewItems, heritage.list, size_t(heritage.list.size()), 0);
    ::chmod(path, mode);
}

// Of a folder that has them, all that is in it was made there or has got them with it. A file can't tell where its list is from.
bool hasRights(int item, const struct stat &status, const Heritage &heritage)
{
    const bool isFolder = S_ISDIR(status.st_mode);
    const bool passesGroupOn = !isFolder || (status.st_mode & S_ISGID);
    const bool hasGroup = !heritage.group || (status.st_gid == *heritage.group && passesGroupOn);
    return hasGroup && (heritage.list.isEmpty() || (isFolder && listForItemsIn(pathOfOpen(item)) == heritage.list));
}

void inheritRights(const Heritage &heritage, const FolderHandle &folder, const QByteArray &name, int level)
{
    constexpr int mostLevels = 200;
    const int item = ::openat(folder.number(), name, O_PATH | O_NOFOLLOW | O_CLOEXEC);
    struct stat status;
    const bool isOurs = item >= 0 && ::fstat(item, &status) == 0 && status.st_uid == ::geteuid() && !S_ISLNK(status.st_mode);
    const bool isChanged = isOurs && !hasRights(item, status, heritage);
    if (isChanged && S_ISDIR(status.st_mode) && level < mostLevels) {
        const FolderHandle inner = folder.inner(name);
        for (const FolderHandle::Entry &entry : inner.content().value_or(QList<FolderHandle::Entry>()))
            inheritRights(heritage, inner, entry.name, level + 1);
    }
    // The folder comes last, so that the next try finishes what a killed server has begun.
    if (isChanged)
        setRights(item, status, heritage);
    if (item >= 0)
        ::close(item);
}

} // namespace

void inheritRights(const QString &from, const QString &to)
{
    const QByteArray folder = QFile::encodeName(to.left(to.lastIndexOf(u'/') + 1));
    struct stat status;
    if (liesBeside(from, to) || ::stat(folder, &status) != 0)
        return;
    Heritage heritage{.list = listForItemsIn(folder)};
    if (status.st_mode & S_ISGID)
        heritage.group = status.st_gid;
    if (!heritage.group && heritage.list.isEmpty())
        return;
    const ItemPlace item(from);
    inheritRights(heritage, item.folder, item.name, 0);
}

bool meansNoSpace(int error)
{
    return error == ENOSPC || error == EDQUOT;
}

static bool isRefused(int result)
{
    return result < 0 && (errno == EACCES || errno == EPERM || errno == EROFS);
}

bool isClosed(const QString &folder)
{
    return isRefused(::access(QFile::encodeName(folder), W_OK));
}

// A file that is there already was left by a killed server, or another thread asks just now. Removing it tells as much.
bool lacksRightsIn(const QString &folder)
{
    constexpr char name[] = ".nevaro.part";
    if (isClosed(folder))
        return true;
    const FolderHandle place(QFile::encodeName(folder));
    const int file = ::openat(place.number(), name, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC | O_NOFOLLOW, S_IRUSR | S_IWUSR);
    if (isRefused(file))
        return true;
    if (file >= 0)
        closeWritten(file);
    return isRefused(::unlinkat(place.number(), name, 0));
}

std::optional<quint64> freeDiskSpace(const QString &path)
{
    QString existing = QFileInfo(path).absoluteFilePath();
    while (!QFileInfo::exists(existing) && existing != u"/")
        existing = QFileInfo(existing).path();
    struct statvfs space;
    if (::statvfs(QFile::encodeName(existing), &space) != 0 || space.f_blocks == 0)
        return std::nullopt;
    return quint64(space.f_bavail) * space.f_frsize;
}

std::optional<quint64> freeInodes(const QString &folder)
{
    struct statvfs space;
    if (::statvfs(QFile::encodeName(folder), &space) != 0 || space.f_files == 0)
        return std::nullopt;
    return space.f_favail;
}

// statvfs() tells neither of a quota nor, since Linux 6.12, of an ext4 disk that has become read-only after an error. So this
// asks for the bytes, in a file without a name.
static bool refusesBytes(const QString &folder, quint64 bytes)
{
    const int file = ::open(QFile::encodeName(folder), O_TMPFILE | O_WRONLY | O_CLOEXEC, S_IRUSR | S_IWUSR);
    const bool isDone = file >= 0 && ::fallocate(file, 0, 0, off_t(bytes)) == 0;
    // Not every file system knows such files, or gives them space before they are written.
    const bool isRefused = !isDone && (meansNoSpace(errno) || errno == EROFS);
    if (file >= 0)
        ::close(file);
    return isRefused;
}

bool isDiskFull(const QString &folder)
{
    constexpr quint64 leastUsefulBytes = 1 << 20;
    // A start makes about that many files.
    constexpr quint64 leastUsefulInodes = 50;
    struct statvfs space;
    if (::statvfs(QFile::encodeName(folder), &space) != 0)
        return false;
    const bool lacksInodes = space.f_files > 0 && space.f_favail < leastUsefulInodes;
    return lacksInodes || freeDiskSpace(folder).value_or(leastUsefulBytes) < leastUsefulBytes ||
           refusesBytes(folder, leastUsefulBytes);
}

} // namespace platform
