#include "corekit/files/disk_room.h"

#include "corekit/base/capacity.h"
#include "corekit/files/path_text.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <atomic>
#include <limits>
#include <thread>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr qint64 bytesBetweenQuestions = 4 << 20;
constexpr fsfilcnt_t inodesKeptFree = 20'000;

std::atomic<qint64> keptFree = 256 << 20;

// 0 stands for all disks.
std::atomic<dev_t> guardedDisk = 0;

// Not the id that statvfs() tells: that is 0 for many shares and all that FUSE mounts.
dev_t diskOf(const QString &folder)
{
    struct stat status;
    return ::stat(QFile::encodeName(folder), &status) == 0 ? status.st_dev : 0;
}

// All zeros when there is no answer.
struct statvfs askDisk(const QString &folder)
{
    struct statvfs disk = {};
    if (::statvfs(QFile::encodeName(folder), &disk) != 0)
        disk = {};
    return disk;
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
    const struct statvfs disk = askDisk(folder);
    // Some shares tell nothing. That is no reason to refuse everything.
    if (disk.f_blocks == 0)
        return std::numeric_limits<qint64>::max();
    const auto free = qint64(disk.f_bavail * disk.f_frsize);
    if (guardedDisk != 0 && diskOf(folder) != guardedDisk)
        return free;
    // Some file systems have no fixed number of inodes and report none, and a small one has fewer than we would keep free.
    if (disk.f_favail < std::min(inodesKeptFree, disk.f_files / 2))
        return 0;
    return std::max<qint64>(free - keptFree, 0);
}

qint64 DiskRoom::waitForOthers(qint64 bytes)
{
    constexpr auto longestWait = std::chrono::seconds(3);
    constexpr auto pause = std::chrono::milliseconds(50);
    if (!m_turn)
        m_turn = Capacity::instance().take({{.name = u"last room on disk %1"_s.arg(diskOf(m_folder))}});
    const auto until = std::chrono::steady_clock::now() + longestWait;
    while (m_turn && in(m_folder) < bytes && std::chrono::steady_clock::now() < until)
        std::this_thread::sleep_for(pause);
    return in(m_folder);
}

bool DiskRoom::take(qint64 bytes)
{
    if (bytes > m_granted) {
        const qint64 room = in(m_folder);
        m_granted = std::min(room >= bytes ? room : waitForOthers(bytes), std::max(bytes, bytesBetweenQuestions));
    }
    if (bytes > m_granted)
        return false;
    m_granted -= bytes;
    return true;
}

bool DiskRoom::reserve(int file, qint64 bytes)
{
    if (bytes > in(m_folder))
        return false;
    // Not every file system can do this. There each write is checked instead, as for small files.
    if (bytes > bytesBetweenQuestions && ::fallocate(file, FALLOC_FL_KEEP_SIZE, 0, bytes) == 0)
        m_granted = bytes;
    return true;
}

FetchedFile::FetchedFile(const QString &path) : QFile(path), m_room(folderOf(path)) {}

bool FetchedFile::expect(qint64 bytes)
{
    return check(m_room.reserve(handle(), bytes));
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
