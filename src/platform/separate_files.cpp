#include "platform/separate_files.h"

#include <csignal>
#include <future>
#include <limits>
#include <linux/close_range.h>
#include <system_error>
#include <unistd.h>

namespace platform {

void runWithSeparateFiles(const std::function<void()> &work)
{
    const auto separateFilesAndWork = [&work] {
        // A signal's handler would write into a file of this thread that has the number of another thread's.
        sigset_t allSignals;
        sigfillset(&allSignals);
        ::pthread_sigmask(SIG_BLOCK, &allSignals, nullptr);
        // Where this is refused, the work still gets done, among the files of the others.
        ::close_range(STDERR_FILENO + 1, std::numeric_limits<unsigned>::max(), CLOSE_RANGE_UNSHARE);
        work();
    };
    std::future<void> end;
    try {
        end = std::async(std::launch::async, separateFilesAndWork);
    } catch (const std::system_error &) { // The system allows no further thread.
        work();
        return;
    }
    end.get();
}

} // namespace platform
