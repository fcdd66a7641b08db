/*
 * Answers questions about a path and rewrites it segment by segment. A rectangle is a single
 * segment holding an origin and a size, so it needs its own case wherever points are counted,
 * mapped or opened. Transform and TrimTrailingClose both expand it through appendCorners.
 */
#include "foundation/geometry/path_data.h"

std::span<const GPoint> GPathSegment::GetPoints() const
{
    // Indexed by kind, which starts at 1, so the first entry is only a filler. The order must
    // follow the enum.
    constexpr std::size_t counts[] = {0, 1, 2, 1, 3, 2, 2, 0};
    return std::span(points).first(counts[kind]);
}

void GPathData::SetRect(const GRect &box)
{
    *this = {{GPathSegment::Rectangle, {{{box.x0, box.y0}, {box.Width(), box.Height()}}}}};
}

int GPathData::CountPoints() const
{
    int count = 0;
    for (const GPathSegment &segment : *this) {
        if (segment.kind == GPathSegment::Rectangle)
            count += 4;
        else if (segment.kind != GPathSegment::ClosePath)
            ++count;
    }
    return count;
}

bool GPathData::IsClosed() const
{
    return !empty() && (back().kind == GPathSegment::ClosePath || back().kind == GPathSegment::Rectangle);
}

GPoint GPathData::GetLastPoint() const
{
    if (empty())
        return {};
    if (!IsClosed())
        return back().GetPoints().back();
    // Closing a subpath returns to its start, so the search goes back to the segment that began
    // it.
    for (auto segment = rbegin(); segment != rend(); ++segment)
        if (segment->kind == GPathSegment::MoveTo || segment->kind == GPathSegment::Rectangle)
            return segment->points[0];
    return front().points[0];
}

static void appendCorners(GPathData &path, GPathSegment rectangle, const GMatrix &matrix)
{
    const auto [x, y] = rectangle.points[0];
    const auto [width, height] = rectangle.points[1];
    path.push_back({GPathSegment::MoveTo, {matrix.Map({x, y})}});
    for (const GPoint corner : {GPoint{x + width, y}, GPoint{x + width, y + height}, GPoint{x, y + height}})
        path.push_back({GPathSegment::LineTo, {matrix.Map(corner)}});
}

void GPathData::TrimTrailingClose()
{
    // Repeats because a close may follow a rectangle or another close. It ends once the path is
    // empty or ends in an open segment, such as the last line from appendCorners.
    while (IsClosed()) {
        const GPathSegment last = back();
        pop_back();
        if (last.kind == GPathSegment::Rectangle)
            appendCorners(*this, last, {});
    }
}

void GPathData::Transform(const GMatrix &matrix)
{
    GPathData mapped;
    for (GPathSegment segment : *this) {
        if (segment.kind == GPathSegment::Rectangle) {
            appendCorners(mapped, segment, matrix);
            // appendCorners draws only three sides; this step supplies the fourth.
            mapped.push_back({GPathSegment::ClosePath});
            continue;
        }
        for (std::size_t i = 0; i < segment.GetPoints().size(); ++i)
            segment.points[i] = matrix.Map(segment.points[i]);
        mapped.push_back(segment);
    }
    *this = std::move(mapped);
}
