#include "platform/regular_file.h"

#include "platform/files.h"
#include "platform/folder_handle.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

namespace {

bool isRegular(int item)
{
    struct stat status;
    return item >= 0 && ::fstat(item, &status) == 0 && S_ISREG(status.st_mode);
}

// Such a handle opens no device yet. What lies there without a stranger's link is taken as it is: somebody may just be replacing
// the file. -1 with errno when there is nothing, or a file of ours to which only a stranger's link leads.
int openItem(const QByteArray &path)
{
    const ItemPlace place = ItemPlace::behindOurLinks(path);
    const int direct = ::openat(place.folder.number(), place.name, O_PATH | O_NOFOLLOW | O_CLOEXEC);
    if (isRegular(direct))
        return direct;
    if (direct >= 0)
        ::close(direct);
    const int item = ::open(path, O_PATH | O_CLOEXEC);
    if (!isRegular(item) || !isOursOnThisMachine(item))
        return item;
    ::close(item);
    errno = ELOOP;
    return -1;
}

} // namespace

bool RegularFile::open(OpenMode mode)
{
    if (fileName().startsWith(u':'))
        return QFile::open(mode);
    const int item = openItem(QFile::encodeName(fileName()));
    int file = -1;
    if (isRegular(item))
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
