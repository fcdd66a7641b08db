#pragma once

#include "foundation/streams/stream.h"

#include <vector>

// The numbers by which JPEG 2000 names colour spaces, and two of our own.
namespace GJPXColorSpace {
enum : int { Unstated = -1, FromProfile = 0, CMYK = 12, Lab = 14, SRGB = 16, Gray = 17, SYCC = 18, EYCC = 24 };
}

// The colours that the numbers of one component stand for.
struct GJPXPalette
{
    // The number of components of each colour.
    int columns = 0;

    // One colour after the other, a byte for each component.
    std::string entries;

    bool operator==(const GJPXPalette &) const = default;
};

// From what one channel of the image is made: a component as it is, or a column of the palette that the component chooses from.
struct GJPXMapping
{
    int component = 0;
    bool usesPalette = false;
    int column = 0;

    bool operator==(const GJPXMapping &) const = default;
};

struct GJPXChannel
{
    int index = 0;

    // 0 for a colour, 1 for opacity, 2 for premultiplied opacity.
    int type = 0;

    // The number of the colour to which it belongs, from 1 on, or 0 for the whole image.
    int association = 0;

    bool operator==(const GJPXChannel &) const = default;
};

struct GJPXHeader
{
    int width = 0;
    int height = 0;
    int components = 0;
    int bitsPerComponent = 8;

    int colorSpace = GJPXColorSpace::Unstated;
    std::string iccProfile;

    // A decoded image has its palette applied already: it has the colours, and their number of components. To encode an image
    // with a palette, give its numbers as one component.
    GJPXPalette palette;
    std::vector<GJPXMapping> mappings;
    std::vector<GJPXChannel> channels;

    // The file's box for the resolution, as it is. Encoding leaves it out.
    std::string resolution;
};

struct GJPXEncodeOptions
{
    // The size to reach, as a fraction of the uncompressed size. Lossless encoding ignores it.
    double rate = 1;

    bool lossless = true;

    // The JPEG 2000 code of the progression order: 0 LRCP, 1 RLCP, 2 RPCL, 3 PCRL, 4 CPRL.
    int progression = 1;

    // The sizes, like `rate`, at which earlier quality layers end, the smallest first.
    std::vector<double> layerRates;

    int resolutionLevels = 6;

    // Where the image and its tiles begin on the reference grid.
    int imageLeft = 0;
    int imageTop = 0;
    int tilesLeft = 0;
    int tilesTop = 0;

    int tileWidth = 256;
    int tileHeight = 256;
    int precinctWidth = 32768;
    int precinctHeight = 32768;
    int codeBlockWidth = 8;
    int codeBlockHeight = 8;

    // Stores three colours as brightness and differences.
    bool transformsColors = true;

    // Markers around the headers of packets, which help readers of damaged data.
    bool marksPacketStarts = false;
    bool marksPacketHeaderEnds = false;

    // The styles of the code blocks.
    bool isLazy = false;
    bool terminatesPasses = false;
    bool hasSegmentationSymbols = false;
    bool isVerticallyCausal = false;
    bool terminatesPredictably = false;
    bool resetsProbabilities = false;
};

// Rows of pixels; samples of more than 8 bits take two bytes, the high one first. Components that are stored smaller are
// enlarged to the image. What cannot be decoded throws InvalidData.
class GJPXDecode : public GFilterStream
{
public:
    explicit GJPXDecode(GSource source) : GFilterStream(std::move(source)) {}
    const GJPXHeader &GetHeader();

protected:
    bool Produce(std::string &out) override;
    void Restart() override { row_ = 0; }

private:
    void Decode();

    std::shared_ptr<const struct GJPXImage> image_;
    GJPXHeader header_;
    int row_ = 0;
};

// Writes a JP2 file with the colour space, or the profile, that the header states.
class GJPXEncode : public GFilterStream
{
public:
    GJPXEncode(GSource source, const GJPXHeader &header, const GJPXEncodeOptions &options = {})
        : GFilterStream(std::move(source)), header_(header), options_(options)
    {
    }

protected:
    bool Produce(std::string &out) override;
    void Restart() override { ended_ = false; }

private:
    GJPXHeader header_;
    GJPXEncodeOptions options_;
    bool ended_ = false;
};
