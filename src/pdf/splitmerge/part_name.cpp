/*
 * Builds the file name of one part from prefix, base name and suffix, and finds it a path that is
 * still free. BuildSplitFileName() fills in the tags and cuts the name to length; MakeUnique()
 * takes the result and appends page numbers until Take() accepts it. The set of taken names tells
 * "a.pdf" from "A.pdf" and just a look at the disk may find them equal, so a part has to be saved
 * before the next name is asked for.
 */
#include "pdf/splitmerge/part_name.h"

#include "pdf/splitmerge/options.h"

#include <algorithm>

static std::string padded(int number, int total)
{
    const std::string digits = std::to_string(number);
    const std::size_t width = std::to_string(total).size();
    // Page 7 of 120 gives "007", so that names sort in page order.
    return digits.size() < width ? std::string(width - digits.size(), '0') + digits : digits;
}

static void replaceAll(std::string &text, std::string_view tag, const std::string &value)
{
    // The search goes on behind the inserted value, so a value that holds its own tag cannot keep
    // the loop running.
    for (std::size_t found = text.find(tag); found != text.npos; found = text.find(tag, found + value.size()))
        text.replace(found, tag.size(), value);
}

static std::string replaceTags(std::string text, const GPartNumbers &numbers)
{
    replaceAll(text, "[Index]", padded(numbers.index, numbers.total));
    replaceAll(text, "[LastIndex]", padded(numbers.lastIndex, numbers.total));
    replaceAll(text, "[Label]", numbers.label);
    replaceAll(text, "[LastLabel]", numbers.lastLabel);
    replaceAll(text, "[Total]", std::to_string(numbers.total));
    return text;
}

static constexpr char extension[] = ".pdf";
static constexpr std::size_t longestStem = 255 - (sizeof extension - 1); // On all usual file systems.

// Cuts off what is too long, but no character in two.
static std::string shortened(const std::string &text, std::size_t length)
{
    // In UTF-8, bytes of the form 10xxxxxx continue a character; a cut before one moves back to
    // the character's first byte.
    const auto isWithinCharacter = [&text](std::size_t at) { return (text[at] & 0xC0) == 0x80; };
    while (length > 0 && length < text.size() && isWithinCharacter(length))
        --length;
    return text.substr(0, length);
}

std::string BuildSplitFileName(const std::string &baseName, const std::string &prefix, const std::string &suffix,
                               const GPartNumbers &numbers)
{
    const std::string front = replaceTags(prefix, numbers) + baseName;
    // At most 251 bytes, so the subtraction below cannot wrap around.
    const std::string back = shortened(replaceTags(suffix, numbers), longestStem); // Labels may be of any length.
    return GPathName::ReplaceIllegalFileNameChars(shortened(front, longestStem - back.size()) + back + extension, '#');
}

bool GPartNames::Take(const std::string &name)
{
    return taken_.insert(name).second && FindPathKind(folder_.Join(name)) == GPathKind::Missing;
}

GPathName GPartNames::MakeUnique(const std::string &name, const GPartNumbers &numbers)
{
    if (Take(name))
        return folder_.Join(name);
    constexpr std::size_t roomForNumbers = 15; // Where "name_1" is taken, too, the next one is "name_1_1".
    const std::string stem = name.substr(0, name.rfind(extension));
    std::string other = shortened(stem, longestStem - roomForNumbers);
    do
        other.append("_").append(padded(numbers.index, numbers.total));
    while (!Take(other + extension));
    return folder_.Join(other + extension);
}
