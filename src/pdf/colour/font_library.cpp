/*
 * Works out the kind of a font dictionary and supplies parsed font programs and CMaps.
 * Classification trusts a known Subtype first, then the dictionary's other keys, then the embedded
 * program, and last what the finder has under the font's name. Embedded programs and CMap streams
 * are decoded within a budget and kept in two caches keyed by PDF object, which is also how a CMap
 * that uses itself is caught. Separately, a list of weak pointers orders the font resources by
 * last use, so that the oldest gives up its program when too many are loaded.
 */
#include "pdf/colour/font_library.h"

#include "pdf/colour/font_resource.h"
#include "pdf/objects/containers.h"
#include "pdf/objects/decode_budget.h"

// A null finder is replaced by a default one, so the other methods use finder_ without checking
// it.
GOFontLibrary::GOFontLibrary(std::shared_ptr<GFFontFinder> finder) : finder_(finder ? finder : std::make_shared<GFFontFinder>())
{
}

// For example, ABCDEF+Helvetica gives Helvetica. A missing BaseFont falls back to a default name
// instead of failing.
std::string GetBaseFontName(const GADict &font)
{
    return StripSubsetPrefix(FindName(font, kNameBaseFont).value_or(GNameAtom()).GetText());
}

// ---- Kinds of fonts

static GOFontKind classifyByProgram(const GADict &descriptor)
{
    // FontFile2 wins over the other keys. A FontFile3 whose Subtype is neither Type1C nor
    // CIDFontType0C gives None, unless there is a FontFile too, and Classify then goes by name.
    if (descriptor.HasKey(kNameFontFile2))
        return GOFontKind::TrueType;
    const GAObject format = descriptor.FindDict(kNameFontFile3).value_or(GADict()).Get(kNameSubtype);
    if (descriptor.HasKey(kNameFontFile) || format == kNameType1C)
        return GOFontKind::Type1;
    return format == kNameCIDFontType0C ? GOFontKind::CompositeCFF : GOFontKind::None;
}

GOFontKind GOFontLibrary::Classify(const GADict &font) const
{
    constexpr std::pair<GNameAtom, GOFontKind> bySubtype[] = {{kNameType1, GOFontKind::Type1},
                                                              {kNameMMType1, GOFontKind::MultipleMaster},
                                                              {kNameType3, GOFontKind::Type3},
                                                              {kNameTrueType, GOFontKind::TrueType}};
    const GAObject subtype = font.Get(kNameSubtype);
    // A Subtype from this table settles the kind at once, even when the descriptor embeds a
    // program of another format.
    for (const auto &[name, kind] : bySubtype)
        if (subtype == name)
            return kind;
    if (subtype != kNameType0 && font.HasKey(kNameCharProcs))
        return GOFontKind::Type3;
    // A font with descendants counts as composite even when its Subtype is missing or unknown.
    if (subtype == kNameType0 || font.HasKey(kNameDescendantFonts))
        return ClassifyComposite(font);
    const GOFontKind kind = classifyByProgram(font.FindDict(kNameFontDescriptor).value_or(GADict()));
    return kind != GOFontKind::None ? kind : ClassifyByName(GetBaseFontName(font));
}

GOFontKind GOFontLibrary::ClassifyComposite(const GADict &font) const
{
    const std::vector<GADict> descendants = GetDicts(font.Get(kNameDescendantFonts));
    // The first descendant alone decides. Without one the subtype is a null object, which matches
    // neither name below, so the finder is asked instead.
    const GAObject subtype = descendants.empty() ? GAObject() : descendants[0].Get(kNameSubtype);
    if (subtype == kNameCIDFontType2)
        return GOFontKind::CompositeTrueType;
    const std::string name = GetBaseFontName(font);
    // The finder is not asked when the subtype is CIDFontType0. Otherwise CFF is tried before
    // TrueType, and is also the answer when neither is found.
    if (subtype == kNameCIDFontType0 || OpenFontProgram(name, GOFontKind::CompositeCFF))
        return GOFontKind::CompositeCFF;
    return OpenFontProgram(name, GOFontKind::CompositeTrueType) ? GOFontKind::CompositeTrueType : GOFontKind::CompositeCFF;
}

GOFontKind GOFontLibrary::ClassifyByName(const std::string &name) const
{
    // A name with Base 14 aliases is Type1 without a search. Other names take the first kind that
    // the finder can open, and Type1 when it opens none.
    if (GetBase14AliasNames(name).empty())
        for (const GOFontKind kind : {GOFontKind::Type1, GOFontKind::MultipleMaster, GOFontKind::TrueType})
            if (OpenFontProgram(name, kind))
                return kind;
    return GOFontKind::Type1;
}

// ---- Programs

