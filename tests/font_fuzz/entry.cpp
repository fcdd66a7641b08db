#include "foundation/errors/limits.h"
#include "readers.h"

extern "C" int LLVMFuzzerInitialize(int *, char ***)
{
    // Under the sanitizers a step takes some fifty times as long, and with lower limits many more inputs get their turn.
    GLimits::Set({.scriptSteps = 200'000, .scriptMemory = 16 << 20});
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const char *data, std::size_t size)
{
    feedReader(FUZZED_READER, {data, size});
    return 0;
}
