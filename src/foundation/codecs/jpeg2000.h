#pragma once

#include "foundation/streams/stream.h"

struct GJPXHeader
{
    int width = 0, height = 0, components = -1, bitsPerComponent = 8, colorSpace = -1;
    std::string iccProfile;
};

struct GJPXEncodeOptions
{
    double rate = 1;
    bool lossless = true;
    int progression = 1, resolutionLevels = 6, tileSize = 256, precinctSize = 32768, codeBlockSize = 8;
};

// Samples of more than 8 bits take two bytes, the high one first.
class GJPXDecode : public GFilterStream
{
public:
    explicit GJPXDecode(GSource source);
    ~GJPXDecode() override;
    const GJPXHeader &GetHeader();

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    struct Imp;
    std::unique_ptr<Imp> imp_;
};

class GJPXEncode : public GFilterStream
{
public:
    GJPXEncode(GSource source, const GJPXHeader &header, const GJPXEncodeOptions &options = {});
    ~GJPXEncode() override;

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    struct Imp;
    std::unique_ptr<Imp> imp_;
};
