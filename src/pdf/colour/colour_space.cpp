/*
 * Derives the shape of a colour from its space: how many components it has, of which kind they are
 * and where they start. The answers are worked out at each call from the family and the entries of
 * the space's array. Pattern families pass the first two questions on to their base.
 */
#include "pdf/colour/colour_space.h"

#include "foundation/geometry/curves.h"
#include "foundation/geometry/sampled_function.h"
#include "pdf/objects/containers.h"

#include <algorithm>

bool GOColorValue::Equals(const GOColorValue &other, double tolerance) const
{
    // Values with different numbers of components are unequal.
    return kind == other.kind && std::ranges::equal(components, other.components, [tolerance](double a, double b) {
               return a == b || GMath::AlmostEqual(a, b, tolerance);
           });
}

GOColorSpace::GOColorSpace(Family family, GAObject object, std::shared_ptr<GOColorSpace> base)
    : GOResource(family >= TilingPattern ? GOResource::Pattern : ColorSpace, std::move(object)), family(family),
      base(std::move(base))
{
}

int GOColorSpace::GetComponentCount() const
{
    constexpr int mostComponents = 255;
    switch (family) {
    case DeviceGray:
    case CalGray:
    case Indexed:
    case Separation:
        return 1;
    case DeviceRGB:
    case CalRGB:
    case Lab:
        return 3;
    case DeviceCMYK:
        return 4;
    case ICCBased:
        // The count comes from the document, so it is forced into 1 to 255; an N of 0 counts as 1.
        return std::clamp(GAArray(object).GetDict(1).Get(kNameN).GetInteger(), 1, mostComponents);
    case DeviceN:
        return std::clamp(GAArray(object).GetArray(1).GetCount(), 1, mostComponents);
    default:
        return base ? base->GetComponentCount() : 0;
    }
}

GOColorValue::Kind GOColorSpace::GetValueKind() const
{
    if (family >= Pattern && base)
        return base->GetValueKind();
    // These families must be tested before the count: Lab, or a DeviceN space with three
    // colorants, would otherwise pass for RGB.
    if (family == Lab)
        return GOColorValue::Lab;
    if (family == Indexed)
        return GOColorValue::Indexed;
    if (family == DeviceN)
        return GOColorValue::DeviceN;
    if (GetComponentCount() == 3)
        return GOColorValue::RGB;
    return GetComponentCount() == 4 ? GOColorValue::CMYK : GOColorValue::Tint;
}

GOColorValue GOColorSpace::GetInitialColor() const
{
    const double tint = family == Separation || family == DeviceN ? 1 : 0;
    GOColorValue value{GetValueKind(), std::vector(GetComponentCount(), tint)};
    if (family == DeviceCMYK)
        value.components.back() = 1;
    if (family == Lab || family == ICCBased) {
        const std::vector<double> range = GetNumbers(GAArray(object).GetDict(1).Get(kNameRange));
        // The first component, the lightness, has no entry in the range.
        const std::size_t first = family == Lab ? 1 : 0;
        // The range holds pairs of minimum and maximum, and 0 is clipped into each pair that has a
        // component. An odd number at the end is ignored.
        for (std::size_t i = 0; 2 * i + 1 < range.size() && first + i < value.components.size(); ++i)
            value.components[first + i] = ClipToInterval(0, &range[2 * i]);
    }
    return value;
}

std::optional<GOFunction> GOColorSpace::ReadTintTransform() const
{
    return family == Separation || family == DeviceN ? GOFunction::Read(GAArray(object).Get(3)) : std::nullopt;
}
