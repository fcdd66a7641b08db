#pragma once

#include "foundation/files/bytes.h"

#include <span>

namespace GFCFFWriter {

// Writes bare CFF data with one font in which only these glyphs, their parts and glyph 0 draw. All glyphs and subroutines keep
// their numbers; those that are not needed become a lone endchar. Negative glyph numbers are ignored. An empty font name picks
// the first font, and an empty new name keeps its name. Failures are GFException.
std::string WriteFont(const GBytes &data, std::span<const int> glyphs, std::string_view fontName, std::string_view newName);

} // namespace GFCFFWriter
