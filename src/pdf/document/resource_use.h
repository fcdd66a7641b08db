#pragma once

#include "pdf/objects/names.h"

#include <memory>
#include <unordered_map>
#include <unordered_set>

class GODocument;

// The names that are used out of resource dictionaries, by the identity of the dictionary.
using GOUsedNames = std::unordered_map<const void *, std::unordered_set<GNameAtom>>;

// Tells which resources some pages of a document use. Many programs write one dictionary with the pictures of all pages, and a
// copy of one page must not carry those of the others. Contents are read only where pages share dictionaries. The document must
// not change while this exists.
class GOResourceUse
{
public:
    explicit GOResourceUse(GODocument &document);
    ~GOResourceUse();

    // Finds what the pages of a run use of the dictionaries that they share with other pages. A dictionary that is not listed is
    // needed whole. None is listed when some contents cannot be read to their end.
    GOUsedNames Find(int first, int count);

private:
    struct Imp;
    std::unique_ptr<Imp> imp_;
};
