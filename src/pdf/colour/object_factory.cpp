/*
 * Makes colour spaces, patterns, fonts, XObjects and functions from a document's objects and hands
 * out the same one when an object is asked for again. Colour spaces are read recursively through
 * their bases, with a null entry in the cache marking a space that is in progress. New spaces are
 * first written into the document and then read back by the same path, so they are checked and
 * cached like the others. The caches are keyed by object identity, which works as long as the
 * cached value holds the object. PurgeUnused empties them of what nobody else holds.
 */
#include "pdf/colour/object_factory.h"

#include "pdf/objects/containers.h"
#include "pdf/objects/copy.h"

#include <algorithm>

namespace {
// ICCBased has no base index because its alternate is in the profile stream's dictionary, not in
// the array.
struct SpaceFamilyRow
{
    GNameAtom name;
    GOColorSpace::Family family;

    // The place of the base in the array, or 0 when it has none there.
    int baseIndex = 0;
};
} // namespace

static constexpr SpaceFamilyRow spaceFamilyRows[] = {
    {kNameDeviceGray, GOColorSpace::DeviceGray},
    {kNameG, GOColorSpace::DeviceGray},
    {kNameDeviceRGB, GOColorSpace::DeviceRGB},
    {kNameRGB, GOColorSpace::DeviceRGB},
    {kNameDeviceCMYK, GOColorSpace::DeviceCMYK},
    {kNameCMYK, GOColorSpace::DeviceCMYK},
    {kNameCalGray, GOColorSpace::CalGray},
    {kNameCalRGB, GOColorSpace::CalRGB},
    {kNameLab, GOColorSpace::Lab},
    {kNameICCBased, GOColorSpace::ICCBased},
    {kNameIndexed, GOColorSpace::Indexed, 1},
    {kNameI, GOColorSpace::Indexed, 1},
    {kNameSeparation, GOColorSpace::Separation, 2},
    {kNameDeviceN, GOColorSpace::DeviceN, 2},
    {kNamePattern, GOColorSpace::Pattern, 1},
    {kNameUncoloredPattern, GOColorSpace::UncoloredPattern, 2},
};

static const SpaceFamilyRow *findSpaceFamily(GNameAtom name)
{
    const SpaceFamilyRow *row = std::ranges::find(spaceFamilyRows, name, &SpaceFamilyRow::name);
    return row != std::end(spaceFamilyRows) ? row : nullptr;
}

GOObjectFactory::GOObjectFactory(GADoc document, std::shared_ptr<GFFontFinder> finder)
    : document_(std::move(document)), fonts_(std::make_shared<GOFontLibrary>(std::move(finder)))
{
}

// ---- Colour spaces

const GOColorSpacePtr &GOObjectFactory::GetBuiltInSpace(GOColorSpace::Family family)
{
    // The map is filled once and never changed, so the references handed out stay valid. Other
    // families than these four make at() throw.
    static const std::map<GOColorSpace::Family, GOColorSpacePtr> spaces = [] {
        std::map<GOColorSpace::Family, GOColorSpacePtr> all;
        for (const GNameAtom name : {kNameDeviceGray, kNameDeviceRGB, kNameDeviceCMYK, kNamePattern})
            all[findSpaceFamily(name)->family] = std::make_shared<GOColorSpace>(findSpaceFamily(name)->family, name);
        return all;
    }();
    return spaces.at(family);
}

GOColorSpacePtr GOObjectFactory::GetColorSpace(const GAObject &object)
{
    return ReadColorSpace(object, 0);
}

static GOColorSpacePtr readPattern(const GAObject &object)
{
    enum PatternType { Tiling = 1, Shading = 2 };
    // A missing or unknown PatternType matches neither value and gives null.
    const auto type = GADict(object).FindInteger(kNamePatternType);
    if (type == Tiling)
        return std::make_shared<GOColorSpace>(GOColorSpace::TilingPattern, GAStream(object));
    return type == Shading ? std::make_shared<GOColorSpace>(GOColorSpace::ShadingPattern, object) : nullptr;
}

