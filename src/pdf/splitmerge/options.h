#pragma once

#include "foundation/files/path_name.h"

#include <span>

enum class GOperation { Unknown, Split, Merge };

struct GSplitMergeOptions
{
    bool verbose = false;
    GOperation operation = GOperation::Unknown;
    GPathName inPath, outPath; // empty when missing or relative
    int pagesPerFile = 0;
    std::string prefix, suffix;
};

// The words behind the program's name, as the shell gives them. Never fails: what it doesn't understand it says, and the
// operation then lacks it.
GSplitMergeOptions ParseCommandLine(std::span<const std::string> words);
std::string_view GetUsage();
