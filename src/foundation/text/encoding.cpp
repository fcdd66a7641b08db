/*
 * Converts between UTF-8, the form that text has here, and the encodings found in PDF files and on
 * the system. ToText and FromText pick the way by encoding: UTF-16 is handled unit by unit,
 * Shift-JIS goes through iconv, and the one-byte encodings use code tables in which 0 means that a
 * code has no character. UTF-8 is decoded in two layers: takeSequence reads one sequence, and
 * takeValid joins surrogates on top of it. DecodePDFText and EncodePDFText build on both
 * directions and choose the encoding from the bytes or from the characters.
 */
#include "foundation/text/encoding.h"

#include "foundation/text/code_tables.h"

#include <iconv.h>

#include <algorithm>
#include <array>
#include <optional>

// Stands for a character that the target encoding lacks.
static constexpr char32_t kReplacement = U'@';

// Stands in texts for bytes that are no character.
static constexpr char32_t kNoCharacter = 0xFFFD;

static bool isHighSurrogate(char32_t unit)
{
    return unit >= 0xD800 && unit < 0xDC00;
}

static bool isLowSurrogate(char32_t unit)
{
    return unit >= 0xDC00 && unit < 0xE000;
}

static char32_t join(char32_t high, char32_t low)
{
    // Each half carries ten bits: D83D and DE00 give 0x10000 + 0xF400 + 0x200 = 0x1F600.
    return 0x10000 + ((high - 0xD800) << 10) + (low - 0xDC00);
}

// Returns 0 for a byte that begins no sequence.
static std::size_t getSequenceLength(unsigned char lead)
{
    // The first limit above the byte decides, so the order matters. 0x80 to 0xC1 are continuation
    // bytes or leads of overlong forms, and from 0xF5 on the character would exceed 0x10FFFF.
    constexpr std::pair<int, std::size_t> lengthsBelow[] = {{0x80, 1}, {0xC2, 0}, {0xE0, 2}, {0xF0, 3}, {0xF5, 4}};
    for (const auto &[limit, length] : lengthsBelow)
        if (lead < limit)
            return length;
    return 0;
}

// Takes one sequence, which may encode a surrogate. Only one byte is taken when the sequence is invalid.
static std::optional<char32_t> takeSequence(std::string_view &text)
{
    // The text must not be empty, which the callers check first.
    const auto lead = static_cast<unsigned char>(text[0]);
    const std::size_t length = getSequenceLength(lead);
    static constexpr std::array<char32_t, 5> smallest = {0, 0, 0x80, 0x800, 0x10000};
    // The shift leaves the payload bits of the lead: 0x1F for two bytes, 0x0F for three, 0x07 for
    // four. E2 82 AC thus grows from 2 through 0x82 to 0x20AC.
    char32_t character = length < 2 ? lead : lead & (0x7F >> length);
    bool valid = length > 0 && length <= text.size();
    for (std::size_t i = 1; valid && i < length; ++i) {
        valid = (text[i] & 0xC0) == 0x80;
        character = character << 6 | (text[i] & 0x3F);
    }
    // The lower bound rejects characters written with more bytes than they need, such as a slash
    // in two bytes.
    valid = valid && character >= smallest[length] && character <= 0x10FFFF;
    text.remove_prefix(valid ? length : 1);
    return valid ? std::optional(character) : std::nullopt;
}

static std::optional<char32_t> takeValid(std::string_view &text)
{
    const auto character = takeSequence(text);
    if (!character || *character < 0xD800 || *character >= 0xE000)
        return character;
    // The second sequence is read from a copy. If it does not complete a pair, it stays in the
    // text and is decoded by the next call.
    auto rest = text;
    const auto next = rest.empty() ? std::nullopt : takeSequence(rest);
    if (!isHighSurrogate(*character) || !next || !isLowSurrogate(*next))
        return std::nullopt;
    text = rest;
    return join(*character, *next);
}

char32_t TakeCharacter(std::string_view &text)
{
    // The 0 for an empty text looks the same as a real NUL, so loops must test for emptiness and
    // not for 0.
    return text.empty() ? 0 : takeValid(text).value_or(kNoCharacter);
}

