#pragma once

#include "pdf/colour/colour_space.h"
#include "pdf/colour/font_resource.h"
#include "pdf/objects/document.h"

#include <map>

// Makes the resources of one document, each of them once. Whoever works with the document's contents owns one; the resources
// may outlive it.
class GOObjectFactory
{
public:
    explicit GOObjectFactory(GADoc document, std::shared_ptr<GFFontFinder> finder = {});

    const GADoc &GetDocument() const { return document_; }
    GOFontLibrary &GetFontLibrary() { return *fonts_; }

    // Returns null for an object that is no colour space or pattern, for the bare name Pattern, and for a space that is its own
    // base. Throws WrongObjectType for a malformed one.
    GOColorSpacePtr GetColorSpace(const GAObject &object);

    // Returns the one space of DeviceGray, DeviceRGB, DeviceCMYK or Pattern, which all documents share.
    static const GOColorSpacePtr &GetBuiltInSpace(GOColorSpace::Family family);

    // Returns null when the object cannot be a resource of this kind. The subtype of an XObject decides its kind.
    GOResourcePtr GetResource(GOResource::Kind kind, const GAObject &object);
    std::shared_ptr<GOFontResource> GetFontResource(const GADict &font);
    std::optional<GOFunction> GetFunction(const GAObject &object);

    // These write a new space into the document. There is one range for each component of the profile.
    GOColorSpacePtr CreateICCBasedSpace(GBytes profile, std::span<const std::pair<double, double>> ranges);
    GOColorSpacePtr CreateIndexedSpace(const GOColorSpace &base, int highest, std::string lookup);
    GOColorSpacePtr CreateLabSpace();
    GOColorSpacePtr CreateCalGraySpace();

    // Forgets the resources that nobody else holds, and closes their font programs and CMaps. They are made anew when they are
    // asked for. Call this when there is nothing to do, or memory is short.
    void PurgeUnused();

private:
    GOColorSpacePtr ReadColorSpace(const GAObject &object, int depth);
    GOColorSpacePtr ReadArraySpace(const GAArray &array, int depth);
    GOColorSpacePtr CreateSpace(std::initializer_list<GAObject> elements);

    GADoc document_;
    std::shared_ptr<GOFontLibrary> fonts_;

    // These are keyed by the identity of the object, which the value keeps alive.
    std::map<const void *, GOColorSpacePtr> spaces_;
    std::map<std::pair<GOResource::Kind, const void *>, GOResourcePtr> resources_;
    std::map<const void *, GOFunction> functions_;
};
