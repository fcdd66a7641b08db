/*
 * Solves polynomials up to the third degree and uses them and plain clipping for questions about
 * curves and polygons. BezierBounds finds the turning points of each coordinate with
 * SolveQuadratic, while SolveCubic falls back on SolveQuadratic, and that on SolveLinear, when the
 * leading coefficient is 0. CurveCrossesBox cuts each segment at the edges of the box until the
 * answer is clear. The functions share no state; a solver's caller must look at the returned count
 * before it uses the roots.
 */
#include "foundation/geometry/curves.h"

#include <algorithm>
#include <cmath>
#include <numbers>

bool GMath::AlmostEqual(double a, double b, double tolerance, bool relative)
{
    const double difference = std::abs(a - b);
    return difference <= tolerance || (relative && difference <= tolerance * std::max(std::abs(a), std::abs(b)));
}

int GMath::Sign(double value)
{
    return value >= 0 ? 1 : -1;
}

int GMath::SolveLinear(double a, double b, double &root)
{
    if (a == 0)
        return b == 0 ? -1 : 0;
    root = -b / a;
    return 1;
}

int GMath::SolveQuadratic(double a, double b, double c, std::array<double, 2> &roots)
{
    if (a == 0)
        return SolveLinear(b, c, roots[0]);
    // Taking this case out first also keeps the divisions below from becoming 0 / 0 when b is 0 as
    // well.
    if (c == 0) {
        roots = {0, -b / a};
        return 2;
    }
    const double discriminant = b * b - 4 * a * c;
    if (discriminant < 0)
        return 0;
    // Where a is nearly 0, one of the two sums cancels out. That root follows from the other one, since their product is c / a.
    const double root = std::sqrt(discriminant);
    // The sign of b picks the sums that add numbers of the same sign. For x^2 + 3x + 2 the root is
    // 1, which gives -4 / 4 = -1 and -4 / 2 = -2. A double root is reported twice.
    if (b > 0)
        roots = {-2 * c / (b + root), -(b + root) / (2 * a)};
    else
        roots = {(root - b) / (2 * a), 2 * c / (root - b)};
    return 2;
}

int GMath::SolveCubic(double a, double b, double c, double d, std::array<double, 3> &roots)
{
    std::array<double, 2> two{};
    if (a == 0) {
        // The count can be -1 here, when b, c and d are 0 too.
        const int count = SolveQuadratic(b, c, d, two);
        roots = {two[0], two[1], 0};
        return count;
    }
    // Without d, x is a factor: one root is 0 and the quadratic gives the others. Since a is not
    // 0, its count is never -1.
    if (d == 0) {
        const int count = SolveQuadratic(a, b, c, two);
        roots = {0, two[0], two[1]};
        return count + 1;
    }
    // x = t + shift leaves t^3 + pt + q = 0.
    const double shift = -b / (3 * a);
    const double p = c / a - b * b / (3 * a * a);
    const double q = 2 * b * b * b / (27 * a * a * a) - b * c / (3 * a * a) + d / a;
    // Its sign decides the case: one real root above 0, repeated roots at 0, and three different
    // ones below.
    const double discriminant = p * p * p / 27 + q * q / 4;
    if (discriminant > 0) {
        const double root = std::sqrt(discriminant);
        roots[0] = std::cbrt(-q / 2 + root) + std::cbrt(-q / 2 - root) + shift;
        return 1;
    }
    if (discriminant == 0) {
        // For x^3 - 3x + 2, p is -3 and q is 2, so u is -1 and the roots are -2, 1 and 1.
        const double u = std::cbrt(-q / 2);
        roots = {2 * u + shift, shift - u, shift - u};
        return 3;
    }
    // A negative discriminant needs a negative p, so the square roots are real and the division is
    // defined. The clamp keeps rounding from pushing the argument of acos out of its range, which
    // would give NaN.
    const double radius = 2 * std::sqrt(-p / 3);
    const double angle = std::acos(std::clamp(-q / 2 * std::sqrt(-27 / (p * p * p)), -1.0, 1.0)) / 3;
    for (int k = 0; k < 3; ++k)
        roots[k] = radius * std::cos(angle + 2 * std::numbers::pi * k / 3) + shift;
    return 3;
}

double GMath::BezierValue(double t, double p0, double p1, double p2, double p3)
{
    const double s = 1 - t;
    return s * s * s * p0 + 3 * t * s * s * p1 + 3 * t * t * s * p2 + t * t * t * p3;
}

