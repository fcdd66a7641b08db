#pragma once

#include <functional>

// How a process ended that was to be killed.
enum class End {
    Killed,

    // The call has failed instead, and the process has said that it could not do its work, or has come to its end all the same.
    Refused,
    Survived,

    // It came to its end before that call, and all was well.
    Done,

    // It failed or crashed by itself.
    Failed
};

// A disk with errors refuses that one call, and takes the next ones.
enum class Mishap { Kill, DiskError };

// Runs `prepare` and then `act` in a process of its own, which is killed when it is about to change a file for the given time,
// counted from 1 at the beginning of `act`. Each call of the system that makes, writes, renames or removes something counts, on
// all threads and in the processes that they start.
End killAtCall(int call, const std::function<void()> &prepare, const std::function<void()> &act, Mishap = Mishap::Kill);
