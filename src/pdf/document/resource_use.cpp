#include "pdf/document/resource_use.h"

#include "foundation/filters/flate.h"
#include "pdf/document/content_lexer.h"
#include "pdf/document/document.h"
#include "pdf/document/view_mode.h"
#include "pdf/objects/containers.h"
#include "pdf/objects/decode_budget.h"
#include "pdf/objects/filter.h"
#include "pdf/objects/parser.h"

#include <algorithm>

// A drawing is whatever has operators and may have resources for them: a form, a pattern, an appearance, or a font whose glyphs
// are drawn by operators.
using Drawings = std::vector<GAObject>;
using ResourceNames = std::unordered_set<GNameAtom>;

// ---- Finding the drawings

static bool isType3(const GAObject &font)
{
    return font.IsDict() && GADict(font).Get(kNameSubtype) == kNameType3;
}

// A graphics state may hold a soft mask, and a font with its size.
static void addDrawingsOfState(const GADict &state, Drawings &drawings)
{
    if (const auto mask = state.FindDict(kNameSMask); mask && mask->Get(kNameG).GetType() == GAType::Stream)
        drawings.push_back(mask->Get(kNameG));
    if (const auto font = state.FindArray(kNameFont); font && isType3(font->Get(0)))
        drawings.push_back(font->Get(0));
}

// Adds the drawings to which a resource leads directly.
static void addDrawingsOf(const GAObject &resource, Drawings &drawings)
{
    constexpr int tilingPattern = 1;
    if (resource.GetType() == GAType::Stream) {
        const GADict dict(resource);
        if (dict.Get(kNameSubtype) == kNameForm || dict.FindInteger(kNamePatternType) == tilingPattern)
            drawings.push_back(resource);
    } else if (isType3(resource)) {
        drawings.push_back(resource);
    } else if (resource.IsDict()) {
        addDrawingsOfState(GADict(resource), drawings);
        // A pattern that is a shading has a graphics state of its own.
        if (const auto state = GADict(resource).FindDict(kNameExtGState))
            addDrawingsOfState(*state, drawings);
    }
}

static void addStreams(const GAObject &holder, int depth, Drawings &drawings)
{
    if (holder.GetType() == GAType::Stream)
        drawings.push_back(holder);
    if (!holder.IsDict() || depth == 0)
        return;
    GNameAtom key;
    GAObject value;
    for (GADictIterator entries{GADict(holder)}; entries.Next(key, value);)
        addStreams(value, depth - 1, drawings);
}

// The appearances of annotations, and the icons of buttons.
static Drawings getAppearances(const GADict &page)
{
    Drawings drawings;
    for (const GADict &annotation : GetDicts(page.Get(kNameAnnots))) {
        addStreams(annotation.Get(kNameAP), 2, drawings);
        addStreams(annotation.Get(kNameMK), 1, drawings);
    }
    return drawings;
}

// ---- Reading the names in contents

namespace {
// Reads the streams of one page or drawing. They may refer to one stream very often, so the limit counts for all together.
class ContentReader
{
public:
    // Throws for data that end early or cannot be decoded, because there may be more names in them.
    std::string ReadWhole(const GAStream &stream)
    {
        if (!HasOnlyKnownFilters(stream.GetDict()))
            throw GSimpleException(GError::InvalidData);
        if (known_.Enter(stream))
            budget_.Extend(stream.GetStoredData().Size());
        std::string data = budget_.ReadAll(*stream.GetDecodedStream(false));
        for (const GAFilter &filter : stream.GetFilters()) {
            if (filter.kind == GAFilterKind::Flate && !data.empty() && !IsIntactFlate(data))
                throw GSimpleException(GError::BadCompressedData);
            data = budget_.ReadAll(*filter.NewDecodeStream(NewMemoryInStream(GBytes(std::move(data)))));
        }
        return data;
    }

private:
    GADecodeBudget budget_;
    GAVisitedSet known_;
};
} // namespace

static void addNamesIn(const GAObject &value, ResourceNames &names, int depth = 0)
{
    constexpr int deepest = 8;
    if (value.GetType() == GAType::Name)
        names.insert(value.GetName());
    for (const GAObject &element : depth < deepest ? GetElements(value) : std::vector<GAObject>())
        addNamesIn(element, names, depth + 1);
}

