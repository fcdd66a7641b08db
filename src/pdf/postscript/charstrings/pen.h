#pragma once

#include "pdf/postscript/charstrings/charstring.h"

// Turns the relative operands of path operators into segments for a visitor. A subpath begins only when something is drawn.
class CharstringPen
{
public:
    explicit CharstringPen(CharstringVisitor &visitor) : visitor_(visitor) {}

    // Runs an operator that draws lines or curves. Throws GFException when the operands don't fit it.
    void Draw(CharstringOp op, const CharstringCalculator &stack);

    // Inside a flex this only moves the current point.
    void MoveTo(GPoint point);

    // An open subpath stays open.
    void SetCurrentPoint(GPoint point);

    void Close();

    void BeginFlex() { flex_ = {current}; }
    void AddFlexPoint();
    void EndFlex(double height);

    GPoint current;

private:
    using Operands = std::span<const double>;

    void Open();
    void Line(double dx, double dy);
    void Curve(double dx1, double dy1, double dx2, double dy2, double dx3, double dy3);
    void Lines(Operands operands);
    void Curves(Operands operands);
    void AlternatingLines(Operands operands, bool horizontal);
    void AlternatingCurves(Operands operands, bool horizontal);
    void ParallelCurves(Operands operands, bool horizontal);
    void Type2Flex(CharstringOp op, Operands d);

    CharstringVisitor &visitor_;
    bool isOpen_ = false;

    // Where the last subpath began. One that follows it without a move begins there too, though its operands still count from
    // the current point.
    std::optional<GPoint> start_;

    // Empty outside a flex.
    std::vector<GPoint> flex_;
};
