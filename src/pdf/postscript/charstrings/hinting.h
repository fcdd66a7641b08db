#pragma once

#include "pdf/postscript/charstrings/charstring.h"

// Returns the outline in pixels, with its stems on whole pixels and its heights on the font's zones. The matrix maps font units
// to pixels. Points are only transformed when the font asks for no hinting, as compact fonts do, or when the matrix does more
// than scale, slant and turn by right angles. The width is not fitted.
GFOutline GetHintedOutline(std::string_view bytes, const Type1FontReferenceData &font, const GMatrix &matrix);
