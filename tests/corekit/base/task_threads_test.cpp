/*
 * Holds all that one caller may occupy of a three-thread pool, and checks that another caller's
 * task still gets through.
 */
#include "corekit/base/task_threads.h"

#include <gtest/gtest.h>

#include <latch>
#include <semaphore>

using namespace ZECore;

TEST(TaskThreads, WhoAsksForMuchWaitsForHimself)
{
    std::latch released(1);
    std::binary_semaphore isDone(0);
    std::atomic<int> begun = 0;
    TaskThreads threads(3);
    for (int i = 0; i < 100; ++i) {
        threads.run("anna", [&] {
            ++begun;
            released.wait();
        });
    }
    threads.run("ben", [&] { isDone.release(); });
    EXPECT_TRUE(isDone.try_acquire_for(std::chrono::minutes(1)));
    EXPECT_LE(begun, 2) << "one thread is left to the others";
    // The begun tasks stay blocked in wait() until this.
    released.count_down();
}
