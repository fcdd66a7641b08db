#pragma once

#include "foundation/geometry/matrix.h"

#include <array>
#include <vector>

struct GPathSegment
{
    enum Kind { MoveTo = 1, Rectangle, LineTo, CurveTo, CurveToV, CurveToY, ClosePath } kind;
    std::array<GPoint, 3> points;
};

class GPathData : public std::vector<GPathSegment>
{
public:
    bool IsClosed() const;
    GPoint GetLastPoint() const;
    void TrimTrailingClose();
    void Transform(const GMatrix &matrix);
};
