// An archive packed with LZMA or XZ says how much memory it needs to be unpacked: a small one may ask for 4 GB, and fill them.
// The archive library allows that, and has no setting for it. But the functions below have the names of those that it calls in
// liblzma, and it finds these first. They call the others, with a limit.
#include "corekit/files/lzma_limit.h"

#include <algorithm>
#include <cstdint>
#include <dlfcn.h>

namespace {

constexpr int memoryLimitReached = 6; // LZMA_MEMLIMIT_ERROR

// Twice as much as packers ask for by themselves, and some for the decoder.
constexpr uint64_t limit = (512 + 1) << 20;

thread_local int refusals = 0;

template<typename Function>
Function *nextOf(Function *, const char *name)
{
    return reinterpret_cast<Function *>(::dlsym(RTLD_NEXT, name));
}

} // namespace

int ZECore::refusalsForMemory()
{
    return refusals;
}

extern "C" {

int lzma_alone_decoder(void *stream, uint64_t mostMemory)
{
    static const auto next = nextOf(&lzma_alone_decoder, "lzma_alone_decoder");
    return next(stream, std::min(mostMemory, limit));
}

int lzma_stream_decoder(void *stream, uint64_t mostMemory, uint32_t flags)
{
    static const auto next = nextOf(&lzma_stream_decoder, "lzma_stream_decoder");
    return next(stream, std::min(mostMemory, limit), flags);
}

int lzma_code(void *stream, int action)
{
    static const auto next = nextOf(&lzma_code, "lzma_code");
    const int result = next(stream, action);
    refusals += result == memoryLimitReached;
    return result;
}
}
