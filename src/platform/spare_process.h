#pragma once

namespace platform {

// False when the system lets us start no further process just now.
[[nodiscard]] bool mayStartProcess();

} // namespace platform
