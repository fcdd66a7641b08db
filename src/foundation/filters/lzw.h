#pragma once

#include "foundation/streams/stream.h"

#include <array>

// There is no encoder: Flate is written instead. Early change 1: codes grow one entry sooner, as nearly all files have it.
class GLZWDecode : public GFilterStream
{
public:
    explicit GLZWDecode(GSource source, int earlyChange = 1);

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    struct Entry // the string of `prefix` and one byte more
    {
        std::uint16_t prefix, length;
        char first, last;
    };
    int TakeCode();
    void Clear();
    void AddEntry(char last);
    void AppendString(int code, std::string &out) const;

    std::array<Entry, 4096> table_;
    std::uint32_t window_ = 0;
    int earlyChange_, windowBits_ = 0, width_ = 9, next_ = 258, previous_ = -1;
    bool ended_ = false;
};
