#include "platform/spare_process.h"

#include <sys/wait.h>
#include <unistd.h>

namespace platform {

bool mayStartProcess()
{
    const pid_t child = ::vfork();
    if (child == 0)
        ::_exit(0);
    if (child > 0)
        ::waitpid(child, nullptr, 0);
    return child > 0;
}

} // namespace platform
