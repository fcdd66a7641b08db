#pragma once

#include "pdf/splitmerge/options.h"

// Both throw a GSplitMergeException for whatever goes wrong, and touch nothing before their paths are found in order.

// Splits a file into parts of some pages each.
void RunSplit(const GSplitMergeOptions &options);

// Merges the files of a folder into one, in the order of their names.
void RunMerge(const GSplitMergeOptions &options);
