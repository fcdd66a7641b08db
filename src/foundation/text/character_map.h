#pragma once

#include <optional>

// Returns the ordinary character that a variant stands for: "s" for the long s, a space for the no-break space. Returns
// nothing for a character that is no variant of a single other one.
std::optional<char32_t> MapCharacter(char32_t character);
