#pragma once

#include "platform/process.h"

namespace platform {

enum class PortHolder { Nobody, ThisProcess, AnotherProcess };

// Who listens on a TCP port of this machine. When the process belongs to another user, whose open files cannot be seen, every
// listener of that user counts as this process.
[[nodiscard]] PortHolder portHolder(quint16 port, const ProcessRef &process);

} // namespace platform
