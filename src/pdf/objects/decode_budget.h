#pragma once

#include "foundation/streams/stream.h"
#include "pdf/objects/value.h"

#include <algorithm>

class GAParser;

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

// Limits how many bytes are parsed into objects. Each byte of a sound file belongs to one object, and a few are parsed again in a
// repair. In a file that is made to harm, many objects begin at the same place or lie inside each other.
class GAParseBudget
{
public:
    explicit GAParseBudget(std::uint64_t bytes) : left_(allowance + parsesOfEachByte * bytes) {}

    // Parses the object at the parser's position. Throws ParserError when the budget is spent.
    GAObject Parse(GAParser &parser);

private:
    static constexpr std::uint64_t allowance = 64 * 1024;
    static constexpr std::uint64_t parsesOfEachByte = 4;

    void Spend(std::uint64_t bytes) { left_ -= std::min(left_, bytes); }

    std::uint64_t left_;
};
