#pragma once

#include "foundation/streams/stream.h"

class GRunLengthDecode : public GFilterStream
{
public:
    using GFilterStream::GFilterStream;

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    bool ended_ = false;
};

class GRunLengthEncode : public GFilterStream
{
public:
    using GFilterStream::GFilterStream;

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    std::string input_; // what no packet holds yet
    bool ended_ = false;
};
