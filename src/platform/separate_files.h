#pragma once

#include <functional>

namespace platform {

// Does the work on a thread whose open files no other thread has, and waits for its end. A program that we start gets copies of
// all files that our other threads have open, and begins when it has closed them. For a file on a share that has fallen silent,
// that may take hours.
//
// The work must open all files that it uses itself. The number of one that is open already, as that of a log or of the list of
// mounts, stands for another file in there, or for none.
void runWithSeparateFiles(const std::function<void()> &work);

} // namespace platform
