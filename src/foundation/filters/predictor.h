#pragma once

#include "foundation/streams/stream.h"

// The values of the entry Predictor. All from FirstPNG to BestPNG are decoded alike. BestPNG chooses for each row when encoding.
namespace GPredictor {
enum : int { None = 1, TIFF = 2, FirstPNG = 10, BestPNG = 15 };
}

// Rows of samples, packed, each row padded to whole bytes.
struct GRowShape
{
    int columns = 1;
    int colors = 1;
    int bitsPerComponent = 8;

    // Throws InvalidData for a shape that no image can have.
    std::size_t GetRowBytes() const;

    // Returns the bytes of one pixel, at least 1.
    std::size_t GetPixelBytes() const;
};

// Every row names its own predictor, 0 to 4, whatever the stream's dictionary says. An incomplete last row is decoded as
// far as it goes.
class GPNGDecode : public GFilterStream
{
public:
    GPNGDecode(GSource source, GRowShape shape);

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    std::size_t rowBytes_;
    std::size_t pixelBytes_;
    std::string row_;
    std::string above_;
};

// Uses one predictor for all rows, or chooses one for each row.
class GPNGEncode : public GFilterStream
{
public:
    GPNGEncode(GSource source, GRowShape shape, int predictor = GPredictor::BestPNG);

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    std::size_t rowBytes_;
    std::size_t pixelBytes_;
    int predictor_;
    std::string row_;
    std::string above_;
};

// TIFF predictor 2: every sample is kept as its difference from the one to its left, modulo its width.
class GTIFFPred2Decode : public GFilterStream
{
public:
    GTIFFPred2Decode(GSource source, GRowShape shape);

protected:
    bool Produce(std::string &out) override;

private:
    GRowShape shape_;
    std::size_t rowBytes_;
    std::string row_;
};

class GTIFFPred2Encode : public GFilterStream
{
public:
    GTIFFPred2Encode(GSource source, GRowShape shape);

protected:
    bool Produce(std::string &out) override;

private:
    GRowShape shape_;
    std::size_t rowBytes_;
    std::string row_;
};
