/*
 * Turns a Type 1 font, with or without PFB segments, into one plain program whose eexec section is
 * binary. UnwrapType1 joins the segments first, then finds the encrypted part and converts it only
 * if it is hexadecimal. TakeHexBytes advances the view it is given, and that is how the trailer is
 * found once the section has been taken.
 */
#include "pdf/postscript/writers/unwrap.h"

#include "foundation/filters/hex.h"
#include "foundation/filters/white_space.h"
#include "pdf/postscript/type1/cipher.h"

#include <algorithm>

// A header is the marker, the type of the segment, and its length with the low byte first.
static constexpr std::size_t kSegmentHeaderSize = 6;
static constexpr char kSegmentMarker = '\x80';
static constexpr char kEndSegment = 3;

bool IsPFB(std::string_view font)
{
    return font.size() >= kSegmentHeaderSize && font[0] == kSegmentMarker;
}

static std::string joinSegments(std::string_view font)
{
    std::string program;
    program.reserve(font.size());
    while (IsPFB(font) && font[1] != kEndSegment) {
        std::size_t length = 0;
        // Runs from byte 5 down to byte 2, so bytes 00 02 00 00 give a length of 512.
        for (std::size_t index = kSegmentHeaderSize; index-- > 2;)
            length = length << 8 | static_cast<std::uint8_t>(font[index]);
        // A length beyond the end is cut to what is left, so the removal below stays in range.
        const std::string_view segment = font.substr(kSegmentHeaderSize, length);
        program += segment;
        font.remove_prefix(kSegmentHeaderSize + segment.size());
    }
    return program;
}

std::string TakeHexBytes(std::string_view &text, std::size_t most)
{
    std::string bytes;
    // The value of high is -1 between bytes, else the first digit of a pair; a last digit without
    // a partner is dropped.
    for (int high = -1; !text.empty() && bytes.size() < most; text.remove_prefix(1)) {
        const int digit = HexDigitValue(text[0]);
        if (digit < 0 && !isWhiteSpace(text[0]))
            break;
        if (digit >= 0 && high >= 0) {
            bytes += static_cast<char>(high << 4 | digit);
            high = -1;
        } else if (digit >= 0) {
            high = digit;
        }
    }
    return bytes;
}

// The zeros of the trailer are hexadecimal digits too, so only the decrypted text tells where the section ends.
static std::size_t measureEexecSection(std::string_view cipher)
{
    static constexpr std::string_view kLastWord = "closefile";
    const std::string plain = Type1Decrypt(cipher, kEexecKey);
    std::size_t end = plain.rfind(kLastWord);
    if (end == plain.npos)
        return cipher.size();
    end += kLastWord.size();
    // Includes the line end after the word: two bytes for CR LF, otherwise one.
    return std::min(end + (plain.compare(end, 2, "\r\n") == 0 ? 2 : 1), cipher.size());
}

std::string UnwrapType1(std::string_view font)
{
    static constexpr std::string_view kEexec = "currentfile eexec";
    std::string program = IsPFB(font) ? joinSegments(font) : std::string(font);
    const std::size_t eexec = program.find(kEexec);
    if (eexec == program.npos)
        return program;
    std::string_view rest = std::string_view(program).substr(eexec + kEexec.size());
    while (!rest.empty() && IsEexecSpace(rest[0]))
        rest.remove_prefix(1);
    if (!IsHexadecimalEexec(rest))
        return program;

    // Measuring uses up this copy, so that rest still starts at the first digit for the second
    // pass.
    std::string_view everything = rest;
    const std::string cipher = TakeHexBytes(rest, measureEexecSection(TakeHexBytes(everything, everything.size())));
    // A leading blank would be skipped as white space by the loop above if the result were
    // unwrapped again.
    if (IsEexecSpace(cipher[0]) || IsHexadecimalEexec(cipher))
        return program;
    return program.substr(0, eexec + kEexec.size()).append(" ").append(cipher).append(rest);
}
