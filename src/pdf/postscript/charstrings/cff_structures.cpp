/*
 * Parses the two containers that CFF data are made of: the INDEX, a counted list of byte strings,
 * and the DICT, a list of operands that each stand before their operator. An INDEX is only
 * measured at first, and its items are cut out of the data on request. A DICT is decoded at once
 * into a map, and the operand count is checked before an entry is stored, so that later lookups
 * need not check it. Programs embedded in a DICT go to the charstring interpreter and draw on the
 * same budget as the parsing.
 */
#include "pdf/postscript/charstrings/cff_structures.h"

#include "pdf/postscript/byte_reader.h"
#include "pdf/postscript/charstrings/charstring.h"
#include "pdf/postscript/rounding.h"

#include <charconv>
#include <cmath>
#include <numeric>

CFFIndex::CFFIndex(std::string_view data, std::int64_t position)
{
    GFByteReader reader(data, GFError::InvalidCompactFont, position);
    count_ = reader.Word();
    // An empty INDEX consists of its count alone, without an offset size or offsets, so its end
    // lies two bytes behind its start.
    if (count_ > 0) {
        offsetSize_ = reader.Byte();
        if (offsetSize_ < 1 || offsetSize_ > 4)
            throw GFException(GFError::InvalidCompactFont);
        // There is one offset more than there are items, as the last one marks the end of the
        // data. GetOffset reads offsets_, so this has to be set before the size of items_ can be
        // found. With the offsets 1, 4, 6 the items take 5 bytes, and item 1 is the 2 bytes from
        // position 3.
        offsets_ = reader.Take((count_ + 1) * offsetSize_);
        items_ = reader.Take(GetOffset(count_));
    }
    end_ = static_cast<std::int64_t>(reader.GetPosition());
}

// The data count their offsets from 1. An offset of 0 wraps around to one that lies outside.
std::uint32_t CFFIndex::GetOffset(int index) const
{
    return GFByteReader(offsets_, GFError::InvalidCompactFont, std::int64_t{index} * offsetSize_).Number(offsetSize_) - 1;
}

std::string_view CFFIndex::GetItem(int index) const
{
    const std::uint64_t start = GetOffset(index);
    // If the next offset is smaller than this one, the 64-bit difference wraps around to a huge
    // length, which lies outside the items and throws.
    return GFByteReader(items_, GFError::InvalidCompactFont, static_cast<std::int64_t>(start)).Take(GetOffset(index + 1) - start);
}

// A text that is no number of single precision counts as 0.
static double readCFFReal(GFByteReader &reader)
{
    std::string text;
    for (bool ended = false; !ended;) {
        const int byte = reader.Byte();
        for (const int nibble : {byte >> 4, byte & 0xf}) {
            ended |= nibble == kCFFRealEnd;
            // The end nibble has no character in the table, so this test must come before the
            // lookup. It also skips the low nibble when the high one was the end. The bytes 5c 3f
            // give "5e-3", or 0.005.
            if (ended || kCFFRealCharacters[nibble] == '?')
                continue;
            text += kCFFRealCharacters[nibble];
            if (text.back() == 'e')
                text += '-';
        }
    }
    double value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return std::abs(value) <= std::numeric_limits<float>::max() ? value : 0;
}

static double readCFFOperand(GFByteReader &reader, int first)
{
    if (first == kCFFShortInteger)
        return static_cast<std::int16_t>(reader.Word());
    if (first == kCFFLongInteger)
        return static_cast<std::int32_t>(reader.Long());
    if (first == kCFFReal)
        return readCFFReal(reader);
    return DecodeSmallInteger(first, first >= kFirstTwoByteInteger ? reader.Byte() : 0);
}

// Guarantees the first operand that CFFDict::Get reads unchecked. The operators with 0 are lists
// that may be empty and ones that are not known; read those through GetOperands or GetDeltaArray.
static std::size_t countNeededOperands(CFFKey key)
{
    switch (key) {
    case CFFKey::FontMatrix:
        return 6;
    case CFFKey::FontBBox:
        return 4;
    case CFFKey::ROS:
        return 3;
    case CFFKey::Private:
        return 2;
    case CFFKey::BlueValues:
    case CFFKey::OtherBlues:
    case CFFKey::FamilyBlues:
    case CFFKey::FamilyOtherBlues:
    case CFFKey::StemSnapH:
    case CFFKey::StemSnapV:
    case CFFKey::MultipleMaster:
        return 0;
    default:
        const bool isKnown = key <= CFFKey::NominalWidthX || (key >= CFFKey::Copyright && key <= CFFKey::MultipleMaster) ||
                             key == CFFKey::BlendAxisTypes || (key >= CFFKey::ROS && key <= CFFKey::Chameleon);
        return isKnown ? 1 : 0;
    }
}

static CFFKey readCFFKey(GFByteReader &reader, int first, std::size_t operandCount)
{
    auto key = static_cast<CFFKey>(first);
    // The bytes 12 30 become 0xc00 + 30 = 0xc1e, which is ROS.
    if (key == CFFKey::Escape)
        key = static_cast<CFFKey>(static_cast<int>(CFFKey::Copyright) + reader.Byte());
    if (operandCount >= countNeededOperands(key))
        return key;
    char digits[8];
    const std::string number(digits, std::to_chars(std::begin(digits), std::end(digits), static_cast<int>(key), 16).ptr);
    throw GFException(GFError::TooFewDictArguments, GFDetail::TooFewDictArguments, {"0x" + number});
}

CFFDict::CFFDict(std::string_view bytes, CharstringBudget &budget)
{
    static constexpr std::size_t kMostOperands = 48;
    budget.Spend(bytes.size() * 2);
    GFByteReader reader(bytes, GFError::InvalidCompactFont);
    CharstringRegistry registry;
    std::vector<double> operands;
    while (!reader.AtEnd()) {
        const int first = reader.Byte();
        if (first < kCFFShortInteger) {
            // An operator that occurs twice keeps its last operands. Operands behind the last
            // operator are dropped.
            entries_[readCFFKey(reader, first, operands.size())] = operands;
            operands.clear();
        } else if (first == kCFFProgram) {
            const CharstringResult result = EvaluateCharstring(reader.GetRest(), kType2Charstrings, registry, budget);
            // The program has no length of its own; only running it shows where the next operand
            // begins.
            reader.Take(result.bytesUsed);
            operands.insert(operands.end(), result.values.begin(), result.values.end());
        } else {
            operands.push_back(readCFFOperand(reader, first));
        }
        if (operands.size() > kMostOperands)
            throw GFException(GFError::TooManyDictArguments);
    }
}

std::span<const double> CFFDict::GetOperands(CFFKey key) const
{
    const auto entry = entries_.find(key);
    return entry == entries_.end() ? std::span<const double>() : entry->second;
}

std::int32_t CFFDict::GetInteger(CFFKey key, std::int32_t missing) const
{
    return ITruncate(Get(key, missing));
}

std::vector<double> CFFDict::GetDeltaArray(CFFKey key) const
{
    const std::span<const double> differences = GetOperands(key);
    std::vector<double> values(differences.size());
    // The operands 10 5 -3 become 10 15 12.
    std::partial_sum(differences.begin(), differences.end(), values.begin());
    return values;
}
