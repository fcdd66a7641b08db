#pragma once

#include <gtest/gtest.h>

#include <sys/resource.h>
#include <unistd.h>

// For as long as it lives, this process can open nothing, or only so many files at a time.
class HandleShortage
{
public:
    explicit HandleShortage(int spare = 0)
    {
        const int lowestFree = ::dup(STDERR_FILENO);
        ::close(lowestFree);
        EXPECT_EQ(::getrlimit(RLIMIT_NOFILE, &m_usual), 0);
        const rlimit few{spare == 0 ? 0 : rlim_t(lowestFree + spare), m_usual.rlim_max};
        EXPECT_EQ(::setrlimit(RLIMIT_NOFILE, &few), 0);
    }
    ~HandleShortage() { EXPECT_EQ(::setrlimit(RLIMIT_NOFILE, &m_usual), 0); }
    HandleShortage(const HandleShortage &) = delete;
    HandleShortage &operator=(const HandleShortage &) = delete;

private:
    rlimit m_usual{};
};
