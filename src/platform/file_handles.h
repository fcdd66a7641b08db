#pragma once

namespace platform {

// True when this process, or the machine, has hardly a file handle to spare. What fails then may well succeed later.
[[nodiscard]] bool lacksFileHandles();

} // namespace platform
