#include "corekit/base/in_parallel.h"

#include "corekit/log/log_message.h"

#include <atomic>
#include <system_error>
#include <thread>
#include <vector>

using namespace Qt::StringLiterals;

namespace ZECore {

void inParallel(size_t count, size_t threads, const std::function<void(size_t)> &work)
{
    std::atomic<size_t> next = 0;
    const auto workOn = [&] {
        for (size_t i = next++; i < count; i = next++)
            work(i);
    };
    std::vector<std::jthread> helpers;
    try {
        while (helpers.size() + 1 < std::min(threads, count))
            helpers.emplace_back(workOn);
    } catch (const std::system_error &) {
        log_debug(u"No further threads"_s, "inParallel");
    }
    workOn();
}

} // namespace ZECore