GOColorSpacePtr GOObjectFactory::ReadColorSpace(const GAObject &object, int depth)
{
    constexpr int longestChain = 16;
    if (object.GetType() == GAType::Name) {
        const SpaceFamilyRow *row = findSpaceFamily(object.GetName());
        // The comparison relies on the device families coming first in the enum. A bare name of
        // another family, such as Lab, gives null because it lacks its parameters.
        return row && row->family <= GOColorSpace::DeviceCMYK ? GetBuiltInSpace(row->family) : nullptr;
    }
    // This relies on the order of GAType, where arrays and the types after them can describe a
    // space or pattern.
    if (object.GetType() < GAType::Array || depth > longestChain)
        return nullptr;

    // The entry is null while the space is being read, which is what a space finds that is its own base.
    const auto [place, isNew] = spaces_.try_emplace(object.GetIdentity());
    if (!isNew)
        return place->second;
    GOColorSpacePtr space;
    try {
        space = object.IsArray() ? ReadArraySpace(GAArray(object), depth) : readPattern(object);
    } catch (...) {
        // Without this the null entry would remain, and the next request would take the space for
        // its own base and return null instead of throwing.
        spaces_.erase(place);
        throw;
    }
    // An array such as [/DeviceRGB] gives the shared space, whose object is a name. Caching it
    // under the array's identity would not keep the array alive, and the key could later belong to
    // another object. Failures are not kept either.
    if (space && space->object.IsSame(object))
        place->second = space;
    else
        spaces_.erase(place);
    return space;
}

GOColorSpacePtr GOObjectFactory::ReadArraySpace(const GAArray &array, int depth)
{
    const SpaceFamilyRow *row = findSpaceFamily(array.GetName(0));
    // A Pattern array must consist of the name and its underlying space.
    if (!row || (row->family == GOColorSpace::Pattern && array.GetCount() != 2))
        return nullptr;
    if (row->family <= GOColorSpace::DeviceCMYK)
        return GetBuiltInSpace(row->family);
    GOColorSpacePtr base;
    // The alternate of an ICCBased space is optional, so a null base is accepted here. For the
    // other families that have a base, a null one makes the whole space null.
    if (row->family == GOColorSpace::ICCBased) {
        base = ReadColorSpace(array.GetDict(1).Get(kNameAlternate), depth + 1);
    } else if (row->baseIndex != 0) {
        // The base is at place 1 in [/Indexed base highest lookup] and at place 2 in [/Separation
        // name base tint].
        base = ReadColorSpace(array.Get(row->baseIndex), depth + 1);
        if (!base)
            return nullptr;
    }
    const auto space = std::make_shared<GOColorSpace>(row->family, array, base);
    // This throws for a malformed space, which must not be found out while a page is drawn.
    space->GetInitialColor();
    return space;
}

GOColorSpacePtr GOObjectFactory::CreateSpace(std::initializer_list<GAObject> elements)
{
    // The array becomes an indirect object first, so the space that is read refers to what the
    // document now contains.
    return GetColorSpace(document_.AddIndirect(GAArray::Of(elements)));
}

GOColorSpacePtr GOObjectFactory::CreateICCBasedSpace(GBytes profile, std::span<const std::pair<double, double>> ranges)
{
    // The pairs are flattened: three ranges of 0 to 1 become 0 1 0 1 0 1, with N as 3.
    GAArray limits;
    for (const auto &[minimum, maximum] : ranges) {
        limits.Append(minimum);
        limits.Append(maximum);
    }
    const GADict dict{{kNameN, static_cast<int>(ranges.size())}, {kNameRange, limits}};
    return CreateSpace({kNameICCBased, GAStream(document_, dict, std::move(profile))});
}

GOColorSpacePtr GOObjectFactory::CreateIndexedSpace(const GOColorSpace &base, int highest, std::string lookup)
{
    // The base may come from another document, so its object is copied into this one before the
    // array refers to it. In PDF the lookup has one entry for each index from 0 to highest, so an
    // RGB base and highest 3 take 12 bytes.
    return CreateSpace({kNameIndexed, CopyToDocument(base.object, document_), highest, GAString(std::move(lookup))});
}

