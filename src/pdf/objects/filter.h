#pragma once

#include "foundation/codecs/fax.h"
#include "foundation/codecs/jpeg.h"
#include "foundation/codecs/jpeg2000.h"
#include "foundation/filters/predictor.h"
#include "pdf/objects/value.h"

enum class GAFilterKind { ASCIIHex, ASCII85, CCITTFax, DCT, Flate, LZW, RunLength, JBIG2, JPX };

// One filter of a stream with its parameters.
struct GAFilter
{
    GAFilterKind kind = GAFilterKind::Flate;

    // The parameters of Flate and LZW.
    int predictor = GPredictor::None;
    int earlyChange = 1;

    GRowShape row;
    GFaxParams fax;
    GJPEGParams jpeg;
    GJPXHeader jpx;
    GJPXEncodeOptions jpxOptions;
    GBytes jbig2Globals;

    // Reads DecodeParms. Colours and columns count only with a predictor above 1.
    void ReadParams(const GADict &params);

    // Returns DecodeParms without the default values.
    GADict WriteParams() const;

    // The same with the globals of JBIG2, which become a new, unfiltered stream of the document.
    GADict WriteParams(const GADoc &document) const;

    // Returns the settings of the encoder, which for JPEG and JPEG 2000 are more than DecodeParms.
    GADict WriteEncodeParams() const;
    std::string_view GetDisplayName() const;

    // Throws InvalidData for an unknown predictor. Image filters leave the data as they are.
    GSource NewDecodeStream(GSource source) const;

    // LZW and JBIG2 are encoded as Flate.
    GSource NewEncodeStream(GSource source) const;
};

// True when the dictionary of a stream names another file that holds the data.
bool HasExternalData(const GADict &dict);

// Abbreviations are read too. The list read is in the order in which the filters are undone.
std::vector<GAFilter> ReadFilters(const GADict &dict);

// False when the dictionary names a filter that ReadFilters leaves out.
bool HasOnlyKnownFilters(const GADict &dict);

// The list written is in the order in which the filters were applied. LZW and JBIG2 are named Flate. An inline image
// keeps the abbreviations that still fit, and data in another file keep their own keys.
void WriteFilters(GADict dict, std::span<const GAFilter> filters);
