/*
 * Converts between charstring bytes and tokens, and names operators for messages. Decoding and
 * encoding rest on the same limits, so both directions agree on which integers fit in one or two
 * bytes. TakeCharstringToken consumes its token from the caller's view, so repeated calls walk
 * through a charstring, and the Append functions add to the end of the caller's string. Nothing is
 * kept between calls.
 */
#include "pdf/postscript/charstrings/syntax.h"

#include "pdf/postscript/byte_reader.h"

static constexpr int kFirstNumberByte = 32;
static constexpr int kFirstNegativeInteger = 251;
static constexpr int kLongNumberByte = 255;
static constexpr int kOneByteBias = 139;
static constexpr int kLargestOneByteInteger = 107;
static constexpr int kLargestTwoByteInteger = 1131;
static constexpr int kEscapedOperators = 32;

// Bytes 32 to 246 give -107 to 107, 247 to 250 give 108 to 1131, and 251 to 254 give the negatives
// of that range. So 247 192 is 0 * 256 + 192 + 108 = 300, and 251 192 is -300. A one-byte integer
// ignores second.
int DecodeSmallInteger(int first, int second)
{
    if (first < kFirstTwoByteInteger)
        return first - kOneByteBias;
    if (first < kFirstNegativeInteger)
        return (first - kFirstTwoByteInteger) * 256 + second + kLargestOneByteInteger + 1;
    return -(first - kFirstNegativeInteger) * 256 - second - kLargestOneByteInteger - 1;
}

static std::uint32_t takeTokenBytes(std::string_view &bytes, int count)
{
    // The reader throws when fewer than count bytes are left, so it must run before remove_prefix,
    // whose count may not exceed the size.
    const std::uint32_t value = GFByteReader(bytes, GFError::InvalidType1Font).Number(count);
    bytes.remove_prefix(count);
    return value;
}

CharstringToken TakeCharstringToken(std::string_view &bytes, int charstringType)
{
    static constexpr double kFixedPointOne = 65536;
    const int first = static_cast<std::uint8_t>(bytes[0]);
    bytes.remove_prefix(1);
    if (first == kLongNumberByte) {
        // The cast supplies the sign. In Type 2 the low 16 bits are a fraction: 00 01 80 00 is
        // 98304 / 65536 = 1.5, but in Type 1 it is the integer 98304.
        const auto value = static_cast<std::int32_t>(takeTokenBytes(bytes, 4));
        return {CharstringOp::Number, charstringType == kType2Charstrings ? value / kFixedPointOne : value};
    }
    if (first >= kFirstNumberByte) {
        const int second = first >= kFirstTwoByteInteger ? static_cast<int>(takeTokenBytes(bytes, 1)) : 0;
        return {CharstringOp::Number, static_cast<double>(DecodeSmallInteger(first, second))};
    }
    const auto op = static_cast<CharstringOp>(first);
    if (op == CharstringOp::ShortInt)
        return {op, static_cast<double>(static_cast<std::int16_t>(takeTokenBytes(bytes, 2)))};
    // The bytes 12 35 become 32 + 35 = 67, which is Flex.
    if (op == CharstringOp::Escape)
        return {static_cast<CharstringOp>(kEscapedOperators + takeTokenBytes(bytes, 1))};
    return {op};
}

bool AppendSmallInteger(std::string &bytes, std::int32_t value)
{
    if (value < -kLargestTwoByteInteger || value > kLargestTwoByteInteger)
        return false;
    // What exceeds 108 carries into the first byte: 1131 leaves 1023 = 3 * 256 + 255, which gives
    // the bytes 250 255.
    const int excess = std::abs(value) - kLargestOneByteInteger - 1;
    if (excess < 0)
        bytes += static_cast<char>(value + kOneByteBias);
    else
        AppendBigEndian(bytes, (value > 0 ? kFirstTwoByteInteger : kFirstNegativeInteger) * 256 + excess, 2);
    return true;
}

void AppendType1Integer(std::string &bytes, std::int32_t value)
{
    if (AppendSmallInteger(bytes, value))
        return;
    bytes += static_cast<char>(kLongNumberByte);
    AppendBigEndian(bytes, static_cast<std::uint32_t>(value), 4);
}

void AppendOperator(std::string &bytes, CharstringOp op)
{
    const int code = static_cast<int>(op);
    if (code >= kEscapedOperators)
        bytes += static_cast<char>(CharstringOp::Escape);
    bytes += static_cast<char>(code >= kEscapedOperators ? code - kEscapedOperators : code);
}

std::string_view GetOperatorName(CharstringOp op)
{
    // clang-format off
    static constexpr std::string_view kNames[] = {
        "error", "hstem", "UNKNOWN_2", "vstem", "vmoveto", "rlineto", "hlineto", "vlineto", "rrcurveto", "closepath", "callsubr",
        "return", "escape", "hsbw", "endchar", "UNKNOWN_15", "blend", "UNKNOWN_17", "hstemhm", "hintmask", "cntrmask", "rmoveto",
        "hmoveto", "vstemhm", "rcurveline", "rlinecurve", "vvcurveto", "hhcurveto", "shortint", "callgsubr", "vhcurveto",
        "hvcurveto", "dotsection", "vstem3", "hstem3", "and", "or", "not", "seac", "sbw", "store", "abs", "add", "sub", "div",
        "load", "neg", "eq", "callothersubr", "pop", "drop", "UNKNOWN_12_19", "put", "get", "ifelse", "random", "mul",
        "UNKNOWN_12_25", "sqrt", "dup", "exch", "index", "roll", "UNKNOWN_12_31", "UNKNOWN_12_32", "setcurrentpoint", "hflex",
        "flex", "hflex1", "flex1"};
    // clang-format on
    const auto code = static_cast<std::size_t>(op);
    // The table is indexed by the enum's values, so its order must follow them. Number, which is
    // -1, turns into a huge index and gets the empty name.
    return code < std::size(kNames) ? kNames[code] : std::string_view();
}

std::string GetOperatorText(CharstringOp op)
{
    if (op == CharstringOp::Number)
        return "number";
    // The stem operators that go with hint masks are named like the plain ones.
    if (op == CharstringOp::HStemHM)
        return " hstem\n";
    if (op == CharstringOp::VStemHM)
        return " vstem\n";
    // An operator without a real name leaves just the blank and the line feed.
    const std::string_view name = GetOperatorName(op);
    return " " + std::string(name.starts_with("UNKNOWN") ? "" : name) + "\n";
}
