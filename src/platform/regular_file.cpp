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
    const int item = openToRead(QFile::encodeName(fileName()));
    struct stat status;
    int file = -1;
    if (item >= 0 && ::fstat(item, &status) == 0 && S_ISREG(status.st_mode))
        file = openDespiteLease(AT_FDCWD, "/proc/self/fd/" + QByteArray::number(item), O_RDONLY);
    else if (item >= 0)
        errno = EINVAL;
    const int error = errno;
    if (item >= 0)
        ::close(item);
    if (file < 0)
        setErrorString(textOfError(error));
    return file >= 0 && QFile::open(file, mode, AutoCloseHandle);
}

} // namespace platform
