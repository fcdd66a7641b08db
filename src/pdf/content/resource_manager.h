#pragma once

#include "pdf/colour/object_factory.h"

#include <unordered_map>

// Translates between the names in a content stream and resources. A name that its dictionary lacks is looked up in the parent.
class GOResourceManager
{
public:
    // The factory must outlive the manager.
    GOResourceManager(GOObjectFactory &factory, GADict resources, std::shared_ptr<GOResourceManager> parent = {});

    GOObjectFactory &GetFactory() const { return *factory_; }
    const GADict &GetResources() const { return resources_; }

    // Returns null when the name is missing, or its object cannot be such a resource.
    GOResourcePtr Find(GOResource::Kind kind, GNameAtom name) const;

    // Returns the name under which the own dictionary lists the resource. One that it lacks is entered as GS0, CS0, X0 or the
    // like, and copied when it belongs to another document.
    GNameAtom Add(const GOResourcePtr &resource);

    // Enters all resources of another dictionary. Returns the new names of those whose names were taken, by category and old
    // name.
    struct Renaming
    {
        GNameAtom category;
        GNameAtom oldName;
        GNameAtom newName;
    };
    std::vector<Renaming> MergeFrom(const GADict &resources);

    // Returns the space that stands in for DeviceGray, DeviceRGB or DeviceCMYK, or null.
    GOColorSpacePtr GetDefaultSpace(GOColorSpace::Family device) const;

    // Null removes the entry.
    void SetDefaultSpace(GOColorSpace::Family device, const GOColorSpacePtr &space);

private:
    // The names in one category, by the identity of their objects and of the originals of those that were copied.
    struct Index
    {
        std::map<const void *, std::pair<GAObject, GNameAtom>> names;
        int nextNumber = 0;
    };

    Index &GetIndex(GNameAtom category);
    GNameAtom MakeFreeName(GNameAtom category);
    void Enter(GNameAtom category, GNameAtom name, const GAObject &object);

    GOObjectFactory *factory_;
    GADict resources_;
    std::shared_ptr<GOResourceManager> parent_;
    std::unordered_map<GNameAtom, Index> indexes_;
};
