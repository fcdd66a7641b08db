/*
 * Sorts the alignment values of a font into bottom and top zones, and supplies the throwing
 * defaults for fonts without subroutines or glyphs.
 */
#include "pdf/postscript/charstrings/reference_data.h"

#include "pdf/postscript/errors.h"

#include <algorithm>

static void appendZones(std::vector<GFHintData::Zone> &zones, std::span<const double> pairs)
{
    // An odd value at the end is dropped, and a reversed pair is put in order.
    for (; pairs.size() >= 2; pairs = pairs.subspan(2))
        zones.push_back({std::min(pairs[0], pairs[1]), std::max(pairs[0], pairs[1])});
}

void GFHintData::SetZones(std::span<const double> blueValues, std::span<const double> otherBlues)
{
    // Without a first pair, otherBlues is ignored too.
    if (blueValues.size() < 2)
        return;
    appendZones(bottomZones, blueValues.first(2));
    appendZones(bottomZones, otherBlues);
    // For example, -15 0 700 715 gives the bottom zone -15 to 0 and the top zone 700 to 715.
    appendZones(topZones, blueValues.subspan(2));
}

CharstringRef Type1FontReferenceData::GetLocalSubr(int) const
{
    throw GFException(GFError::IllegalDictProgram);
}

CharstringRef Type1FontReferenceData::GetGlobalSubr(int) const
{
    throw GFException(GFError::IllegalDictProgram);
}

CharstringRef Type1FontReferenceData::GetStandardGlyph(int) const
{
    throw GFException(GFError::IllegalDictProgram);
}
