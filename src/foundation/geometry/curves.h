#pragma once

#include "foundation/geometry/rect.h"

#include <array>
#include <span>

namespace GMath {
// True when the numbers differ by no more than the tolerance. With `relative` it is also true when they differ by no more than
// that part of the larger one.
bool AlmostEqual(double a, double b, double tolerance = 1.6e-05, bool relative = false);

// Both return the number of real roots, or -1 when every x is one.
int SolveQuadratic(double a, double b, double c, std::array<double, 2> &roots);
int SolveCubic(double a, double b, double c, double d, std::array<double, 3> &roots);

// Returns the smallest rectangle around a curve that is given by its end points and, between them, its control points.
GRect BezierBounds(const std::array<GPoint, 4> &curve);

bool PointInPolygon(GPoint point, std::span<const GPoint> polygon);

// True when any segment of the line touches the rectangle or lies inside it.
bool CurveCrossesBox(std::span<const GPoint> line, const GRect &box);
} // namespace GMath
