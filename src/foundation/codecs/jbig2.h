#pragma once

#include "foundation/streams/stream.h"

// One page of black and white pixels, rows padded to whole bytes, black as 0. Globals are the segments that several images
// share. What cannot be decoded throws InvalidData.
class GJBIG2Decode : public GFilterStream
{
public:
    explicit GJBIG2Decode(GSource source, GBytes globals = {}) : GFilterStream(std::move(source)), globals_(std::move(globals)) {}

protected:
    bool Produce(std::string &out) override;
    void Restart() override { ended_ = false; }

private:
    GBytes globals_;
    bool ended_ = false;
};
