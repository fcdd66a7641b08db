#pragma once

namespace platform {

// Whether the program at the other end of a connection on 127.0.0.1 runs for us: as the same user, as root, or as a member of
// the group that shares the machine folder. For services without a login, which any user of this machine could call. A program
// that no longer holds its end is nobody's.
[[nodiscard]] bool isOurPeer(int connection);

} // namespace platform
