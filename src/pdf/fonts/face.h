#pragma once

#include "foundation/files/bytes.h"
#include "pdf/postscript/charstrings/charstring.h"

#include <memory>

struct FT_FaceRec_;
struct FT_LibraryRec_;

// One face as FreeType reads it. It has a FreeType library of its own, so that faces can be used by different threads.
// What FreeType refuses throws GFException with its number and text.
class GFFace
{
public:
    // A negative index opens no face and only counts them.
    GFFace(GBytes data, int index);

    FT_FaceRec_ *Get() const { return face_.get(); }
    FT_FaceRec_ *operator->() const { return face_.get(); }

    // Returns the outline in the units of the font, without hinting. Quadratic curves become cubic ones.
    GFOutline GetOutline(int glyph) const;

private:
    GBytes data_;
    std::shared_ptr<FT_LibraryRec_> library_;
    std::shared_ptr<FT_FaceRec_> face_;
};
