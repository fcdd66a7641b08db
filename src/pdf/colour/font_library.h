#pragma once

#include "pdf/fonts/font_finder.h"
#include "pdf/objects/value.h"

#include <algorithm>
#include <list>

enum class GOFontKind { None, MultipleMaster, Type3, Type1, TrueType, CompositeCFF, CompositeTrueType };

class GOFontResource;

// Parsed font programs or CMaps by their PDF object, with the failures among them. Of those that nobody else uses, the ten
// most recently used ones stay.
template<class Parsed>
class GOParsedStreamCache
{
public:
    // Returns null when the object has no entry.
    const std::optional<Parsed> *Find(const GAObject &object)
    {
        const auto entry = std::ranges::find_if(entries_, [&object](const Entry &known) { return IsFor(known, object); });
        if (entry == entries_.end())
            return nullptr;
        entries_.splice(entries_.begin(), entries_, entry);
        return &entry->second;
    }

    // Replaces the object's entry when it has one.
    void Insert(const GAObject &object, std::optional<Parsed> parsed)
    {
        constexpr int mostIdle = 10;
        entries_.remove_if([&object](const Entry &known) { return IsFor(known, object); });
        int idle = 0;
        entries_.remove_if(
            [&idle](const Entry &entry) { return entry.second && !entry.second->IsShared() && ++idle > mostIdle; });
        entries_.emplace_front(object, std::move(parsed));
    }

    void PurgeUnused()
    {
        entries_.remove_if([](const Entry &entry) { return !entry.second || !entry.second->IsShared(); });
    }

private:
    using Entry = std::pair<GAObject, std::optional<Parsed>>;

    static bool IsFor(const Entry &entry, const GAObject &object)
    {
        return object.GetType() == GAType::Name ? entry.first == object.GetName() : entry.first.IsSame(object);
    }

    // The most recently used one first.
    std::list<Entry> entries_;
};

// The font programs and CMaps of one document, from its own streams and from a finder.
class GOFontLibrary
{
public:
    // Without a finder nothing is found by name.
    explicit GOFontLibrary(std::shared_ptr<GFFontFinder> finder);

    GOFontKind Classify(const GADict &font) const;

    // Finds a program under its name or one of its aliases. It must have a glyph for the character, unless that is 0.
    std::optional<GFFont> OpenFontProgram(std::string_view name, GOFontKind kind, char32_t character = 0,
                                          const GFDesign &design = {}) const;

    // Throws when the program cannot be read.
    GFFont GetEmbeddedFont(const GAStream &program);

    // Returns the CMap of a name or a stream with those that it builds on. Gives nothing when one of them is missing or broken.
    std::optional<GFCMap> GetCMap(const GAObject &nameOrStream);

    // Notes that the resource uses its program. Beyond 50 such resources, the least recently used one releases its program.
    void Touch(const std::shared_ptr<GOFontResource> &resource);

    // Forgets the programs and CMaps that nobody else uses.
    void PurgeUnused()
    {
        programs_.PurgeUnused();
        cmaps_.PurgeUnused();
    }

private:
    GOFontKind ClassifyComposite(const GADict &font) const;
    GOFontKind ClassifyByName(const std::string &name) const;
    std::optional<GFCMap> GetCMap(const GAObject &nameOrStream, int depth);
    std::optional<GFCMap> ReadCMap(const GAStream &stream, int depth);

    std::shared_ptr<GFFontFinder> finder_;
    GOParsedStreamCache<GFFont> programs_;
    GOParsedStreamCache<GFCMap> cmaps_;

    // The most recently used one first.
    std::list<std::weak_ptr<GOFontResource>> loaded_;
};

// Returns the BaseFont of a font dictionary without its subset prefix.
std::string GetBaseFontName(const GADict &font);
