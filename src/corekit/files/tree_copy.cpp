#include "corekit/files/tree_copy.h"

#include "corekit/files/extent.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/leftovers.h"
#include "corekit/files/path_text.h"
#include "platform/files.h"
#include "platform/folder_handle.h"
#include "platform/mounts.h"
#include "platform/separate_files.h"

#include <QFile>
#include <QFileInfo>

#include <cerrno>
#include <climits>
#include <dirent.h>
#include <fcntl.h>
#include <limits>
#include <linux/fs.h>
#include <memory>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/xattr.h>
#include <unistd.h>
#include <vector>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

class OpenFile
{
public:
    explicit OpenFile(int number) : m_number(number) {}
    OpenFile(int folder, const QByteArray &name, int flags, mode_t mode = 0)
        : m_number(::openat(folder, name, flags | O_CLOEXEC | O_NOFOLLOW, mode))
    {
    }
    ~OpenFile()
    {
        if (m_number >= 0)
            ::close(m_number);
    }
    OpenFile(const OpenFile &) = delete;
    OpenFile &operator=(const OpenFile &) = delete;
    operator int() const { return m_number; }

private:
    const int m_number;
};

// Each level keeps two folders open, and other jobs need file handles too.
constexpr int mostLevels = 200;

bool writeAll(int file, const char *data, ssize_t size)
{
    while (size > 0) {
        const ssize_t written = ::write(file, data, size_t(size));
        if (written < 0 && errno != EINTR)
            return false;
        data += std::max<ssize_t>(written, 0);
        size -= std::max<ssize_t>(written, 0);
    }
    return true;
}

thread_local std::function<bool(qint64)> copyObserver;

bool mayGoOnAfter(ssize_t bytes)
{
    if (!copyObserver || copyObserver(bytes))
        return true;
    errno = ECANCELED;
    return false;
}

// Some file systems let both files share their blocks, which takes no space.
bool shareContent(int from, int to)
{
    struct stat status;
    return ::ioctl(to, FICLONE, from) == 0 && ::fstat(to, &status) == 0 && mayGoOnAfter(status.st_size);
}

qint64 freeSpaceFor(int file)
{
    struct statvfs space;
    // Some shares tell nothing. That is no reason to stop.
    const bool isKnown = ::fstatvfs(file, &space) == 0 && space.f_blocks > 0;
    return isKnown ? qint64(space.f_bavail * space.f_frsize) : std::numeric_limits<qint64>::max();
}

// When the line to a share breaks, a file there may end early, without an error. So may one that somebody cuts just now.
bool hasBytes(int file, qint64 bytes)
{
    struct stat status;
    return ::fstat(file, &status) == 0 && status.st_size >= bytes;
}

bool liesOnLocalDisk(const QByteArray &path)
{
    return KnownMounts::mountOf(QFile::decodeName(path)).isLocal;
}

bool isWithinItself(const QByteArray &from, const QByteArray &to)
{
    const QFileInfo source(QFile::decodeName(from));
    const QString targetFolder = QFileInfo(QFileInfo(QFile::decodeName(to)).absolutePath()).canonicalFilePath();
    return source.isDir() && !source.isSymLink() && platform::isWithin(targetFolder, source.canonicalFilePath());
}

// The copy belongs to this process, so its group gets the rights of the owner, as far as the umask allows: colleagues could not
// remove a copied folder otherwise. What only the owner may read stays closed when it is our own. A stranger's, which a share has
// let us read, nobody could open any more.
mode_t rightsOfCopy(const struct stat &source)
{
    constexpr int fromOwnerToGroup = 3;
    const mode_t rights = source.st_mode & ACCESSPERMS;
    const bool isOurSecret = !(rights & S_IRGRP) && source.st_uid == ::geteuid();
    return isOurSecret ? rights : rights | ((rights & S_IRWXU) >> fromOwnerToGroup);
}

// On a share the file may have got more rights than it was made with. Windows protects it only when none of them allows writing.
void limitRights(int file, mode_t rights)
{
    struct stat status;
    if (::fstat(file, &status) == 0)
        ::fchmod(file, status.st_mode & rights);
}

void copyTimes(int to, const struct stat &status)
{
    const timespec times[2] = {status.st_atim, status.st_mtim};
    ::futimens(to, times);
}

} // namespace

bool leadsDown(const QByteArray &linkTarget)
{
    return !linkTarget.startsWith('/') && !linkTarget.split('/').contains("..");
}

