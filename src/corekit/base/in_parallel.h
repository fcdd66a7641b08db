#pragma once

#include <functional>

namespace ZECore {

// Does the work for each number below `count`, on at most so many threads, this one included. Returns when all is done.
void inParallel(size_t count, size_t threads, const std::function<void(size_t)> &work);

} // namespace ZECore
