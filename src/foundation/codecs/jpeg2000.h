#pragma once

#include "foundation/streams/stream.h"

// The numbers by which JPEG 2000 names colour spaces, and two of our own.
namespace GJPXColorSpace {
enum : int { Unstated = -1, FromProfile = 0, CMYK = 12, Lab = 14, SRGB = 16, Gray = 17, SYCC = 18, EYCC = 24 };
}

struct GJPXHeader
{
    int width = 0;
    int height = 0;
    int components = 0;
    int bitsPerComponent = 8;

    int colorSpace = GJPXColorSpace::Unstated;
    std::string iccProfile;
};

struct GJPXEncodeOptions
{
    // The size to reach, as a fraction of the uncompressed size. Lossless encoding ignores it.
    double rate = 1;

    bool lossless = true;

    // The JPEG 2000 code of the progression order: 0 LRCP, 1 RLCP, 2 RPCL, 3 PCRL, 4 CPRL.
    int progression = 1;

    int resolutionLevels = 6;
    int tileSize = 256;
    int precinctSize = 32768;
    int codeBlockSize = 8;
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
