#include "foundation/metadata/xmp_limits.h"

#include <algorithm>
#include <vector>

// Returns the tag at the start of the text, without its brackets. A comment, character data or an instruction is one tag,
// whatever it holds.
static std::string_view readTag(std::string_view text)
{
    static constexpr std::pair<std::string_view, std::string_view> withoutTags[] = {
        {"!--", "-->"}, {"![CDATA[", "]]>"}, {"?", "?>"}};
    for (const auto &[start, end] : withoutTags)
        if (text.starts_with(start))
            return text.substr(0, text.find(end, start.size()));
    // In quotes, ">" belongs to the value of an attribute.
    char quote = 0;
    std::size_t size = 0;
    for (; size < text.size() && text[size] != '<' && (quote != 0 || text[size] != '>'); ++size) {
        if (quote == 0 && (text[size] == '"' || text[size] == '\''))
            quote = text[size];
        else if (quote == text[size])
            quote = 0;
    }
    return text.substr(0, size);
}

static bool isNamed(std::string_view tag, std::string_view name)
{
    return tag.substr(0, tag.find_first_of(" \t\r\n/", 1)) == name;
}

bool HasTooManyProperties(std::string_view packet)
{
    constexpr std::ptrdiff_t most = 10'000;
    // One count for the packet, and one for each list item around the current tag.
    std::vector<std::ptrdiff_t> counts{0};
    for (std::size_t start = packet.find('<'); start != packet.npos; start = packet.find('<', start)) {
        const std::string_view tag = readTag(packet.substr(++start));
        start += tag.size();
        if (tag.starts_with('!') || tag.starts_with('?'))
            continue;
        const bool isItem = isNamed(tag, "rdf:li");
        if (isItem)
            counts.push_back(0);
        if (!tag.starts_with('/'))
            counts.back() += std::ranges::count(tag, '=') + !isItem;
        if (counts.back() > most)
            return true;
        const bool endsItem = isItem ? tag.ends_with('/') : isNamed(tag, "/rdf:li");
        if (endsItem && counts.size() > 1)
            counts.pop_back();
    }
    return false;
}
