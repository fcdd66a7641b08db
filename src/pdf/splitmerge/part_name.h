#pragma once

#include "foundation/files/path_name.h"

#include <set>
#include <string>

// The pages of one part, counted from 1, and the labels of its first and its last page.
struct GPartNumbers
{
    int index;
    int lastIndex;
    int total;
    std::string label;
    std::string lastLabel;
};

// Prefix and suffix may hold tags: [Index], [LastIndex], [Label], [LastLabel] and [Total]. What is too long for a file
// system loses its end: the base name first, and then a long label.
std::string BuildSplitFileName(const std::string &baseName, const std::string &prefix, const std::string &suffix,
                               const GPartNumbers &numbers);

// Keeps parts of one run from taking the same name, also on a disk that takes "a.pdf" and "A.pdf" for one.
class GPartNames
{
public:
    explicit GPartNames(GPathName folder) : folder_(std::move(folder)) {}

    // Returns the path for a part, whose name may get the number of its first page.
    GPathName MakeUnique(const std::string &name, const GPartNumbers &numbers);

private:
    bool Take(const std::string &name);

    GPathName folder_;
    std::set<std::string> taken_;
};
