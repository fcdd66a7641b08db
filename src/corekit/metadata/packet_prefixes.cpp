/*
 * Undoes the numbers that the XMP library appends to prefixes, working on the serialized packet as
 * plain text. A search goes from one declaration to the next; a numbered prefix is shortened, and
 * if the short form is still free, a pass over the packet renames it in tags. The packet changes
 * while the search goes on, so later declarations are judged by the changed text.
 */
#include "corekit/metadata/packet_prefixes.h"

#include <cctype>

namespace ZECore {

namespace {

const std::string declaration = "xmlns:";

// "ns1" for "ns1_1_".
std::string withoutNumber(const std::string &prefix)
{
    if (!prefix.ends_with('_'))
        return prefix;
    size_t end = prefix.size() - 1;
    while (end > 0 && std::isdigit(static_cast<unsigned char>(prefix[end - 1])))
        --end;
    // For "ns1_1_" the end stops at 4, behind the inner underscore, and "ns1" remains. "foo__" has
    // no digits and "_1_" would leave nothing, so both stay as they are.
    const bool isNumbered = end > 1 && end < prefix.size() - 1 && prefix[end - 1] == '_';
    return isNumbered ? prefix.substr(0, end - 1) : prefix;
}

// Replaces a prefix in tags, but not in texts and attribute values.
std::string replacePrefix(const std::string &packet, const std::string &prefix, const std::string &replacement)
{
    std::string result;
    result.reserve(packet.size());
    bool isInTag = false;
    bool isInQuotes = false;
    for (size_t place = 0; place < packet.size(); ++place) {
        const char letter = packet[place];
        result += letter;
        if (letter == '"')
            isInQuotes = isInTag && !isInQuotes;
        else if (letter == '<' || letter == '>')
            isInTag = letter == '<';
        const bool isDeclaration = letter == ':' && result.ends_with(declaration);
        const bool beginsName = isDeclaration || letter == '<' || letter == '/' || letter == ' ';
        const std::string name = prefix + (isDeclaration ? '=' : ':');
        if (isInTag && !isInQuotes && beginsName && packet.compare(place + 1, name.size(), name) == 0) {
            result += replacement;
            // Stops on the last letter of the old prefix, so that the next round copies the ':' or
            // '=' behind it.
            place += prefix.size();
        }
    }
    return result;
}

} // namespace

std::string withOriginalPrefixes(std::string packet)
{
    // Each one takes a pass through the packet, and a hostile file may have thousands.
    constexpr int mostNumbered = 100;
    int numbered = 0;
    for (size_t place = packet.find(declaration); place != packet.npos && numbered < mostNumbered;
         place = packet.find(declaration, place + 1)) {
        const size_t start = place + declaration.size();
        const std::string prefix = packet.substr(start, packet.find('=', start) - start);
        const std::string original = withoutNumber(prefix);
        if (original == prefix)
            continue;
        ++numbered;
        // If "ns1" is declared already, renaming would give two namespaces one prefix. So when
        // "ns1_1_" has become "ns1", "ns1_2_" keeps its number.
        if (packet.find(declaration + original + '=') == packet.npos)
            packet = replacePrefix(packet, prefix, original);
    }
    return packet;
}

} // namespace ZECore
