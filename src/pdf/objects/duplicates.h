#pragma once

#include "pdf/objects/value.h"

#include <unordered_map>

// Which of these indirect objects of one document are equal, everything they refer to included. Pages, page-tree nodes,
// annotations and layers are never equal to another, and neither are the arrays to which they refer.
class GADuplicates
{
public:
    explicit GADuplicates(std::span<const GAObject> objects);

    // Returns the first equal object in the given order, or the number itself when it has no duplicate.
    std::uint32_t GetKept(std::uint32_t number) const;

private:
    std::unordered_map<std::uint32_t, std::uint32_t> kept_;
};
