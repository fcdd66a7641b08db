#pragma once

#include "foundation/geometry/rect.h"

#include <array>
#include <span>

namespace GMath {
// True when the numbers differ by no more than the tolerance. With `relative` it is also true when they differ by no more than
// that part of the larger one.
bool AlmostEqual(double a, double b, double tolerance = 1.6e-05, bool relative = false);

// Returns 1 for 0 and above, and -1 below.
int Sign(double value);

// These return the number of real roots, or -1 when every x is one.
int SolveLinear(double a, double b, double &root);
int SolveQuadratic(double a, double b, double c, std::array<double, 2> &roots);
int SolveCubic(double a, double b, double c, double d, std::array<double, 3> &roots);

// Returns one coordinate of a curve at t, which runs from 0 to 1. The curve is given by that coordinate of its end points and,
// between them, its control points.
double BezierValue(double t, double p0, double p1, double p2, double p3);

// Returns the tangent of a curve at t.
GPoint BezierDerivative(double t, const std::array<GPoint, 4> &curve);

// Returns the smallest rectangle around a curve that is given by its end points and, between them, its control points.
GRect BezierBounds(const std::array<GPoint, 4> &curve);

bool PointInPolygon(GPoint point, std::span<const GPoint> polygon);

// True when any segment of the line touches the rectangle or lies inside it.
bool CurveCrossesBox(std::span<const GPoint> line, const GRect &box);
} // namespace GMath
