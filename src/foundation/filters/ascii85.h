#pragma once

#include "foundation/streams/stream.h"

// White space is skipped; the data end at "~>" or with their source. Another byte: 2452; a lone last digit: 2453.
class GASCII85Decode : public GFilterStream
{
public:
    using GFilterStream::GFilterStream;

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    bool ended_ = false;
};

class GASCII85Encode : public GFilterStream
{
public:
    using GFilterStream::GFilterStream;

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    std::string input_; // less than a group
    bool ended_ = false;
};
