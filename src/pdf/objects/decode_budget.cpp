/*
 * Charges decoding and parsing against budgets that refuse further work at zero, and a failed
 * attempt costs too.
 */
#include "pdf/objects/decode_budget.h"

#include "pdf/objects/parser.h"

std::string GADecodeBudget::ReadAll(GInStream &source)
{
    if (left_ == 0)
        throw GSimpleException(GError::InvalidData);
    const std::uint64_t most = std::min(left_, GLimits::Get().decodedStream);
    // The whole amount is taken first, so that it stays spent when reading throws.
    left_ -= most;
    std::string bytes = source.ReadAll(most);
    // With 1000 left, a limit of 600 and 200 bytes read, left_ goes to 400 and then 800.
    left_ += most - bytes.size();
    return bytes;
}

GAObject GAParseBudget::Parse(GAParser &parser)
{
    if (left_ == 0)
        throw GASimpleException(GError::ParserError);
    const std::uint64_t start = parser.GetPosition();
    try {
        GAObject object = parser.ParseObject();
        Spend(parser.GetPosition() - start);
        return object;
    } catch (const GException &) {
        // Otherwise broken objects could be parsed again without end.
        Spend(parser.GetPosition() - start);
        throw;
    }
}
