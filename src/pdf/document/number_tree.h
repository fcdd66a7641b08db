#pragma once

#include "pdf/objects/value.h"

#include <map>
#include <vector>

// The lists of pairs in a number tree (Nums) or a name tree (Names).
std::vector<GAArray> FindTreeLeaves(const GADict &root, GNameAtom key);

std::map<int, GAObject> ReadNumberTree(const GADict &root);                // what cannot be read is left out
void WriteNumberTree(GADict root, const std::map<int, GAObject> &entries); // as one leaf
