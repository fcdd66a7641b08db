#pragma once

#include "pdf/content/element.h"
#include "pdf/objects/filter.h"

// Like the filter's own streams, but the image filters do their work too. JBIG2 can only be decoded, and is encoded as Flate.
GSource NewImageStream(const GAFilter &filter, GSource source, bool encode);

// Gives the samples of an image, row after row and without padding: one byte for each sample of up to 8 bits, unscaled, and two
// for a longer one. The Decode array is not applied. Throws InvalidData for a size out of all proportion to the stored data.
// Reading throws UnexpectedEnd when samples are missing.
GSource NewSampleStream(const GAStream &image, GOObjectFactory &factory);

// Returns the size of an inline image's data before encoding, or nothing when its dictionary does not tell.
std::optional<std::uint64_t> FindInlineImageSize(const GOInlineImage &image, GOObjectFactory &factory);

// Returns an entry of an image's dictionary under its full or its abbreviated key.
GAObject GetImageEntry(const GADict &image, GNameAtom key, GNameAtom abbreviation);
