#pragma once

#include <cstdint>

// What the argument blocks of all the engine's libraries have in common.
namespace preflight {

using Int = std::int32_t;

// The first field of every block is its size, by which a library tells versions apart. These numbers are fixed by the interface
// and count every field as four bytes; the pointers are nevertheless those of this machine.
template<Int newestSize, Int generation4Size = newestSize>
struct SizedBlock
{
    static constexpr Int olderSize = generation4Size;

    Int size = newestSize;
};

struct ProcessOptions : SizedBlock<12>
{
    Int limit = 20000000;
    Int reserved = 0;
};

} // namespace preflight
