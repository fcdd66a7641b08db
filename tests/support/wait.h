#pragma once

#include <chrono>
#include <functional>

// Waits until the condition holds, and tells whether it did before the limit. The calling thread's events are processed
// meanwhile. The first limit is generous, since tests share their machine: only a test that fails waits that long.
bool waitFor(const std::function<bool()> &condition, std::chrono::milliseconds limit = std::chrono::seconds(60));
