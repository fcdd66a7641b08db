#include "platform/regular_file.h"

#include "platform/files.h"
#include "platform/folder_handle.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

bool RegularFile::open(OpenMode mode)
{
    if (fileName().startsWith(u':'))
        return QFile::open(mode);
    // Such a handle opens no device yet.
    const int item = ::open(QFile::encodeName(fileName()), O_PATH | O_CLOEXEC);
    struct stat status;
    int file = -1;
    const bool isRegular = item >= 0 && ::fstat(item, &status) == 0 && S_ISREG(status.st_mode);
    if (isRegular && isOursBehindTheirLink(QFile::encodeName(fileName()), item))
        errno = ELOOP;
    else if (isRegular)
        file = openDespiteLease(AT_FDCWD, "/proc/self/fd/" + QByteArray::number(item), O_RDONLY);
    else if (item >= 0)
        errno = EINVAL;
    const int error = errno;
    if (item >= 0)
        ::close(item);
    if (file < 0)
        setErrorString(qt_error_string(error));
    return file >= 0 && QFile::open(file, mode, AutoCloseHandle);
}

} // namespace platform
