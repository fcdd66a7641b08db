#include "pdf/postscript/charstrings/hinting.h"

#include "pdf/postscript/charstrings/stem_grid.h"
#include "pdf/postscript/rounding.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

// Works with a matrix whose b is 0, so that y alone decides the height of a point.
class Hinter : public CharstringVisitor
{
public:
    Hinter(const GFHintData &hints, const GMatrix &matrix, CharstringBudget &budget)
        : matrix_(matrix), budget_(budget), columns_(GFStemDirection::Vertical, hints, matrix.a, matrix.e),
          rows_(GFStemDirection::Horizontal, hints, matrix.d, matrix.f)
    {
    }

    void Metrics(GPoint sideBearing, double width) override
    {
        outline.width = width;
        columns_.SetMetrics(sideBearing.x, width);
    }

    void Stems(GFStemDirection direction, std::span<const GFStem> stems) override
    {
        budget_.Spend(std::exchange(fitted_, false) ? kStepsPerFitting : kStepsPerStem);
        (direction == GFStemDirection::Horizontal ? rows_ : columns_).Add(stems);
    }

    void ResetHints() override
    {
        budget_.Spend(kStepsPerFitting);
        columns_.Reset();
        rows_.Reset();
        fitted_ = true;
    }

    void Segment(const GPathSegment &segment) override
    {
        Fit();
        const GPoint start = lastPixel_;
        GPathSegment mapped{segment.kind};
        for (std::size_t index = 0; index < segment.GetPoints().size(); ++index)
            mapped.points[index] = Slant(MapNext(segment.points[index], segment.kind != GPathSegment::MoveTo));
        if (segment.kind != GPathSegment::LineTo || lastPixel_ != start)
            AppendSegment(outline.path, mapped);
    }

    // A flex that is shallower than its height is flattened. Any other is made a whole number of pixels deep.
    void Flex(const GFFlexPoints &given, double height) override
    {
        Fit();
        GFFlexPoints points = given;
        const GPoint reference = points[kReference];
        const bool dipsVertically = std::abs(reference.y - points[kJoint].y) > std::abs(reference.x - points[kJoint].x);
        const Axis axis = dipsVertically ? &GPoint::y : &GPoint::x;
        const double pixels = IRound(points[kJoint].*axis - reference.*axis) * (dipsVertically ? matrix_.d : matrix_.a);
        if (points[kJoint].*axis != points[kEnd].*axis) {
            if (std::abs(pixels) < height / 100 + kFlexTolerance)
                FlattenFlex(points, axis);
            else
                FitFlexDepth(points, axis, dipsVertically ? rows_ : columns_, pixels);
        }
        if (points[kJoint].x == points[kEnd].x || points[kJoint].y == points[kEnd].y)
            Segment({GPathSegment::LineTo, {points[kEnd]}});
        else
            CharstringVisitor::Flex(points, height);
    }

    GFOutline outline;

private:
    using Axis = double GPoint::*;
    enum FlexPoint { kReference = 1, kAfterStart, kBeforeJoint, kJoint, kAfterJoint, kBeforeEnd, kEnd };

    static constexpr std::uint64_t kStepsPerFitting = 5000;
    static constexpr std::uint64_t kStepsPerStem = 100;
    static constexpr double kFlexTolerance = 0.00001;

    // The joint moves onto the reference point, and the control points follow in proportion.
    static void FlattenFlex(GFFlexPoints &points, Axis axis)
    {
        const double level = points[kEnd].*axis;
        const double ratio = (points[kReference].*axis - level) / (points[kJoint].*axis - level);
        for (const int index : {kAfterStart, kBeforeJoint, kAfterJoint, kBeforeEnd})
            points[index].*axis = level + ratio * (points[index].*axis - level);
        points[kJoint] = points[kReference];
    }

    // A joint that does not land on a pixel's border is mirrored within its pixel.
    static void FitFlexDepth(GFFlexPoints &points, Axis axis, const StemGrid &grid, double pixels)
    {
        const double target = grid.Map(points[kReference].*axis) + RoundAwayFromZero(pixels);
        const double shift = grid.Unmap(std::floor(target) + std::ceil(target) - target) - points[kJoint].*axis;
        for (const int index : {kBeforeJoint, kJoint, kAfterJoint})
            points[index].*axis += shift;
    }

    // What is not 0 stays at least one pixel.
    static double RoundAwayFromZero(double pixels)
    {
        return IRound(pixels) != 0 || pixels == 0 ? IRound(pixels) : std::copysign(1, pixels);
    }

    void Fit()
    {
        columns_.Fit();
        rows_.Fit();
        fitted_ = true;
    }

    // A coordinate that does not change keeps its pixel, so straight lines stay straight when hints are replaced.
    GPoint MapNext(GPoint point, bool continuesPath)
    {
        if (!continuesPath || point.x != lastPoint_.x)
            lastPixel_.x = columns_.Map(point.x);
        if (!continuesPath || point.y != lastPoint_.y)
            lastPixel_.y = rows_.Map(point.y);
        lastPoint_ = point;
        return lastPixel_;
    }

    // With two stems or more, the slant moves the lowest and the highest edge by whole pixels. Beyond these the plain slant
    // holds, because the two can lie so close together that a whole pixel means another angle.
    GPoint Slant(GPoint pixel) const
    {
        const double plainSlant = matrix_.c / matrix_.d;
        const std::vector<StemGrid::Edge> &edges = rows_.GetEdges();
        if (edges.size() < 4 || edges.front().pixel == edges.back().pixel)
            return {pixel.x + (pixel.y - matrix_.f) * plainSlant, pixel.y};
        const double bottom = rows_.Map(edges.front().position);
        const double top = rows_.Map(edges.back().position);
        const double between = std::clamp(pixel.y, std::min(bottom, top), std::max(bottom, top));
        const double height = std::copysign(edges.back().pixel - edges.front().pixel, matrix_.d);
        const double slant = RoundAwayFromZero(matrix_.c * (edges.back().position - edges.front().position)) / height;
        const double shift = (between - bottom) * slant + (pixel.y - between) * plainSlant;
        return {pixel.x + shift + IRound(matrix_.c * edges.front().position), pixel.y};
    }

    GMatrix matrix_;
    CharstringBudget &budget_;
    StemGrid columns_;
    StemGrid rows_;

    // False while there are stems that the next point has to wait for. Fitting costs much more than adding a stem.
    bool fitted_ = true;
    GPoint lastPoint_;
    GPoint lastPixel_;
};

} // namespace

GFOutline GetHintedOutline(std::string_view bytes, const Type1FontReferenceData &font, const GMatrix &matrix)
{
    // A glyph that lies on its side is fitted upright, and turned afterwards.
    const GMatrix turn = matrix.b == 0 ? GMatrix() : GMatrix{0, 1, 1, 0, 0, 0};
    const GMatrix upright = matrix.Then(turn);
    GFOutline outline;
    if (font.hints.enabled && upright.b == 0 && upright.a != 0 && upright.d != 0) {
        CharstringBudget budget;
        Hinter hinter(font.hints, upright, budget);
        RunCharstring(bytes, font, hinter, budget);
        outline = std::move(hinter.outline);
        outline.path.Transform(turn);
    } else {
        outline = GetOutline(bytes, font);
        outline.path.Transform(matrix);
    }
    outline.width *= std::hypot(matrix.a, matrix.b);
    return outline;
}