// Adds the colour spaces that a resource names: an image, a shading, or another colour space.
static void addNamesOf(const GAObject &resource, ResourceNames &names)
{
    addNamesIn(resource, names);
    if (!resource.IsDict() && resource.GetType() != GAType::Stream)
        return;
    const GADict dict(resource);
    addNamesIn(dict.Get(kNameColorSpace), names);
    if (const GAObject shading = dict.Get(kNameShading); shading.IsDict() || shading.GetType() == GAType::Stream)
        addNamesIn(GADict(shading).Get(kNameColorSpace), names);
}

// Adds all names in the contents. Some of them name no resource, which does no harm. Throws for contents that end early.
static void addNames(std::string_view contents, ResourceNames &names)
{
    GOContentLexer lexer(contents);
    for (GOOperation operation; lexer.Next(operation);) {
        ResourceNames imageEntries;
        if (operation.name == "ID")
            for (const GAObject &operand : operation.operands)
                addNamesIn(operand, imageEntries);
        const bool isASCII85 = imageEntries.contains(kNameA85) || imageEntries.contains(kNameASCII85Decode);
        if (operation.fault || (operation.name == "ID" && !lexer.TakeImageData({}, isASCII85)))
            throw GSimpleException(GError::InvalidData);
    }
    // The operations do not show every name. The data of an inline image may hold what looks like their end, and behind it the
    // start of a comment, which then hides operators.
    for (std::size_t slash = contents.find('/'); slash != contents.npos; slash = contents.find('/', slash + 1))
        names.insert(GAParser(contents, slash).ParseObject().GetName());
}

static ResourceNames readNamesOfDrawing(const GAObject &drawing)
{
    ContentReader reader;
    ResourceNames names;
    if (drawing.GetType() == GAType::Stream) {
        addNames(reader.ReadWhole(GAStream(drawing)), names);
        return names;
    }
    GNameAtom glyph;
    GAObject procedure;
    for (GADictIterator glyphs(GADict(drawing).FindDict(kNameCharProcs).value_or(GADict())); glyphs.Next(glyph, procedure);)
        if (procedure.GetType() == GAType::Stream)
            addNames(reader.ReadWhole(GAStream(procedure)), names);
    return names;
}

// A file that is made to harm could have very many dictionaries and names. This counts for all of its parts together.
class LookupBudget
{
public:
    void Spend()
    {
        if (left_ == 0)
            throw GSimpleException(GError::InvalidData);
        --left_;
    }

private:
    int left_ = 50'000'000;
};

// Many pages may have the same form, so its contents are read once.
class DrawingNames
{
public:
    // Throws for contents that end early.
    const ResourceNames &Get(const GAObject &drawing)
    {
        const auto [known, isNew] = names_.try_emplace(drawing.GetIdentity());
        if (isNew)
            known->second = readNamesOfDrawing(drawing);
        if (!known->second)
            throw GSimpleException(GError::InvalidData);
        return *known->second;
    }

private:
    // Those of contents that end early are missing.
    std::unordered_map<const void *, std::optional<ResourceNames>> names_;
};

// ---- Which pages share dictionaries

// The resource dictionaries of all pages and of the drawings on them, with the lists of fonts, pictures and so on inside. The
// contents of the pages are there, too.
class ResourceOwners
{
public:
    explicit ResourceOwners(GODocument &document);

    // True when several pages lead to the dictionary, or to a list in it.
    bool IsShared(const GADict &resources) const;

    // True when several pages lead to this very object.
    bool HasSeveral(const GAObject &object) const;

    bool HasShared() const { return hasShared_; }

private:
    // Returns false when nothing new can be learnt behind this object.
    bool Enter(const GAObject &object, int page);
    void EnterResources(const GAObject &resources, int page);

    static constexpr int several = -1;

    // The page that leads to an object, by its identity.
    std::unordered_map<const void *, int> owners_;

    Drawings waiting_;
    bool hasShared_ = false;
};

