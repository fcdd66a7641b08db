#pragma once

struct GPoint
{
    double x = 0;
    double y = 0;
    bool operator==(const GPoint &) const = default;
};

// x' = ax + cy + e, y' = bx + dy + f
struct GMatrix
{
    double a = 1;
    double b = 0;
    double c = 0;
    double d = 1;
    double e = 0;
    double f = 0;

    // Returns the matrix that applies this one first and `next` afterwards.
    GMatrix Then(const GMatrix &next) const;

    // Returns the inverse, or the identity when the determinant is smaller than 2.56e-10.
    GMatrix Inverted() const;

    GPoint Map(GPoint point) const { return {a * point.x + c * point.y + e, b * point.x + d * point.y + f}; }
    bool operator==(const GMatrix &) const = default;
};
