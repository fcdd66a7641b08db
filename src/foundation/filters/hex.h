#pragma once

#include "foundation/streams/stream.h"

// Returns the value of a hexadecimal digit, or -1 for any other byte.
constexpr int HexDigitValue(int byte) noexcept
{
    if (byte >= '0' && byte <= '9')
        return byte - '0';
    const int letter = byte | 0x20;
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

// Skips white space, ends at ">" or with the data; an odd last digit counts as if a 0 followed. Another byte throws InvalidData.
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
