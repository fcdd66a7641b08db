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

// True when the data can be decoded to their end and match their checksum.
bool IsIntactFlate(std::string_view data);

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

// Compresses a whole buffer, which is quicker than the stream.
std::string Deflate(std::string_view data);
