#pragma once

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

// Prefix and suffix may hold tags: [Index], [LastIndex], [Label], [LastLabel] and [Total].
std::string BuildSplitFileName(const std::string &baseName, const std::string &prefix, const std::string &suffix,
                               const GPartNumbers &numbers);

// Keeps parts of one run from taking the same name.
class GPartNames
{
public:
    std::string MakeUnique(const std::string &name, const GPartNumbers &numbers);

private:
    std::set<std::string> taken_;
};
