#pragma once

#include "platform/helper_process.h"

#include <memory>

// The processes in which JavaScript runs. Starting one takes much longer than most scripts do, so a few are kept for the next
// scripts. Each makes a fresh engine when it comes back, so a script that follows at once should find another one. Any thread.
namespace RunnerPool {

// Ends the process, and lets the pool start another.
struct End
{
    void operator()(platform::HelperProcess *runner) const;
};
using Runner = std::unique_ptr<platform::HelperProcess, End>;

// A runner that is ready for a script; null when none can be started.
Runner take();

// Takes back a runner that is waiting for the next request.
void giveBack(Runner runner);

} // namespace RunnerPool
