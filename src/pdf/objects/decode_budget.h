#pragma once

#include "foundation/streams/stream.h"

// Limits what is decoded for one purpose, such as all object streams of a file, in proportion to the bytes that are stored. It is
// a defence against decompression bombs; sound files stay far below it. Exceeding it throws InvalidData.
class GADecodeBudget
{
public:
    explicit GADecodeBudget(std::uint64_t storedBytes = 0) { Extend(storedBytes); }

    // Lets the budget grow by what these stored bytes may decode to.
    void Extend(std::uint64_t storedBytes) { left_ += bytesPerStoredByte * storedBytes; }

    std::string ReadAll(GInStream &source);

private:
    static constexpr std::uint64_t allowance = 4u << 20;
    static constexpr std::uint64_t bytesPerStoredByte = 50;

    std::uint64_t left_ = allowance;
};
