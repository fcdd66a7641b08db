/*
 * Turns doubles and integers into text through std::to_chars, which ignores the locale. The double
 * functions deal with infinity and NaN before they print, then tidy the raw digits by cutting
 * zeros and padding. Roman numerals come from a table of values instead.
 */
#include "foundation/text/number_text.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <string_view>
#include <utility>

// The format arguments go straight to std::to_chars. Without a precision it gives the fewest
// digits that read back as the same value; with one it rounds to that many.
template<class... Format>
static std::string print(double value, Format... format)
{
    // The longest number has 309 digits before its point.
    std::array<char, 400> text;
    const auto end = std::to_chars(text.data(), text.data() + text.size(), value, format...).ptr;
    return {text.data(), end};
}

static void dropTrailingZeros(std::string &text)
{
    // Without a point the zeros at the end count: "100" would shrink to "1". With one, "2.50000"
    // becomes "2.5", and "3.00000" becomes "3." and then "3".
    if (text.find('.') == std::string::npos)
        return;
    text.erase(text.find_last_not_of('0') + 1);
    if (text.ends_with('.'))
        text.pop_back();
}

static std::string fixed(double value, int decimals)
{
    std::string text = print(value, std::chars_format::fixed, decimals);
    dropTrailingZeros(text);
    return text == "-0" ? "0" : text;
}

std::string GNumberText::Shortest(double value)
{
    // The test for zero also catches negative zero, which would print as "-0".
    if (!std::isfinite(value) || value == 0)
        return "0";
    return print(value, std::chars_format::fixed);
}

// Writes a number below 0.1 with six significant digits. Further digits are cut off, not rounded.
static std::string smallNumber(double value)
{
    // Needs a positive value below 0.1, so that the exponent is negative and "e-" is found. For
    // 0.0123456789 the text is "1.23456789e-02": one zero follows the point, then the digits
    // 123456, which gives "0.0123456".
    constexpr std::size_t significant = 6;
    const std::string text = print(value, std::chars_format::scientific);
    const auto e = text.find("e-");
    const int zeros = std::stoi(text.substr(e + 2)) - 1;
    std::string digits = text.substr(0, e);
    std::erase(digits, '.');
    std::string number = "0." + std::string(zeros, '0') + digits.substr(0, significant);
    dropTrailingZeros(number);
    return number;
}

std::string GNumberText::DoubleToText(double value)
{
    const double size = std::abs(value);
    if (!std::isfinite(value) || size <= 1e-16)
        return "0";
    // The sign is put in front here because smallNumber takes the magnitude. From 0.1 on the last
    // digit is rounded: 0.123456 becomes "0.12346".
    if (size < 0.1)
        return std::string(value < 0 ? "-" : "") + smallNumber(size);
    return fixed(std::clamp(value, -1e50, 1e50), 5);
}

std::string GNumberText::ToTextG(double value)
{
    if (!std::isfinite(value))
        return "0";
    std::string text = print(value, std::chars_format::general, 6);
    // Skips the "e" and its sign, then removes leading zeros but keeps at least one digit: "1e-05"
    // becomes "1e-5", while "1e+20" stays.
    if (const auto e = text.find('e'); e != std::string::npos)
        text.erase(e + 2, std::min(text.find_first_not_of('0', e + 2), text.size() - 1) - (e + 2));
    return text;
}

// Values must descend, with the subtractive pairs in their places, because ToRoman takes the
// largest that still fits: 1994 gives M, CM, XC and IV. Zero and negative numbers give an empty
// text.
static constexpr std::array<std::pair<int, std::string_view>, 13> kRomanDigits = {{{1000, "M"},
                                                                                   {900, "CM"},
                                                                                   {500, "D"},
                                                                                   {400, "CD"},
                                                                                   {100, "C"},
                                                                                   {90, "XC"},
                                                                                   {50, "L"},
                                                                                   {40, "XL"},
                                                                                   {10, "X"},
                                                                                   {9, "IX"},
                                                                                   {5, "V"},
                                                                                   {4, "IV"},
                                                                                   {1, "I"}}};

std::string GNumberText::ToRoman(int number)
{
    std::string text;
    for (const auto &[value, digits] : kRomanDigits)
        for (; number >= value; number -= value)
            text += digits;
    return text;
}

std::string GNumberText::ToRomanLower(int number)
{
    std::string text = ToRoman(number);
    // Setting this bit turns an ASCII capital into its small letter.
    std::ranges::transform(text, text.begin(), [](char letter) { return static_cast<char>(letter | 0x20); });
    return text;
}
