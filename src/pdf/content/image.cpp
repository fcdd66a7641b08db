/*
 * Builds the streams that turn stored image data into samples or back, and works out how many
 * bytes the samples must take. NewSampleStream stacks the decoders of an image, takes the shape
 * from a JPEG or JPX header or else from the dictionary, and wraps the result so that it gives
 * exactly that many bytes. FindInlineImageSize uses the same dictionary rules to size inline data.
 */
#include "pdf/content/image.h"

#include "foundation/codecs/jbig2.h"
#include "foundation/filters/samples.h"
#include "pdf/document/errors.h"

#include <algorithm>

GSource NewImageStream(const GAFilter &filter, GSource source, bool encode)
{
    if (filter.kind == GAFilterKind::CCITTFax && encode)
        return std::make_unique<GCCITTEncode>(std::move(source), filter.fax);
    if (filter.kind == GAFilterKind::DCT && encode)
        return std::make_unique<GDCTEncode>(std::move(source), filter.jpeg);
    if (filter.kind == GAFilterKind::JPX && encode)
        return std::make_unique<GJPXEncode>(std::move(source), filter.jpx, filter.jpxOptions);
    if (encode)
        return filter.NewEncodeStream(std::move(source));
    switch (filter.kind) {
    case GAFilterKind::CCITTFax:
        return std::make_unique<GCCITTDecode>(std::move(source), filter.fax);
    case GAFilterKind::DCT:
        return std::make_unique<GDCTDecode>(std::move(source), filter.jpeg.colorTransform);
    case GAFilterKind::JPX:
        return std::make_unique<GJPXDecode>(std::move(source));
    case GAFilterKind::JBIG2:
        return std::make_unique<GJBIG2Decode>(std::move(source), filter.jbig2Globals);
    default:
        return filter.NewDecodeStream(std::move(source));
    }
}

GAObject GetImageEntry(const GADict &image, GNameAtom key, GNameAtom abbreviation)
{
    return image.Get(image.HasKey(key) ? key : abbreviation);
}

namespace {
struct ImageShape
{
    int width;
    int height;
    int components;
    int bits;

    // Both throw InvalidData beyond the limit.
    std::uint64_t GetPackedSize() const { return GetSize(bits); }
    // Samples of fewer than 8 bits fill a byte each once expanded, and those of more than 8 take
    // two.
    std::uint64_t GetSampleSize() const { return GetSize(bits > 8 ? 16 : 8); }

private:
    std::uint64_t GetSize(int sampleBits) const
    {
        // Each row is padded to a full byte: 10 pixels of 3 components at 1 bit are 30 bits, hence
        // 4 bytes. The cast comes first so that the product is not computed as an int.
        const std::uint64_t rowBytes = (std::uint64_t(width) * components * sampleBits + 7) / 8;
        // Dividing the limit, instead of multiplying the size, avoids an overflow in the test.
        if (height > 0 && rowBytes > GLimits::Get().imageData / height)
            throw GSimpleException(GError::InvalidData);
        return rowBytes * height;
    }
};
} // namespace

static int readImageNumber(const GADict &image, GNameAtom key, GNameAtom abbreviation, GError missing)
{
    const GAObject number = GetImageEntry(image, key, abbreviation);
    if (number.GetType() != GAType::Number || number.GetInteger() < 1)
        throw GOSimpleException(missing);
    return number.GetInteger();
}

static ImageShape readImageShape(const GADict &image, GOColorSpacePtr space, GOObjectFactory &factory)
{
    const int width = readImageNumber(image, kNameWidth, kNameW, GError::NoImageSize);
    const int height = readImageNumber(image, kNameHeight, kNameH, GError::NoImageSize);
    // A mask has one bit a pixel, whatever its entries for colour space and bit depth say.
    if (const GAObject mask = GetImageEntry(image, kNameImageMask, kNameIM); mask.GetType() == GAType::Bool && mask.AsBool())
        return {width, height, 1, 1};
    if (!space)
        space = factory.GetColorSpace(GetImageEntry(image, kNameColorSpace, kNameCS));
    if (!space || space->unresolvedName || space->GetComponentCount() == 0)
        throw GOSimpleException(GError::NoImageColorSpace);
    const int bits = readImageNumber(image, kNameBitsPerComponent, kNameBPC, GError::NoBitsPerComponent);
    // Only powers of two pass: 8 & 7 is 0, but 12 & 11 is 8.
    if (bits > 16 || (bits & (bits - 1)) != 0)
        throw GOSimpleException(GError::NoBitsPerComponent);
    return {width, height, space->GetComponentCount(), bits};
}

