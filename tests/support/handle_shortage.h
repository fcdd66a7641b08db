#pragma once

#include <gtest/gtest.h>

#include <sys/resource.h>

// For as long as it lives, this process can open nothing.
class HandleShortage
{
public:
    HandleShortage()
    {
        EXPECT_EQ(::getrlimit(RLIMIT_NOFILE, &m_usual), 0);
        const rlimit none{0, m_usual.rlim_max};
        EXPECT_EQ(::setrlimit(RLIMIT_NOFILE, &none), 0);
    }
    ~HandleShortage() { EXPECT_EQ(::setrlimit(RLIMIT_NOFILE, &m_usual), 0); }
    HandleShortage(const HandleShortage &) = delete;
    HandleShortage &operator=(const HandleShortage &) = delete;

private:
    rlimit m_usual{};
};
