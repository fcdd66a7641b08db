#pragma once

#include <cstdint>

// What a file may cost at most. One set for the whole program.
struct GLimits
{
    // The depth of containers inside one object, and of the page tree, the outline, fields and forms.
    int nesting = 1000;

    // Greater object numbers are refused on reading and on creation.
    std::uint32_t objectNumber = 8'388'607;

    // How many more pages a file may list than it has objects. Some list one page several times.
    std::uint32_t repeatedPages = 50'000;

    // The decoded size of one object, cross-reference, metadata, CMap or font stream.
    std::uint64_t decodedStream = 256u << 20;

    // The decoded size of one image.
    std::uint64_t imageData = 4ull << 30;

    // The number of filters of one stream.
    int filters = 16;

    // The number of cross-reference sections of one file.
    int revisions = 10'000;

    // The steps that one font program or one charstring may take. These take half a second. A font program needs two steps for
    // each of its bytes.
    std::uint64_t scriptSteps = 20'000'000;

    // The bytes that one font program may take. It needs six for each of its own.
    std::uint64_t scriptMemory = 64u << 20;

    // The length of one page label.
    int labelLength = 1000;

    static const GLimits &Get() noexcept;

    // Replaces the limits. Call it once, at the program's start.
    static void Set(const GLimits &limits) noexcept;
};
