#pragma once

#include "foundation/streams/stream.h"

// Packed samples of 1, 2 or 4 bits become one byte each, unscaled; longer ones pass as they are.
class GBitExpander : public GFilterStream
{
public:
    GBitExpander(GSource source, int bits) : GFilterStream(std::move(source)), bits_(bits) {}

protected:
    bool Produce(std::string &out) override;

private:
    int bits_;
};

// The same for the rows of an image, whose padding is dropped.
class GImageBitExpander : public GFilterStream
{
public:
    GImageBitExpander(GSource source, int width, int components, int bits);

protected:
    bool Produce(std::string &out) override;

private:
    std::uint64_t rowBits_;
    int bits_;
    std::string row_;
};

// Rows that hold all samples of one component after the other become pixels. Samples of two bytes come low byte first and
// leave high byte first. A single component passes as it is.
class GInterleavedInStream : public GFilterStream
{
public:
    GInterleavedInStream(GSource source, int components, int componentRowBytes, int sampleBytes);

protected:
    bool Produce(std::string &out) override;

private:
    std::size_t components_;
    std::size_t rowBytes_;
    std::size_t sampleBytes_;
    std::string row_;
};
