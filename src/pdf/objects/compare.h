#pragma once

#include "pdf/objects/value.h"

#include <unordered_map>

struct GAEquivalence
{
    std::vector<GNameAtom> ignoredKeys;
    bool decodeStreams = true; // streams whose stored bytes differ may still hold the same data
};

// References are followed, and a value may refer to itself. The order of entries does not count.
bool IsEquivalent(const GAObject &a, const GAObject &b, const GAEquivalence &rules = {});

// Which of these indirect objects of one document are equal, everything they refer to included. Pages, page-tree nodes,
// annotations and layers are never equal to another.
class GADuplicates
{
public:
    explicit GADuplicates(std::span<const GAObject> objects);
    std::uint32_t GetKept(std::uint32_t number) const; // the first of its kind in the order given; itself when alone

private:
    std::unordered_map<std::uint32_t, std::uint32_t> kept_;
};