void AppendCharacter(std::string &text, char32_t character)
{
    if (character < 0x80) {
        text.push_back(static_cast<char>(character));
        return;
    }
    // Counts the bytes after the lead. For 0x20AC it is 2, and the bytes are 0xE0 | 2, 0x82 and
    // 0xAC.
    const int more = 1 + (character >= 0x800) + (character >= 0x10000);
    static constexpr std::array<int, 4> marks = {0, 0xC0, 0xE0, 0xF0};
    text.push_back(static_cast<char>(marks[more] | character >> (6 * more)));
    for (int i = more - 1; i >= 0; --i)
        text.push_back(static_cast<char>(0x80 | (character >> (6 * i) & 0x3F)));
}

bool IsValidUTF8(std::string_view text)
{
    while (!text.empty()) {
        // takeValid would accept surrogates written as a pair of sequences, which are not valid
        // UTF-8, so the lower layer is used.
        const auto character = takeSequence(text);
        if (!character || (*character >= 0xD800 && *character < 0xE000))
            return false;
    }
    return true;
}

static const GCodeTable *findTable(GEncoding encoding)
{
    switch (encoding) {
    case GEncoding::PDFDoc:
        return &kPDFDocCodes;
    case GEncoding::WinAnsi:
        return &kWinAnsiCodes;
    case GEncoding::MacRoman:
        return &kMacRomanCodes;
    default:
        return nullptr;
    }
}

static char32_t codeToCharacter(const GCodeTable *table, unsigned char code)
{
    if (table)
        return (*table)[code];
    // Encodings without a table are read as ASCII. Codes below 7 count as no character.
    return code >= 7 && code < 128 ? code : 0;
}

// Returns 0 when the table lacks the character. Of several codes it prefers the one that equals the character's number, and then
// the lowest one.
static int characterToCode(const GCodeTable *table, char32_t character)
{
    constexpr char32_t bullet = 0x2022;
    constexpr int bulletInWinAnsi = 0x95;
    if (character < 256 && codeToCharacter(table, static_cast<unsigned char>(character)) == character)
        return static_cast<int>(character);
    // Without a table there is nothing left to search. NUL has no code of its own, because 0
    // already means that none was found.
    if (!table || character == 0)
        return 0;
    // The unused codes of WinAnsi are bullets too.
    if (table == &kWinAnsiCodes && character == bullet)
        return bulletInWinAnsi;
    const auto found = std::ranges::find(*table, character);
    return found == table->end() ? 0 : static_cast<int>(found - table->begin());
}

static GConversion textFromCodes(std::string_view bytes, const GCodeTable *table, std::string &text)
{
    auto result = GConversion::Exact;
    for (const char byte : bytes) {
        const char32_t character = codeToCharacter(table, static_cast<unsigned char>(byte));
        if (character == 0)
            result = GConversion::Replaced;
        AppendCharacter(text, character ? character : kReplacement);
    }
    return result;
}

static GConversion textFromUTF8(std::string_view bytes, std::string &text)
{
    // Valid text is copied whole. The loop below is for text with split surrogates, which is
    // rewritten with joined characters and still counts as exact.
    if (IsValidUTF8(bytes)) {
        text = bytes;
        return GConversion::Exact;
    }
    while (!bytes.empty()) {
        const auto character = takeValid(bytes);
        if (!character) {
            text.clear();
            return GConversion::Failed;
        }
        AppendCharacter(text, *character);
    }
    return GConversion::Exact;
}

