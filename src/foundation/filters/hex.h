#pragma once

#include "foundation/streams/stream.h"

// Skips white space, ends at ">" or with the data; an odd last digit counts as if a 0 followed. Another byte: 2452.
class GHexDecode : public GFilterStream
{
public:
    using GFilterStream::GFilterStream;

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    bool ended_ = false;
};

class GHexEncode : public GFilterStream
{
public:
    using GFilterStream::GFilterStream;

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    bool ended_ = false;
};
