#pragma once

#include "foundation/geometry/matrix.h"

#include <array>

// Four zeros mean an empty rectangle, and an infinite edge means an unbounded one.
struct GRect
{
    double x0 = 0;
    double y0 = 0;
    double x1 = 0;
    double y1 = 0;

    bool IsEmpty() const { return x0 == 0 && y0 == 0 && x1 == 0 && y1 == 0; }
    bool IsUnbounded() const;
    void Intersect(const GRect &other);
    void Unite(const GRect &other);

    // Grows to hold the point. An empty rectangle that takes in the origin becomes tiny, so that it is no longer empty.
    void Include(GPoint point);

    void Transform(const GMatrix &matrix);

    // Both are infinite when any edge is.
    double Width() const;
    double Height() const;

    // Returns the corners counter-clockwise, beginning with x0 y0.
    std::array<GPoint, 4> GetCorners() const { return {{{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}}}; }

    // Anchors: 0 centre, 1 to 4 the corners (x0 y0, x0 y1, x1 y0, x1 y1), 5 to 8 the middles of the left, upper, right and
    // lower edge, taken on the page as it is rotated. Another anchor or rotation: the origin.
    GPoint AnchorPoint(int anchor, int rotation = 0) const;
    bool operator==(const GRect &) const = default;
};
