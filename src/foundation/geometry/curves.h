#pragma once

#include "foundation/geometry/rect.h"

#include <array>
#include <span>

namespace GMath {
bool AlmostEqual(double a, double b, double tolerance = 1.6e-05, bool relative = false);

// Both return the number of real roots, or -1 when every x is one.
int SolveQuadratic(double a, double b, double c, std::array<double, 2> &roots);
int SolveCubic(double a, double b, double c, double d, std::array<double, 3> &roots);
GRect BezierBounds(const std::array<GPoint, 4> &curve);
bool PointInPolygon(GPoint point, std::span<const GPoint> polygon);
bool CurveCrossesBox(std::span<const GPoint> line, const GRect &box);
} // namespace GMath
