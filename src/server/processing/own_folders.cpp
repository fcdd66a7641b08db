#include "server/processing/own_folders.h"

#include "platform/folder_handle.h"

#include <QCryptographicHash>
#include <QFile>

#include <climits>
#include <cstdio>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace Qt::StringLiterals;
using platform::FolderHandle;
using platform::Renaming;

namespace {

// Each level keeps some folders open, and other jobs need file handles too.
constexpr int mostLevels = 200;

// Somebody with an open handle may put more things into a folder while it is emptied.
constexpr int mostRounds = 5;

// What can't be opened counts as one.
bool isStrangersLink(const FolderHandle &folder, const QByteArray &name)
{
    const int item = ::openat(folder.number(), name, O_PATH | O_NOFOLLOW | O_CLOEXEC);
    struct stat status;
    const bool isForeign = item < 0 || ::fstat(item, &status) != 0 || (S_ISLNK(status.st_mode) && !platform::isOurLink(item));
    if (item >= 0)
        ::close(item);
    return isForeign;
}

void inspect(FolderRights &rights, const FolderHandle &folder, int level)
{
    rights.isOwn = rights.isOwn && platform::whatOthersRenameIn(folder) == Renaming::Nothing;
    rights.isClosed = rights.isClosed || ::faccessat(folder.number(), ".", W_OK | X_OK, AT_EACCESS) != 0;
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
        else if (isStrangersLink(folder, entry.name))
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

class TakeOver
{
public:
    bool take(const FolderHandle &parent, const QByteArray &name, int level);
    QString problem() const { return m_problem; }

private:
    bool takeFolder(const FolderHandle &parent, const QByteArray &name, struct stat status, int level);
    bool empty(const FolderHandle &parent, const QByteArray &old, const FolderHandle &fresh);
    bool fail(const QByteArray &name, int error);

    QString m_problem;
};

// The name of the old folder while its content moves into the new one. It tells whose content it was after a kill.
QByteArray oldNameOf(const QByteArray &name)
{
    return ".old-" + QCryptographicHash::hash(name, QCryptographicHash::Sha1).toHex();
}

bool isOwn(const FolderHandle &folder)
{
    return platform::whatOthersRenameIn(folder) == Renaming::Nothing;
}

bool TakeOver::take(const FolderHandle &parent, const QByteArray &name, int level)
{
    struct stat status;
    // An old folder that a killed server had left is gone as soon as its new one is complete.
    if (::fstatat(parent.number(), name, &status, AT_SYMLINK_NOFOLLOW) != 0)
        return errno == ENOENT || fail(name, errno);
    if (S_ISDIR(status.st_mode))
        return takeFolder(parent, name, status, level);
    if (!S_ISLNK(status.st_mode))
        return true;
    char target[PATH_MAX];
    const ssize_t length = ::readlinkat(parent.number(), name, target, sizeof target);
    if (length >= 0 && level > 0 && staysInJob(QByteArray(target, length), level - 1))
        return true;
    m_problem = u"'%1' is a link that leads out of the job; it is not followed"_s.arg(QFile::decodeName(name));
    return false;
}

// The old and the new folder change names in one step, so that there is always one of this name.
bool TakeOver::takeFolder(const FolderHandle &parent, const QByteArray &name, struct stat status, int level)
{
    if (level == mostLevels)
        return fail(name, ENAMETOOLONG);
    const QByteArray old = oldNameOf(name);
    FolderHandle fresh = parent.inner(name);
    if (!isOwn(fresh)) {
        const bool hasFresh = ::mkdirat(parent.number(), old, S_IRWXU) == 0 || errno == EEXIST;
        if (!hasFresh || ::renameat2(parent.number(), name, parent.number(), old, RENAME_EXCHANGE) != 0)
            return fail(name, errno);
        fresh = parent.inner(name);
        // Somebody has put a folder of his own under the name of the old one.
        if (!isOwn(fresh))
            return fail(name, EEXIST);
    }
    // After a kill, only the old folder tells what the new one is to be like.
    (void)::fstatat(parent.number(), old, &status, AT_SYMLINK_NOFOLLOW);
    if (!empty(parent, old, fresh))
        return false;
    const auto content = fresh.content();
    if (!content)
        return fail(name, errno);
    for (const FolderHandle::Entry &entry : *content) {
        if (entry.type != DT_REG && !take(fresh, entry.name, level + 1))
            return false;
    }
    // In the end, because a folder's time changes with its content. Nobody else can get here while the job is taken in.
    (void)::fchownat(parent.number(), name, uid_t(-1), status.st_gid, AT_SYMLINK_NOFOLLOW);
    (void)::fchmodat(parent.number(), name, (status.st_mode & ALLPERMS) | S_IRWXU, 0);
    const timespec times[2] = {status.st_atim, status.st_mtim};
    (void)::utimensat(parent.number(), name, times, AT_SYMLINK_NOFOLLOW);
    return true;
}

bool TakeOver::empty(const FolderHandle &parent, const QByteArray &old, const FolderHandle &fresh)
{
    const FolderHandle source = parent.inner(old);
    if (!source.isOpen())
        return true;
    for (int round = 0; round < mostRounds; ++round) {
        const auto content = source.content();
        if (!content)
            return fail(old, errno);
        for (const FolderHandle::Entry &entry : *content) {
            if (::renameat2(source.number(), entry.name, fresh.number(), entry.name, RENAME_NOREPLACE) != 0)
                return fail(entry.name, errno);
        }
        if (::unlinkat(parent.number(), old, AT_REMOVEDIR) == 0)
            return true;
    }
    return fail(old, errno);
}

bool TakeOver::fail(const QByteArray &name, int error)
{
    m_problem = u"'%1': %2"_s.arg(QFile::decodeName(name), QString::fromLocal8Bit(std::strerror(error)));
    return false;
}

} // namespace

FolderRights FolderRights::of(const QString &path)
{
    FolderRights rights;
    const platform::ItemPlace job(path);
    if (const FolderHandle folder = job.folder.inner(job.name); folder.isOpen())
        inspect(rights, folder, 0);
    else
        rights.isOwn = !isStrangersLink(job.folder, job.name);
    return rights;
}

QString takeOverFolders(const QString &job)
{
    TakeOver work;
    const platform::ItemPlace place(job);
    (void)work.take(place.folder, place.name, 0);
    return work.problem();
}
