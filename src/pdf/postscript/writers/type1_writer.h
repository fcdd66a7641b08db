#pragma once

#include <span>
#include <string>
#include <string_view>

namespace GFType1Writer {

// Writes a new program, with a binary eexec section, that holds these glyphs, their parts and .notdef. Subroutines keep their
// numbers; those that no kept glyph calls become stubs. The source has no PFB segments. An empty new name keeps the font's
// own. Failures are GFException.
std::string WriteFontProgram(std::string_view program, std::span<const std::string> glyphs, std::string_view newName);

} // namespace GFType1Writer
