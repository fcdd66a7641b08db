#include "platform/file_handles.h"

#include <fcntl.h>
#include <unistd.h>

namespace platform {

// Other jobs may have given theirs back since something failed, so what one job needs at most is not enough.
bool lacksFileHandles()
{
    constexpr int plenty = 32;
    const int handle = ::open("/dev/null", O_RDONLY | O_CLOEXEC);
    if (handle < 0)
        return true;
    ::close(handle);
    const long limit = ::sysconf(_SC_OPEN_MAX);
    int free = 0;
    for (int number = 0; number < limit && free < plenty; ++number)
        free += ::fcntl(number, F_GETFD) < 0;
    return limit > 0 && free < plenty;
}

} // namespace platform
