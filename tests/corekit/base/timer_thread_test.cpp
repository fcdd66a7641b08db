/*
 * Drives a thread that repeats a callback through start, wake, interval change, stop and restart.
 * The callbacks count in atomics that the test polls with waitFor, because the calls come from the
 * timer's own thread.
 */
#include "corekit/base/timer_thread.h"
#include "support/thread_shortage.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <atomic>

using namespace ZECore;
using namespace std::chrono_literals;

TEST(TimerThread, CallsAtOnceThenPerIntervalAndWhenWoken)
{
    std::atomic<int> calls = 0;
    TimerThread timer(1h, [&](std::stop_token) { ++calls; });
    EXPECT_FALSE(timer.isRunning());
    timer.start();
    EXPECT_TRUE(waitFor([&] { return calls == 1; }));
    // The hour may already be running; wake() brings the next call without waiting it out.
    timer.setInterval(1ms);
    timer.wake();
    EXPECT_TRUE(waitFor([&] { return calls > 5; }));
    timer.stopAndWait();
    EXPECT_FALSE(timer.isRunning());
}

TEST(TimerThread, StartsAgainWhileItsLastCallIsEnding)
{
    std::atomic<int> calls = 0;
    std::atomic<bool> goOn = false;
    std::atomic<bool> stopSeen = false;
    TimerThread timer(1h, [&](std::stop_token stop) {
        if (++calls == 1) {
            // Keeps the first call busy until start() has followed stop(), and only then looks at
            // its stop token: the restart must not withdraw the request.
            waitFor([&] { return goOn.load(); });
            stopSeen = stop.stop_requested();
        }
    });
    timer.start();
    ASSERT_TRUE(waitFor([&] { return calls == 1; }));
    timer.stop();
    EXPECT_TRUE(timer.isRunning());
    timer.start();
    goOn = true;
    EXPECT_TRUE(waitFor([&] { return calls == 2; }));
    EXPECT_TRUE(stopSeen);
}

TEST(TimerThread, MayStopItselfFromWithinWork)
{
    std::atomic<int> calls = 0;
    TimerThread *self = nullptr;
    TimerThread timer(0ms, [&](std::stop_token) {
        // At the third call stopAndWait() runs on the very thread it waits for.
        if (++calls == 3)
            self->stopAndWait();
    });
    self = &timer;
    timer.start();
    EXPECT_TRUE(waitFor([&] { return !timer.isRunning(); }));
    EXPECT_EQ(calls, 3);
}

TEST(TimerThread, CanBeStartedAfterALackOfThreads)
{
    std::atomic<int> calls = 0;
    TimerThread timer(1h, [&](std::stop_token) { ++calls; });
    {
        const ThreadShortage shortage;
        EXPECT_THROW(timer.start(), std::system_error);
    }
    timer.start();
    EXPECT_TRUE(waitFor([&] { return calls == 1; }));
}