std::optional<std::uint64_t> FindInlineImageSize(const GOInlineImage &image, GOObjectFactory &factory)
{
    // An unreadable shape gives no size instead of an error. A null colour space stays null in the
    // cast and is then looked up in the dictionary.
    try {
        return readImageShape(image.dictionary, std::static_pointer_cast<GOColorSpace>(image.colorSpace), factory)
            .GetPackedSize();
    } catch (const GException &) {
        return std::nullopt;
    }
}

namespace {
// Gives so many bytes of its source. Reading throws UnexpectedEnd when there are fewer.
class ExactInStream : public GInStream
{
public:
    ExactInStream(GSource source, std::uint64_t size) : source_(std::move(source)), size_(size), left_(size) {}

    std::size_t Read(std::span<char> out) override
    {
        // Bytes beyond the size are never asked for. With a size of 10 and room for 8, the calls
        // return 8, 2 and then 0.
        const std::size_t wanted = std::min<std::uint64_t>(out.size(), left_);
        if (source_->Read(out.first(wanted)) < wanted)
            throw GSimpleException(GError::UnexpectedEnd);
        left_ -= wanted;
        return wanted;
    }
    void Rewind() override
    {
        source_->Rewind();
        left_ = size_;
    }

private:
    GSource source_;
    std::uint64_t size_;
    std::uint64_t left_;
};
} // namespace

// A blank image of one byte a sample takes about a thousandth of its size, and one of one bit a sample an eighth of that. Beyond
// the size that is always allowed, only a decompression bomb gives more.
static void checkProportion(std::uint64_t sampleSize, std::uint64_t storedSize)
{
    constexpr std::uint64_t alwaysAllowed = 256u << 20;
    constexpr std::uint64_t mostPerStoredByte = 8 * 1100;
    // For 1000 stored bytes the limit is 268435456 + 8800 * 1000 = 277235456.
    if (sampleSize > alwaysAllowed + mostPerStoredByte * storedSize)
        throw GSimpleException(GError::InvalidData);
}

GSource NewSampleStream(const GAStream &image, GOObjectFactory &factory)
{
    GSource source = image.GetDecodedStream(false);
    for (GAFilter filter : image.GetFilters()) {
        // Rows of 0 leave the height open, so it comes from the dictionary. `filter` is a copy, so
        // the change stays within this loop.
        if (filter.kind == GAFilterKind::CCITTFax && filter.fax.rows == 0)
            filter.fax.rows = readImageNumber(image.GetDict(), kNameHeight, kNameH, GError::NoImageSize);
        source = NewImageStream(filter, std::move(source), false);
    }

    // These two formats know their own shape, and it holds against the dictionary.
    if (auto *jpeg = dynamic_cast<GDCTDecode *>(source.get())) {
        const GJPEGParams params = jpeg->GetParams();
        const ImageShape shape{params.columns, params.rows, params.colors, 8};
        return std::make_unique<ExactInStream>(std::move(source), shape.GetSampleSize());
    }
    if (auto *jpx = dynamic_cast<GJPXDecode *>(source.get())) {
        const GJPXHeader &header = jpx->GetHeader();
        // A depth such as 12 counts as two bytes a sample, because GetSampleSize goes up to 16
        // bits.
        const ImageShape shape{header.width, header.height, header.components, header.bitsPerComponent};
        return std::make_unique<ExactInStream>(std::move(source), shape.GetSampleSize());
    }
    const ImageShape shape = readImageShape(image.GetDict(), nullptr, factory);
    // Tested on the expanded size, before the samples are read.
    checkProportion(shape.GetSampleSize(), image.GetStoredData().Size());
    // This sits below the expander, so it counts packed bytes. Samples of 8 and 16 bits need no
    // expanding.
    source = std::make_unique<ExactInStream>(std::move(source), shape.GetPackedSize());
    if (shape.bits >= 8)
        return source;
    return std::make_unique<GImageBitExpander>(std::move(source), shape.width, shape.components, shape.bits);
}
