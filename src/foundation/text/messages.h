#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

// The texts of messages.txt, by code.
struct GMessage
{
    int code;
    std::string_view text;
};

std::span<const GMessage> GetMessages();

// Returns an empty text for an unknown code.
std::string_view GetMessage(int code);

// Fills %1 to %9 by number and %s in turn. Inserted text is not scanned again; a placeholder without argument stays.
std::string Substitute(std::string_view pattern, std::span<const std::string> arguments);

// A message to be shown later: a code, or a text of its own, and what fills its placeholders.
struct GMessageText
{
    int code = 0;
    std::string literal;
    std::vector<std::string> arguments;

    std::string ToString() const;
};
