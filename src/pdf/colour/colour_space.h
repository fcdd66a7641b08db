#pragma once

#include "pdf/colour/function.h"
#include "pdf/colour/resource.h"

// A colour in some colour space.
struct GOColorValue
{
    enum Kind { RGB, CMYK, Tint, Lab, Indexed, DeviceN };

    Kind kind = Tint;
    std::vector<double> components{0};

    // True for a value of the same kind whose components differ by no more than the tolerance.
    bool Equals(const GOColorValue &other, double tolerance = 1.6e-05) const;
};

// A colour space or a pattern. GOObjectFactory makes them.
class GOColorSpace : public GOResource
{
public:
    // Pattern is the space in which patterns are chosen; the families behind it are the patterns themselves.
    enum Family {
        DeviceGray,
        DeviceRGB,
        DeviceCMYK,
        CalGray,
        CalRGB,
        Lab,
        ICCBased,
        Indexed,
        Separation,
        DeviceN,
        Pattern,
        UncoloredPattern,
        TilingPattern,
        ShadingPattern
    };

    GOColorSpace(Family family, GAObject object, std::shared_ptr<GOColorSpace> base = {});

    // A pattern space has as many components as its base, or none.
    int GetComponentCount() const;

    // Returns the colour that is in force when the space has just been chosen.
    GOColorValue GetInitialColor() const;

    // Returns the function that maps the tints of a Separation or DeviceN space to its base.
    std::optional<GOFunction> ReadTintTransform() const;

    const Family family;

    // The base of an Indexed or pattern space, or the alternate of an ICCBased, Separation or DeviceN space. It may be null.
    const std::shared_ptr<GOColorSpace> base;

private:
    GOColorValue::Kind GetValueKind() const;
};

using GOColorSpacePtr = std::shared_ptr<GOColorSpace>;
