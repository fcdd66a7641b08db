/*
 * Checks the operand count of each drawing operator, splits the operands into lines and curves,
 * and sends these to the visitor as absolute segments. Every line and curve adds its offsets to
 * the current point, so order matters. The first drawn segment opens a subpath, which lasts until
 * a move outside a flex or a call of Close. A Type 1 flex instead collects points between
 * BeginFlex and EndFlex and reaches the visitor as one unit.
 */
#include "pdf/postscript/charstrings/pen.h"

#include "pdf/postscript/errors.h"

#include <algorithm>
#include <cmath>

static constexpr std::size_t kCurveOperands = 6;

void CharstringPen::Draw(CharstringOp op, const CharstringCalculator &stack)
{
    const Operands operands = stack.GetOperands();
    const std::size_t count = operands.size();
    // The count is checked before anything is drawn, because the helpers below slice the operands
    // without looking at their number.
    const auto require = [&](std::size_t fewest, bool fits) {
        stack.Need(fewest, op);
        if (!fits)
            ThrowBadArgumentCount(GetOperatorText(op));
    };
    switch (op) {
    case CharstringOp::RLineTo:
        require(2, count % 2 == 0);
        return Lines(operands);
    case CharstringOp::HLineTo:
    case CharstringOp::VLineTo:
        stack.Need(1, op);
        return AlternatingLines(operands, op == CharstringOp::HLineTo);
    case CharstringOp::RRCurveTo:
        // No operands at all pass here and draw nothing.
        require(0, count % kCurveOperands == 0);
        return Curves(operands);
    case CharstringOp::RCurveLine:
        require(kCurveOperands + 2, count % kCurveOperands == 2);
        Curves(operands.first(count - 2));
        return Lines(operands.last(2));
    case CharstringOp::RLineCurve:
        // With 10 operands, the first 4 make two lines and the last 6 the curve.
        require(kCurveOperands + 2, count % 2 == 0);
        Lines(operands.first(count - kCurveOperands));
        return Curves(operands.last(kCurveOperands));
    case CharstringOp::HHCurveTo:
    case CharstringOp::VVCurveTo:
        // A remainder of 1 is the slant operand: 9 operands are one slant and two curves.
        require(4, count % 4 < 2);
        return ParallelCurves(operands, op == CharstringOp::HHCurveTo);
    case CharstringOp::HVCurveTo:
    case CharstringOp::VHCurveTo:
        stack.Need(4, op);
        if (count % 4 >= 2)
            ThrowBadArgumentCount("hvcurveto");
        return AlternatingCurves(operands, op == CharstringOp::HVCurveTo);
    default:
        return Type2Flex(op, operands);
    }
}

void CharstringPen::MoveTo(GPoint point)
{
    // During a flex the subpath and its start must survive, since these moves only lead to the
    // points being collected.
    if (flex_.empty()) {
        Close();
        start_.reset();
    }
    current = point;
}

void CharstringPen::SetCurrentPoint(GPoint point)
{
    // Without an open subpath, the next one begins at the new point instead of the remembered
    // start.
    if (!isOpen_)
        start_.reset();
    current = point;
}

void CharstringPen::Open()
{
    if (isOpen_)
        return;
    start_ = start_.value_or(current);
    visitor_.Segment({GPathSegment::MoveTo, {*start_}});
    isOpen_ = true;
}

void CharstringPen::Close()
{
    // A subpath in which nothing was drawn gets no ClosePath. The start is kept for a subpath that
    // follows without a move.
    if (isOpen_)
        visitor_.Segment({GPathSegment::ClosePath});
    isOpen_ = false;
}

void CharstringPen::AddFlexPoint()
{
    // BeginFlex has already stored the first point, so seven calls fill the flex. Further ones are
    // ignored.
    if (!flex_.empty() && flex_.size() < GFFlexPoints().size())
        flex_.push_back(current);
}

void CharstringPen::EndFlex(double height)
{
    GFFlexPoints points;
    if (flex_.size() != points.size())
        throw GFException(GFError::InvalidType1Font);
    std::ranges::copy(flex_, points.begin());
    flex_.clear();
    // Goes back to where the flex began, so that a subpath opened here starts there and not at the
    // last collected point.
    current = points.front();
    Open();
    visitor_.Flex(points, height);
    current = points.back();
}

