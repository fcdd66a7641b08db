#pragma once

namespace platform {

// True when the system gives us no memory for the work on a job just now.
[[nodiscard]] bool lacksMemory();

} // namespace platform