CopyObserver::CopyObserver(std::function<bool(qint64)> pieceWritten)
{
    copyObserver = std::move(pieceWritten);
}

CopyObserver::~CopyObserver()
{
    copyObserver = nullptr;
}

bool TreeCopy::copy(const QByteArray &from, const QByteArray &to)
{
    m_source = from;
    m_target = to;
    const platform::ItemPlace source(from);
    const Item sourceItem{source.folder.number(), source.name, from};
    struct stat status;
    if (!source.folder.isOpen() || ::fstatat(sourceItem.folder, sourceItem.name, &status, AT_SYMLINK_NOFOLLOW) != 0)
        return fail(sourceItem, errno);
    // An earlier attempt may have left a part under the name.
    Leftovers::instance().settle(QFile::decodeName(to));
    const platform::ItemPlace target(to);
    const Item targetItem{target.folder.number(), target.name, to};
    if (!target.folder.isOpen())
        return fail(targetItem, errno);
    if (::fstatat(targetItem.folder, targetItem.name, &status, AT_SYMLINK_NOFOLLOW) == 0)
        return fail(targetItem, EEXIST);
    if (isWithinItself(from, to)) {
        m_problem = u"'%1' can't be copied into itself"_s.arg(QFile::decodeName(from));
        m_error = EINVAL;
        return false;
    }
    m_hasRoom = false;
    m_room.reset();
    if (m_leaves == Leaves::RoomForFlows)
        m_room.emplace(folderOf(QFile::decodeName(to)));
    m_level = 0;
    // From now on, what has the name must not be removed.
    Leftovers::instance().forget(QFile::decodeName(to));
    if (liesOnLocalDisk(from) && liesOnLocalDisk(to) ? copyItem(sourceItem, targetItem) : copyToOrFromShare())
        return true;
    Leftovers::instance().removeSoon(QFile::decodeName(to));
    return false;
}

bool TreeCopy::hasTargetOrShareFailed() const
{
    const bool isAtTarget = platform::isWithin(QFile::decodeName(m_failedPath), QFile::decodeName(m_target));
    // A Samba server that was restarted no longer knows what is open.
    const bool mayPass = platform::meansNoAnswer(m_error) || m_error == EBADF;
    return mayPass && (isAtTarget || !liesOnLocalDisk(m_source) || !liesOnLocalDisk(m_target));
}

// A share may fall silent while files are open there, and must not hold up the programs of other flows.
bool TreeCopy::copyToOrFromShare()
{
    bool isCopied = false;
    platform::runWithSeparateFiles([&, observer = copyObserver] {
        copyObserver = observer;
        const platform::ItemPlace source(m_source);
        const Item sourceItem{source.folder.number(), source.name, m_source};
        if (!source.folder.isOpen()) {
            fail(sourceItem, errno);
            return;
        }
        const platform::ItemPlace target(m_target);
        const Item targetItem{target.folder.number(), target.name, m_target};
        isCopied = target.folder.isOpen() ? copyItem(sourceItem, targetItem) : fail(targetItem, errno);
    });
    return isCopied;
}

bool TreeCopy::copyItem(const Item &from, const Item &to)
{
    struct stat status;
    if (::fstatat(from.folder, from.name, &status, AT_SYMLINK_NOFOLLOW) != 0)
        return fail(from, errno);
    switch (status.st_mode & S_IFMT) {
    case S_IFREG:
        return copyFile(from, to);
    case S_IFDIR:
        return copyFolder(from, to);
    case S_IFLNK:
        return copyLink(from, to);
    default:
        // A device or pipe holds no content of its own.
        return fail(from, EINVAL);
    }
}

bool TreeCopy::copyFile(const Item &from, const Item &to)
{
    struct stat status;
    const OpenFile source(platform::openDespiteLease(from.folder, from.name));
    if (source < 0 || ::fstat(source, &status) != 0)
        return fail(from, errno);
    // What is protected takes no attributes either, and the data of old fonts are one. Without any, it is protected from the
    // beginning, because some shares refuse it later.
    const mode_t rights = rightsOfCopy(status);
    const bool isProtectedLast = !(rights & S_IWUSR) && ::flistxattr(source, nullptr, 0) > 0;
    const OpenFile target(to.folder, to.name, O_WRONLY | O_CREAT | O_EXCL, isProtectedLast ? rights | S_IWUSR : rights);
    if (target < 0)
        return fail(to, errno);
    if (!shareContent(source, target)) {
        if (!hasRoom(target))
            return fail(to, errno);
        if (!copyContent(from, source, to, target))
            return false;
    }
    if (!hasBytes(target, status.st_size))
        return fail(from, EIO);
    platform::copyAttributes(source, target);
    if (isProtectedLast)
        limitRights(target, rights);
    copyTimes(target, status);
    return platform::flushFile(target) || fail(to, errno);
}

