/*
 * Builds one filter, or an encoder with its decoder behind it, over the input and reads it to its
 * end. Two things must hold then: a pair gives back the bytes it was fed, and after Rewind a
 * filter yields as many bytes as before. A GException is an accepted outcome, and a mismatch
 * aborts.
 */
#include "foundation/errors/exception.h"
#include "foundation/filters/ascii85.h"
#include "foundation/filters/cipher.h"
#include "foundation/filters/flate.h"
#include "foundation/filters/hex.h"
#include "foundation/filters/lzw.h"
#include "foundation/filters/predictor.h"
#include "foundation/filters/run_length.h"
#include "foundation/filters/samples.h"

#include <cstdlib>

// The first byte chooses the filter, the next four shape its rows.
static GSource makeFilter(int kind, std::string_view shape, GSource source)
{
    // The bytes 2, 7 and 3 give 2 * 97 + 1 = 195 columns, 7 % 5 + 1 = 3 colors and 1 << 3 = 8
    // bits. Columns range from 1 to 24736, bits from 1 to 128.
    const GRowShape row{1 + static_cast<unsigned char>(shape[0]) * 97, 1 + shape[1] % 5, 1 << (shape[2] & 7)};
    // The numbers from 11 on must stay the pairs of encoder and decoder, as the caller compares
    // their output with the input.
    switch (kind % 14) {
    case 0:
        return std::make_unique<GHexDecode>(std::move(source));
    case 1:
        return std::make_unique<GASCII85Decode>(std::move(source));
    case 2:
        return std::make_unique<GRunLengthDecode>(std::move(source));
    case 3:
        return std::make_unique<GFlateDecode>(std::move(source));
    case 4:
        return std::make_unique<GLZWDecode>(std::move(source), shape[3] & 1);
    case 5:
        return std::make_unique<GPNGDecode>(std::move(source), row);
    case 6:
        return std::make_unique<GTIFFPred2Decode>(std::move(source), row);
    case 7:
        return NewAESStream(std::move(source), std::string(16, 'k'), GCipherDirection::Decrypt);
    case 8:
        return NewRC4Stream(std::move(source), "key");
    case 9:
        return std::make_unique<GImageBitExpander>(std::move(source), row.columns, row.colors, row.bitsPerComponent);
    case 10:
        return std::make_unique<GInterleavedInStream>(std::move(source), row.colors, row.columns, 1 + (shape[3] & 1));
    case 11:
        return std::make_unique<GASCII85Decode>(std::make_unique<GASCII85Encode>(std::move(source)));
    case 12:
        return std::make_unique<GRunLengthDecode>(std::make_unique<GRunLengthEncode>(std::move(source)));
    default:
        // Both sides need the same row shape, or the decoder would cut the rows at other places
        // than the encoder did.
        return std::make_unique<GPNGDecode>(std::make_unique<GPNGEncode>(std::move(source), row), row);
    }
}

extern "C" int LLVMFuzzerTestOneInput(const unsigned char *data, std::size_t size)
{
    const std::string_view input(reinterpret_cast<const char *>(data), size);
    // One byte for the kind and four for the shape must be there before they are read. With
    // exactly 5 bytes the filter gets an empty input.
    if (size < 5)
        return 0;
    const GBytes bytes{std::string(input.substr(5))};
    try {
        const GSource filter = makeFilter(data[0], input.substr(1), NewMemoryInStream(bytes));
        const std::string out = filter->ReadAll(64 << 20);
        const bool restores = data[0] % 14 >= 11;
        if (restores && out != bytes.View())
            std::abort();
        filter->Rewind();
        // Asks for one byte more than came out before, to see that the end is at the same place:
        // after 100 bytes, Skip(101) must return 100.
        if (filter->Skip(out.size() + 1) != out.size())
            std::abort();
    } catch (const GException &) {
    }
    return 0;
}
