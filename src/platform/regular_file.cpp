#include "platform/regular_file.h"

#include "platform/files.h"
#include "platform/helper_process.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

// Returns -1 when that fails, and errno says why.
static int openIfRegular(const QByteArray &path)
{
    const int item = openToRead(path);
    struct stat status;
    int file = -1;
    if (item >= 0 && ::fstat(item, &status) == 0) {
        errno = EINVAL;
        if (S_ISREG(status.st_mode))
            file = openDespiteLease(AT_FDCWD, pathOfOpen(item), O_RDONLY);
    }
    const int error = errno;
    if (item >= 0)
        ::close(item);
    errno = error;
    return file;
}

bool RegularFile::open(OpenMode mode)
{
    if (fileName().startsWith(u':'))
        return QFile::open(mode);
    const QByteArray path = QFile::encodeName(fileName());
    int file = openIfRegular(path);
    // When another machine has replaced a file on a share, the kernel may lead to the old one until it has to ask the server.
    struct statx present;
    if (file < 0 && errno == ESTALE && ::statx(AT_FDCWD, path, AT_STATX_FORCE_SYNC, STATX_INO, &present) == 0)
        file = openIfRegular(path);
    if (file < 0) {
        if (meansNoAnswer(errno) || errno == EMFILE || errno == ENFILE)
            countLostAnswer();
        setErrorString(textOfError(errno));
    }
    return file >= 0 && QFile::open(file, mode, AutoCloseHandle);
}

qint64 RegularFile::readData(char *data, qint64 size)
{
    const qint64 read = QFile::readData(data, size);
    if (read < 0)
        countLostAnswer();
    return read;
}

bool RegularFile::copy(const QString &to)
{
    return (isOpen() || open(ReadOnly)) && QFile::copy(QString::fromLatin1(pathForLibraries()), to);
}

} // namespace platform
