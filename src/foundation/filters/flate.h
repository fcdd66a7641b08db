#pragma once

#include "foundation/streams/stream.h"

// Damage behind the first decoded byte ends the data quietly; data that give nothing at all throw BadCompressedData.
class GFlateDecode : public GFilterStream
{
public:
    explicit GFlateDecode(GSource source);
    ~GFlateDecode() override;

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    struct Imp;
    std::unique_ptr<Imp> imp_;
};

// Level 6. Empty data encode to nothing.
class GFlateEncode : public GFilterStream
{
public:
    explicit GFlateEncode(GSource source);
    ~GFlateEncode() override;

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    struct Imp;
    std::unique_ptr<Imp> imp_;
};

// Whole buffers: quicker than the streams. Inflate gives what a cut stream still holds; a result beyond the limit throws
// InvalidData.
std::string Inflate(std::string_view data, std::uint64_t limit);
std::string Deflate(std::string_view data);
