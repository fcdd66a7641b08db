/*
 * Translates between glyph names, Unicode characters and the codes of the one-byte encodings.
 * Names and characters are matched by binary search, in the glyph list itself one way and in a
 * sorted index of pointers the other way. Codes come from name lists that are expanded on first
 * use into arrays of 256 entries, where an empty name marks a code without a glyph.
 */
#include "foundation/text/glyph_names.h"

#include "foundation/text/glyph_tables.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <vector>

namespace {

struct Glyph
{
    std::string_view name;
    char32_t character;
};

// The list must be sorted by name in byte order, or the binary search of GlyphNameToUnicode misses
// entries.
constexpr auto kGlyphs = std::to_array<Glyph>({
#include "glyph_table.inc"
});

// Sorts by character and then by the length of the name. Names of the same length keep the order of the list.
std::vector<const Glyph *> sortByCharacter()
{
    std::vector<const Glyph *> glyphs;
    for (const Glyph &glyph : kGlyphs)
        glyphs.push_back(&glyph);
    std::ranges::stable_sort(glyphs, [](const Glyph *a, const Glyph *b) {
        return std::pair(a->character, a->name.size()) < std::pair(b->character, b->name.size());
    });
    return glyphs;
}

using CodeNames = std::array<std::string_view, 256>;

CodeNames readCodes(std::string_view text)
{
    CodeNames names;
    for (unsigned code = 0; !text.empty();) {
        const std::string_view word = text.substr(0, text.find(' '));
        // The last word has no space behind it, hence the limit. Words must be separated by
        // exactly one space, since word[0] needs a word that is not empty.
        text.remove_prefix(std::min(word.size() + 1, text.size()));
        // A number moves the counter and a name fills its place: "24 breve caron" sets 24 and 25.
        // Codes must stay below 256.
        if (word[0] >= '0' && word[0] <= '9')
            std::from_chars(word.data(), word.data() + word.size(), code);
        else
            names[code++] = word;
    }
    return names;
}

const CodeNames *findCodes(GEncoding encoding)
{
    // The first call builds all seven arrays, whatever the encoding. Their names are views into
    // the constant lists and stay valid.
    static const CodeNames standard = readCodes(kStandardGlyphs);
    static const CodeNames pdfDoc = readCodes(kPDFDocGlyphs);
    static const CodeNames winAnsi = readCodes(kWinAnsiGlyphs);
    static const CodeNames macRoman = readCodes(kMacRomanGlyphs);
    static const CodeNames macExpert = readCodes(kMacExpertGlyphs);
    static const CodeNames symbol = readCodes(kSymbolGlyphs);
    static const CodeNames zapfDingbats = readCodes(kZapfDingbatsGlyphs);
    switch (encoding) {
    case GEncoding::Standard:
        return &standard;
    case GEncoding::PDFDoc:
        return &pdfDoc;
    case GEncoding::WinAnsi:
        return &winAnsi;
    case GEncoding::MacRoman:
        return &macRoman;
    case GEncoding::MacExpert:
        return &macExpert;
    case GEncoding::Symbol:
        return &symbol;
    case GEncoding::ZapfDingbats:
        return &zapfDingbats;
    default:
        return nullptr;
    }
}

} // namespace

char32_t GlyphNameToUnicode(std::string_view name)
{
    const auto found = std::ranges::lower_bound(kGlyphs, name, {}, &Glyph::name);
    return found != kGlyphs.end() && found->name == name ? found->character : 0;
}

std::string_view UnicodeToGlyphName(char32_t character)
{
    static const std::vector<const Glyph *> glyphs = sortByCharacter();
    // Finds the first entry of the character, which the sorting made the one with the shortest
    // name.
    const auto found = std::ranges::lower_bound(glyphs, character, {}, &Glyph::character);
    return found != glyphs.end() && (*found)->character == character ? (*found)->name : std::string_view();
}

std::string_view CodeToGlyphName(GEncoding encoding, int code)
{
    const CodeNames *const names = findCodes(encoding);
    return names && code >= 0 && code < 256 ? (*names)[code] : std::string_view();
}

int GlyphNameToCode(GEncoding encoding, std::string_view name)
{
    const CodeNames *const names = findCodes(encoding);
    // An empty name would match the first code without a glyph.
    if (!names || name.empty())
        return -1;
    // The unused codes of WinAnsi are bullets too.
    constexpr int bulletInWinAnsi = 0x95;
    // A plain search would stop at code 127, the lowest one that is named bullet.
    if (encoding == GEncoding::WinAnsi && name == "bullet")
        return bulletInWinAnsi;
    const auto found = std::ranges::find(*names, name);
    return found == names->end() ? -1 : static_cast<int>(found - names->begin());
}
