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
    // Stands for the string of `prefix` followed by one more byte.
    struct Entry
    {
        std::uint16_t prefix;
        std::uint16_t length;
        char first;
        char last;
    };
    int TakeCode();
    void Clear();
    void AddEntry(char last);
    void AppendString(int code, std::string &out) const;

    std::array<Entry, 4096> table_;
    std::uint32_t window_ = 0;
    int earlyChange_;
    int windowBits_ = 0;
    int width_ = 9;
    int next_ = 258;
    int previous_ = -1;
    bool ended_ = false;
};
