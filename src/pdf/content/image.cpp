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
    std::uint64_t GetExpandedSize() const { return GetSize(bits > 8 ? 16 : 8); }

private:
    std::uint64_t GetSize(int sampleBits) const
    {
        const std::uint64_t rowBytes = (std::uint64_t(width) * components * sampleBits + 7) / 8;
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
    if (const GAObject mask = GetImageEntry(image, kNameImageMask, kNameIM); mask.GetType() == GAType::Bool && mask.AsBool())
        return {width, height, 1, 1};
    if (!space)
        space = factory.GetColorSpace(GetImageEntry(image, kNameColorSpace, kNameCS));
    if (!space || space->unresolvedName || space->GetComponentCount() == 0)
        throw GOSimpleException(GError::NoImageColorSpace);
    const int bits = readImageNumber(image, kNameBitsPerComponent, kNameBPC, GError::NoBitsPerComponent);
    if (bits > 16 || (bits & (bits - 1)) != 0)
        throw GOSimpleException(GError::NoBitsPerComponent);
    return {width, height, space->GetComponentCount(), bits};
}

std::optional<std::uint64_t> FindInlineImageSize(const GOInlineImage &image, GOObjectFactory &factory)
{
    try {
        return readImageShape(image.dictionary, std::static_pointer_cast<GOColorSpace>(image.colorSpace), factory)
            .GetPackedSize();
    } catch (const GException &) {
        return std::nullopt;
    }
}

// The memory grows with the data that are really there, whatever size the file claims.
static std::string readSamples(GInStream &source, std::uint64_t size)
{
    constexpr std::uint64_t piece = 1 << 20;
    std::string samples;
    while (samples.size() < size) {
        const std::size_t filled = samples.size();
        samples.resize(std::min(size, filled + piece));
        if (source.Read(std::span(samples).subspan(filled)) < samples.size() - filled)
            throw GSimpleException(GError::UnexpectedEnd);
    }
    return samples;
}

std::string DecodeImage(const GAStream &image, GOObjectFactory &factory)
{
    GSource source = image.GetDecodedStream(false);
    for (GAFilter filter : image.GetFilters()) {
        if (filter.kind == GAFilterKind::CCITTFax && filter.fax.rows == 0)
            filter.fax.rows = readImageNumber(image.GetDict(), kNameHeight, kNameH, GError::NoImageSize);
        source = NewImageStream(filter, std::move(source), false);
    }

    // These two formats know their own shape, and it holds against the dictionary.
    if (auto *jpeg = dynamic_cast<GDCTDecode *>(source.get())) {
        const GJPEGParams params = jpeg->GetParams();
        return readSamples(*source, ImageShape{params.columns, params.rows, params.colors, 8}.GetExpandedSize());
    }
    if (auto *jpx = dynamic_cast<GJPXDecode *>(source.get())) {
        const GJPXHeader &header = jpx->GetHeader();
        return readSamples(*source,
                           ImageShape{header.width, header.height, header.components, header.bitsPerComponent}.GetExpandedSize());
    }
    const ImageShape shape = readImageShape(image.GetDict(), nullptr, factory);
    const std::uint64_t size = shape.GetExpandedSize();
    if (shape.bits >= 8)
        return readSamples(*source, size);
    const GBytes packed(readSamples(*source, shape.GetPackedSize()));
    GImageBitExpander expander(NewMemoryInStream(packed), shape.width, shape.components, shape.bits);
    return readSamples(expander, size);
}
