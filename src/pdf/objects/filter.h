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
    int predictor = 1, earlyChange = 1; // Flate and LZW
    GRowShape row;
    GFaxParams fax;
    GJPEGParams jpeg;
    GJPXHeader jpx;
    GJPXEncodeOptions jpxOptions;
    GBytes jbig2Globals;

    void ReadParams(const GADict &params);         // colours and columns only behind a predictor above 1
    GADict WriteParams() const;                    // defaults left out
    GSource NewDecodeStream(GSource source) const; // an unknown predictor: 2452; image filters leave the data as they are
    GSource NewEncodeStream(GSource source) const; // LZW and JBIG2 give Flate
};

// Abbreviations are read too. The list read is in the order in which the filters are undone.
std::vector<GAFilter> ReadFilters(const GADict &dict);

// The list written is in the order in which the filters were applied. LZW and JBIG2 are named Flate.
void WriteFilters(GADict dict, std::span<const GAFilter> filters);
