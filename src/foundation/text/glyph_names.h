#pragma once

#include "foundation/text/encoding.h"

#include <string_view>

char32_t GlyphNameToUnicode(std::string_view name);             // 0 when unknown
std::string_view UnicodeToGlyphName(char32_t character);        // the shortest name, the first one on a tie; "" when it has none
std::string_view CodeToGlyphName(GEncoding encoding, int code); // "" when the code has none
int GlyphNameToCode(GEncoding encoding, std::string_view name); // -1 when it has none
