#pragma once

#include "pdf/objects/value.h"

// Something that page contents use by name, and its PDF object. One factory gives the same resource for the same object.
class GOResource
{
public:
    // XObject is one of an unknown subtype. In a look-up it stands for Image, Form and PostScript too.
    enum Kind { ColorSpace, Pattern, ExtGState, Properties, Shading, Image, Form, PostScript, XObject, SoftMask, Font };

    GOResource(Kind kind, GAObject object) : kind(kind), object(std::move(object)) {}
    virtual ~GOResource() = default;

    const Kind kind;
    const GAObject object;

    // Set when this only stands in for a resource that contents name and that is missing or unreadable. It has no object then.
    std::optional<GNameAtom> unresolvedName;
};

using GOResourcePtr = std::shared_ptr<GOResource>;
