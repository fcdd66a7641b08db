#pragma once

#include "pdf/objects/value.h"

struct GAEquivalence
{
    std::vector<GNameAtom> ignoredKeys;

    // Streams whose stored bytes differ are decoded and compared again.
    bool decodeStreams = true;
};

// References are followed, and a value may refer to itself. The order of entries does not count.
bool IsEquivalent(const GAObject &a, const GAObject &b, const GAEquivalence &rules = {});

// Compares two nulls, booleans, numbers, names or strings of the same type.
bool AreScalarsEqual(const GAObject &a, const GAObject &b);

// Returns a hash of a value and of what it holds, so many containers deep. Equal values have the same one, except that equal
// streams may be stored differently. The order of entries does not count.
std::uint32_t Hash(const GAObject &object, int depth = 4);