static GConversion textFromUTF16(std::string_view bytes, std::string &text)
{
    const bool lowFirst = bytes.starts_with("\xFF\xFE");
    if (lowFirst || bytes.starts_with("\xFE\xFF"))
        bytes.remove_prefix(2);
    const auto unit = [&](std::size_t i) {
        const auto a = static_cast<unsigned char>(bytes[i]);
        const auto b = static_cast<unsigned char>(bytes[i + 1]);
        return static_cast<char32_t>(lowFirst ? b << 8 | a : a << 8 | b);
    };
    // The last byte of an odd number has no partner. It is dropped, and the result says so.
    auto result = bytes.size() % 2 ? GConversion::Replaced : GConversion::Exact;
    for (std::size_t i = 0; i + 1 < bytes.size(); i += 2) {
        char32_t character = unit(i);
        // i + 3 is the last byte of the second unit, so a high surrogate at the end of the data is
        // not read past. The extra step of 2 skips the unit that was joined.
        if (isHighSurrogate(character) && i + 3 < bytes.size() && isLowSurrogate(unit(i + 2))) {
            character = join(character, unit(i + 2));
            i += 2;
        } else if (isHighSurrogate(character) || isLowSurrogate(character)) {
            character = kNoCharacter;
            result = GConversion::Replaced;
        }
        AppendCharacter(text, character);
    }
    return result;
}

static GConversion convertShiftJIS(std::string_view from, const char *source, const char *target, std::string &to)
{
    // iconv_open takes the target first, the reverse of the parameters here.
    const iconv_t converter = iconv_open(target, source);
    if (converter == iconv_t(-1))
        return GConversion::Failed;
    // Three bytes for each byte of input are enough both ways: a one-byte kana becomes three bytes
    // of UTF-8. The string must keep its size until the loop ends, because out points into it.
    to.resize(from.size() * 3);
    char *in = const_cast<char *>(from.data());
    char *out = to.data();
    std::size_t inLeft = from.size();
    std::size_t outLeft = to.size();
    auto result = GConversion::Exact;
    // iconv moves in and out past all that it converted and stops at the first character it cannot
    // convert. That one is replaced by hand, and the next round goes on behind it.
    while (inLeft > 0 && iconv(converter, &in, &inLeft, &out, &outLeft) == std::size_t(-1) && outLeft > 0) {
        std::string_view rest(in, inLeft);
        TakeCharacter(rest);
        // In UTF-8 the whole character is skipped, so that it gives one "@" and not one for each
        // byte. In Shift-JIS a single byte is skipped.
        const std::size_t skipped = source == std::string_view("UTF-8") ? inLeft - rest.size() : 1;
        in += skipped;
        inLeft -= skipped;
        *out++ = static_cast<char>(kReplacement);
        --outLeft;
        result = GConversion::Replaced;
    }
    iconv_close(converter);
    // Cuts off the part of the buffer that was not written.
    to.resize(to.size() - outLeft);
    return result;
}

GConversion ToText(std::string_view bytes, GEncoding from, std::string &text)
{
    text.clear();
    switch (from) {
    case GEncoding::UTF8:
        return textFromUTF8(bytes, text);
    case GEncoding::UTF16:
        return textFromUTF16(bytes, text);
    case GEncoding::ShiftJIS:
        return convertShiftJIS(bytes, "CP932", "UTF-8", text);
    case GEncoding::System:
        // The only other result is Failed, which leaves the text empty, so the table can append to
        // it from the start.
        if (textFromUTF8(bytes, text) == GConversion::Exact)
            return GConversion::Exact;
        return textFromCodes(bytes, &kWinAnsiCodes, text);
    default:
        return textFromCodes(bytes, findTable(from), text);
    }
}

static void appendUTF16(std::string &bytes, char32_t character)
{
    if (character >= 0x10000) {
        // 0xD7C0 is 0xD800 less 0x40, which takes off the 0x10000: 0x1F600 gives 0xD7C0 + 0x7D =
        // 0xD83D and then 0xDE00. The inner call gets a value below 0x10000 and goes no deeper.
        appendUTF16(bytes, 0xD7C0 + (character >> 10));
        character = 0xDC00 + (character & 0x3FF);
    }
    bytes.push_back(static_cast<char>(character >> 8));
    bytes.push_back(static_cast<char>(character));
}