ResourceOwners::ResourceOwners(GODocument &document)
{
    for (int page = 0; page < document.GetPageCount(); ++page) {
        // Whoever needs an unreadable object will report it.
        try {
            EnterResources(document.GetInherited(page, kNameResources), page);
            std::ranges::copy(getAppearances(document.GetPage(page).GetDictionary()), std::back_inserter(waiting_));
            while (!waiting_.empty()) {
                const GAObject drawing = std::move(waiting_.back());
                waiting_.pop_back();
                if (Enter(drawing, page))
                    EnterResources(GADict(drawing).Get(kNameResources), page);
            }
            for (const GAStream &contents : document.GetPage(page).GetContentStreams())
                Enter(contents, page);
        } catch (const GException &) {
            waiting_.clear();
        }
    }
}

bool ResourceOwners::Enter(const GAObject &object, int page)
{
    const auto [owner, isNew] = owners_.try_emplace(object.GetIdentity(), page);
    if (isNew)
        return true;
    if (owner->second == page || owner->second == several)
        return false;
    owner->second = several;
    return true;
}

void ResourceOwners::EnterResources(const GAObject &resources, int page)
{
    if (!resources.IsDict() || !Enter(resources, page))
        return;
    hasShared_ = hasShared_ || HasSeveral(resources);
    GNameAtom category;
    GAObject list;
    for (GADictIterator categories{GADict(resources)}; categories.Next(category, list);) {
        if (!list.IsDict() || !Enter(list, page))
            continue;
        hasShared_ = hasShared_ || HasSeveral(list);
        if (!(category == kNameXObject || category == kNamePattern || category == kNameFont || category == kNameExtGState))
            continue;
        GNameAtom name;
        for (GADictIterator names{GADict(list)}; names.NextKey(name);) {
            try {
                addDrawingsOf(GADict(list).Get(name), waiting_);
            } catch (const GException &) { // perhaps no page uses it
            }
        }
    }
}

bool ResourceOwners::HasSeveral(const GAObject &object) const
{
    const auto owner = owners_.find(object.GetIdentity());
    return owner != owners_.end() && owner->second == several;
}

bool ResourceOwners::IsShared(const GADict &resources) const
{
    if (HasSeveral(resources))
        return true;
    GNameAtom category;
    GAObject list;
    for (GADictIterator categories(resources); categories.Next(category, list);)
        if (list.IsDict() && HasSeveral(list))
            return true;
    return false;
}

// ---- What a run of pages uses

namespace {
class UsedNamesFinder
{
public:
    UsedNamesFinder(GODocument &document, const ResourceOwners &owners, DrawingNames &names, LookupBudget &lookups)
        : document_(document), owners_(owners), namesOfDrawings_(names), lookups_(lookups)
    {
    }

    void AddPage(int index);

    GOUsedNames TakeNames() { return std::move(used_); }

private:
    ResourceNames ReadNamesOfPage(const GOPage &page);

    // Returns true when only a part of the dictionary may be needed. Otherwise all of it counts as used.
    bool Enter(const GADict &resources);

    // Returns false when the dictionary lacks the name.
    bool Use(const GADict &resources, GNameAtom name);

    // Follows what was found in one shared dictionary to the others, and into drawings, until nothing new is found.
    void Follow();
    void FollowDrawing(const GAObject &drawing);

    // Readers look for a name that a drawing's own resources lack in those around it.
    void UseEverywhere(GNameAtom name);

    GODocument &document_;
    const ResourceOwners &owners_;
    DrawingNames &namesOfDrawings_;
    LookupBudget &lookups_;
    GOUsedNames used_;

    // The dictionaries that are listed in used_.
    std::vector<GADict> shared_;

    // The names that count for every shared dictionary. The first ones have been looked up in all of them.
    std::vector<GNameAtom> everywhere_;
    ResourceNames knownEverywhere_;
    std::size_t lookedUp_ = 0;

    std::unordered_set<const void *> entered_;
    Drawings waiting_;
};
} // namespace

void UsedNamesFinder::AddPage(int index)
{
    const GOPage page = document_.GetPage(index);
    if (const GAObject resources = document_.GetInherited(index, kNameResources); resources.IsDict() && Enter(GADict(resources)))
        for (const GNameAtom name : ReadNamesOfPage(page))
            Use(GADict(resources), name);
    std::ranges::copy(getAppearances(page.GetDictionary()), std::back_inserter(waiting_));
    Follow();
}

