#pragma once

#include "foundation/geometry/matrix.h"

// All zero: empty. An infinite edge: unbounded.
struct GRect
{
    double x0 = 0, y0 = 0, x1 = 0, y1 = 0;

    bool IsEmpty() const { return x0 == 0 && y0 == 0 && x1 == 0 && y1 == 0; }
    bool IsUnbounded() const;
    void Intersect(const GRect &other);
    void Unite(const GRect &other);
    void Include(GPoint point); // the origin into an empty one makes it tiny, so that it is no longer empty
    void Transform(const GMatrix &matrix);
    double Width() const; // infinite when any edge is
    double Height() const;

    // Anchors: 0 centre, 1 to 4 the corners (x0 y0, x0 y1, x1 y0, x1 y1), 5 to 8 the middles of the left, upper, right and
    // lower edge, taken on the page as it is rotated. Another anchor or rotation: the origin.
    GPoint AnchorPoint(int anchor, int rotation = 0) const;
    bool operator==(const GRect &) const = default;
};
