/*
 * Finds message texts by code in a table fixed at compile time and fills their placeholders with
 * arguments.
 */
#include "foundation/text/messages.h"

#include <algorithm>
#include <array>

// The rows must be in ascending order of code, because GetMessage finds them by binary search.
static constexpr auto kMessages = std::to_array<GMessage>({
#include "messages_table.inc"
});

std::span<const GMessage> GetMessages()
{
    return kMessages;
}

std::string_view GetMessage(int code)
{
    const auto found = std::ranges::lower_bound(kMessages, code, {}, &GMessage::code);
    return found != kMessages.end() && found->code == code ? found->text : std::string_view();
}

std::string Substitute(std::string_view pattern, std::span<const std::string> arguments)
{
    std::string text;
    std::size_t next = 0;
    for (std::size_t i = 0; i < pattern.size(); ++i) {
        const char kind = pattern[i] == '%' && i + 1 < pattern.size() ? pattern[i + 1] : '\0';
        std::size_t argument = arguments.size();
        if (kind == 's')
            argument = next++;
        else if (kind >= '1' && kind <= '9')
            argument = kind - '1';
        // An index past the arguments copies just the percent sign, so its letter or digit follows
        // as plain text: "%2 %s" with the single argument "a" gives "%2 a".
        if (argument < arguments.size()) {
            text += arguments[argument];
            ++i;
        } else {
            text += pattern[i];
        }
    }
    return text;
}

std::string GMessageText::ToString() const
{
    return Substitute(literal.empty() ? GetMessage(code) : std::string_view(literal), arguments);
}