ResourceNames UsedNamesFinder::ReadNamesOfPage(const GOPage &page)
{
    // While other contents are shown, the page has two of them.
    if (GOViewMode(page.GetDictionary(), kNameUsingAltContents, {}).IsActive())
        throw GSimpleException(GError::InvalidData);
    ContentReader reader;
    ResourceNames names;
    std::string text;
    GAVisitedSet known;
    for (const GAStream &part : page.GetContentStreams())
        if (!owners_.HasSeveral(part))
            text.append(reader.ReadWhole(part)).append("\n");
        else if (known.Enter(part))
            std::ranges::copy(namesOfDrawings_.Get(part), std::inserter(names, names.end()));
    addNames(text, names);
    return names;
}

void UsedNamesFinder::Follow()
{
    while (!waiting_.empty() || lookedUp_ < everywhere_.size()) {
        if (lookedUp_ < everywhere_.size()) {
            const GNameAtom name = everywhere_[lookedUp_++];
            for (const GADict &resources : shared_)
                Use(resources, name);
            continue;
        }
        const GAObject drawing = std::move(waiting_.back());
        waiting_.pop_back();
        if (entered_.insert(drawing.GetIdentity()).second)
            FollowDrawing(drawing);
    }
}

void UsedNamesFinder::FollowDrawing(const GAObject &drawing)
{
    const auto own = GADict(drawing).FindDict(kNameResources);
    if (own)
        Enter(*own);
    for (const GNameAtom name : namesOfDrawings_.Get(drawing))
        if (!own || !Use(*own, name))
            UseEverywhere(name);
}

bool UsedNamesFinder::Enter(const GADict &resources)
{
    if (used_.contains(resources.GetIdentity()))
        return true;
    if (owners_.IsShared(resources)) {
        used_.try_emplace(resources.GetIdentity());
        shared_.push_back(resources);
        // These stand in for the colour spaces of devices, which operators choose without a name.
        for (const GNameAtom standIn : {kNameDefaultGray, kNameDefaultRGB, kNameDefaultCMYK})
            Use(resources, standIn);
        for (std::size_t i = 0; i < lookedUp_; ++i)
            Use(resources, everywhere_[i]);
        return true;
    }
    if (!entered_.insert(resources.GetIdentity()).second)
        return false;
    GNameAtom key;
    GAObject list;
    GAObject resource;
    for (GADictIterator categories(resources); categories.Next(key, list);)
        if (list.IsDict())
            for (GADictIterator names{GADict(list)}; names.Next(key, resource);)
                addDrawingsOf(resource, waiting_);
    return false;
}

bool UsedNamesFinder::Use(const GADict &resources, GNameAtom name)
{
    lookups_.Spend();
    const auto used = used_.find(resources.GetIdentity());
    if (used != used_.end() && used->second.contains(name))
        return true;
    std::vector<GAObject> found;
    GNameAtom category;
    GAObject list;
    for (GADictIterator categories(resources); categories.Next(category, list);)
        if (list.IsDict() && GADict(list).HasKey(name))
            found.push_back(GADict(list).Get(name));
    if (found.empty() || used == used_.end())
        return !found.empty();
    used->second.insert(name);
    ResourceNames named;
    for (const GAObject &resource : found) {
        addDrawingsOf(resource, waiting_);
        addNamesOf(resource, named);
    }
    for (const GNameAtom other : named)
        UseEverywhere(other);
    return true;
}

void UsedNamesFinder::UseEverywhere(GNameAtom name)
{
    if (knownEverywhere_.insert(name).second)
        everywhere_.push_back(name);
}

struct GOResourceUse::Imp
{
    explicit Imp(GODocument &document) : document(document) {}

    GODocument &document;
    DrawingNames names;
    LookupBudget lookups;

    // Read when a run first leaves pages out.
    std::optional<ResourceOwners> owners;
};

GOResourceUse::GOResourceUse(GODocument &document) : imp_(std::make_unique<Imp>(document)) {}

GOResourceUse::~GOResourceUse() = default;

GOUsedNames GOResourceUse::Find(int first, int count)
{
    if (count >= imp_->document.GetPageCount())
        return {};
    if (!imp_->owners)
        imp_->owners.emplace(imp_->document);
    if (!imp_->owners->HasShared())
        return {};
    try {
        UsedNamesFinder finder(imp_->document, *imp_->owners, imp_->names, imp_->lookups);
        for (int page = first; page < first + count; ++page)
            finder.AddPage(page);
        return finder.TakeNames();
    } catch (const GException &) {
        return {};
    }
}
