#pragma once

#include "platform/helper_process.h"

#include <memory>

// The processes in which JavaScript runs. Starting one takes much longer than most scripts do, so a few are kept for the next
// scripts, each with a fresh engine. Any thread.
namespace RunnerPool {

// A runner that is ready for a script; null when none can be started.
std::unique_ptr<platform::HelperProcess> take();

// Takes back a runner that is waiting for the next request.
void giveBack(std::unique_ptr<platform::HelperProcess> runner);

} // namespace RunnerPool
