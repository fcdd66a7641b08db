/*
 * Composes and inverts affine maps, with points as rows, so that a product reads in the order of
 * application.
 */
#include "foundation/geometry/matrix.h"

#include <cmath>

GMatrix GMatrix::Then(const GMatrix &next) const
{
    return {a * next.a + b * next.c, a * next.b + b * next.d,          c * next.a + d * next.c,
            c * next.b + d * next.d, e * next.a + f * next.c + next.e, e * next.b + f * next.d + next.f};
}

GMatrix GMatrix::Inverted() const
{
    static constexpr double smallestDeterminant = 2.56e-10;
    const double determinant = a * d - b * c;
    // The negated comparison also catches a NaN determinant. A uniform scale of 0.00001 has the
    // determinant 1e-10 and gives the identity.
    if (!(std::abs(determinant) >= smallestDeterminant))
        return {};
    return {d / determinant,
            -b / determinant,
            -c / determinant,
            a / determinant,
            (c * f - d * e) / determinant,
            (b * e - a * f) / determinant};
}
