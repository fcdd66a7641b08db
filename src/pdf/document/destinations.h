#pragma once

#include "pdf/objects/document.h"

#include <string>
#include <unordered_map>

// Where the names of a document lead: arrays whose first element is a page.
class GODestinations
{
public:
    explicit GODestinations(const GADoc &document);

    // Resolves a destination that is given as an array, a string or a name.
    std::optional<GAArray> Find(const GAObject &destination) const;

private:
    void ReadTree(const GADict &root);
    void Add(std::string_view name, const GAObject &value);

    std::unordered_map<std::string, GAArray> byName_;
};
