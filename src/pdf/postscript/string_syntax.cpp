/*
 * Converts between raw bytes and the source text of PostScript strings and names. Writing first
 * finds out whether the parentheses pair up, which decides if they need escapes; reading consumes
 * the text from the front, one character or escape at a time. A name that would end too early
 * after a slash is written as a string instead.
 */
#include "pdf/postscript/string_syntax.h"

#include "foundation/filters/white_space.h"

#include <algorithm>

// A closing parenthesis without a partner fails at once, so ")(" is unbalanced although its counts
// agree.
static bool hasBalancedParentheses(std::string_view bytes)
{
    std::ptrdiff_t depth = 0;
    for (const char byte : bytes) {
        if (byte == '(')
            ++depth;
        else if (byte == ')' && --depth < 0)
            return false;
    }
    return depth == 0;
}

std::string WriteStringLiteral(std::string_view bytes)
{
    const bool balanced = hasBalancedParentheses(bytes);
    std::string text = "(";
    for (const char byte : bytes) {
        // A bare carriage return would read back as a newline.
        if (byte == '\r') {
            text += "\\r";
            continue;
        }
        if (byte == '\\' || (!balanced && (byte == '(' || byte == ')')))
            text += '\\';
        text += byte;
    }
    return text + ')';
}

static bool startsWithOctalDigit(std::string_view text)
{
    return !text.empty() && text[0] >= '0' && text[0] <= '7';
}

// Takes what follows a backslash from the front of the text.
static void takeEscape(std::string_view &raw, std::string &bytes)
{
    static constexpr std::string_view kLetters = "nrtbf";
    static constexpr std::string_view kControls = "\n\r\t\b\f";
    if (startsWithOctalDigit(raw)) {
        int value = 0;
        for (int digits = 0; digits < 3 && startsWithOctalDigit(raw); ++digits, raw.remove_prefix(1))
            value = value * 8 + raw[0] - '0';
        // Three digits reach 511, of which the low eight bits stay: \101 gives 65 and \777 gives
        // 255.
        bytes += static_cast<char>(value);
        return;
    }
    const char byte = raw[0];
    // A line end behind a backslash adds nothing, and CR LF counts as one line end.
    raw.remove_prefix(raw.starts_with("\r\n") ? 2 : 1);
    if (const std::size_t letter = kLetters.find(byte); letter != kLetters.npos)
        bytes += kControls[letter];
    else if (byte != '\r' && byte != '\n')
        bytes += byte;
}

std::string UnescapeString(std::string_view raw)
{
    std::string bytes;
    while (!raw.empty()) {
        const char byte = raw[0];
        raw.remove_prefix(raw.starts_with("\r\n") ? 2 : 1);
        // A lone backslash at the very end stands for itself, so takeEscape can rely on at least
        // one character.
        if (byte == '\\' && !raw.empty())
            takeEscape(raw, bytes);
        else
            bytes += byte == '\r' ? '\n' : byte;
    }
    return bytes;
}

std::string WriteLiteralName(std::string_view name)
{
    if (std::ranges::any_of(name, [](char byte) { return IsDelimiter(byte) || isWhiteSpace(byte); }))
        return WriteStringLiteral(name) + " cvn";
    return "/" + std::string(name);
}
