/*
 * Decodes and encodes JPEG 2000 with OpenJPEG, on files held in memory. The first call of
 * GetHeader or Produce decodes the whole image: the claimed size is checked against the file's
 * length before the library sees it, and the header is checked before and after decoding. Produce
 * then gives one row a call, with the colours of a pixel side by side. Encoding reads all pixels
 * into an image, codes them as a bare codestream and puts a file header in front, all in one call.
 * Both directions share the File callbacks and the table of colour spaces.
 */
#include "foundation/codecs/jpeg2000.h"

#include "foundation/codecs/jpeg2000_boxes.h"
#include "foundation/errors/exception.h"
#include "foundation/errors/limits.h"
#include "foundation/streams/bits.h"

#include <openjpeg.h>

#include <algorithm>
#include <array>
#include <cstring>

// Owns the library's image. The pointer stays null until a header is read or an image created, and
// destroying null does nothing.
struct GJPXImage
{
    opj_image_t *image = nullptr;
    ~GJPXImage() { opj_image_destroy(image); }
};

namespace {

using Codec = std::unique_ptr<opj_codec_t, decltype(&opj_destroy_codec)>;
using Stream = std::unique_ptr<opj_stream_t, decltype(&opj_stream_destroy)>;

// A file in memory, as OpenJPEG reads and writes it.
struct File
{
    std::string bytes;
    std::size_t position = 0;
    // True for writing, when OpenJPEG may seek past the end and fill the gap later.
    bool grows = false;
};

OPJ_SIZE_T readFile(void *buffer, OPJ_SIZE_T count, void *user)
{
    auto &file = *static_cast<File *>(user);
    // The subtraction cannot wrap, because seekFile lets no reading position pass the end.
    const std::size_t got = std::min(count, file.bytes.size() - file.position);
    std::memcpy(buffer, file.bytes.data() + file.position, got);
    file.position += got;
    // OpenJPEG takes -1 as the end of the data, not 0. With 10 bytes left, a request for 64 gets
    // 10, and the next one -1.
    return got > 0 ? got : static_cast<OPJ_SIZE_T>(-1);
}

OPJ_SIZE_T writeFile(void *buffer, OPJ_SIZE_T count, void *user)
{
    auto &file = *static_cast<File *>(user);
    // Writing inside the file overwrites and never shortens it: 10 bytes at 40 leave a file of 100
    // at 100. At 120 they make it 130, with zeros in the gap.
    file.bytes.resize(std::max(file.bytes.size(), file.position + count));
    std::memcpy(file.bytes.data() + file.position, buffer, count);
    file.position += count;
    return count;
}

OPJ_BOOL seekFile(OPJ_OFF_T position, void *user)
{
    auto &file = *static_cast<File *>(user);
    // A reader may stand exactly at the end, but not behind it.
    if (position < 0 || (!file.grows && static_cast<std::size_t>(position) > file.bytes.size()))
        return OPJ_FALSE;
    file.position = position;
    return OPJ_TRUE;
}

OPJ_OFF_T skipFile(OPJ_OFF_T count, void *user)
{
    const std::size_t position = static_cast<File *>(user)->position;
    // A failed skip leaves the position as it was.
    return seekFile(static_cast<OPJ_OFF_T>(position) + count, user) ? count : -1;
}

Stream openStream(File &file, bool reads)
{
    Stream stream(opj_stream_default_create(reads), &opj_stream_destroy);
    opj_stream_set_read_function(stream.get(), readFile);
    opj_stream_set_write_function(stream.get(), writeFile);
    opj_stream_set_seek_function(stream.get(), seekFile);
    opj_stream_set_skip_function(stream.get(), skipFile);
    // The stream keeps only this pointer, so the file must outlive it. The null stands for no
    // function to free the file.
    opj_stream_set_user_data(stream.get(), &file, nullptr);
    // Tells the library how many bytes there are to read. A file for writing starts at 0.
    opj_stream_set_user_data_length(stream.get(), file.bytes.size());
    return stream;
}

// Searched by the second value when decoding and by the first when encoding. What is not listed
// becomes unstated or unspecified.
constexpr std::pair<int, OPJ_COLOR_SPACE> kColorSpaces[] = {{GJPXColorSpace::CMYK, OPJ_CLRSPC_CMYK},
                                                            {GJPXColorSpace::SRGB, OPJ_CLRSPC_SRGB},
                                                            {GJPXColorSpace::Gray, OPJ_CLRSPC_GRAY},
                                                            {GJPXColorSpace::SYCC, OPJ_CLRSPC_SYCC},
                                                            {GJPXColorSpace::EYCC, OPJ_CLRSPC_EYCC}};

int getColorSpace(const opj_image_t &image)
{
    // A profile takes precedence over the colour space the image names.
    if (image.icc_profile_len > 0)
        return GJPXColorSpace::FromProfile;
    const auto found = std::ranges::find(kColorSpaces, image.color_space, &std::pair<int, OPJ_COLOR_SPACE>::second);
    return found == std::end(kColorSpaces) ? GJPXColorSpace::Unstated : found->first;
}

GJPXHeader describe(const opj_image_t &image)
{
    GJPXHeader header;
    header.width = static_cast<int>(image.x1 - image.x0);
    header.height = static_cast<int>(image.y1 - image.y0);
    header.components = static_cast<int>(image.numcomps);
    header.bitsPerComponent = 0;
    // The deepest component sets the depth of the output; getSample scales the others up to it.
    for (OPJ_UINT32 i = 0; i < image.numcomps; ++i)
        header.bitsPerComponent = std::max<int>(header.bitsPerComponent, image.comps[i].prec);
    header.colorSpace = getColorSpace(image);
    header.iccProfile.assign(reinterpret_cast<const char *>(image.icc_profile_buf), image.icc_profile_len);
    return header;
}

int getSampleBytes(const GJPXHeader &header)
{
    return header.bitsPerComponent > 8 ? 2 : 1;
}

std::uint64_t countSteps(std::uint64_t from, std::uint64_t to, std::uint64_t step)
{
    // Rounds up without a sum that could overflow: from 0 to 1000 in steps of 256 gives 999 / 256
    // + 1 = 4. An empty range or a step of 0 gives 0, so no division by zero can happen.
    return to > from && step > 0 ? (to - from - 1) / step + 1 : 0;
}

// The library allocates what the size marker claims: for each tile even before the header has been read, and for each sample
// about five bytes. What is always allowed is enough for a blank page of 300 dots per inch; more needs more data.
void checkProportion(std::string_view file)
{
    constexpr std::uint64_t samplesAlwaysAllowed = 40u << 20;
    constexpr std::uint64_t mostSamplesPerByte = 64;
    constexpr std::uint64_t tilesAlwaysAllowed = 1024;
    // An empty tile still has its two markers.
    constexpr std::uint64_t smallestTile = 14;
    constexpr int mostComponents = 64;
    constexpr std::string_view startAndSizeMarkers = "\xFF\x4F\xFF\x51";
    // Made up of 4 bytes that are skipped, eight numbers of 4 bytes and a component count of 2.
    constexpr std::size_t sizeFieldsLength = 38;

    // Searching for the markers finds the codestream both in a bare file and behind the boxes of a
    // JP2 file.
    const std::size_t start = file.find(startAndSizeMarkers);
    if (start == file.npos || file.size() - start < startAndSizeMarkers.size() + sizeFieldsLength)
        throw GSimpleException(GError::InvalidData);
    GBitReader fields(file.substr(start + startAndSizeMarkers.size()));
    // Skips the marker's length and the capabilities.
    fields.Read(32);
    std::array<std::uint64_t, 8> numbers;
    for (std::uint64_t &number : numbers)
        number = fields.Read(32);
    // The numbers stand in the order of the size marker: the far corner of the image, its near
    // corner, then the size and origin of the tiles.
    const auto &[right, bottom, left, top, tileWidth, tileHeight, tileLeft, tileTop] = numbers;
    const std::uint64_t components = fields.Read(16);
    // Each factor is below 2^32, so the product fits in 64 bits.
    const std::uint64_t tiles = countSteps(tileLeft, right, tileWidth) * countSteps(tileTop, bottom, tileHeight);
    // Three factors can exceed 64 bits, so this product is a double.
    const double samples = double(countSteps(left, right, 1)) * countSteps(top, bottom, 1) * components;
    // A file of 14000 bytes may have 1024 + 1000 = 2024 tiles and 41943040 + 896000 = 42839040
    // samples.
    if (components > mostComponents || tiles > tilesAlwaysAllowed + file.size() / smallestTile ||
        samples > double(samplesAlwaysAllowed + mostSamplesPerByte * file.size()))
        throw GSimpleException(GError::InvalidData);
}

void checkSize(const GJPXHeader &header)
{
    // A side too large for an int has become negative in the header. It counts as 0 here and is
    // refused.
    const std::uint64_t pixels = std::uint64_t(std::max(header.width, 0)) * std::max(header.height, 0);
    // The tests run in this order so that the division never has 0 components. Dividing the limit,
    // rather than multiplying the pixels, avoids overflow. The library keeps each sample as a
    // 32-bit integer, and Produce writes at most two bytes for it, hence the 16 bits.
    if (pixels == 0 || header.components < 1 || header.bitsPerComponent > 16 ||
        pixels > GLimits::Get().imageData / header.components / sizeof(OPJ_INT32))
        throw GSimpleException(GError::InvalidData);
}

std::shared_ptr<const GJPXImage> decode(File &file, GJPXHeader &header)
{
    // Has to come first, because reading the header already allocates.
    checkProportion(file.bytes);
    // A JP2 file starts with a signature box, whose type stands behind its 4 bytes of length.
    // Anything else is taken as a bare codestream.
    const bool boxed = file.bytes.compare(4, 4, "jP  ") == 0;
    const Codec codec(opj_create_decompress(boxed ? OPJ_CODEC_JP2 : OPJ_CODEC_J2K), &opj_destroy_codec);
    const Stream stream = openStream(file, true);
    opj_dparameters_t parameters;
    opj_set_default_decoder_parameters(&parameters);
    // Made before the header is read, so that the image is freed when a later step throws.
    const auto image = std::make_shared<GJPXImage>();
    if (!opj_setup_decoder(codec.get(), &parameters) || !opj_read_header(stream.get(), codec.get(), &image->image))
        throw GSimpleException(GError::InvalidData);
    const auto describeFile = [&] {
        GJPXHeader described = describe(*image->image);
        if (boxed)
            ReadJPXBoxes(file.bytes, described);
        return described;
    };
    // The library will make a component of each mapping.
    header = describeFile();
    // An image with one component of palette numbers and three mappings is checked as three
    // components, before the memory for them is taken.
    header.components = std::max(header.components, static_cast<int>(header.mappings.size()));
    checkSize(header);
    // Without strict mode, a codestream that was cut off is decoded as far as it goes.
    opj_decoder_set_strict_mode(codec.get(), OPJ_FALSE);
    if (!opj_decode(codec.get(), stream.get(), image->image))
        throw GSimpleException(GError::InvalidData);
    // The colours of a palette may be deeper than its numbers.
    header = describeFile();
    // Checked again, because the new depth and number of components decide how Produce lays out
    // its rows.
    checkSize(header);
    return image;
}

// Returns the sample of a component at this place of the image, as an unsigned number of the image's depth.
std::uint32_t getSample(const opj_image_comp_t &component, std::uint32_t x, std::uint32_t y, int bits)
{
    // A component may have only one sample for every dx columns. The quotient can pass its last
    // one: an image from 1 to 6 with dx 2 has 2 samples a row, and x = 4 would give index 2. The
    // caller leaves out components without samples, for which w - 1 would wrap.
    const std::uint32_t column = std::min(x / component.dx, component.w - 1);
    const std::uint32_t row = std::min(y / component.dy, component.h - 1);
    // Signed samples are moved up by half their range: at 8 bits, -128 becomes 0 and 127 becomes
    // 255.
    const int value = component.data[std::size_t(row) * component.w + column] + (component.sgnd ? 1 << (component.prec - 1) : 0);
    const std::uint32_t highest = (1u << component.prec) - 1;
    // Lossy coding can overshoot the range, and a value outside it would wrap when it is cut to
    // bytes.
    const std::uint32_t clean = std::clamp<int>(value, 0, static_cast<int>(highest));
    // Scales so that the highest value stays the highest: from 4 to 8 bits, 5 becomes 5 * 255 / 15
    // = 85 and 15 becomes 255. At 16 bits the largest product, 65535 * 65535, still fits in 32
    // unsigned bits.
    return static_cast<int>(component.prec) == bits ? clean : clean * ((1u << bits) - 1) / highest;
}

} // namespace

