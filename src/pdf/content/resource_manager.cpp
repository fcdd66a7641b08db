/*
 * Resolves resource names against a dictionary and its chain of parents, and finds or makes names
 * for resources that are added. Lookups by name read the dictionaries directly. Lookups by object
 * use an index for each category, built from the own dictionary at first use and extended by
 * Enter, so later entries have to go through Enter to be found again. Generated names also avoid
 * those of the parents, so that they do not hide an inherited entry.
 */
#include "pdf/content/resource_manager.h"

#include "pdf/objects/containers.h"
#include "pdf/objects/copy.h"

static GNameAtom getCategory(GOResource::Kind kind)
{
    // Indexed by the kind, so the order must match GOResource::Kind. Kinds that share a category
    // also share its names and numbers.
    constexpr GNameAtom categories[] = {kNameColorSpace, kNamePattern, kNameExtGState, kNameProperties,
                                        kNameShading,    kNameXObject, kNameXObject,   kNameXObject,
                                        kNameXObject,    kNameSMask,   kNameFont};
    return categories[kind];
}

static std::string getNamePrefix(GNameAtom category)
{
    constexpr std::pair<GNameAtom, const char *> prefixes[] = {{kNameColorSpace, "CS"}, {kNamePattern, "Pa"},
                                                               {kNameExtGState, "GS"},  {kNameProperties, "Prop"},
                                                               {kNameShading, "Sh"},    {kNameFont, "F"}};
    for (const auto &[known, prefix] : prefixes)
        if (known == category)
            return prefix;
    return "X";
}

GOResourceManager::GOResourceManager(GOObjectFactory &factory, GADict resources, std::shared_ptr<GOResourceManager> parent)
    : factory_(&factory), resources_(std::move(resources)), parent_(std::move(parent))
{
}

GOResourcePtr GOResourceManager::Find(GOResource::Kind kind, GNameAtom name) const
{
    const auto entries = resources_.FindDict(getCategory(kind));
    const GAObject object = entries ? entries->Get(name) : GAObject();
    // A null entry counts as missing. An entry that is there decides the result, even if the
    // factory cannot use it: the parent is not asked then.
    if (object.IsNull())
        return parent_ ? parent_->Find(kind, name) : nullptr;
    // The Pattern space may be written as a bare name or as an array holding just that name.
    const GAObject head = object.IsArray() && GAArray(object).GetCount() == 1 ? GAArray(object).Get(0) : object;
    if (kind == GOResource::ColorSpace && head == kNamePattern)
        return GOObjectFactory::GetBuiltInSpace(GOColorSpace::Pattern);
    return factory_->GetResource(kind, object);
}

GOResourceManager::Index &GOResourceManager::GetIndex(GNameAtom category)
{
    // The index is filled only once. An object listed under two names keeps the first one met.
    const auto [place, isNew] = indexes_.try_emplace(category);
    if (isNew) {
        GNameAtom name;
        GAObject object;
        for (GADictIterator entries(resources_.FindDict(category).value_or(GADict())); entries.Next(name, object);)
            if (object.GetIdentity())
                place->second.names.try_emplace(object.GetIdentity(), object, name);
    }
    return place->second;
}

GNameAtom GOResourceManager::MakeFreeName(GNameAtom category)
{
    const auto isTaken = [&](GNameAtom name) {
        for (const GOResourceManager *manager = this; manager; manager = manager->parent_.get())
            if (const auto entries = manager->resources_.FindDict(category); entries && entries->HasKey(name))
                return true;
        return false;
    };
    // The counter moves on with each try: if GS0 and GS1 are taken, the first call returns GS2 and
    // the next one starts at GS3.
    for (;;)
        if (const GNameAtom name(getNamePrefix(category) + std::to_string(GetIndex(category).nextNumber++)); !isTaken(name))
            return name;
}

void GOResourceManager::Enter(GNameAtom category, GNameAtom name, const GAObject &object)
{
    // The key is the identity of the original, not of the copy, so adding the same foreign object
    // again finds this name.
    if (object.GetIdentity())
        GetIndex(category).names.try_emplace(object.GetIdentity(), object, name);
    GetOrCreateDict(resources_, category).Put(name, CopyToDocument(object, factory_->GetDocument()));
}

GNameAtom GOResourceManager::Add(const GOResourcePtr &resource)
{
    if (resource->unresolvedName)
        return *resource->unresolvedName;
    // Built-in colour spaces are used by their own names and need no entry.
    if (resource->object.GetType() == GAType::Name)
        return resource->object.GetName();
    const GNameAtom category = getCategory(resource->kind);
    const auto &names = GetIndex(category).names;
    // Objects without an identity are not indexed, so each Add gives them a new entry.
    if (const auto known = names.find(resource->object.GetIdentity()); known != names.end())
        return known->second.second;
    const GNameAtom name = MakeFreeName(category);
    Enter(category, name, resource->object);
    return name;
}

std::vector<GOResourceManager::Renaming> GOResourceManager::MergeFrom(const GADict &resources)
{
    std::vector<Renaming> renamings;
    GNameAtom category;
    GAObject entries;
    for (GADictIterator categories(resources); categories.Next(category, entries);) {
        // ProcSet and the like hold no named resources.
        if (!entries.IsDict()) {
            if (!resources_.HasKey(category))
                resources_.Put(category, CopyToDocument(entries, factory_->GetDocument()));
            continue;
        }
        GNameAtom name;
        GAObject object;
        for (GADictIterator named{GADict(entries)}; named.Next(name, object);) {
            // A free name is kept, the same object needs nothing, and a different one gets a new
            // name. If CS0 is taken and CS0 and CS1 arrive in that order, they can become CS1 and
            // CS2; the renamings must therefore be applied together, not one after another.
            const GAObject present = GetOrCreateDict(resources_, category).Get(name);
            if (present.IsNull())
                Enter(category, name, object);
            else if (!present.IsSame(object))
                Enter(category, renamings.emplace_back(Renaming{category, name, MakeFreeName(category)}).newName, object);
        }
    }
    return renamings;
}

static GNameAtom getDefaultSpaceName(GOColorSpace::Family device)
{
    // The order must match the first values of Family; at() throws for a family beyond the three.
    return std::array{kNameDefaultGray, kNameDefaultRGB, kNameDefaultCMYK}.at(device);
}

GOColorSpacePtr GOResourceManager::GetDefaultSpace(GOColorSpace::Family device) const
{
    return std::static_pointer_cast<GOColorSpace>(Find(GOResource::ColorSpace, getDefaultSpaceName(device)));
}

void GOResourceManager::SetDefaultSpace(GOColorSpace::Family device, const GOColorSpacePtr &space)
{
    const GNameAtom name = getDefaultSpaceName(device);
    // Without this, Add would go on returning the name for the space that is being replaced.
    std::erase_if(GetIndex(kNameColorSpace).names, [name](const auto &entry) { return entry.second.second == name; });
    if (space)
        Enter(kNameColorSpace, name, space->object);
    else if (auto spaces = resources_.FindDict(kNameColorSpace))
        spaces->Remove(name);
}
