#pragma once

#include "pdf/postscript/writers/table_directory.h"

#include <map>
#include <set>
#include <span>

// Failures are GFException.
namespace GFTTStripper {

// Returns these glyphs, glyph 0, and all parts of composite ones. Numbers that the font does not have are ignored.
std::set<int> CollectGlyphs(const TTTableDirectory &font, std::span<const int> glyphs);

// Writes a font file of the replaced tables, the tables that drawing needs, and those of the optional ones that the font has.
// A missing cvt, fpgm or prep table is made up.
std::string Strip(const TTTableDirectory &font, std::map<std::string_view, GBytes> replaced,
                  std::span<const std::string_view> optional);

// Writes a font file in which all glyphs keep their numbers, and all but the collected ones are empty.
std::string Subset(const TTTableDirectory &font, std::span<const int> glyphs, bool keepCmapAndPost = false);

} // namespace GFTTStripper
