/*
 * Adds an empty item in a given language to the language lists of an XMP packet, and takes such
 * items out again. Both functions work on the text without parsing the XML, copying what they pass
 * into a new string. They share makeEmptyItem, so the removal looks for exactly the text that was
 * added.
 */
#include "foundation/metadata/xmp_languages.h"

#include <algorithm>

static std::string makeEmptyItem(std::string_view language)
{
    return "<rdf:li xml:lang=\"" + std::string(language) + "\"/>";
}

static int countOccurrences(std::string_view text, std::string_view word)
{
    int count = 0;
    for (std::size_t found = text.find(word); found != text.npos; found = text.find(word, found + word.size()))
        ++count;
    return count;
}

static bool needsThirdItem(std::string_view items, const std::string &language)
{
    const bool hasLanguage = items.find('"' + language + '"') != items.npos || items.find('\'' + language + '\'') != items.npos;
    // Only a list of exactly two items, each language mark counted, gets a third, and not if the
    // language is already there in either kind of quotes.
    return countOccurrences(items, "<rdf:li") == 2 && countOccurrences(items, "xml:lang") == 2 && !hasLanguage;
}

std::string AddThirdItems(std::string_view packet, std::string_view language, std::size_t most)
{
    constexpr std::string_view listEnd = "</rdf:Alt>";
    std::string result;
    std::size_t added = 0;
    for (std::size_t end = packet.find(listEnd); end != packet.npos && added < most; end = packet.find(listEnd)) {
        const std::string_view before = packet.substr(0, end);
        // Without a list start, rfind gives npos and the minimum leaves `items` empty, so nothing
        // is added.
        const std::string_view items = before.substr(std::min(before.rfind("<rdf:Alt"), end));
        result += before;
        if (needsThirdItem(items, std::string(language))) {
            result += makeEmptyItem(language);
            ++added;
        }
        result += listEnd;
        packet.remove_prefix(end + listEnd.size());
    }
    return result += packet;
}

std::string RemoveThirdItems(std::string_view packet, std::string_view language)
{
    // Items with content or written in another way do not match and stay.
    const std::string item = makeEmptyItem(language);
    std::string result;
    for (std::size_t found = packet.find(item); found != packet.npos; found = packet.find(item)) {
        result += packet.substr(0, found);
        packet.remove_prefix(found + item.size());
    }
    return result += packet;
}
