#pragma once

#include "platform/process.h"

#include <chrono>
#include <cstdint>
#include <optional>

struct soap;

// The server of this installation, whoever has started it; its pid is -1 when none is running.
[[nodiscard]] ProcessRef runningServer();

// The following calls go to this machine and are traced. They block for the time-out at most, and are true when answered.

// The two operations of the watched-program service (KRP).
[[nodiscard]] bool ping(std::uint16_t port, std::chrono::seconds timeout);
[[nodiscard]] bool askToQuit(std::uint16_t port, std::chrono::seconds timeout);

// Pings the server too, and tells whether it is about to end. Empty when it does not answer.
[[nodiscard]] std::optional<bool> isStopping(std::uint16_t port, std::chrono::seconds timeout);

// An operation of a running watchdog (KRD). One that belongs to another user or installation refuses it.
using SoapOperation = int (*)(soap *context, const char *address, const char *action, int &result);
bool callWatchdog(SoapOperation operation, const char *description, std::chrono::seconds timeout);