GPoint GMath::BezierDerivative(double t, const std::array<GPoint, 4> &curve)
{
    const double s = 1 - t;
    const auto slope = [s, t](double p0, double p1, double p2, double p3) {
        // At t = 0 this is 3 * (p1 - p0) and at t = 1 it is 3 * (p3 - p2), so the tangent is zero
        // at an end whose control point coincides with it.
        return 3 * (-s * s * p0 + s * (1 - 3 * t) * p1 + t * (2 - 3 * t) * p2 + t * t * p3);
    };
    return {slope(curve[0].x, curve[1].x, curve[2].x, curve[3].x), slope(curve[0].y, curve[1].y, curve[2].y, curve[3].y)};
}

// Finds the range of one coordinate. It ends where the curve does, or where the coordinate turns back.
static void extend(double &low, double &high, double p0, double p1, double p2, double p3)
{
    low = std::min(p0, p3);
    high = std::max(p0, p3);
    std::array<double, 2> turns{};
    // These are the coefficients of the derivative divided by 3. For 0, 1, 1, 0 they are 0, -2 and
    // 1: the coordinate turns at t = 0.5, where it reaches 0.75. A constant coordinate gives -1,
    // and the loop does not run.
    const int count = GMath::SolveQuadratic(3 * (p1 - p2) + p3 - p0, 2 * (p0 - 2 * p1 + p2), p1 - p0, turns);
    for (int i = 0; i < count; ++i) {
        if (turns[i] < 0 || turns[i] > 1)
            continue;
        const double value = GMath::BezierValue(turns[i], p0, p1, p2, p3);
        low = std::min(low, value);
        high = std::max(high, value);
    }
}

GRect GMath::BezierBounds(const std::array<GPoint, 4> &curve)
{
    GRect box;
    extend(box.x0, box.x1, curve[0].x, curve[1].x, curve[2].x, curve[3].x);
    extend(box.y0, box.y1, curve[0].y, curve[1].y, curve[2].y, curve[3].y);
    return box;
}

// The nonzero winding rule: edges that cross the line to the right of the point are counted with their direction.
bool GMath::PointInPolygon(GPoint point, std::span<const GPoint> polygon)
{
    int winding = 0;
    for (std::size_t i = 0; i < polygon.size(); ++i) {
        // The first edge runs from the last point to the first, so the polygon need not repeat its
        // start.
        const GPoint from = polygon[i == 0 ? polygon.size() - 1 : i - 1];
        const GPoint to = polygon[i];
        // Comparing both ends in the same way counts a vertex at the height of the point just once
        // where the outline passes through it. It also skips level edges, for which the division
        // below would be by 0.
        if ((point.y <= from.y) == (point.y <= to.y))
            continue;
        if (point.x <= to.x - (from.x - to.x) * (to.y - point.y) / (from.y - to.y))
            winding += point.y <= from.y ? -1 : 1;
    }
    return winding != 0;
}

// Single bits, so that a point beyond a corner can carry two sides and `&` finds a side that two
// points share.
enum Side { Left = 1, Right = 2, Below = 4, Above = 8 };

static int sidesOf(GPoint point, const GRect &box)
{
    int sides = 0;
    if (point.x < box.x0)
        sides |= Left;
    else if (point.x > box.x1)
        sides |= Right;
    if (point.y < box.y0)
        sides |= Below;
    else if (point.y > box.y1)
        sides |= Above;
    return sides;
}

// Needs at least one side set for `from`, and `to` must not lie beyond the same edge; otherwise
// the divisor can be 0.
static GPoint moveToEdge(GPoint from, GPoint to, int sides, const GRect &box)
{
    if (sides & (Left | Right)) {
        const double x = sides & Left ? box.x0 : box.x1;
        return {x, from.y + (to.y - from.y) * (x - from.x) / (to.x - from.x)};
    }
    const double y = sides & Above ? box.y1 : box.y0;
    return {from.x + (to.x - from.x) * (y - from.y) / (to.y - from.y), y};
}

static bool segmentTouches(GPoint from, GPoint to, const GRect &box)
{
    // Each edge cuts the segment at most once. The limit ends the loop when rounding leaves a point outside.
    for (int cuts = 0; cuts < 4; ++cuts) {
        const int sides = sidesOf(from, box);
        const int others = sidesOf(to, box);
        // Both ends beyond the same edge rule out contact. In a box from 0 to 10, the segment from
        // (-4, 8) to (4, 16) is first cut to (0, 12); then both ends are above, and it is
        // rejected.
        if (sides & others)
            return false;
        if (sides == 0 || others == 0)
            return true;
        from = moveToEdge(from, to, sides, box);
    }
    return sidesOf(from, box) == 0;
}

bool GMath::CurveCrossesBox(std::span<const GPoint> line, const GRect &box)
{
    for (std::size_t i = 1; i < line.size(); ++i)
        if (segmentTouches(line[i - 1], line[i], box))
            return true;
    return false;
}
