#pragma once

#include <gtest/gtest.h>

#include <pthread.h>

// For as long as it lives, this process can start no thread: no stack is found for it.
class ThreadShortage
{
public:
    ThreadShortage()
    {
        constexpr size_t moreThanFits = size_t(1) << 48;
        pthread_attr_t attributes;
        EXPECT_EQ(pthread_getattr_default_np(&m_usual), 0);
        EXPECT_EQ(pthread_getattr_default_np(&attributes), 0);
        EXPECT_EQ(pthread_attr_setstacksize(&attributes, moreThanFits), 0);
        EXPECT_EQ(pthread_setattr_default_np(&attributes), 0);
    }
    ~ThreadShortage() { EXPECT_EQ(pthread_setattr_default_np(&m_usual), 0); }
    ThreadShortage(const ThreadShortage &) = delete;
    ThreadShortage &operator=(const ThreadShortage &) = delete;

private:
    pthread_attr_t m_usual;
};
