#pragma once

#include "pdf/postscript/multiplemaster/type1_program.h"

#include <span>

namespace Facet {

// Rewrites all charstrings so that each blend is replaced by its result, in fifths of a unit. A subroutine that can be blended
// on its own keeps its number and its calls; any other is written out in its callers. Those that nobody calls any more are
// dropped. A glyph that cannot be blended throws GFException.
void BlendCharstrings(Type1Font &font, std::span<const double> weights);

} // namespace Facet
