#pragma once

#include "pdf/objects/value.h"

#include <unordered_set>

// Tolerant access to arrays and dictionaries, for structures that files often get wrong.

// Returns the elements of an array, and none for any other value.
std::vector<GAObject> GetElements(const GAObject &array);

// Returns those elements of an array that are dictionaries.
std::vector<GADict> GetDicts(const GAObject &array);

// Returns the numbers at the start of an array, up to the first element of another kind.
std::vector<double> GetNumbers(const GAObject &array);
GAArray MakeNumberArray(std::span<const double> numbers);

// Reads an array of six numbers. Any other value gives the identity.
GMatrix GetMatrix(const GAObject &array);

// These give nothing when the entry is missing or of another kind.
std::optional<GNameAtom> FindName(const GADict &dict, GNameAtom key);
std::optional<double> FindNumber(const GADict &dict, GNameAtom key);
std::optional<bool> FindBool(const GADict &dict, GNameAtom key);
std::optional<GAString> FindString(const GADict &dict, GNameAtom key);

enum class GAPlacement { Direct, Indirect };

// These return the entry, after putting an empty one in place of a missing one or of another kind.
GAArray GetOrCreateArray(GADict dict, GNameAtom key, GAPlacement placement = GAPlacement::Direct);
GADict GetOrCreateDict(GADict dict, GNameAtom key, GAPlacement placement = GAPlacement::Direct);

// The objects of one document that a walk has entered. It ends loops, and trees that list a branch more than once.
class GAVisitedSet
{
public:
    // Returns false for an indirect object that was entered before. A direct one can be reached in one way only.
    bool Enter(const GAObject &object) { return !object.IsIndirect() || numbers_.insert(object.GetObjectNumber()).second; }

private:
    std::unordered_set<std::uint32_t> numbers_;
};