void GJPXDecode::Decode()
{
    // The image is set only once decoding has succeeded, and later calls use it again.
    if (image_)
        return;
    File file{source_->ReadAll(GLimits::Get().imageData), 0, false};
    // With at least 12 bytes, decode can look at the box type without leaving the string.
    if (file.bytes.size() < 12)
        throw GSimpleException(GError::InvalidData);
    image_ = decode(file, header_);
}

const GJPXHeader &GJPXDecode::GetHeader()
{
    // Needs the whole image decoded, since a palette can change the depth and the number of
    // components.
    Decode();
    return header_;
}

bool GJPXDecode::Produce(std::string &out)
{
    Decode();
    if (row_ == header_.height)
        return false;
    const int sampleBytes = getSampleBytes(header_);
    const std::size_t start = out.size();
    // The new bytes are zeros, which is what a component without data keeps.
    out.resize(start + std::size_t(header_.width) * header_.components * sampleBytes);
    for (int i = 0; i < header_.components; ++i) {
        const opj_image_comp_t &component = image_->image->comps[i];
        if (!component.data || component.w == 0 || component.h == 0)
            continue;
        // Each component fills its own places in the row: with three components of two bytes, the
        // second starts at byte 2 and moves on by 6.
        char *place = out.data() + start + std::size_t(i) * sampleBytes;
        for (int x = 0; x < header_.width; ++x, place += std::size_t(header_.components) * sampleBytes) {
            const std::uint32_t sample = getSample(component, x, row_, header_.bitsPerComponent);
            if (sampleBytes == 2)
                place[0] = static_cast<char>(sample >> 8);
            // The last byte of a sample is its low one, at either size.
            place[sampleBytes - 1] = static_cast<char>(sample);
        }
    }
    ++row_;
    return true;
}

