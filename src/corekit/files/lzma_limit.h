#pragma once

namespace ZECore {

// How often this thread has refused to unpack something that is packed with LZMA or XZ, because it asks for more than 512 MB of
// memory.
[[nodiscard]] int refusalsForMemory();

} // namespace ZECore
