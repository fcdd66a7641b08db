#pragma once

#include "pdf/objects/value.h"

struct GAEquivalence
{
    std::vector<GNameAtom> ignoredKeys;
    bool decodeStreams = true; // streams whose stored bytes differ may still hold the same data
};

// References are followed, and a value may refer to itself. The order of entries does not count.
bool IsEquivalent(const GAObject &a, const GAObject &b, const GAEquivalence &rules = {});

bool AreScalarsEqual(const GAObject &a, const GAObject &b); // of the same type: null, booleans, numbers, names, strings
