/*
 * Collects the named destinations of a document into one map when it is constructed, from the
 * catalog's plain dictionary first and then from its name tree. Later changes to the document do
 * not reach the map, so the owner has to build a new one.
 */
#include "pdf/document/destinations.h"

#include "pdf/document/number_tree.h"

GODestinations::GODestinations(const GADoc &document)
{
    if (const auto old = document.GetRoot().FindDict(kNameDests)) {
        GNameAtom name;
        GAObject value;
        for (GADictIterator entries(*old); entries.Next(name, value);)
            Add(name.GetText(), value);
    }
    if (const auto names = document.GetRoot().FindDict(kNameNames))
        if (const auto tree = names->FindDict(kNameDests))
            ReadTree(*tree);
}

void GODestinations::ReadTree(const GADict &root)
{
    for (const GAArray &pairs : FindTreeLeaves(root, kNameNames))
        for (int i = 0; i + 1 < pairs.GetCount(); i += 2)
            if (const GAObject name = pairs.Get(i); name.GetType() == GAType::String)
                Add(GAString(name).GetBytes(), pairs.Get(i + 1));
}

void GODestinations::Add(std::string_view name, const GAObject &value)
{
    // A destination may be wrapped in a dictionary, with the array under D. Anything that yields
    // no array is dropped.
    const GAObject array = value.IsDict() ? GADict(value).Get(kNameD) : value;
    if (array.IsArray())
        byName_.emplace(name, GAArray(array));
}

std::optional<GAArray> GODestinations::Find(const GAObject &destination) const
{
    if (destination.IsArray())
        return GAArray(destination);
    // Strings and names are looked up in the same map, so the name /Intro and the string (Intro)
    // lead to the same place.
    std::string name;
    if (destination.GetType() == GAType::String)
        name = GAString(destination).GetBytes();
    else if (destination.GetType() == GAType::Name)
        name = destination.GetName().GetText();
    const auto found = byName_.find(name);
    return found != byName_.end() ? std::optional(found->second) : std::nullopt;
}
