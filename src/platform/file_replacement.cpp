/*
 * Writes a new file beside the old one and renames it into place once all of it is flushed. open()
 * makes the unfinished file, writeData() notes any failure, and commit() flushes, closes and
 * renames; without a commit the destructor removes it. openForWriting() writes to the file itself
 * instead, so others may see it half written.
 */
#include "platform/file_replacement.h"

#include "platform/files.h"

#include <QUuid>

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

FileReplacement::~FileReplacement()
{
    if (!m_unfinished.isEmpty())
        ::unlinkat(m_target->folder.number(), m_unfinished, 0);
}

// The name is the one of unfinished copies. After a crash, the server removes them from among its jobs.
bool FileReplacement::open(OpenMode mode)
{
    m_target = ItemPlace::behindOurLinks(QFile::encodeName(m_path));
    if (!m_target->folder.isOpen())
        return fail();
    const int folder = m_target->folder.number();
    // A rename needs rights in the folder alone, so a file that may not be written has to be
    // refused here. A missing one gives ENOENT and passes.
    const bool isProtected = ::faccessat(folder, m_target->name, W_OK, AT_EACCESS | AT_SYMLINK_NOFOLLOW) != 0 && errno == EACCES;
    const QByteArray name = '.' + QUuid::createUuid().toByteArray(QUuid::Id128) + ".part";
    const int file = isProtected ? -1 : ::openat(folder, name, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, DEFFILEMODE);
    if (file < 0)
        return fail();
    // Noted only once the file is ours, as the destructor removes what is named here.
    m_unfinished = name;
    struct stat replaced;
    if (::fstatat(folder, m_target->name, &replaced, AT_SYMLINK_NOFOLLOW) == 0 && S_ISREG(replaced.st_mode)) {
        (void)::fchownat(file, "", uid_t(-1), replaced.st_gid, AT_EMPTY_PATH);
        ::fchmod(file, replaced.st_mode & ACCESSPERMS);
    }
    return QFile::open(file, mode, AutoCloseHandle);
}

qint64 FileReplacement::writeData(const char *data, qint64 size)
{
    // After a failure or a short write, -1 keeps m_isWhole false for the rest, and commit() then
    // refuses.
    const qint64 written = m_isWhole ? QFile::writeData(data, size) : -1;
    m_isWhole = written == size;
    return written;
}

bool FileReplacement::commit()
{
    // flush() empties Qt's buffer and flushFile() the kernel's; the rename must not come before
    // the content is on disk.
    const bool isWritten = isOpen() && m_isWhole && flush() && (flushFile(handle()) || fail());
    const QString problem = errorString();
    close();
    setErrorString(problem);
    if (!isWritten)
        return false;
    const int folder = m_target->folder.number();
    if (::renameat(folder, m_unfinished, folder, m_target->name) != 0)
        return fail();
    m_unfinished.clear();
    return true;
}

bool FileReplacement::fail()
{
    setErrorString(textOfError(errno));
    return false;
}

bool openForWriting(QFile &file, const QString &path, QIODevice::OpenMode mode)
{
    const ItemPlace place = ItemPlace::behindOurLinks(QFile::encodeName(path));
    const int start = mode & QIODevice::Append ? O_APPEND : O_TRUNC;
    const int number = openDespiteLease(place.folder.number(), place.name, O_WRONLY | O_CREAT | O_NOFOLLOW | start);
    struct stat status;
    // When the open failed, fstat() refuses the negative number, and the last line returns false.
    if (::fstat(number, &status) == 0 && S_ISFIFO(status.st_mode)) {
        ::close(number);
        return false;
    }
    ::fcntl(number, F_SETFL, start & O_APPEND); // A device may let its writers wait.
    return number >= 0 && file.open(number, mode, QFile::AutoCloseHandle);
}

bool replaceFile(const QString &path, const QByteArray &content)
{
    FileReplacement file(path);
    return file.open(QIODevice::WriteOnly) && file.write(content) == content.size() && file.commit();
}

} // namespace platform
