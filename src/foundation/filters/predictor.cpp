/*
 * Undoes and applies the row predictors of PNG and TIFF, which replace bytes or samples by their
 * difference from neighbours. Each Produce reads one row with readRow and appends one row to out.
 * The PNG classes keep two rows and swap them, so that the row above is at hand without a copy;
 * Restart empties both, because the first row counts as having zeros above it. TIFF rows depend on
 * nothing outside themselves, so those classes have no Restart of their own.
 */
#include "foundation/filters/predictor.h"

#include "foundation/errors/exception.h"
#include "foundation/streams/bits.h"

#include <algorithm>
#include <array>
#include <cstdlib>

std::size_t GRowShape::GetRowBytes() const
{
    static constexpr int mostColors = 1024;
    static constexpr int mostBits = 32;
    if (columns < 1 || colors < 1 || colors > mostColors || bitsPerComponent < 1 || bitsPerComponent > mostBits)
        throw GSimpleException(GError::InvalidData);
    // 64 bits hold the product even for the largest number of columns. The 7 rounds up: 5 columns
    // of 1 bit give 12 / 8 = 1 byte.
    return (std::uint64_t(columns) * colors * bitsPerComponent + 7) / 8;
}

std::size_t GRowShape::GetPixelBytes() const
{
    // PNG finds the left neighbour at a distance of whole bytes: 3 colors of 4 bits give 19 / 8 =
    // 2, and a single bit gives 1. The ranges are checked by GetRowBytes, which the PNG
    // constructors call first.
    return (std::size_t(colors) * bitsPerComponent + 7) / 8;
}

// Reads the next row. Its buffer grows only with the data that are there, because a file may claim any number of columns.
static bool readRow(GInStream &source, std::size_t size, std::string &row)
{
    static constexpr std::size_t piece = 64 * 1024;
    std::size_t filled = 0;
    while (filled < size) {
        row.resize(std::min(size, filled + piece));
        const std::size_t wanted = row.size() - filled;
        const std::size_t got = source.Read({row.data() + filled, wanted});
        filled += got;
        // A short read is taken as the end of the data; the bytes that came are kept as an
        // incomplete row.
        if (got < wanted)
            break;
    }
    row.resize(filled);
    return filled > 0;
}

// Picks the neighbour nearest to left + above - aboveLeft. With 10, 20 and 12 the estimate is 18,
// the distances are 8, 2 and 6, and above wins. Ties go to left first, then to above; encoder and
// decoder must agree on that order.
static int predictPaeth(int left, int above, int aboveLeft)
{
    const int toLeft = std::abs(above - aboveLeft);
    const int toAbove = std::abs(left - aboveLeft);
    const int toAboveLeft = std::abs(left + above - 2 * aboveLeft);
    if (toLeft <= toAbove && toLeft <= toAboveLeft)
        return left;
    return toAbove <= toAboveLeft ? above : aboveLeft;
}

// The byte in front of each row.
enum RowTag { AsItIs, FromLeft, FromAbove, FromMean, FromPaeth };

static int predict(int tag, int left, int above, int aboveLeft)
{
    switch (tag) {
    case FromLeft:
        return left;
    case FromAbove:
        return above;
    case FromMean:
        // Added as int: 200 and 250 give 225, where a sum of bytes would have wrapped.
        return (left + above) / 2;
    case FromPaeth:
        return predictPaeth(left, above, aboveLeft);
    default:
        return 0;
    }
}

// Adds to each byte of the row what its neighbours, already decoded, predict.
template<int Tag>
static void decodeRow(std::string &row, const std::string &above, std::size_t pixel)
{
    auto *const to = reinterpret_cast<unsigned char *>(row.data());
    const auto *const up = reinterpret_cast<const unsigned char *>(above.data());
    // The first pixel has no left neighbour, and a short row may end within it.
    const std::size_t first = std::min(pixel, row.size());
    for (std::size_t i = 0; i < first; ++i)
        to[i] += predict(Tag, 0, up[i], 0);
    // Runs from left to right in place, so the byte at i - pixel is decoded by now. The row above
    // must be at least as long as this one.
    for (std::size_t i = first; i < row.size(); ++i)
        to[i] += predict(Tag, to[i - pixel], up[i], up[i - pixel]);
}

GPNGDecode::GPNGDecode(GSource source, GRowShape shape)
    : GFilterStream(std::move(source)), rowBytes_(shape.GetRowBytes()), pixelBytes_(shape.GetPixelBytes())
{
}

bool GPNGDecode::Produce(std::string &out)
{
    // Indexed by the tag, so the order must be that of RowTag.
    static constexpr std::array decoders = {decodeRow<AsItIs>, decodeRow<FromLeft>, decodeRow<FromAbove>, decodeRow<FromMean>,
                                            decodeRow<FromPaeth>};
    char tag = 0;
    if (source_->Read({&tag, 1}) == 0)
        return false;
    // A char may be negative, so both ends are checked before it serves as an index.
    if (tag < AsItIs || tag > FromPaeth)
        throw GSimpleException(GError::BadPNGTag);
    std::swap(row_, above_);
    if (!readRow(*source_, rowBytes_, row_))
        return false;
    // Puts zeros above the first row, and cuts the row above to the length of a short last row.
    above_.resize(row_.size());
    decoders[tag](row_, above_, pixelBytes_);
    out += row_;
    return true;
}