// The white points and the gamma are single-precision values.
GOColorSpacePtr GOObjectFactory::CreateLabSpace()
{
    // The casts matter: double(0.95f) is about 0.949999988, not 0.95.
    return CreateSpace({kNameLab, GADict{{kNameWhitePoint, GAArray::Of({double(0.95f), 1, double(1.089f)})},
                                         {kNameBlackPoint, GAArray::Of({0, 0, 0})},
                                         {kNameRange, GAArray::Of({-128, 127, -128, 127})}}});
}

GOColorSpacePtr GOObjectFactory::CreateCalGraySpace()
{
    return CreateSpace({kNameCalGray, GADict{{kNameWhitePoint, GAArray::Of({double(0.9595f), 1, double(1.089f)})},
                                             {kNameBlackPoint, GAArray::Of({0, 0, 0})},
                                             {kNameGamma, double(2.2222f)}}});
}

// ---- Other resources

static GOResource::Kind getXObjectKind(const GADict &dict)
{
    const GAObject subtype = dict.Get(kNameSubtype);
    if (subtype == kNameImage)
        return GOResource::Image;
    // PostScript is marked either by the Subtype PS itself or by a Form whose Subtype2 is PS, so
    // this test must come before the one for plain forms.
    if (subtype == kNamePS || (subtype == kNameForm && dict.Get(kNameSubtype2) == kNamePS))
        return GOResource::PostScript;
    return subtype == kNameForm ? GOResource::Form : GOResource::XObject;
}

GOResourcePtr GOObjectFactory::GetResource(GOResource::Kind kind, const GAObject &object)
{
    if (kind == GOResource::ColorSpace || kind == GOResource::Pattern) {
        const GOColorSpacePtr space = GetColorSpace(object);
        // Spaces and patterns share one reader and cache, so a pattern asked for as a colour space
        // is turned away here, and the reverse.
        return space && space->kind == kind ? space : nullptr;
    }
    // This relies on the XObject kinds standing together in the enum, from Image to XObject.
    const bool isXObject = kind >= GOResource::Image && kind <= GOResource::XObject;
    if (object.GetType() < (isXObject ? GAType::Stream : GAType::Dict))
        return nullptr;
    // The kind is corrected before the key is built, so a form that was asked for as an image is
    // found under Form from then on.
    if (isXObject)
        kind = getXObjectKind(GADict(object));
    // The kind is part of the key, so one dictionary used as two kinds gets two resources.
    const std::pair key(kind, object.GetIdentity());
    if (const auto known = resources_.find(key); known != resources_.end())
        return known->second;
    const GOResourcePtr resource = kind == GOResource::Font ? std::make_shared<GOFontResource>(GADict(object), fonts_)
                                                            : std::make_shared<GOResource>(kind, object);
    resources_.emplace(key, resource);
    return resource;
}

std::shared_ptr<GOFontResource> GOObjectFactory::GetFontResource(const GADict &font)
{
    // The cast holds because GetResource makes nothing but GOFontResource objects under the kind
    // Font.
    return std::static_pointer_cast<GOFontResource>(GetResource(GOResource::Font, font));
}

std::optional<GOFunction> GOObjectFactory::GetFunction(const GAObject &object)
{
    if (const auto known = functions_.find(object.GetIdentity()); known != functions_.end())
        return known->second;
    const auto function = GOFunction::Read(object);
    // Objects without an identity cannot be told apart by key and are not cached. Neither are
    // failures, which are read again at the next request.
    if (function && object.GetIdentity())
        functions_.emplace(object.GetIdentity(), *function);
    return function;
}

void GOObjectFactory::PurgeUnused()
{
    // A count of one means that the cache is the sole owner.
    const auto isUnused = [](const auto &entry) { return entry.second.use_count() <= 1; };
    std::erase_if(resources_, isUnused);
    // Functions are handed out as copies that share their rule, so clearing the map leaves the
    // callers' copies working.
    functions_.clear();
    // A space holds its base, which nobody else may need.
    while (std::erase_if(spaces_, isUnused) > 0) {
    }
    // This comes last because the font resources erased above held programs, which count as unused
    // only once those are gone.
    fonts_->PurgeUnused();
}
