#pragma once

#include "foundation/streams/stream.h"

#include <array>

// There is no encoder, since Flate is written instead. With an early change of 1, which nearly all files have, codes become
// longer one entry sooner.
class GLZWDecode : public GFilterStream
{
public:
    explicit GLZWDecode(GSource source, int earlyChange = 1);

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    static constexpr int kFirstFree = 258;
    static constexpr int kTableSize = 4096;
    static constexpr int kShortestCode = 9;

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

    std::array<Entry, kTableSize> table_;
    std::uint32_t window_ = 0;
    int earlyChange_;
    int windowBits_ = 0;
    int width_ = kShortestCode;
    int next_ = kFirstFree;
    int previous_ = -1;
    bool ended_ = false;
};