void GPNGDecode::Restart()
{
    row_.clear();
    above_.clear();
}

GPNGEncode::GPNGEncode(GSource source, GRowShape shape, int predictor)
    : GFilterStream(std::move(source)), rowBytes_(shape.GetRowBytes()), pixelBytes_(shape.GetPixelBytes()), predictor_(predictor)
{
}

static std::string encodeRow(int tag, const std::string &row, const std::string &above, std::size_t pixel)
{
    const auto at = [](const std::string &bytes, std::size_t i) { return static_cast<unsigned char>(bytes[i]); };
    std::string encoded(1, static_cast<char>(tag));
    for (std::size_t i = 0; i < row.size(); ++i) {
        // Neighbours come from row and not from encoded, since the decoder has the original bytes
        // by then. 5 - 250 is stored as 11, and 11 + 250 wraps back to 5.
        const int left = i >= pixel ? at(row, i - pixel) : 0;
        const int aboveLeft = i >= pixel ? at(above, i - pixel) : 0;
        const int guess = predict(tag, left, at(above, i), aboveLeft);
        encoded.push_back(static_cast<char>(row[i] - guess));
    }
    return encoded;
}

// Rows of small differences pack best.
static std::uint64_t weigh(const std::string &encoded)
{
    // Bytes count as signed, so 255 stands for -1 and weighs 1. The tag in front is weighed too.
    std::uint64_t weight = 0;
    for (const char byte : encoded)
        weight += std::abs(static_cast<signed char>(byte));
    return weight;
}

bool GPNGEncode::Produce(std::string &out)
{
    std::swap(row_, above_);
    if (!readRow(*source_, rowBytes_, row_))
        return false;
    above_.resize(row_.size());
    const bool chooses = predictor_ == GPredictor::BestPNG;
    // Predictor 12 gives the tag 12 - 10 = 2, FromAbove. Apart from BestPNG, only 10 to 14 give
    // tags that GPNGDecode accepts.
    std::string best = encodeRow(chooses ? AsItIs : predictor_ - GPredictor::FirstPNG, row_, above_, pixelBytes_);
    // Only a smaller weight replaces best, so the lowest tag wins a tie.
    for (int tag = FromLeft; chooses && tag <= FromPaeth; ++tag)
        if (auto other = encodeRow(tag, row_, above_, pixelBytes_); weigh(other) < weigh(best))
            best = std::move(other);
    out += best;
    return true;
}

void GPNGEncode::Restart()
{
    row_.clear();
    above_.clear();
}

// Adds to each sample its left neighbour of the same colour, or subtracts it. The neighbour counts as it is without prediction.
static void shiftSamples(std::string &row, const GRowShape &shape, int sign)
{
    const int bits = shape.bitsPerComponent;
    const std::string packed = row;
    GBitReader in(packed);
    std::string result;
    GBitWriter out(result);
    std::vector<std::uint32_t> left(shape.colors);
    const std::size_t count = packed.size() * 8 / bits;
    for (std::size_t i = 0; i < count; ++i) {
        const std::uint32_t sample = in.Read(bits);
        // Just the low bits count, so a carry above them does not matter: at 4 bits, 3 - 5 leaves
        // 14, and 14 + 5 = 19 leaves 3 again.
        const std::uint32_t changed = sample + sign * left[i % shape.colors];
        left[i % shape.colors] = sign > 0 ? changed : sample;
        out.Write(changed, bits);
    }
    out.AlignToByte();
    // Bytes behind the last whole sample stay as they are: of 5 bytes at 16 bits, two samples
    // replace the first 4.
    row.replace(0, result.size(), result);
}

static void addLeftBytes(std::string &row, std::size_t colors)
{
    // Gives what shiftSamples gives for 8 bits and sign 1. The order must be left to right, since
    // each sum builds on one already decoded.
    for (std::size_t i = colors; i < row.size(); ++i)
        row[i] = static_cast<char>(row[i] + row[i - colors]);
}

GTIFFPred2Decode::GTIFFPred2Decode(GSource source, GRowShape shape)
    : GFilterStream(std::move(source)), shape_(shape), rowBytes_(shape.GetRowBytes())
{
}

bool GTIFFPred2Decode::Produce(std::string &out)
{
    if (!readRow(*source_, rowBytes_, row_))
        return false;
    if (shape_.bitsPerComponent == 8)
        addLeftBytes(row_, shape_.colors);
    else
        shiftSamples(row_, shape_, 1);
    out += row_;
    return true;
}

GTIFFPred2Encode::GTIFFPred2Encode(GSource source, GRowShape shape)
    : GFilterStream(std::move(source)), shape_(shape), rowBytes_(shape.GetRowBytes())
{
}

bool GTIFFPred2Encode::Produce(std::string &out)
{
    if (!readRow(*source_, rowBytes_, row_))
        return false;
    shiftSamples(row_, shape_, -1);
    out += row_;
    return true;
}
