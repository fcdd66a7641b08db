#pragma once

#include "platform/process.h"

#include <chrono>
#include <cstdint>

// The server of this installation, whoever has started it; its pid is -1 when none is running.
[[nodiscard]] ProcessRef runningServer();

// Calls of the watched-program service (KRP) on this machine. They block for the time-out at most; true when it was answered.
[[nodiscard]] bool ping(std::uint16_t port, std::chrono::seconds timeout);
[[nodiscard]] bool askToQuit(std::uint16_t port, std::chrono::seconds timeout);
