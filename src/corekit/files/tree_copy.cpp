#include "corekit/files/tree_copy.h"

#include "corekit/files/file_handler.h"
#include "platform/files.h"
#include "platform/mounts.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

#include <cerrno>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <memory>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>
#include <vector>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

class OpenFile
{
public:
    OpenFile(const QByteArray &path, int flags, mode_t mode = 0) : m_number(::open(path, flags | O_CLOEXEC | O_NOFOLLOW, mode)) {}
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

// The kernel copies what it can, and shares blocks where the file system does. The rest is read and written here.
bool copyContent(int from, int to)
{
    const size_t mostAtOnce = copyObserver ? 1 << 23 : 1 << 30;
    for (ssize_t size = 0; (size = ::copy_file_range(from, nullptr, to, nullptr, mostAtOnce, 0)) > 0;)
        if (!mayGoOnAfter(size))
            return false;
    thread_local std::vector<char> piece(1 << 18);
    while (true) {
        const ssize_t size = ::read(from, piece.data(), piece.size());
        if (size == 0)
            return true;
        if ((size < 0 && errno != EINTR) || !writeAll(to, piece.data(), size) || !mayGoOnAfter(std::max<ssize_t>(size, 0)))
            return false;
    }
}

// Mac file servers keep resource forks in them. Not every file system takes them.
void copyAttributes(int from, int to)
{
    std::vector<char> names(std::max<ssize_t>(0, ::flistxattr(from, nullptr, 0)));
    const ssize_t length = ::flistxattr(from, names.data(), names.size());
    for (const char *name = names.data(); length > 0 && name < names.data() + length; name += std::strlen(name) + 1) {
        std::vector<char> value(std::max<ssize_t>(0, ::fgetxattr(from, name, nullptr, 0)));
        if (std::strncmp(name, "user.", 5) == 0 && ::fgetxattr(from, name, value.data(), value.size()) == ssize_t(value.size()))
            ::fsetxattr(to, name, value.data(), value.size(), 0);
    }
}

void copyTimes(int to, const struct stat &status)
{
    const timespec times[2] = {status.st_atim, status.st_mtim};
    ::futimens(to, times);
}

} // namespace

CopyObserver::CopyObserver(std::function<bool(qint64)> pieceWritten)
{
    copyObserver = std::move(pieceWritten);
}

CopyObserver::~CopyObserver()
{
    copyObserver = nullptr;
}

bool TreeCopy::copy(const QByteArray &from, const QString &to)
{
    const QFileInfo source(QFile::decodeName(from));
    if (source.isDir() &&
        platform::isWithin(QFileInfo(QFileInfo(to).absolutePath()).canonicalFilePath(), source.canonicalFilePath())) {
        m_problem = u"'%1' can't be copied into itself"_s.arg(source.filePath());
        m_error = EINVAL;
        return false;
    }
    struct stat existing;
    if (::lstat(QFile::encodeName(to), &existing) == 0)
        return fail(QFile::encodeName(to), EEXIST);
    const QByteArray target = QFile::encodeName(to);
    if (source.isSymLink() ? copyLink(from, target, from.left(from.lastIndexOf('/') + 1)) : copyItem(from, target))
        return true;
    (void)FileHandler::remove(to);
    return false;
}

bool TreeCopy::copyItem(const QByteArray &from, const QByteArray &to)
{
    struct stat status;
    if (::lstat(from, &status) != 0)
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

bool TreeCopy::copyFile(const QByteArray &from, const QByteArray &to)
{
    struct stat status;
    const OpenFile source(from, O_RDONLY | O_NONBLOCK);
    if (source < 0 || ::fstat(source, &status) != 0)
        return fail(from, errno);
    const OpenFile target(to, O_WRONLY | O_CREAT | O_EXCL, status.st_mode & 0777);
    if (target < 0 || !copyContent(source, target))
        return fail(to, errno);
    copyAttributes(source, target);
    copyTimes(target, status);
    return platform::flushFile(target) || fail(to, errno);
}

bool TreeCopy::copyFolder(const QByteArray &from, const QByteArray &to)
{
    const std::unique_ptr<DIR, int (*)(DIR *)> folder(::opendir(from), ::closedir);
    struct stat status;
    if (!folder || ::fstat(::dirfd(folder.get()), &status) != 0)
        return fail(from, errno);
    if (::mkdir(to, (status.st_mode & 0777) | S_IRWXU) != 0)
        return fail(to, errno);
    for (errno = 0; const dirent *entry = ::readdir(folder.get()); errno = 0) {
        const QByteArray name(entry->d_name);
        if (name != "." && name != ".." && !copyItem(from + '/' + name, to + '/' + name))
            return false;
    }
    if (errno != 0)
        return fail(from, errno);
    const OpenFile target(to, O_RDONLY | O_DIRECTORY);
    if (target < 0)
        return fail(to, errno);
    copyAttributes(::dirfd(folder.get()), target);
    copyTimes(target, status);
    return platform::flushFile(target) || fail(to, errno);
}

bool TreeCopy::copyLink(const QByteArray &from, const QByteArray &to, const QByteArray &folderOfTarget)
{
    char target[4096];
    const ssize_t length = ::readlink(from, target, sizeof target - 1);
    if (length < 0)
        return fail(from, errno);
    const bool isRelative = length > 0 && target[0] != '/';
    const QByteArray place = isRelative ? folderOfTarget : QByteArray();
    return ::symlink(place + QByteArray(target, length), to) == 0 || fail(to, errno);
}

bool TreeCopy::fail(const QByteArray &path, int error)
{
    m_error = error;
    m_problem = u"'%1': %2"_s.arg(QFile::decodeName(path), QString::fromLocal8Bit(std::strerror(error)));
    return false;
}

} // namespace ZECore
