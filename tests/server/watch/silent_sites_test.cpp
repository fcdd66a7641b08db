#include "server/watch/silent_sites.h"

#include <gtest/gtest.h>

using namespace ZECore;

TEST(SilentSites, AreNotWorthATryUntilTheyAnswer)
{
    SilentSites sites;
    const auto now = SilentSites::Clock::now();
    const auto longAgo = now - std::chrono::seconds(30);
    sites.noteTry("press.example", 21, now, false);
    EXPECT_TRUE(sites.isWorthATry("press.example", 21)) << "it has refused";
    sites.noteTry("press.example", 21, longAgo, false);
    sites.noteTry("press.example", 21, now, false);
    EXPECT_FALSE(sites.isWorthATry("Press.example", 21)) << "that was a short try";
    for (const char *job : {"first", "second"})
        EXPECT_TRUE(sites.isWorthATry("press.example", 21, now + std::chrono::minutes(3))) << job;
    EXPECT_TRUE(sites.isWorthATry("press.example", 2121));
    EXPECT_TRUE(sites.isWorthATry("other.example", 21));
    sites.noteTry("press.example", 21, longAgo, true);
    EXPECT_TRUE(sites.isWorthATry("press.example", 21));
}
