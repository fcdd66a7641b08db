/*
 * Checks that a lease calls its function once, when released or overwritten, and that moving it
 * passes this duty on.
 */
#include "corekit/base/lease.h"

#include <gtest/gtest.h>

using namespace ZECore;

TEST(Lease, GivesBackExactlyOnceWhereverItMoves)
{
    int given = 0;
    Lease first([&] { ++given; });
    Lease second = std::move(first);
    EXPECT_FALSE(first);
    EXPECT_TRUE(second);
    second = Lease([&] { given += 10; });
    // Assigning has given back the old lease, adding 1; the new one adds 10 once.
    EXPECT_EQ(given, 1);
    second.release();
    second.release();
    EXPECT_EQ(given, 11);
}