// The kernel copies what it can. The rest is read and written here.
bool TreeCopy::copyContent(const Item &from, int source, const Item &to, int target)
{
    constexpr size_t mostAtOnce = 1 << 23;
    const auto mayGoOn = [this](ssize_t size) {
        errno = ENOSPC;
        return (!m_room || m_room->take(size)) && mayGoOnAfter(size);
    };
    for (ssize_t size = 0; (size = ::copy_file_range(source, nullptr, target, nullptr, mostAtOnce, 0)) > 0;)
        if (!mayGoOn(size))
            return fail(to, errno);
    thread_local std::vector<char> piece(1 << 18);
    while (true) {
        const ssize_t size = ::read(source, piece.data(), piece.size());
        if (size == 0)
            return true;
        if (size < 0 && errno != EINTR)
            return fail(from, errno);
        if (!writeAll(target, piece.data(), size) || !mayGoOn(std::max<ssize_t>(size, 0)))
            return fail(to, errno);
    }
}

bool TreeCopy::copyFolder(const Item &from, const Item &to)
{
    const int source = ::openat(from.folder, from.name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (source < 0)
        return fail(from, errno);
    const std::unique_ptr<DIR, int (*)(DIR *)> folder(::fdopendir(source), ::closedir);
    struct stat status;
    if (!folder || ::fstat(source, &status) != 0)
        return fail(from, errno);
    if (m_level == mostLevels)
        return fail(from, ENAMETOOLONG);
    // It has to take the copies of what is in it.
    status.st_mode |= S_IRWXU;
    if (::mkdirat(to.folder, to.name, rightsOfCopy(status)) != 0)
        return fail(to, errno);
    const OpenFile target(to.folder, to.name, O_RDONLY | O_DIRECTORY);
    if (target < 0)
        return fail(to, errno);
    ++m_level;
    for (errno = 0; const dirent *entry = ::readdir(folder.get()); errno = 0) {
        const QByteArray name(entry->d_name);
        if (name != "." && name != ".." &&
            !copyItem({source, name, from.path + '/' + name}, {target, name, to.path + '/' + name}))
            return false;
    }
    if (errno != 0)
        return fail(from, errno);
    --m_level;
    platform::copyAttributes(source, target);
    copyTimes(target, status);
    return platform::flushFile(target) || fail(to, errno);
}

bool TreeCopy::copyLink(const Item &from, const Item &to)
{
    const OpenFile link(from.folder, from.name, O_PATH);
    char text[PATH_MAX];
    const ssize_t length = ::readlinkat(link, "", text, sizeof text);
    if (length < 0)
        return fail(from, errno);
    QByteArray target(text, length);
    const bool isCopiedByItself = m_level == 0;
    const bool isOurs = platform::isOurLink(from.folder, link);
    const bool isSafe = isCopiedByItself ? isOurs && !leadsDown(target) : isOurs || leadsDown(target);
    if (!isSafe)
        return fail(from, ELOOP);
    if (isCopiedByItself && !target.startsWith('/'))
        target.prepend(from.path.left(from.path.lastIndexOf('/') + 1));
    return ::symlinkat(target, to.folder, to.name) == 0 || fail(to, errno);
}

// Asked before the first byte is written: what can't be copied whole must not use up the disk that other jobs need.
bool TreeCopy::hasRoom(int target)
{
    if (m_hasRoom)
        return true;
    const Extent extent = Extent::of(m_source).value_or(Extent());
    m_hasRoom = m_room ? m_room->reserve(extent.space()) : extent.bytes <= freeSpaceFor(target);
    errno = ENOSPC;
    return m_hasRoom;
}

bool TreeCopy::fail(const Item &item, int error)
{
    m_error = error;
    m_failedPath = item.path;
    m_problem = u"'%1': %2"_s.arg(QFile::decodeName(item.path), platform::textOfError(error));
    return false;
}

} // namespace ZECore
