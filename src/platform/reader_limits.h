// For programs that read files of others. There is no Qt here, because not all of them have it.
#pragma once

#include <algorithm>
#include <csignal>
#include <sys/resource.h>

#if defined(__has_feature)
#if __has_feature(address_sanitizer)
#define NEVARO_IS_SANITIZED
#endif
#endif

namespace platform {

inline void setOwnLimit(decltype(RLIMIT_STACK) resource, rlim_t value)
{
    rlimit limit{};
    ::getrlimit(resource, &limit);
    limit.rlim_cur = std::min(value, limit.rlim_max);
    ::setrlimit(resource, &limit);
}

// A file may make this process crash or use up its memory, but neither the machine nor those who wait for it suffer then.
inline void limitReader(rlim_t stackSize)
{
    setOwnLimit(RLIMIT_STACK, stackSize);
    setOwnLimit(RLIMIT_CORE, 0);
#if !defined(NEVARO_IS_SANITIZED) && !defined(__SANITIZE_ADDRESS__) // Sanitizers reserve terabytes.
    constexpr rlim_t mostMemory = 1 << 30;
    setOwnLimit(RLIMIT_DATA, mostMemory); // It does not count the file, which may be larger and is mapped.
#endif
    // A stack overflow is expected, and is no finding for a sanitizer.
    std::signal(SIGSEGV, SIG_DFL);
    // When the machine shuts down, the server still finishes its work.
    std::signal(SIGTERM, SIG_IGN);
}

} // namespace platform
