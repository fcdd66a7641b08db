#include "platform/process_group_guard.h"

#include <QProcess>

#include <csignal>
#include <fcntl.h>
#include <unistd.h>

namespace platform {

// PR_SET_PDEATHSIG would reach only the program itself, and already when the thread that started it ends. So we hold both ends
// of a pipe, and each is set up to send SIGKILL to the program's group when the other one is closed. When this process dies,
// the kernel closes one of them first.
ProcessGroupGuard::ProcessGroupGuard(QProcess &process)
{
    // Without free file descriptors the start fails as well, and the caller reports that.
    if (::pipe2(m_pipe.data(), O_CLOEXEC) != 0)
        return;
    // The child shares the pipe's settings with us. It makes them itself, so the program never runs unguarded.
    process.setChildProcessModifier([ends = m_pipe] {
        for (const int end : ends) {
            ::fcntl(end, F_SETOWN, -::getpid());
            ::fcntl(end, F_SETSIG, SIGKILL);
            ::fcntl(end, F_SETFL, O_ASYNC);
        }
    });
}

ProcessGroupGuard::~ProcessGroupGuard()
{
    if (m_pipe.front() < 0)
        return;
    for (const int end : m_pipe)
        ::fcntl(end, F_SETFL, 0);
    for (const int end : m_pipe)
        ::close(end);
}

} // namespace platform
