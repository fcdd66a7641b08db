/*
 * Combines, grows and maps rectangles whose special values are four zeros for empty and infinite
 * edges for unbounded. The methods that change a rectangle do so in place, and the arithmetic
 * steers around NaN, which infinite edges would otherwise bring in. Transform yields the upright
 * box around the mapped corners and relies on Include to keep a result at the origin from counting
 * as empty.
 */
#include "foundation/geometry/rect.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

static constexpr double kInfinity = std::numeric_limits<double>::infinity();

bool GRect::IsUnbounded() const
{
    return x0 == -kInfinity || y0 == -kInfinity || x1 == kInfinity || y1 == kInfinity;
}

void GRect::Intersect(const GRect &other)
{
    *this = {std::max(x0, other.x0), std::max(y0, other.y0), std::min(x1, other.x1), std::min(y1, other.y1)};
    // Rectangles that lie apart give crossed edges and become empty; those that share just an edge
    // keep a zero width or height.
    if (x1 < x0 || y1 < y0)
        *this = {};
}

void GRect::Unite(const GRect &other)
{
    *this =
        IsEmpty() ? other : GRect{std::min(x0, other.x0), std::min(y0, other.y0), std::max(x1, other.x1), std::max(y1, other.y1)};
}

void GRect::Include(GPoint point)
{
    static constexpr double tiny = 1.5999999999999998e-8;
    if (!IsEmpty())
        *this = {std::min(x0, point.x), std::min(y0, point.y), std::max(x1, point.x), std::max(y1, point.y)};
    else if (point == GPoint())
        *this = {-tiny, -tiny, tiny, tiny};
    else
        *this = {point.x, point.y, point.x, point.y};
}

double GRect::Width() const
{
    return IsUnbounded() ? kInfinity : x1 - x0;
}

double GRect::Height() const
{
    return IsUnbounded() ? kInfinity : y1 - y0;
}

static double multiply(double edge, double factor)
{
    // Zero times infinity would be NaN. With this, an unbounded edge does not disturb the other
    // coordinate under a matrix without rotation.
    return edge == 0 || factor == 0 ? 0 : edge * factor;
}

// An unbounded edge stays one; where infinities cancel each other out, the coordinate keeps its value.
static GPoint mapCorner(const GMatrix &matrix, GPoint corner)
{
    const auto orOld = [](double moved, double old) { return std::isnan(moved) ? old : moved; };
    return {orOld(multiply(corner.x, matrix.a) + multiply(corner.y, matrix.c) + matrix.e, corner.x),
            orOld(multiply(corner.x, matrix.b) + multiply(corner.y, matrix.d) + matrix.f, corner.y)};
}

void GRect::Transform(const GMatrix &matrix)
{
    const std::array<GPoint, 4> corners = GetCorners();
    // Starting from a mapped corner instead of zeros keeps the origin out of the result. A quarter
    // turn with x' = -y and y' = x takes the box 0, 0, 2, 1 to -1, 0, 0, 2.
    const GPoint first = mapCorner(matrix, corners[0]);
    *this = {first.x, first.y, first.x, first.y};
    for (const GPoint corner : corners) {
        const auto [x, y] = mapCorner(matrix, corner);
        *this = {std::min(x0, x), std::min(y0, y), std::max(x1, x), std::max(y1, y)};
    }
    // What shrinks to the origin does not become empty.
    if (IsEmpty())
        Include({});
}

GPoint GRect::AnchorPoint(int anchor, int rotation) const
{
    // One row for each quarter turn, giving the index into `points` for each anchor. At 90 degrees
    // anchor 1 becomes 3, the corner x1 y0.
    static constexpr std::array<std::array<int, 9>, 4> turned = {
        {{0, 1, 2, 3, 4, 5, 6, 7, 8}, {0, 3, 1, 4, 2, 8, 5, 6, 7}, {0, 4, 3, 2, 1, 7, 8, 5, 6}, {0, 2, 4, 1, 3, 6, 7, 8, 5}}};
    if (anchor < 0 || anchor > 8 || rotation % 90 != 0)
        return {};
    const double middleX = (x0 + x1) / 2;
    const double middleY = (y0 + y1) / 2;
    const std::array<GPoint, 9> points = {
        {{middleX, middleY}, {x0, y0}, {x0, y1}, {x1, y0}, {x1, y1}, {x0, middleY}, {middleX, y1}, {x1, middleY}, {middleX, y0}}};
    // The added 4 handles negative rotations: -90 gives -1, then 3, the same row as 270.
    return points[turned[(rotation / 90 % 4 + 4) % 4][anchor]];
}
