/*
 * Checks when SilentSites advises against trying a host again. For connections, the length of a
 * vain try decides, and for sendings, how many different jobs have failed. An answer clears the
 * site in both cases.
 */
#include "server/watch/silent_sites.h"

#include "corekit/tickets/ijt.h"
#include "support/wait.h"

#include <gtest/gtest.h>

using namespace ZECore;

TEST(SilentSites, AreNotWorthATryUntilTheyAnswer)
{
    SilentSites sites;
    const auto now = SilentSites::Clock::now();
    // Passed as the beginning of a try, this makes it one that waited 30 seconds in vain.
    const auto longAgo = now - std::chrono::seconds(30);
    sites.noteTry("press.example", 21, now, false);
    EXPECT_TRUE(sites.isWorthATry("press.example", 21)) << "it has refused";
    sites.noteTry("press.example", 21, longAgo, false);
    // A quick failure after the long one does not make the site worth a try again.
    sites.noteTry("press.example", 21, now, false);
    // The capital letter shows that host names are compared without regard to case.
    EXPECT_FALSE(sites.isWorthATry("Press.example", 21)) << "that was a short try";
    // Asked twice, because the first question must not use up the chance of the second job.
    for (const char *job : {"first", "second"})
        EXPECT_TRUE(sites.isWorthATry("press.example", 21, now + std::chrono::minutes(3))) << job;
    EXPECT_TRUE(sites.isWorthATry("press.example", 2121));
    EXPECT_TRUE(sites.isWorthATry("other.example", 21));
    sites.noteTry("press.example", 21, longAgo, true);
    EXPECT_TRUE(sites.isWorthATry("press.example", 21));
}

TEST(SilentSites, SpareAJobWhatTwoOthersHaveDoneInVain)
{
    const auto newJob = [] { return IJT::createIJT("/in/a.pdf", "1", "Flow"); };
    const IJT first = newJob();
    const IJT second = newJob();
    const IJT waiting = newJob();
    SilentSites sites;
    const auto isWorthSending = [&](const IJT &job) { return sites.isWorthSending(job, "press.example", 25); };
    const auto note = [&](const IJT &job, SilentSites::Clock::time_point began, bool isAnswered) {
        sites.noteSending(job, "press.example", 25, began, isAnswered);
    };
    const auto atFirst = SilentSites::Clock::now();
    note(first, atFirst, false);
    // The same job again, so there is still a single witness against the site.
    note(first, SilentSites::Clock::now(), false);
    EXPECT_TRUE(isWorthSending(waiting)) << "the first job may be to blame itself";
    // This try began together with the first one and not after its failure, so it does not count
    // as a second chance.
    note(second, atFirst, false);
    EXPECT_TRUE(isWorthSending(waiting)) << "both may have been to blame, and no other job had a chance";
    note(second, SilentSites::Clock::now(), false);
    EXPECT_FALSE(isWorthSending(waiting));
    // The account belongs to the key, so a failure without it says nothing about this one.
    EXPECT_TRUE(sites.isWorthSending(waiting, "anna@press.example", 25));
    // The waiting job is older than the failures, while a new one gets its own try. It is made
    // afresh each time, until its time is later than theirs.
    EXPECT_TRUE(waitFor([&] { return isWorthSending(newJob()); })) << "it has come since";
    note(first, atFirst, true);
    EXPECT_TRUE(isWorthSending(waiting));
}
