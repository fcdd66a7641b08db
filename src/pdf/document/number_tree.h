#pragma once

#include "pdf/objects/value.h"

#include <map>

std::map<int, GAObject> ReadNumberTree(const GADict &root);                // what cannot be read is left out
void WriteNumberTree(GADict root, const std::map<int, GAObject> &entries); // as one leaf
