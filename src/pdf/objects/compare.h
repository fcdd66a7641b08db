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
