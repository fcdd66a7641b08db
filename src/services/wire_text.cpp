#include "services/wire_text.h"

#include <charconv>
#include <optional>
#include <string_view>

namespace {

constexpr char32_t firstOfTwoUnits = 0x10000;
constexpr char32_t lastCharacter = 0x10FFFF;
constexpr int bitsPerSurrogate = 10;
constexpr char32_t surrogateBits = (1 << bitsPerSurrogate) - 1;
constexpr size_t bytesOfTwoSurrogates = 6;

// The character that a reference stands for, which is what stands between "&#" and ";".
std::optional<char32_t> referredTo(std::string_view reference)
{
    const bool isHexadecimal = reference.starts_with('x');
    if (isHexadecimal)
        reference.remove_prefix(1);
    unsigned character = 0;
    const char *end = reference.data() + reference.size();
    const auto result = std::from_chars(reference.data(), end, character, isHexadecimal ? 16 : 10);
    return result.ec == std::errc() && result.ptr == end ? std::optional<char32_t>(character) : std::nullopt;
}

std::string referencesToSurrogates(char32_t character)
{
    const char32_t bits = character - firstOfTwoUnits;
    return "&#" + std::to_string(0xD800 + (bits >> bitsPerSurrogate)) + ";&#" + std::to_string(0xDC00 + (bits & surrogateBits)) +
           ';';
}

// The surrogates' character when both stand at the front.
std::optional<char32_t> joinedAtFront(std::string_view text)
{
    if (text.size() < bytesOfTwoSurrogates)
        return std::nullopt;
    const auto isByte = [&](size_t i, int mask, int value) { return (text[i] & mask) == value; };
    const auto bitsOf = [&](size_t i) { return char32_t((text[i + 1] & 0x0F) << 6 | (text[i + 2] & 0x3F)); };
    const bool isHigh = isByte(0, 0xFF, 0xED) && isByte(1, 0xF0, 0xA0) && isByte(2, 0xC0, 0x80);
    const bool isLow = isByte(3, 0xFF, 0xED) && isByte(4, 0xF0, 0xB0) && isByte(5, 0xC0, 0x80);
    if (!isHigh || !isLow)
        return std::nullopt;
    return firstOfTwoUnits + (bitsOf(0) << bitsPerSurrogate | bitsOf(3));
}

std::string inFourBytes(char32_t character)
{
    const auto later = [&](int shift) { return char(0x80 | (character >> shift & 0x3F)); };
    return {char(0xF0 | character >> 18), later(12), later(6), later(0)};
}

} // namespace

void splitLongReferences(std::string &xml)
{
    constexpr std::string_view sectionStart = "<![CDATA[";
    constexpr size_t longestReference = 20;
    std::string edited;
    size_t copied = 0;
    for (size_t i = xml.find_first_of("&<"); i != std::string::npos; i = xml.find_first_of("&<", i + 1)) {
        const std::string_view rest = std::string_view(xml).substr(i);
        if (rest.starts_with(sectionStart)) {
            i = xml.find("]]>", i);
            if (i == std::string::npos)
                break;
            continue;
        }
        const size_t end = rest.starts_with("&#") ? rest.substr(0, longestReference).find(';') : std::string::npos;
        const auto character = end == std::string::npos ? std::nullopt : referredTo(rest.substr(2, end - 2));
        if (!character || *character < firstOfTwoUnits || *character > lastCharacter)
            continue;
        edited.append(xml, copied, i - copied).append(referencesToSurrogates(*character));
        copied = i + end + 1;
    }
    if (copied > 0)
        xml = edited.append(xml, copied);
}

std::string joinSurrogates(std::string text)
{
    std::string joined;
    size_t copied = 0;
    for (size_t i = text.find('\xED'); i != std::string::npos; i = text.find('\xED', i + 1)) {
        const auto character = joinedAtFront(std::string_view(text).substr(i));
        if (!character)
            continue;
        joined.append(text, copied, i - copied).append(inFourBytes(*character));
        copied = i + bytesOfTwoSurrogates;
        i = copied - 1;
    }
    return copied > 0 ? joined.append(text, copied) : text;
}
