#include "server/watch/silent_sites.h"

#include <gtest/gtest.h>

using namespace ZECore;

TEST(SilentSites, AreNotWorthATryUntilTheyAnswer)
{
    SilentSites sites;
    EXPECT_TRUE(sites.isWorthATry("press.example", 21));
    sites.noteAnswer("press.example", 21, false);
    EXPECT_FALSE(sites.isWorthATry("Press.example", 21));
    EXPECT_TRUE(sites.isWorthATry("press.example", 2121));
    EXPECT_TRUE(sites.isWorthATry("other.example", 21));
    sites.noteAnswer("press.example", 21, true);
    EXPECT_TRUE(sites.isWorthATry("press.example", 21));
}