GConversion FromText(std::string_view text, GEncoding to, std::string &bytes)
{
    bytes.clear();
    if (to == GEncoding::ShiftJIS)
        return convertShiftJIS(text, "UTF-8", "CP932", bytes);
    if (to == GEncoding::UTF8 || to == GEncoding::System) {
        // The bytes are copied without a check, so invalid UTF-8 passes through as it is.
        bytes = text;
        return GConversion::Exact;
    }
    auto result = GConversion::Exact;
    while (!text.empty()) {
        const char32_t character = TakeCharacter(text);
        if (to == GEncoding::UTF16) {
            appendUTF16(bytes, character);
            continue;
        }
        const int code = characterToCode(findTable(to), character);
        if (code == 0)
            result = GConversion::Replaced;
        bytes.push_back(code ? static_cast<char>(code) : static_cast<char>(kReplacement));
    }
    return result;
}

// UTF-16 texts of PDF files may state their language as "ESC language ESC" at any place.
static void dropLanguageEscapes(std::string &text)
{
    for (auto from = text.find('\x1B'); from != std::string::npos; from = text.find('\x1B', from)) {
        const auto to = text.find('\x1B', from + 1);
        if (to == std::string::npos)
            return;
        // Both ESC characters go too. The next search starts at the same place, where the
        // following text now stands. An ESC without a partner stays.
        text.erase(from, to - from + 1);
    }
}

static bool hasKana(std::string_view text)
{
    // The range holds hiragana and full-width katakana. Half-width katakana lies outside it and
    // does not count as a sign of Japanese.
    constexpr char32_t first = 0x3041;
    constexpr char32_t last = 0x30FE;
    while (!text.empty())
        if (const char32_t character = TakeCharacter(text); character >= first && character <= last)
            return true;
    return false;
}

// Some Japanese programs write Shift-JIS without a mark, which shows in kana and in codes that PDFDoc lacks. Other codes that it
// lacks, such as the line breaks of presentation programs and soft hyphens, stand for the character of their number.
static std::string decodeUnmarked(std::string_view bytes)
{
    constexpr std::string_view lackedByPDFDoc = "\x9F\xAD";
    std::string text;
    // All three signs are needed, and the cheap search for bytes comes first. A failed attempt may
    // leave text behind, which is why it is cleared below.
    if (bytes.find_first_of(lackedByPDFDoc) != bytes.npos && ToText(bytes, GEncoding::ShiftJIS, text) == GConversion::Exact &&
        hasKana(text))
        return text;
    text.clear();
    for (const char byte : bytes) {
        const auto code = static_cast<unsigned char>(byte);
        const char32_t character = kPDFDocCodes[code];
        AppendCharacter(text, character ? character : code);
    }
    return text;
}

std::string DecodePDFText(std::string_view bytes)
{
    std::string text;
    if (bytes.starts_with("\xFE\xFF") || bytes.starts_with("\xFF\xFE")) {
        // The mark is passed on, because ToText reads the byte order from it.
        ToText(bytes, GEncoding::UTF16, text);
        dropLanguageEscapes(text);
    } else if (!bytes.starts_with("\xEF\xBB\xBF") || ToText(bytes.substr(3), GEncoding::UTF8, text) != GConversion::Exact) {
        // Also reached when the bytes behind a UTF-8 mark are invalid; the three bytes of the mark
        // are then decoded as characters as well.
        text = decodeUnmarked(bytes);
    }
    // Drops the zeros that some strings end with. If there is nothing else, npos + 1 wraps to 0
    // and the text becomes empty.
    text.erase(text.find_last_not_of('\0') + 1);
    return text;
}

std::string EncodePDFText(std::string_view text)
{
    std::string bytes;
    const bool exact = FromText(text, GEncoding::PDFDoc, bytes) == GConversion::Exact;
    // A text that starts with thorn and y dieresis would be FE FF in PDFDoc, and DecodePDFText
    // would take it for UTF-16. Such texts are written as UTF-16 although PDFDoc has the
    // characters.
    const bool looksMarked = bytes.starts_with("\xFE\xFF") || bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xEF\xBB\xBF");
    if (exact && !looksMarked)
        return bytes;
    FromText(text, GEncoding::UTF16, bytes);
    return "\xFE\xFF" + bytes;
}
