#pragma once

#include "foundation/geometry/rect.h"

#include <array>
#include <span>
#include <vector>

// One step of a path, with the operands of its PDF operator in their order.
struct GPathSegment
{
    // A rectangle holds its origin and its size. CurveToV lacks the first control point, CurveToY the second.
    enum Kind { MoveTo = 1, Rectangle, LineTo, CurveTo, CurveToV, CurveToY, ClosePath };

    Kind kind = MoveTo;
    std::array<GPoint, 3> points{};

    // Returns the points that this kind of segment uses.
    std::span<const GPoint> GetPoints() const;
    bool operator==(const GPathSegment &) const = default;
};

// A vector path.
class GPathData : public std::vector<GPathSegment>
{
public:
    using std::vector<GPathSegment>::vector;

    // Makes the path this one rectangle. An unbounded box gives an infinite width and height.
    void SetRect(const GRect &box);

    // Counts the end points of the segments; a rectangle has four.
    int CountPoints() const;

    // True when the last segment is a rectangle or closes its subpath.
    bool IsClosed() const;

    // Returns the current point after the whole path, or the origin for an empty path.
    GPoint GetLastPoint() const;

    // Opens the last subpath. A final rectangle becomes three lines.
    void TrimTrailingClose();

    // Maps every point. Rectangles become closed subpaths of lines.
    void Transform(const GMatrix &matrix);
};
