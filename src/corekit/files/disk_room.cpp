#include "corekit/files/disk_room.h"

#include "corekit/files/path_text.h"

#include <QHash>

#include <sys/stat.h>
#include <sys/statvfs.h>

#include <atomic>
#include <limits>
#include <mutex>
#include <tuple>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// What a writer without a reservation takes at once, so that it doesn't ask for each small piece.
constexpr qint64 bytesAhead = 1 << 20;

constexpr fsfilcnt_t inodesKeptFree = 20'000;

std::atomic<qint64> keptFree = 256 << 20;

// 0 stands for all disks.
std::atomic<dev_t> guardedDisk = 0;

// What is reserved on each disk, and not yet written.
std::mutex reservedMutex;
QHash<dev_t, qint64> reserved;

// Not the id that statvfs() tells: that is 0 for many shares and all that FUSE mounts.
dev_t diskOf(const QString &folder)
{
    struct stat status;
    return ::stat(QFile::encodeName(folder), &status) == 0 ? status.st_dev : 0;
}

// As DiskRoom::in(), but with what is reserved.
qint64 roomIn(const QString &folder, dev_t disk)
{
    struct statvfs space;
    // Some shares tell nothing. That is no reason to refuse everything.
    if (::statvfs(QFile::encodeName(folder), &space) != 0 || space.f_blocks == 0)
        return std::numeric_limits<qint64>::max();
    const auto free = qint64(space.f_bavail * space.f_frsize);
    if (guardedDisk != 0 && disk != guardedDisk)
        return free;
    // Some file systems have no fixed number of inodes and report none, and a small one has fewer than we would keep free.
    if (space.f_favail < std::min(inodesKeptFree, space.f_files / 2))
        return 0;
    return free - keptFree;
}

} // namespace

void DiskRoom::keepFree(qint64 bytes, const QString &folder)
{
    keptFree = bytes;
    guardedDisk = diskOf(folder);
}

qint64 DiskRoom::bytesKeptFree()
{
    return keptFree;
}

qint64 DiskRoom::in(const QString &folder)
{
    const dev_t disk = diskOf(folder);
    const qint64 room = roomIn(folder, disk);
    const std::lock_guard lock(reservedMutex);
    return std::max<qint64>(room - reserved.value(disk), 0);
}

bool DiskRoom::reserve(qint64 bytes)
{
    if (m_disk == 0)
        m_disk = diskOf(m_folder);
    const qint64 room = roomIn(m_folder, m_disk);
    const std::lock_guard lock(reservedMutex);
    if (bytes > std::max<qint64>(room - reserved.value(m_disk), 0))
        return false;
    reserved[m_disk] += bytes;
    m_reserved += bytes;
    return true;
}

void DiskRoom::reserveUpTo(qint64 bytes)
{
    std::ignore = reserve(bytes) || reserve(in(m_folder) / 10 * 9);
}

bool DiskRoom::take(qint64 bytes)
{
    const qint64 missing = bytes - m_reserved;
    if (missing > 0 && !reserve(missing + bytesAhead) && !reserve(missing))
        return false;
    release(bytes);
    return true;
}

void DiskRoom::release(qint64 bytes)
{
    const std::lock_guard lock(reservedMutex);
    reserved[m_disk] -= bytes;
    m_reserved -= bytes;
}

FetchedFile::FetchedFile(const QString &path) : QFile(path), m_room(folderOf(path)) {}

bool FetchedFile::expect(qint64 bytes)
{
    return check(m_room.reserve(bytes));
}

qint64 FetchedFile::writeData(const char *data, qint64 size)
{
    return check(m_room.take(size)) ? QFile::writeData(data, size) : -1;
}

bool FetchedFile::check(bool hasRoom)
{
    if (!hasRoom)
        setErrorString(u"There is not enough free disk space"_s);
    m_hasLackedRoom = m_hasLackedRoom || !hasRoom;
    return hasRoom;
}

} // namespace ZECore
