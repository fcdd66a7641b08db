/*
 * Cuts PostScript text into tokens and converts the text of values to numbers, strings and lists,
 * and back. TextScanner holds a view of the unread text, and each step shortens it through Take,
 * so tokens point into the caller's text and live no longer than it does. The list readers build
 * on one another: ReadElements scans between the brackets, and readList applies a reader to each
 * element, which may itself read a list.
 */
#include "pdf/postscript/multiplemaster/value_text.h"

#include "foundation/filters/white_space.h"
#include "foundation/text/number_text.h"
#include "pdf/postscript/interpreter/number_syntax.h"
#include "pdf/postscript/rounding.h"
#include "pdf/postscript/string_syntax.h"

#include <algorithm>
#include <charconv>

namespace Facet {

static constexpr std::string_view kOpeningBrackets = "([{";

void TextScanner::SkipBlanksAndComments()
{
    // Stops before the line end of a comment, which the next round removes as white space. A
    // comment without one takes all the rest.
    while (!rest_.empty() && (isWhiteSpace(rest_[0]) || rest_[0] == '%'))
        Take(rest_[0] == '%' ? rest_.find_first_of("\r\n") : 1);
}

// Returns the length of the group that the text begins with. One that is never closed takes all the rest.
std::size_t TextScanner::MeasureGroup() const
{
    // Expects an opening bracket as the first byte, so the first time both depths are zero the
    // group is complete. Brackets inside a string or a comment don't count. For "(a\)b) c" the
    // backslash skips the first closing parenthesis and the result is 6.
    std::size_t depth = 0;
    std::size_t stringDepth = 0;
    for (std::size_t index = 0; index < rest_.size(); ++index) {
        const char byte = rest_[index];
        if (byte == '(')
            ++stringDepth;
        else if (stringDepth > 0 && byte == ')')
            --stringDepth;
        else if (stringDepth > 0)
            index += byte == '\\' ? 1 : 0;
        else if (byte == '%')
            index = std::min(rest_.find_first_of("\r\n", index), rest_.size());
        // Inside a procedure a square bracket is a name like any other, and need not be matched.
        else if (byte == '{' || (byte == '[' && rest_[0] == '['))
            ++depth;
        else if (byte == '}' || (byte == ']' && rest_[0] == '['))
            --depth;
        if (depth == 0 && stringDepth == 0)
            return index + 1;
    }
    return rest_.size();
}

std::string_view TextScanner::Next()
{
    SkipBlanksAndComments();
    if (rest_.empty())
        return {};
    if (kOpeningBrackets.find(rest_[0]) != rest_.npos)
        return Take(MeasureGroup());
    // A slash is a delimiter too, but it begins a name. Any other delimiter, such as a stray "}",
    // comes as a token of its own, so the scanner moves on.
    if (rest_[0] != '/' && IsDelimiter(rest_[0]))
        return Take(1);
    // The search starts at the second byte, which keeps the slash in its name and splits "/A/B"
    // into "/A" and "/B".
    const auto end =
        std::find_if(rest_.begin() + 1, rest_.end(), [](char byte) { return IsDelimiter(byte) || isWhiteSpace(byte); });
    return Take(end - rest_.begin());
}

std::string_view TextScanner::Take(std::size_t count)
{
    const std::string_view taken = rest_.substr(0, count);
    rest_.remove_prefix(taken.size());
    return taken;
}

// The interpreter's reals have single precision, and weights need more.
std::optional<double> ReadNumber(std::string_view text)
{
    const std::optional<PSObject> number = ParseNumber(text);
    if (!number || !number->IsNumber())
        return {};
    if (number->Is(PSType::Integer))
        return number->integer;
    // ParseNumber decides whether the text is a number; from_chars then reads it again in double
    // precision, so "0.1" does not become 0.10000000149. Where from_chars fails, as at a leading
    // plus, the single precision value stays.
    double value = number->real;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

std::optional<int> ReadInteger(std::string_view text)
{
    const std::optional<PSObject> number = ParseNumber(text);
    // A real is refused even when it is whole, as in "5.0".
    if (!number || !number->Is(PSType::Integer))
        return {};
    return number->integer;
}

std::optional<std::string> ReadString(std::string_view text)
{
    if (!text.starts_with('(') || !text.ends_with(')'))
        return {};
    return UnescapeString(text.substr(1, text.size() - 2));
}

std::optional<std::vector<std::string_view>> ReadElements(std::string_view text)
{
    // No list of a design space or a Private dictionary comes near this length.
    static constexpr std::size_t kMostElements = 256;
    // Arrays and procedures are both accepted. Opening and closing bytes differ, so the text has
    // at least two and the length below can't wrap around.
    if (!(text.starts_with('[') || text.starts_with('{')) || !(text.ends_with(']') || text.ends_with('}')))
        return {};
    std::vector<std::string_view> elements;
    TextScanner scanner(text.substr(1, text.size() - 2));
    for (std::string_view element = scanner.Next(); !element.empty(); element = scanner.Next()) {
        // A list that is too long is refused whole, not cut short.
        if (elements.size() == kMostElements)
            return {};
        elements.push_back(element);
    }
    return elements;
}

// One unreadable element refuses the whole list, because leaving it out would shift the later
// values to wrong places. An empty list is sound and gives an empty vector.
template<class Value>
static std::optional<std::vector<Value>> readList(std::string_view text, std::optional<Value> (*read)(std::string_view))
{
    const std::optional<std::vector<std::string_view>> elements = ReadElements(text);
    if (!elements)
        return {};
    std::vector<Value> values;
    for (const std::string_view element : *elements) {
        const std::optional<Value> value = read(element);
        if (!value)
            return {};
        values.push_back(*value);
    }
    return values;
}

std::optional<std::vector<double>> ReadNumbers(std::string_view text)
{
    return readList(text, ReadNumber);
}

std::optional<std::vector<std::vector<double>>> ReadNumberLists(std::string_view text)
{
    // "[[0 0][1 0]]" gives two lists of two numbers. "[0 1]" gives nothing, since its elements are
    // no lists.
    return readList(text, ReadNumbers);
}

std::string WriteValue(double number)
{
    // ITruncate clamps, so 3000000000 differs from its result, 2147483647, and takes the six-digit
    // form. 1234567 is written in full, where six digits would lose the last.
    return number == ITruncate(number) ? std::to_string(ITruncate(number)) : GNumberText::ToTextG(number);
}

// The brackets must hold at least one byte, since the first opens the list and the last closes it.
// 0.5 and 0.5 give "[0.5 0.5]".
std::string WriteValues(std::span<const double> numbers, std::string_view brackets)
{
    std::string text;
    for (const double number : numbers)
        text += (text.empty() ? "" : " ") + WriteValue(number);
    return brackets.front() + text + brackets.back();
}

std::string WriteString(std::string_view bytes)
{
    std::string text = "(";
    for (const char byte : bytes) {
        // A char may be signed, and a negative value would spoil the octal digits. Byte 233 gives
        // 3, 5 and 1, so "\351". There are always three digits, so that a digit that follows is
        // not taken into the escape.
        const auto code = static_cast<std::uint8_t>(byte);
        if (byte == '(' || byte == ')' || byte == '\\')
            text.append({'\\', byte});
        else if ((byte >= ' ' && byte <= '~') || (byte >= '\t' && byte < '\r'))
            text += byte;
        else
            text.append({'\\', static_cast<char>('0' + code / 64), static_cast<char>('0' + code / 8 % 8),
                         static_cast<char>('0' + code % 8)});
    }
    return text + ")";
}

} // namespace Facet
