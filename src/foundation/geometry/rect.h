#pragma once

#include "foundation/geometry/matrix.h"

// All zero: empty. An infinite edge: unbounded.
struct GRect
{
    double x0 = 0, y0 = 0, x1 = 0, y1 = 0;

    bool IsEmpty() const { return x0 == 0 && y0 == 0 && x1 == 0 && y1 == 0; }
    void Intersect(const GRect &other);
    void Unite(const GRect &other);
    void Include(GPoint point); // the origin into an empty one: +-1.5999999999999998e-8
    void Transform(const GMatrix &matrix);
    double Width() const { return x1 - x0; }
    double Height() const { return y1 - y0; }
    GPoint AnchorPoint(int anchor, int rotation = 0) const; // anchors 0 to 8
    bool operator==(const GRect &) const = default;
};
