/*
 * Converts between number objects and their text. ParseNumber takes the sign and the leading
 * digits off the front, then decides by what follows whether to build a radix number, an integer
 * or a real. The helpers shorten the view they are given, so the order of their calls matters. An
 * empty optional means that the text is no number, while a null object means a number out of
 * range.
 */
#include "pdf/postscript/interpreter/number_syntax.h"

#include <cfloat>
#include <charconv>
#include <cmath>

static std::string_view takeDigits(std::string_view &text)
{
    std::size_t count = 0;
    while (count < text.size() && text[count] >= '0' && text[count] <= '9')
        ++count;
    const std::string_view digits = text.substr(0, count);
    text.remove_prefix(count);
    return digits;
}

// Returns true for a minus.
static bool takeSign(std::string_view &text)
{
    // Takes one sign at most: "--5" leaves "-5", which then fails for want of a leading digit.
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+'))
        text.remove_prefix(1);
    return negative;
}

// Digits beyond 32 bits wrap around.
static std::optional<PSObject> parseRadixNumber(std::string_view baseDigits, std::string_view digits, bool negative)
{
    static constexpr int kHighestBase = 36;
    // Stays 0 when the base is missing or too large for an int, and is then refused below.
    int base = 0;
    std::from_chars(baseDigits.data(), baseDigits.data() + baseDigits.size(), base);
    if (base < 2 || base > kHighestBase)
        return {};
    std::uint32_t value = 0;
    for (const char &digit : digits) {
        unsigned digitValue = 0;
        // Reading one character at a time refuses signs as well as digits too high for the base,
        // such as the 9 in 8#9.
        if (std::from_chars(&digit, &digit + 1, digitValue, base).ec != std::errc())
            return {};
        value = value * base + digitValue;
    }
    // The 32 bits are taken as signed: 16#FF gives 255, but 16#FFFFFFFF gives -1.
    return PSObject::Integer(static_cast<std::int32_t>(negative ? 0 - value : value));
}

static PSObject parseReal(std::string_view magnitude, bool negative)
{
    double value = 0;
    if (std::from_chars(magnitude.data(), magnitude.data() + magnitude.size(), value).ec != std::errc())
        return {};
    const auto real = static_cast<float>(value);
    // The magnitude has no sign, so one comparison finds underflow: 1e39 becomes infinite and
    // 1e-40 falls below FLT_MIN, and both give null. A true zero passes.
    if (std::isinf(real) || (value != 0 && real < FLT_MIN))
        return {};
    return PSObject::Real(negative ? -real : real);
}

// True when nothing but a fraction and an exponent follows the digits in front of the point.
static bool isRestOfReal(std::string_view rest, bool hasDigits)
{
    // Digits on either side of the point suffice, so "5." and ".5" pass and "." does not. An
    // exponent needs digits of its own, which rules out "1e".
    if (rest.starts_with('.')) {
        rest.remove_prefix(1);
        hasDigits |= !takeDigits(rest).empty();
    }
    if (rest.starts_with('e') || rest.starts_with('E')) {
        rest.remove_prefix(1);
        takeSign(rest);
        hasDigits &= !takeDigits(rest).empty();
    }
    return hasDigits && rest.empty();
}

std::optional<PSObject> ParseNumber(std::string_view text)
{
    // Digits, signs, the point and '#' all sort at or below '9', so a word that starts with a
    // letter is turned away at once.
    if (text.empty() || text[0] > '9')
        return {};
    const bool negative = takeSign(text);
    // The text itself stays whole after the sign, because parseReal needs it from its first digit.
    std::string_view rest = text;
    const std::string_view digits = takeDigits(rest);
    if (rest.starts_with('#'))
        return parseRadixNumber(digits, rest.substr(1), negative);
    if (!isRestOfReal(rest, !digits.empty()))
        return {};
    std::int64_t value = 0;
    if (rest.empty() && std::from_chars(digits.data(), digits.data() + digits.size(), value).ec == std::errc()) {
        value = negative ? -value : value;
        // The sign is applied first, so -2147483648 is still an integer. 2147483648 goes on to
        // become a real, as do digits that overflow 64 bits.
        if (value >= INT32_MIN && value <= INT32_MAX)
            return PSObject::Integer(static_cast<std::int32_t>(value));
    }
    return parseReal(text, negative);
}

std::string WriteNumber(const PSObject &number)
{
    if (number.Is(PSType::Integer))
        return std::to_string(number.integer);
    char buffer[32];
    const std::string text(buffer, std::to_chars(std::begin(buffer), std::end(buffer), number.real).ptr);
    // The shortest form of 3.0 is "3", which ParseNumber would read as an integer, hence the added
    // ".0".
    return text.find_first_of(".e") == text.npos ? text + ".0" : text;
}
