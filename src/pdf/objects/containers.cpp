/*
 * Reads arrays and dictionary entries by testing the type first, so that a wrong value gives an
 * empty result. The array readers build on GetElements. The GetOrCreate functions take the
 * dictionary by value, but the handle shares its contents, so the caller's dictionary changes.
 */
#include "pdf/objects/containers.h"

#include "pdf/objects/document.h"

std::vector<GAObject> GetElements(const GAObject &array)
{
    std::vector<GAObject> elements;
    for (int i = 0; array.IsArray() && i < GAArray(array).GetCount(); ++i)
        elements.push_back(GAArray(array).Get(i));
    return elements;
}

std::vector<GADict> GetDicts(const GAObject &array)
{
    std::vector<GADict> dicts;
    // Other elements are dropped, so a position in the result may differ from that in the array.
    for (const GAObject &element : GetElements(array))
        if (element.IsDict())
            dicts.emplace_back(element);
    return dicts;
}

std::vector<double> GetNumbers(const GAObject &array)
{
    std::vector<double> numbers;
    for (const GAObject &element : GetElements(array)) {
        // Stopping instead of skipping keeps each number at its own index: [1 2 /X 4] gives 1 and
        // 2, and 4 does not slip into third place.
        if (element.GetType() != GAType::Number)
            break;
        numbers.push_back(element.GetReal());
    }
    return numbers;
}

GAArray MakeNumberArray(std::span<const double> numbers)
{
    GAArray array;
    for (const double number : numbers)
        array.Append(number);
    return array;
}

GMatrix GetMatrix(const GAObject &array)
{
    const std::vector<double> numbers = GetNumbers(array);
    // Counts the leading numbers, so [1 0 0 1 5 /X] has five and gives the identity, as do seven
    // numbers.
    if (numbers.size() != 6)
        return {};
    return {numbers[0], numbers[1], numbers[2], numbers[3], numbers[4], numbers[5]};
}

std::optional<GNameAtom> FindName(const GADict &dict, GNameAtom key)
{
    const GAObject value = dict.Get(key);
    return value.GetType() == GAType::Name ? std::optional(value.GetName()) : std::nullopt;
}

std::optional<double> FindNumber(const GADict &dict, GNameAtom key)
{
    const GAObject value = dict.Get(key);
    return value.GetType() == GAType::Number ? std::optional(value.GetReal()) : std::nullopt;
}

std::optional<bool> FindBool(const GADict &dict, GNameAtom key)
{
    const GAObject value = dict.Get(key);
    return value.GetType() == GAType::Bool ? std::optional(value.AsBool()) : std::nullopt;
}

std::optional<GAString> FindString(const GADict &dict, GNameAtom key)
{
    const GAObject value = dict.Get(key);
    return value.GetType() == GAType::String ? std::optional(GAString(value)) : std::nullopt;
}

// Indirect placement needs a dictionary that belongs to a document, because the new object is
// added there.
static void putNewEntry(GADict &dict, GNameAtom key, const GAObject &value, GAPlacement placement)
{
    dict.Put(key, placement == GAPlacement::Indirect ? dict.GetDocument().AddIndirect(value) : value);
}

GAArray GetOrCreateArray(GADict dict, GNameAtom key, GAPlacement placement)
{
    if (!dict.Get(key).IsArray())
        putNewEntry(dict, key, GAArray(), placement);
    // Reads the entry back, so the caller gets the array that the dictionary holds, be it old or
    // new, and can fill it in place.
    return dict.GetArray(key);
}

GADict GetOrCreateDict(GADict dict, GNameAtom key, GAPlacement placement)
{
    if (!dict.Get(key).IsDict())
        putNewEntry(dict, key, GADict(), placement);
    return dict.GetDict(key);
}
