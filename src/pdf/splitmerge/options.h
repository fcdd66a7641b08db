#pragma once

#include "foundation/files/path_name.h"

#include <span>

enum class GOperation { Unknown, Split, Merge };

struct GSplitMergeOptions
{
    bool verbose = false;
    GOperation operation = GOperation::Unknown;

    // A path is empty when it is missing or relative.
    GPathName inPath;
    GPathName outPath;

    int pagesPerFile = 0;
    std::string prefix;
    std::string suffix;
};

// The words behind the program's name, as the shell gives them. Never fails: what it doesn't understand it says, and the
// operation then lacks it.
GSplitMergeOptions ParseCommandLine(std::span<const std::string> words);
std::string_view GetUsage();

enum class GPathKind { Missing, File, Folder };

// A path that the system does not let us look at counts as missing.
GPathKind FindPathKind(const GPathName &path);
