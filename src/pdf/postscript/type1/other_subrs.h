#pragma once

#include <string_view>

// The value of OtherSubrs for a font program that we write. Rasterizers do flex and hint replacement themselves; one that
// calls these procedures gets every flex as two curves, and hint replacement where it can do that.
inline constexpr std::string_view kStandardOtherSubrs =
    R"([{pop pop pop grestore 12 6 roll curveto curveto pop pop currentpoint exch} executeonly
{gsave currentpoint newpath moveto} executeonly
{currentpoint} executeonly
{systemdict /internaldict known not {pop 3}
{1183615869 systemdict /internaldict get exec
dup /startlock known {/startlock get exec}
{dup /strtlck known {/strtlck get exec} {pop pop 3} ifelse} ifelse} ifelse} executeonly
])";
