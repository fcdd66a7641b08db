#pragma once

#include <functional>

// How a process ended that was to be killed.
enum class End {
    Killed,

    // It came to its end before that call, and all was well.
    Done,

    // It failed or crashed by itself.
    Failed
};

// Runs `prepare` and then `act` in a process of its own, which is killed when it is about to change a file for the given time,
// counted from 1 at the beginning of `act`. Each call of the system that makes, writes, renames or removes something counts, on
// all threads and in the processes that they start.
End killAtCall(int call, const std::function<void()> &prepare, const std::function<void()> &act);