void CharstringPen::Line(double dx, double dy)
{
    // A line without length does not even open a subpath, whereas a curve always does.
    if (dx == 0 && dy == 0)
        return;
    Open();
    current = {current.x + dx, current.y + dy};
    visitor_.Segment({GPathSegment::LineTo, {current}});
}

void CharstringPen::Curve(double dx1, double dy1, double dx2, double dy2, double dx3, double dy3)
{
    Open();
    const GPoint first{current.x + dx1, current.y + dy1};
    const GPoint second{first.x + dx2, first.y + dy2};
    current = {second.x + dx3, second.y + dy3};
    visitor_.Segment({GPathSegment::CurveTo, {first, second, current}});
}

void CharstringPen::Lines(Operands operands)
{
    for (; !operands.empty(); operands = operands.subspan(2))
        Line(operands[0], operands[1]);
}

void CharstringPen::Curves(Operands operands)
{
    for (; !operands.empty(); operands = operands.subspan(kCurveOperands))
        Curve(operands[0], operands[1], operands[2], operands[3], operands[4], operands[5]);
}

void CharstringPen::AlternatingLines(Operands operands, bool horizontal)
{
    for (const double length : operands) {
        if (horizontal)
            Line(length, 0);
        else
            Line(0, length);
        horizontal = !horizontal;
    }
}

// A fifth operand of the last curve is the coordinate of its end that would otherwise stay the same.
void CharstringPen::AlternatingCurves(Operands operands, bool horizontal)
{
    for (; operands.size() >= 4; operands = operands.subspan(4), horizontal = !horizontal) {
        // Five are left only in the last round: 9 operands give a round with 9 and one with 5, and
        // the loop ends with 1 left.
        const double extra = operands.size() == 5 ? operands[4] : 0;
        if (horizontal)
            Curve(operands[0], 0, operands[1], operands[2], extra, operands[3]);
        else
            Curve(0, operands[0], operands[1], operands[2], operands[3], extra);
    }
}

// An odd operand in front slants the start of the first curve.
void CharstringPen::ParallelCurves(Operands operands, bool horizontal)
{
    double slant = operands.size() % 2 == 1 ? operands[0] : 0;
    // The slant is cleared after the first curve, so later ones start exactly along the axis.
    for (operands = operands.subspan(operands.size() % 2); !operands.empty(); operands = operands.subspan(4), slant = 0) {
        if (horizontal)
            Curve(operands[0], slant, operands[1], operands[2], operands[3], 0);
        else
            Curve(slant, operands[0], operands[1], operands[2], 0, operands[3]);
    }
}

void CharstringPen::Type2Flex(CharstringOp op, Operands d)
{
    if (op == CharstringOp::Flex && d.size() == 13) {
        // The thirteenth operand is not used; the two curves are drawn at any size.
        Curves(d.first(2 * kCurveOperands));
    } else if (op == CharstringOp::HFlex && d.size() == 7) {
        Curve(d[0], 0, d[1], d[2], d[3], 0);
        // Taking back d[2] returns the end to the height of the start.
        Curve(d[4], 0, d[5], -d[2], d[6], 0);
    } else if (op == CharstringOp::HFlex1 && d.size() == 9) {
        Curve(d[0], d[1], d[2], d[3], d[4], 0);
        Curve(d[5], 0, d[6], d[7], d[8], -(d[1] + d[3] + d[7]));
    } else if (op == CharstringOp::Flex1 && d.size() == 11) {
        // The sums cover the first five points. If they are 50 and 3, d[10] is the last horizontal
        // offset and -3 brings y back to its starting value. When both are equally large, x is
        // brought back.
        const double dx = d[0] + d[2] + d[4] + d[6] + d[8];
        const double dy = d[1] + d[3] + d[5] + d[7] + d[9];
        Curves(d.first(kCurveOperands));
        if (std::abs(dx) > std::abs(dy))
            Curve(d[6], d[7], d[8], d[9], d[10], -dy);
        else
            Curve(d[6], d[7], d[8], d[9], -dx, d[10]);
    } else {
        ThrowBadArgumentCount(GetOperatorText(op));
    }
}
