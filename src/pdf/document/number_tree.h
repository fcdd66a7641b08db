#pragma once

#include "pdf/objects/value.h"

#include <map>
#include <vector>

// The lists of pairs in a number tree (Nums) or a name tree (Names).
std::vector<GAArray> FindTreeLeaves(const GADict &root, GNameAtom key);

// Reads all entries. Unreadable ones are left out.
std::map<int, GAObject> ReadNumberTree(const GADict &root);

// Writes the entries below the root, which belongs to a document. No node holds more than a hundred of them.
void WriteNumberTree(GADict root, const std::map<int, GAObject> &entries);