std::optional<GFFont> GOFontLibrary::OpenFontProgram(std::string_view name, GOFontKind kind, char32_t character,
                                                     const GFDesign &design) const
{
    // The formats that serve each kind, in the order in which they are tried.
    constexpr std::pair<GOFontKind, GFFontKind> formats[] = {
        {GOFontKind::MultipleMaster, GFFontKind::MultipleMaster},
        {GOFontKind::Type1, GFFontKind::CFF},
        {GOFontKind::Type1, GFFontKind::Type1},
        {GOFontKind::TrueType, GFFontKind::TrueType},
        {GOFontKind::CompositeCFF, GFFontKind::CFF},
        {GOFontKind::CompositeTrueType, GFFontKind::TrueType},
    };
    if (name.empty())
        return std::nullopt;
    std::vector<std::string> names = GetBase14AliasNames(name);
    // The font's own name goes before its aliases, so an exact match wins.
    names.emplace(names.begin(), name);
    // All formats of one name are tried before the next name. The first program found ends the
    // search, even if it lacks the character and the result is therefore empty. None and Type3
    // have no row in the table and find nothing.
    for (const std::string &candidate : names)
        for (const auto &[served, format] : formats)
            if (const auto font = served == kind ? finder_->FindFont(candidate, format, design) : std::nullopt)
                return character == 0 || font->HasGlyphFor(character) ? font : std::nullopt;
    return std::nullopt;
}

static std::string readWithinBudget(const GAStream &stream)
{
    // The budget is set up from the size of the stored data, before decoding, so a small stream
    // cannot claim the allowance of a large one.
    return GADecodeBudget(stream.GetStoredData().Size()).ReadAll(*stream.GetDecodedStream());
}

GFFont GOFontLibrary::GetEmbeddedFont(const GAStream &program)
{
    // The second dereference relies on this cache holding no failures: an entry is inserted below
    // only after the program was parsed.
    if (const auto *known = programs_.Find(program))
        return **known;
    const GFFont font(GBytes(readWithinBudget(program)));
    programs_.Insert(program, font);
    return font;
}

void GOFontLibrary::Touch(const std::shared_ptr<GOFontResource> &resource)
{
    constexpr std::size_t mostLoaded = 50;
    // This drops dead entries together with the resource's earlier place, so that it appears once,
    // at the front.
    loaded_.remove_if([&resource](const auto &entry) { return entry.expired() || entry.lock() == resource; });
    loaded_.push_front(resource);
    if (loaded_.size() > mostLoaded) {
        // The lock gives a resource because expired entries were removed above. With 50 others
        // loaded, a new one makes 51 and the one at the back is released. Since the list grows by
        // at most one here, a single release is enough.
        loaded_.back().lock()->ReleaseFont();
        loaded_.pop_back();
    }
}

// ---- CMaps

std::optional<GFCMap> GOFontLibrary::GetCMap(const GAObject &nameOrStream)
{
    return GetCMap(nameOrStream, 0);
}

std::optional<GFCMap> GOFontLibrary::GetCMap(const GAObject &nameOrStream, int depth)
{
    constexpr int longestChain = 16;
    // The entry found may be empty, which stands for an earlier failure or for a CMap that is
    // still being read.
    if (const auto *known = cmaps_.Find(nameOrStream))
        return *known;
    const bool isName = nameOrStream.GetType() == GAType::Name;
    // Depth 0 to 16 is read and 17 is refused, which bounds a chain of distinct streams that the
    // placeholder below cannot stop.
    if (depth > longestChain || (!isName && nameOrStream.GetType() != GAType::Stream))
        return std::nullopt;
    // A CMap that uses itself finds this entry and fails, instead of being read for ever.
    cmaps_.Insert(nameOrStream, std::nullopt);
    // After an exception the empty placeholder stays, so a broken CMap is not parsed again until
    // PurgeUnused removes it.
    try {
        const auto cmap =
            isName ? finder_->FindCMapWithParents(nameOrStream.GetName().GetText()) : ReadCMap(GAStream(nameOrStream), depth);
        // Insert looks the object up anew, since reading the parents may have reordered or changed
        // the cache.
        cmaps_.Insert(nameOrStream, cmap);
        return cmap;
    } catch (const GException &) {
        return std::nullopt;
    }
}

std::optional<GFCMap> GOFontLibrary::ReadCMap(const GAStream &stream, int depth)
{
    GFCMap cmap(readWithinBudget(stream));
    // UseCMap in the stream's dictionary takes precedence over the name given inside the CMap
    // program.
    GAObject used = stream.GetDict().Get(kNameUseCMap);
    if (used.IsNull() && !cmap.GetUseCMapName().empty())
        used = GNameAtom(cmap.GetUseCMapName());
    if (used.IsNull())
        return cmap;
    // A parent that fails makes this CMap fail too, rather than leaving it without the mappings it
    // builds on.
    const auto parent = GetCMap(used, depth + 1);
    if (!parent)
        return std::nullopt;
    cmap.SetUseCMap(*parent);
    return cmap;
}
