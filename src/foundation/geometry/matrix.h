#pragma once

struct GPoint
{
    double x = 0, y = 0;
    bool operator==(const GPoint &) const = default;
};

// x' = ax + cy + e, y' = bx + dy + f
struct GMatrix
{
    double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;

    GMatrix Then(const GMatrix &next) const; // this first
    GMatrix Inverted() const;                // |determinant| < 2.56e-10: the identity
    GPoint Map(GPoint point) const { return {a * point.x + c * point.y + e, b * point.x + d * point.y + f}; }
    bool operator==(const GMatrix &) const = default;
};
