#pragma once

#include "foundation/streams/stream.h"

class GASCII85Decode : public GFilterStream
{
public:
    using GFilterStream::GFilterStream;

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    std::uint64_t group_ = 0;
    int digits_ = 0;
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
    int column_ = 0;
    bool ended_ = false;
};
