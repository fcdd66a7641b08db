#pragma once

#include <string>
#include <string_view>

// Writes bytes as a string literal with its parentheses. Only what would not read back the same is escaped.
std::string WriteStringLiteral(std::string_view bytes);

// Resolves the escapes and line ends of the text between the parentheses of a string literal.
std::string UnescapeString(std::string_view raw);

// True for the characters that end a name without being white space.
constexpr bool IsDelimiter(int byte)
{
    return byte == '/' || byte == '(' || byte == ')' || byte == '<' || byte == '>' || byte == '[' || byte == ']' || byte == '{' ||
           byte == '}' || byte == '%';
}

// Writes PostScript that pushes this name: "/name", or "(odd name) cvn" when a slash cannot express it.
std::string WriteLiteralName(std::string_view name);
