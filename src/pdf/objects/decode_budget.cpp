#include "pdf/objects/decode_budget.h"

#include "foundation/errors/limits.h"

#include <algorithm>

std::string GADecodeBudget::ReadAll(GInStream &source)
{
    const std::uint64_t most = std::min(left_, GLimits::Get().decodedStream);
    // The whole amount is taken first, so that it stays spent when reading throws.
    left_ -= most;
    std::string bytes = source.ReadAll(most);
    left_ += most - bytes.size();
    return bytes;
}
