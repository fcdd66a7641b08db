#include "server/processing/own_folders.h"

#include "corekit/files/file_handler.h"
#include "platform/files.h"
#include "platform/folder_handle.h"

#include <QFile>

#include <climits>
#include <cstdio>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <functional>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;
using platform::FolderHandle;
using platform::ItemPlace;
using platform::Renaming;
using ZECore::FileHandler;

namespace {

// Each level keeps some folders open, and other jobs need file handles too.
constexpr int mostLevels = 200;

// Somebody with an open handle may put more things into a folder while it is emptied.
constexpr int mostRounds = 500;
constexpr auto pauseBetweenRounds = 10ms;

// False for somebody else's link, for what can't be opened, and for a pipe, a socket or a device.
bool isSafeToRead(const FolderHandle &folder, const QByteArray &name)
{
    const int item = ::openat(folder.number(), name, O_PATH | O_NOFOLLOW | O_CLOEXEC);
    struct stat status;
    const bool isKnown = item >= 0 && ::fstat(item, &status) == 0;
    const bool isSafe =
        isKnown && (S_ISLNK(status.st_mode) ? platform::isOurLink(folder.number(), item) : S_ISREG(status.st_mode));
    if (item >= 0)
        ::close(item);
    return isSafe;
}

// In a sticky folder that is not ours, only what belongs to us.
bool canRenameOutOf(const FolderHandle &folder)
{
    struct stat status;
    const bool isWritable = ::faccessat(folder.number(), ".", W_OK | X_OK, AT_EACCESS) == 0;
    return isWritable && ::fstat(folder.number(), &status) == 0 && (!(status.st_mode & S_ISVTX) || status.st_uid == ::geteuid());
}

void inspect(FolderRights &rights, const FolderHandle &folder, int level)
{
    rights.isOwn = rights.isOwn && platform::whatOthersRenameIn(folder) == Renaming::Nothing;
    rights.isClosed = rights.isClosed || !canRenameOutOf(folder);
    const auto content = folder.content();
    if (!content || level == mostLevels) {
        rights.isClosed = true;
        return;
    }
    for (const FolderHandle::Entry &entry : *content) {
        if (entry.type == DT_REG)
            continue;
        if (const FolderHandle inner = folder.inner(entry.name); inner.isOpen())
            inspect(rights, inner, level + 1);
        else if (!isSafeToRead(folder, entry.name))
            rights.isOwn = false;
    }
}

// The links on the way down stay within the job themselves, so only ".." can lead out: too often at the beginning, or behind a
// name.
bool staysInJob(const QByteArray &target, int foldersAbove)
{
    if (target.startsWith('/'))
        return false;
    bool goesDown = false;
    for (const QByteArray &name : target.split('/')) {
        if (name.isEmpty() || name == ".")
            continue;
        if (name != "..")
            goesDown = true;
        else if (goesDown || --foldersAbove < 0)
            return false;
    }
    return true;
}

// A pipe, a socket or a device. Who opens one may wait for its other end without end.
bool isNoFile(const FolderHandle &folder, const QByteArray &name)
{
    struct stat status;
    return ::fstatat(folder.number(), name, &status, AT_SYMLINK_NOFOLLOW) == 0 && !S_ISREG(status.st_mode) &&
           !S_ISDIR(status.st_mode);
}

UnsafeEntry findUnsafe(const FolderHandle &folder, const QByteArray &name, int level)
{
    const QString shown = QFile::decodeName(name);
    char target[PATH_MAX];
    const ssize_t length = ::readlinkat(folder.number(), name, target, sizeof target);
    if (length >= 0) {
        const bool staysInside = level > 0 && staysInJob(QByteArray(target, length), level - 1);
        return {staysInside ? QString() : u"'%1' is a link that leads out of the job; it is not followed"_s.arg(shown)};
    }
    const FolderHandle inner = folder.inner(name);
    if (!inner.isOpen())
        return {isNoFile(folder, name) ? u"'%1' is neither a file nor a folder"_s.arg(shown) : QString()};
    const auto content = inner.content();
    const int error = content ? 0 : errno;
    if (!content || level == mostLevels)
        return {u"the folder '%1' can't be searched"_s.arg(shown), error};
    for (const FolderHandle::Entry &entry : *content) {
        const UnsafeEntry found = entry.type == DT_REG ? UnsafeEntry() : findUnsafe(inner, entry.name, level + 1);
        if (!found.problem.isEmpty())
            return found;
    }
    return {};
}

// Moves the files of a job folder into new folders. Whoever has an old one open may go on writing there. What he writes anew
// takes the place of what he had written before, as if nothing had been moved.
class TakeOver
{
public:
    explicit TakeOver(const ItemPlace &job) : m_job(job) {}

