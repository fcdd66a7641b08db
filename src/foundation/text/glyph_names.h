#pragma once

#include "foundation/text/encoding.h"

#include <string_view>

// Returns 0 for an unknown name.
char32_t GlyphNameToUnicode(std::string_view name);

// Returns the shortest name, the first one on a tie, or an empty text when the character has none.
std::string_view UnicodeToGlyphName(char32_t character);

// Returns an empty text when the code has no glyph.
std::string_view CodeToGlyphName(GEncoding encoding, int code);

// Returns -1 when the encoding lacks the glyph.
int GlyphNameToCode(GEncoding encoding, std::string_view name);
