#pragma once

#include "platform/process.h"

#include <chrono>
#include <optional>

struct soap;

// The server of this installation, whoever has started it; its pid is -1 when none is running.
[[nodiscard]] ProcessRef runningServer();

// The same for the watchdog.
[[nodiscard]] ProcessRef runningWatchdog();

// The following calls go to this installation's sockets and are traced. They block for the time-out at most, and are true when
// answered.

// Asks the server to end.
[[nodiscard]] bool askToQuit(std::chrono::seconds timeout);

// Pings the server, and tells whether it is about to end. Empty when it does not answer.
[[nodiscard]] std::optional<bool> isStopping(std::chrono::seconds timeout);

// An operation of this installation's watchdog (KRD).
using SoapOperation = int (*)(soap *context, const char *address, const char *action, int &result);
bool callWatchdog(SoapOperation operation, const char *description, std::chrono::seconds timeout);