    // On failure problem() says why.
    bool replaceFolders();

    QString problem() const { return m_problem; }

private:
    bool moveFolder(const FolderHandle &old, const FolderHandle &fresh, int level, const std::function<int()> &removeOld);
    bool moveItem(const FolderHandle &old, const FolderHandle &fresh, const FolderHandle::Entry &entry, int level);
    bool moveFile(const FolderHandle &old, const FolderHandle &fresh, const QByteArray &name);
    bool fail(const QByteArray &name);

    const ItemPlace &m_job;
    QString m_problem;
};

// The new job folder lies beside the old one until it is complete.
constexpr char newFolderName[] = ".new";

// Nobody else can reach the new folder yet, whatever its rights are.
FolderHandle makeFolderLike(const FolderHandle &old, const FolderHandle &parent, const QByteArray &name)
{
    struct stat status;
    if (::fstat(old.number(), &status) != 0)
        return {};
    const auto make = [&] { return ::mkdirat(parent.number(), name, S_IRWXU) == 0; };
    if (!make()) {
        if (errno != EEXIST)
            return {};
        const bool wasFile = !parent.inner(name).isOpen();
        if (wasFile && !(FileHandler::remove(parent, name) && make()))
            return {};
    }
    FolderHandle fresh = parent.inner(name);
    (void)::fchownat(fresh.number(), "", uid_t(-1), status.st_gid, AT_EMPTY_PATH);
    (void)fresh.setRights((status.st_mode & ALLPERMS) | S_IRWXU);
    platform::copyAttributes(old.number(), fresh.number());
    return fresh;
}

// It takes the name of the old job folder in one step, and only when that is empty.
bool TakeOver::replaceFolders()
{
    const int place = m_job.folder.number();
    const FolderHandle old = m_job.folder.inner(m_job.name);
    const FolderHandle fresh = makeFolderLike(old, m_job.folder, newFolderName);
    return moveFolder(old, fresh, 0, [&] { return ::renameat(place, newFolderName, place, m_job.name); });
}

bool TakeOver::moveFolder(const FolderHandle &old, const FolderHandle &fresh, int level, const std::function<int()> &removeOld)
{
    struct stat status;
    if (!fresh.isOpen() || ::fstat(old.number(), &status) != 0)
        return fail(m_job.name);
    const timespec times[2] = {status.st_atim, status.st_mtim};
    for (int round = 0; round < mostRounds; ++round) {
        const auto content = old.content();
        if (!content)
            return fail(m_job.name);
        for (const FolderHandle::Entry &entry : *content) {
            if (!moveItem(old, fresh, entry, level + 1))
                return false;
        }
        if (removeOld() == 0) {
            (void)::utimensat(fresh.number(), ".", times, 0);
            return true;
        }
        const bool hasAdditions = errno == ENOTEMPTY || errno == EEXIST;
        if (!hasAdditions)
            return fail(m_job.name);
        std::this_thread::sleep_for(pauseBetweenRounds);
    }
    errno = ENOTEMPTY;
    return fail(m_job.name);
}

bool TakeOver::moveItem(const FolderHandle &old, const FolderHandle &fresh, const FolderHandle::Entry &entry, int level)
{
    const FolderHandle inner = entry.type == DT_REG ? FolderHandle() : old.inner(entry.name);
    if (!inner.isOpen())
        return moveFile(old, fresh, entry.name);
    errno = ENAMETOOLONG;
    if (level == mostLevels)
        return fail(entry.name);
    return moveFolder(inner, makeFolderLike(inner, fresh, entry.name), level,
                      [&] { return ::unlinkat(old.number(), entry.name, AT_REMOVEDIR); });
}

bool TakeOver::moveFile(const FolderHandle &old, const FolderHandle &fresh, const QByteArray &name)
{
    const auto move = [&] { return ::renameat(old.number(), name, fresh.number(), name) == 0; };
    if (!move()) {
        // Its owner has taken it away, or has just put a folder there, which the next round finds.
        if (errno == ENOENT || errno == ENOTDIR)
            return true;
        const bool wasFolder = errno == EISDIR;
        if (!wasFolder || !FileHandler::remove(fresh, name) || !move())
            return fail(name);
    }
    // What was moved may be such a folder, too.
    const bool isFile = !fresh.inner(name).isOpen();
    return isFile || ::renameat(fresh.number(), name, old.number(), name) == 0 || fail(name);
}

bool TakeOver::fail(const QByteArray &name)
{
    const QString reason =
        errno == ENOTEMPTY ? u"somebody is still writing there"_s : QString::fromLocal8Bit(std::strerror(errno));
    m_problem = u"'%1': %2"_s.arg(QFile::decodeName(name), reason);
    return false;
}

bool isThere(const FolderHandle &folder, const QByteArray &name)
{
    struct stat status;
    return ::fstatat(folder.number(), name, &status, AT_SYMLINK_NOFOLLOW) == 0;
}

// What its owner has written anew stays.
void moveBack(const FolderHandle &fresh, const FolderHandle &old)
{
    for (const FolderHandle::Entry &entry : fresh.content().value_or(QList<FolderHandle::Entry>())) {
        const FolderHandle inner = fresh.inner(entry.name);
        const FolderHandle oldInner = old.inner(entry.name);
        if (inner.isOpen() && oldInner.isOpen()) {
            moveBack(inner, oldInner);
            (void)::unlinkat(fresh.number(), entry.name, AT_REMOVEDIR);
        } else if (!isThere(old, entry.name)) {
            (void)::renameat(fresh.number(), entry.name, old.number(), entry.name);
        } else {
            (void)FileHandler::remove(fresh, entry.name);
        }
    }
}

} // namespace

FolderRights FolderRights::of(const QString &path)
{
    FolderRights rights;
    const ItemPlace job(path);
    const FolderHandle folder = job.folder.inner(job.name);
    if (!folder.isOpen())
        rights.isOwn = isSafeToRead(job.folder, job.name);
    else if (!platform::followsNoLinks(job.folder))
        inspect(rights, folder, 0);
    return rights;
}

UnsafeEntry findUnsafeEntry(const QString &job)
{
    const ItemPlace place(job);
    return findUnsafe(place.folder, place.name, 0);
}

QString takeOverFolders(const QString &job)
{
    const ItemPlace place(job);
    const bool isFolder = place.folder.inner(place.name).isOpen();
    TakeOver work(place);
    if (isFolder && !FolderRights::of(job).isOwn && !work.replaceFolders()) {
        joinFolders(job);
        return work.problem();
    }
    return findUnsafeEntry(job).problem;
}

void joinFolders(const QString &job)
{
    const ItemPlace place(job);
    const FolderHandle fresh = place.folder.inner(newFolderName);
    if (!fresh.isOpen())
        return;
    moveBack(fresh, place.folder.inner(place.name));
    (void)::unlinkat(place.folder.number(), newFolderName, AT_REMOVEDIR);
}
