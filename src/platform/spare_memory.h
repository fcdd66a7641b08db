#pragma once

#include <QtGlobal>

namespace platform {

// What one file that comes from anybody may take while it is read: a quarter of the machine's memory.
[[nodiscard]] qint64 memoryForOneFile();

// True when the system gives us no memory for the work on a job just now.
[[nodiscard]] bool lacksMemory();

} // namespace platform
