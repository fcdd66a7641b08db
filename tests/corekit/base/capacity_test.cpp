/*
 * Hands out leases on named places, all that a caller needs or none, and lets callers wait for
 * them. A refusal by take() or isFree() makes the next release count as a change, and lastChange()
 * read beforehand tells waitForChange() what the caller already knows. Those in waitFor() stand in
 * line, and later callers can't overtake them for the same places. The tests run such waits in
 * threads of their own and use isFree() to see when one has joined the line.
 */
#include "corekit/base/capacity.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <future>

using namespace std::chrono_literals;
using namespace ZECore;

namespace {

const Need two{.name = "slot", .places = 2};
// Needs both places at once, so it is refused while anybody holds one.
const Need whole{.name = "slot", .places = 2, .taken = Need::all};
// Asks whether a place is free but takes none, so its lease keeps nobody out.
const Need aLook{.name = "slot", .places = 2, .taken = 0};
const Need other{.name = "other"};

class Capacities : public testing::Test
{
protected:
    std::future<Lease> wait(const Needs &needs)
    {
        // The needs are copied because the thread outlives this call. Without launch::async the
        // wait might not begin before get().
        return std::async(std::launch::async, [=, this] { return m_capacity.waitFor(needs, m_stop.get_token()); });
    }
    static bool isDone(const std::future<Lease> &lease) { return lease.wait_for(0s) == std::future_status::ready; }

    Capacity m_capacity;
    std::stop_source m_stop;
};

} // namespace

TEST_F(Capacities, AllOrNoneIsHandedOut)
{
    Lease first = m_capacity.take({two, other});
    EXPECT_TRUE(first);
    Need lacks;
    EXPECT_FALSE(m_capacity.take({two, other}, &lacks));
    // One of the two slots was still free, so it is the other need that is named.
    EXPECT_EQ(lacks.name, "other");
    EXPECT_TRUE(m_capacity.isFree(aLook)) << "the refused one has taken nothing";
    EXPECT_FALSE(m_capacity.take({whole}));
    const Lease second = m_capacity.take({two});
    EXPECT_TRUE(second);
    EXPECT_FALSE(m_capacity.isFree(aLook));
    // The limit comes with the need: two of three places are taken, so a third fits. The lease is
    // dropped at once.
    EXPECT_TRUE(m_capacity.take({{.name = "slot", .places = 3}})) << "the limit was raised";
    first.release();
    EXPECT_TRUE(m_capacity.take({two, other}));
}

TEST_F(Capacities, WhoeverWasRefusedHearsOfIt)
{
    const quint64 before = m_capacity.lastChange();
    m_capacity.take({two}).release();
    EXPECT_EQ(m_capacity.lastChange(), before) << "nobody has missed it";
    for (const bool asksOnly : {false, true}) {
        Lease all = m_capacity.take({whole});
        // Must be read before the release, or the change would already be known and the wait below
        // would have no end.
        const quint64 known = m_capacity.lastChange();
        EXPECT_FALSE(asksOnly ? m_capacity.isFree(two) : bool(m_capacity.take({two})));
        all.release();
        m_capacity.waitForChange(known, Capacity::never, {});
        EXPECT_TRUE(m_capacity.isFree(two));
    }
    const quint64 known = m_capacity.lastChange();
    m_capacity.change();
    m_capacity.waitForChange(known, Capacity::never, {});
}

TEST_F(Capacities, WhoeverStandsInLineComesFirst)
{
    Lease job = m_capacity.take({two});
    auto timer = wait({whole});
    // One of two places is free, so a refusal can only come from the timer standing in line.
    EXPECT_TRUE(waitFor([&] { return !m_capacity.isFree(two); })) << "a place is free, but the timer waits for it";
    auto later = wait({two});
    EXPECT_TRUE(m_capacity.take({other}));
    job.release();
    Lease all = timer.get();
    EXPECT_TRUE(all);
    EXPECT_FALSE(isDone(later));
    all.release();
    EXPECT_TRUE(later.get());
}

TEST_F(Capacities, WhoeverWaitsToSeeSomethingFreeKeepsNothingFromOthers)
{
    Lease job = m_capacity.take({other});
    auto timer = wait({other, aLook});
    const Need furtherPlace{.name = "other", .places = 2};
    // One of two places is held, so this is refused only once the timer waits.
    EXPECT_TRUE(waitFor([&] { return !m_capacity.isFree(furtherPlace); }));
    // Now the timer couldn't go on even if "other" were free, so it no longer holds that place
    // back.
    Lease hungCall = m_capacity.take({whole});
    EXPECT_TRUE(m_capacity.isFree(furtherPlace));
    job.release();
    hungCall.release();
    EXPECT_TRUE(timer.get());
}

TEST_F(Capacities, WhoeverGivesUpLetsTheOthersGoOn)
{
    const Lease job = m_capacity.take({two});
    auto timer = wait({whole});
    EXPECT_TRUE(waitFor([&] { return !m_capacity.isFree(two); }));
    const quint64 known = m_capacity.lastChange();
    m_stop.request_stop();
    EXPECT_FALSE(timer.get());
    // Giving up counts as a change too, or those refused because of the line would sleep on.
    m_capacity.waitForChange(known, Capacity::never, {});
    EXPECT_TRUE(m_capacity.isFree(two));
    EXPECT_FALSE(m_capacity.waitFor({whole}, {}, Capacity::Clock::now() + 1ms));
}

TEST_F(Capacities, ARestEndsByTheClock)
{
    m_capacity.rest("slot", 1s);
    EXPECT_TRUE(m_capacity.take({whole})) << "a timer doesn't wait for it";
    const quint64 known = m_capacity.lastChange();
    EXPECT_FALSE(m_capacity.isFree(two));
    // Nobody releases anything here: the end of the rest must wake the waiting thread by itself.
    m_capacity.waitForChange(known, Capacity::never, {});
    EXPECT_TRUE(m_capacity.isFree(two));
    m_capacity.rest("slot", 1s);
    EXPECT_TRUE(m_capacity.waitFor({two}, {}));
}
