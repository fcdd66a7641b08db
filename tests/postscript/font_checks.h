#pragma once

#include "pdf/postscript/charstrings/charstring.h"
#include "pdf/postscript/errors.h"

#include <gtest/gtest.h>

#include <functional>

inline const std::string kURWType1 = "/usr/share/fonts/type1/urw-base35/";
inline const std::string kURWPFB = "/usr/share/fonts/X11/Type1/";
inline const std::string kURWOpenType = "/usr/share/fonts/opentype/urw-base35/";
inline const std::string kLatinModernPFB = "/usr/share/texmf/fonts/type1/public/lm/";
inline const std::string kLatinModernOpenType = "/usr/share/texmf/fonts/opentype/public/lm/";
inline const std::string kDejaVu = "/usr/share/fonts/truetype/dejavu/";
inline const std::string kCIDKeyedCollection = "/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc";

// Returns "CODE: DESCRIPTION" of what the work throws, or "".
std::string failureOf(const std::function<void()> &work);

// Writes a path as "M 0 0 L 10 0 C ... Z".
std::string describe(const GPathData &path);

// Compares widths and points, which may differ by less than the tolerance. FreeType gives whole font units.
testing::AssertionResult drawsAlike(const GFOutline &ours, const GFOutline &theirs, double tolerance = 1);

struct CommandResult
{
    int status;

    // Standard output and standard error together.
    std::string output;
};

CommandResult runCommand(const std::string &command);

// Loads a Type 1 program in Ghostscript and returns the boxes that it measures around these glyphs.
std::string measureWithGhostscript(std::string_view program, const std::string &fontName, const std::vector<std::string> &glyphs);