// ---- writing

namespace {

void readPixels(GInStream &source, const GJPXHeader &header, opj_image_t &image)
{
    const int sampleBytes = getSampleBytes(header);
    std::string row(std::size_t(header.width) * header.components * sampleBytes, '\0');
    // Counts in whole rows, so pixel is the index of the row's first sample in each component.
    for (std::size_t pixel = 0; pixel < std::size_t(header.width) * header.height; pixel += header.width) {
        if (source.Read(row) < row.size())
            throw GSimpleException(GError::CannotEncode);
        const auto *next = reinterpret_cast<const unsigned char *>(row.data());
        // Undoes the layout that Produce gives when decoding: the samples of a pixel side by side,
        // the high byte first.
        for (int x = 0; x < header.width; ++x)
            for (int i = 0; i < header.components; ++i, next += sampleBytes)
                image.comps[i].data[pixel + x] = sampleBytes == 2 ? next[0] << 8 | next[1] : next[0];
    }
}

std::shared_ptr<GJPXImage> makeImage(const GJPXHeader &header, const GJPXEncodeOptions &options)
{
    // Zeroed, so the samples are unsigned. Steps of 1 give every component the full size.
    opj_image_cmptparm_t component{};
    component.dx = component.dy = 1;
    component.x0 = options.imageLeft;
    component.y0 = options.imageTop;
    component.w = header.width;
    component.h = header.height;
    component.prec = header.bitsPerComponent;
    std::vector<opj_image_cmptparm_t> components(header.components, component);
    const auto space = std::ranges::find(kColorSpaces, header.colorSpace, &std::pair<int, OPJ_COLOR_SPACE>::first);
    const auto image = std::make_shared<GJPXImage>();
    image->image = opj_image_create(components.size(), components.data(),
                                    space == std::end(kColorSpaces) ? OPJ_CLRSPC_UNSPECIFIED : space->second);
    if (!image->image)
        throw GSimpleException(GError::CannotEncode);
    // Creating the image sets up only its components, so its corners on the grid have to be set
    // here.
    image->image->x0 = options.imageLeft;
    image->image->y0 = options.imageTop;
    image->image->x1 = options.imageLeft + header.width;
    image->image->y1 = options.imageTop + header.height;
    return image;
}

// The codec takes how many times smaller the data become. 0 stands for no loss.
float toCompression(double rate)
{
    return rate > 0 ? static_cast<float>(1 / rate) : 0;
}

void chooseLayers(opj_cparameters_t &parameters, const GJPXEncodeOptions &options)
{
    // Leaves one place for the last layer, however many rates are given.
    const std::size_t earlier = std::min(options.layerRates.size(), std::size(parameters.tcp_rates) - 1);
    parameters.cp_disto_alloc = 1;
    for (std::size_t i = 0; i < earlier; ++i)
        parameters.tcp_rates[i] = toCompression(options.layerRates[i]);
    // Rates of 0.01 and 0.05 before a final 0.1 become 100, 20 and 10, in three layers. Without
    // loss the last is 0, so that layer holds everything that remains.
    parameters.tcp_rates[earlier] = options.lossless ? 0 : toCompression(options.rate);
    parameters.tcp_numlayers = static_cast<int>(earlier) + 1;
}

// Both are bits of the codestream.
int getCodingStyle(const GJPXEncodeOptions &options)
{
    // Always set, because makeParameters always gives a precinct size. With marked packet starts
    // the result is 1 + 2 = 3.
    constexpr int hasPrecinctSizes = 1;
    return hasPrecinctSizes | options.marksPacketStarts << 1 | options.marksPacketHeaderEnds << 2;
}

int getCodeBlockStyle(const GJPXEncodeOptions &options)
{
    // Each option fills one bit: lazy coding with segmentation symbols gives 1 + 32 = 33.
    return options.isLazy | options.resetsProbabilities << 1 | options.terminatesPasses << 2 | options.isVerticallyCausal << 3 |
           options.terminatesPredictably << 4 | options.hasSegmentationSymbols << 5;
}

opj_cparameters_t makeParameters(const GJPXHeader &header, const GJPXEncodeOptions &options)
{
    opj_cparameters_t parameters;
    opj_set_default_encoder_parameters(&parameters);
    chooseLayers(parameters, options);
    parameters.irreversible = !options.lossless;
    // The clamp keeps the cast within the five orders the library knows.
    parameters.prog_order = static_cast<OPJ_PROG_ORDER>(std::clamp(options.progression, 0, 4));
    const int smallestSide = std::min({header.width, header.height, options.tileWidth, options.tileHeight});
    parameters.numresolution = 1;
    // Each further resolution halves the image, so it stops before the smallest side would reach
    // 0. A side of 5 allows 3, since 5 >> 2 is 1 and 5 >> 3 is 0. There is always at least one.
    while (parameters.numresolution < options.resolutionLevels && smallestSide >> parameters.numresolution > 0)
        ++parameters.numresolution;
    parameters.tile_size_on = OPJ_TRUE;
    parameters.cp_tx0 = options.tilesLeft;
    parameters.cp_ty0 = options.tilesTop;
    parameters.cp_tdx = options.tileWidth;
    parameters.cp_tdy = options.tileHeight;
    parameters.cblockw_init = options.codeBlockWidth;
    parameters.cblockh_init = options.codeBlockHeight;
    parameters.csty = getCodingStyle(options);
    parameters.mode = getCodeBlockStyle(options);
    // Only the size for the highest resolution is given; the library halves it for each lower one.
    parameters.res_spec = 1;
    parameters.prcw_init[0] = options.precinctWidth;
    parameters.prch_init[0] = options.precinctHeight;
    // The colour transform is defined for three components, so other numbers go without it.
    parameters.tcp_mct = header.components == 3 && options.transformsColors;
    return parameters;
}

} // namespace

bool GJPXEncode::Produce(std::string &out)
{
    if (ended_)
        return false;
    // Refuses impossible sizes before makeImage allocates for them.
    checkSize(header_);
    const auto image = makeImage(header_, options_);
    readPixels(*source_, header_, *image->image);

    // Growing allows the library to seek past the end while it writes.
    File file{{}, 0, true};
    const Codec codec(opj_create_compress(OPJ_CODEC_J2K), &opj_destroy_codec);
    opj_cparameters_t parameters = makeParameters(header_, options_);
    {
        // The stream lives only in this block, so it is gone before the bytes of the file are
        // used. The calls have to run in this order, and the first failure stops the rest.
        const Stream stream = openStream(file, false);
        if (!opj_setup_encoder(codec.get(), &parameters, image->image) ||
            !opj_start_compress(codec.get(), image->image, stream.get()) || !opj_encode(codec.get(), stream.get()) ||
            !opj_end_compress(codec.get(), stream.get()))
            throw GSimpleException(GError::CannotEncode);
    }
    // The codec wrote a bare codestream, so the file header goes in front of it.
    out += MakeJPXFileHeader(header_) + file.bytes;
    ended_ = true;
    return true;
}
