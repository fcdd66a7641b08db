#pragma once

#include "pdf/splitmerge/options.h"

// Both throw a GSplitMergeException for whatever goes wrong, and touch nothing before their paths are found in order.

void RunSplit(const GSplitMergeOptions &options); // a file into parts of some pages each
void RunMerge(const GSplitMergeOptions &options); // a folder of files into one, by name
