#pragma once

#include "foundation/streams/stream.h"

// White space is skipped; the data end at "~>" or with their source. Another byte throws InvalidData; a lone last digit throws
// UnexpectedEnd.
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
    // The bytes that do not fill a group yet.
    std::string input_;

    bool ended_ = false;
};
