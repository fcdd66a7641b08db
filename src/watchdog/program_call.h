#pragma once

#include <chrono>
#include <cstdint>

// Calls of the watched-program service (KRP) on this machine. They block for the time-out at most; true when it was answered.
[[nodiscard]] bool ping(std::uint16_t port, std::chrono::seconds timeout);
[[nodiscard]] bool askToQuit(std::uint16_t port, std::chrono::seconds timeout);
