/*
 * Encodes numbers, DICT entries and INDEX structures in the byte forms of CFF. A DICT entry is its
 * operands followed by its key, and whole numbers take the shortest integer form that holds them.
 * An INDEX is a count, an offset size, the offsets and then the data.
 */
#include "pdf/postscript/writers/cff_encoding.h"

#include "foundation/text/number_text.h"
#include "pdf/postscript/byte_reader.h"
#include "pdf/postscript/rounding.h"

void CFFDictWriter::Add(CFFKey key, std::span<const double> operands)
{
    for (const double operand : operands) {
        // ITruncate clamps what does not fit and turns NaN into 0, so 1e10 and NaN both differ
        // from their result and are written as reals.
        if (operand == ITruncate(operand))
            AppendInteger(ITruncate(operand));
        else
            AppendReal(operand);
    }
    // The high byte of a long key is the escape byte.
    AppendBigEndian(bytes_, static_cast<int>(key), key >= CFFKey::Copyright ? 2 : 1);
}

void CFFDictWriter::AppendInteger(std::int32_t value)
{
    if (AppendSmallInteger(bytes_, value))
        return;
    const bool isShort = value >= INT16_MIN && value <= INT16_MAX;
    bytes_ += static_cast<char>(isShort ? kCFFShortInteger : kCFFLongInteger);
    AppendBigEndian(bytes_, static_cast<std::uint32_t>(value), isShort ? 2 : 4);
}

void CFFDictWriter::AppendReal(double value)
{
    std::string text = GNumberText::ToTextG(value);
    // "0.5" becomes ".5", which saves a nibble. "-0.5" begins with the sign and stays as it is.
    text.erase(0, text.find_first_not_of('0'));
    // A real has one nibble for a positive exponent mark and one for a negative, so the sign
    // merges into the letter: "1e-07" becomes "1e07" and "1e+10" becomes "1E10".
    if (const std::size_t exponent = text.find('e'); exponent != text.npos)
        text.replace(exponent, 2, text[exponent + 1] == '-' ? "e" : "E");
    const auto nibble = [&](std::size_t index) {
        return index < text.size() ? kCFFRealCharacters.find(text[index]) : kCFFRealEnd;
    };
    bytes_ += static_cast<char>(kCFFReal);
    // Running up to and including the size guarantees an end nibble: ".5" fills one byte and adds
    // one of two end nibbles, while "-.5" ends in the middle of its second byte.
    for (std::size_t index = 0; index <= text.size(); index += 2)
        bytes_ += static_cast<char>(nibble(index) << 4 | nibble(index + 1));
}

std::string WriteCFFIndex(std::span<const std::string_view> items)
{
    std::string bytes;
    // The count has two bytes, so there may be at most 65535 items. An empty INDEX is the count
    // alone.
    AppendBigEndian(bytes, items.size(), 2);
    if (items.empty())
        return bytes;
    std::uint64_t total = 0;
    for (const std::string_view item : items)
        total += item.size();
    // Offsets count from 1, so the last one is total + 1: 254 bytes of data fit offsets of one
    // byte, 255 need two.
    int offsetSize = 1;
    while (offsetSize < 4 && (total + 1) >> 8 * offsetSize != 0)
        ++offsetSize;

    // An upper bound: three bytes in front and one offset more than there are items, at four bytes
    // each, make 4n + 7.
    bytes.reserve(total + (items.size() + 2) * 4);
    bytes += static_cast<char>(offsetSize);
    std::uint64_t offset = 1;
    AppendBigEndian(bytes, offset, offsetSize);
    for (const std::string_view item : items) {
        offset += item.size();
        AppendBigEndian(bytes, offset, offsetSize);
    }
    for (const std::string_view item : items)
        bytes += item;
    return bytes;
}
