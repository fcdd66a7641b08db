#pragma once

#include <cstddef>

// The numbers by which an Encrypt dictionary says how its document is encrypted.

// V, the algorithm.
namespace GAEncryptionVersion {
enum { ShortRC4 = 1, LongRC4 = 2, CryptFilters = 4, LongKey = 5 };
}

// R, the rules for keys and passwords. Each one includes what those before it changed.
namespace GAEncryptionRevision {
enum { First = 2, RepeatedDigests = 3, CryptFilters = 4, LongKey = 5, HardenedLongKey = 6 };
}

// The bits of P that grant something, counted from 1.
namespace GAPermissionBit {
enum {
    Print = 3,
    Change = 4,
    Copy = 5,
    Annotate = 6,
    FillInForms = 9,
    Accessibility = 10,
    Assemble = 11,
    PrintHighResolution = 12,
};
}

// In bytes. The keys of version 5 have a length of their own.
inline constexpr std::size_t shortKeyLength = 5;
inline constexpr std::size_t longestKeyLength = 16;
