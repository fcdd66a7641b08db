#include "platform/files.h"

#include <QFileInfo>

#include <cerrno>
#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace platform {

namespace {

// Opened, for a share answers questions about a mere name from memory.
bool holds(const QByteArray &path, const struct stat &item)
{
    const int file = ::open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOFOLLOW);
    struct stat found;
    const bool isSame = file >= 0 && ::fstat(file, &found) == 0 && found.st_ino == item.st_ino;
    if (file >= 0)
        ::close(file);
    return isSame;
}

// Network file systems refuse the flag. There an empty file or folder of our own takes the name first, and is renamed over.
MoveResult moveOverPlaceholder(const QByteArray &from, const QByteArray &to)
{
    struct stat source;
    if (::lstat(from, &source) != 0)
        return MoveResult::Failed;
    const bool folder = S_ISDIR(source.st_mode);
    const int taken = folder ? ::mkdir(to, 0777) : ::open(to, O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0666);
    if (taken < 0)
        return errno == EEXIST ? MoveResult::TargetExists : MoveResult::Failed;
    if (!folder)
        ::close(taken);
    // A server that restarts may have moved the item already, and finds it missing when it is asked again.
    if (::rename(from, to) == 0 || (errno == ENOENT && holds(to, source)))
        return MoveResult::Moved;
    const MoveResult result = errno == EXDEV ? MoveResult::OtherFileSystem : MoveResult::Failed;
    folder ? ::rmdir(to) : ::unlink(to);
    return result;
}

} // namespace

MoveResult moveWithoutReplacing(const QString &from, const QString &to)
{
    const QByteArray source = QFile::encodeName(from), target = QFile::encodeName(to);
    if (::renameat2(AT_FDCWD, source, AT_FDCWD, target, RENAME_NOREPLACE) == 0)
        return MoveResult::Moved;
    switch (errno) {
    case EEXIST:
    case ENOTEMPTY:
        return MoveResult::TargetExists;
    case EXDEV:
        return MoveResult::OtherFileSystem;
    case EINVAL:
    case ENOSYS:
        return moveOverPlaceholder(source, target);
    default:
        return MoveResult::Failed;
    }
}

bool isOpenForWriting(const QString &path)
{
    return isOpenForWriting(QFile::encodeName(path));
}

bool isOpenForWriting(const QByteArray &path)
{
    const int file = ::open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOFOLLOW);
    if (file < 0)
        return false;
    const bool written = ::fcntl(file, F_SETLEASE, F_RDLCK) != 0 && errno == EAGAIN;
    ::close(file); // gives the lease back
    return written;
}

std::optional<quint64> freeDiskSpace(const QString &path)
{
    QString existing = QFileInfo(path).absoluteFilePath();
    while (!QFileInfo::exists(existing) && existing != u"/")
        existing = QFileInfo(existing).path();
    struct statvfs space;
    if (::statvfs(QFile::encodeName(existing), &space) != 0)
        return std::nullopt;
    return quint64(space.f_bavail) * space.f_frsize;
}

} // namespace platform
