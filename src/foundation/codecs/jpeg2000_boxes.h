#pragma once

#include "foundation/codecs/jpeg2000.h"

// The boxes in which a JPEG 2000 file describes its image.

// Returns all that stands before the codestream, which runs to the end of the file.
std::string MakeJPXFileHeader(const GJPXHeader &header);

// Adds what a file says of its palette, its channels and its resolution. The codec has read the file already. Throws InvalidData
// for a palette of more than 256 colours.
void ReadJPXBoxes(std::string_view file, GJPXHeader &header);
