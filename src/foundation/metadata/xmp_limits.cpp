#include "foundation/metadata/xmp_limits.h"

#include <algorithm>
#include <vector>

bool HasTooManyProperties(std::string_view packet)
{
    constexpr std::ptrdiff_t most = 10'000;
    // One count for the packet, and one for each list item around the current tag.
    std::vector<std::ptrdiff_t> counts{0};
    for (std::size_t start = packet.find('<'); start != packet.npos; start = packet.find('<', start + 1)) {
        const std::string_view tag = packet.substr(start + 1, packet.find_first_of("<>", start + 1) - start - 1);
        const bool isItem = tag.starts_with("rdf:li");
        if (isItem)
            counts.push_back(0);
        if (!tag.starts_with('/'))
            counts.back() += std::ranges::count(tag, '=') + !isItem;
        if (counts.back() > most)
            return true;
        const bool endsItem = isItem ? tag.ends_with('/') : tag.starts_with("/rdf:li");
        if (endsItem && counts.size() > 1)
            counts.pop_back();
    }
    return false;
}
