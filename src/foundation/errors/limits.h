#pragma once

#include <cstdint>

// What a file may cost at most. One set for the whole program.
struct GLimits
{
    int nesting = 1000;                       // containers inside one object, page tree, outline, fields, forms
    std::uint32_t objectNumber = 8'388'607;   // greater numbers are refused on reading and on creation
    std::uint64_t decodedStream = 256u << 20; // one object, cross-reference, metadata, CMap or font stream
    std::uint64_t imageData = 4ull << 30;     // one decoded image
    int filters = 16;                         // per stream
    int revisions = 10'000;                   // cross-reference sections of a chain
    std::uint64_t scriptSteps = 50'000'000;   // one font program, one charstring run
    std::uint64_t scriptMemory = 256u << 20;
    int labelLength = 1000; // characters of one page label

    static const GLimits &Get() noexcept;
    static void Set(const GLimits &limits) noexcept; // once, at the program's start
};
