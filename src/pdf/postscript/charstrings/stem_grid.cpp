#include "pdf/postscript/charstrings/stem_grid.h"

#include "pdf/postscript/rounding.h"

#include <algorithm>
#include <cmath>
#include <utility>

StemGrid::StemGrid(GFStemDirection direction, const GFHintData &hints, double scale, double offset)
    : horizontal_(direction == GFStemDirection::Horizontal), hints_(hints), sign_(scale < 0 ? -1 : 1), scale_(std::abs(scale)),
      offset_(sign_ * offset)
{
}

void StemGrid::SetMetrics(double sideBearing, double width)
{
    sideBearing_ = sideBearing;
    width_ = width;
}

// A stem of one of these two widths only marks one edge.
bool StemGrid::Stem::IsGhost() const
{
    const double width = high.position - low.position;
    return width == 20 || width == 21;
}

void StemGrid::Stem::Place(double lowPixel, double pixelWidth)
{
    low.pixel = lowPixel;
    high.pixel = lowPixel + pixelWidth;
}

// An even width is centred on a whole pixel, an odd one on a half.
void StemGrid::Stem::Center(double pixel, double pixelWidth)
{
    Place(IRound(pixel - pixelWidth / 2), pixelWidth);
}

void StemGrid::Add(std::span<const GFStem> stems)
{
    static constexpr std::size_t kMostStems = 48;
    if (hasThree_)
        return;
    changed_ = true;
    if (stems.size() > 1)
        return AddThree(stems);
    const Stem stem = MakeStem(stems[0]);
    const auto next = std::ranges::find_if(stems_, [&](const Stem &other) { return other.high.position > stem.low.position; });
    if (stems_.size() < kMostStems && (next == stems_.end() || next->low.position > stem.high.position))
        stems_.insert(next, stem);
}

StemGrid::Stem StemGrid::MakeStem(GFStem given) const
{
    static constexpr double kThinStemPixels = 2.4;
    const double width = std::abs(given.width);
    const double low = std::min(given.position, given.position + given.width);
    const double snapped = SnapWidth(width);
    // A stem that snaps keeps its centre. A vertical one in an outer third of the glyph keeps its outer edge instead.
    double shareDownward = 0.5;
    if (!horizontal_ && low + width / 2 > 0.67 * width_)
        shareDownward = 1;
    else if (!horizontal_ && low + width / 2 <= 0.33 * width_)
        shareDownward = 0;
    const bool isThin = snapped != std::floor(snapped) && scale_ * snapped < kThinStemPixels;

    Stem stem{{low, 0}, {low + width, 0}};
    stem.Place(scale_ * (low - shareDownward * (snapped - width)) + offset_, isThin ? 1 : scale_ * snapped);
    if (horizontal_)
        AlignToZone(stem);
    return stem;
}

double StemGrid::SnapWidth(double width) const
{
    static constexpr double kSnapPixels = 0.6;
    const std::vector<double> &standards = horizontal_ ? hints_.horizontalStemWidths : hints_.verticalStemWidths;
    const auto nearest = std::ranges::min_element(standards, {}, [width](double standard) { return std::abs(standard - width); });
    return nearest != standards.end() && scale_ * std::abs(*nearest - width) < kSnapPixels ? *nearest : width;
}

// The flat edge of a zone lies on a whole pixel. An overshoot is either suppressed or at least one pixel.
void StemGrid::AlignToZone(Stem &stem) const
{
    const auto holds = [this](const GFHintData::Zone &zone, double position) {
        return position >= zone.bottom - hints_.blueFuzz && position <= zone.top + hints_.blueFuzz;
    };
    const auto overshootPixels = [this](double overshoot) {
        return overshoot < hints_.blueShift && scale_ * overshoot < 0.5 ? 0 : std::max(IRound(scale_ * overshoot), 1);
    };
    for (const GFHintData::Zone &zone : hints_.topZones) {
        if (holds(zone, stem.high.position)) {
            const double flat = IRound(scale_ * zone.bottom + offset_);
            stem.Shift(flat + overshootPixels(stem.high.position - zone.bottom) - stem.high.pixel);
            stem.zone = Zone::Top;
            return;
        }
    }
    for (const GFHintData::Zone &zone : hints_.bottomZones) {
        if (holds(zone, stem.low.position)) {
            const double flat = IRound(scale_ * zone.top + offset_);
            stem.Place(flat - overshootPixels(zone.top - stem.low.position), stem.GetPixelWidth());
            stem.zone = Zone::Bottom;
            return;
        }
    }
}

double StemGrid::RoundWidth(const Stem &stem) const
{
    static constexpr double kThinning = 0.07;
    static constexpr double kVerticalThinning = 0.00103;
    static constexpr double kWidestHairline = 5;
    const double pixels =
        IRound(stem.GetPixelWidth() - kThinning - (horizontal_ ? 0 : kVerticalThinning) + (hints_.forceBold ? 0.5 : 0));
    const bool mayVanish = horizontal_ ? stem.IsGhost() : stem.high.position - stem.low.position <= kWidestHairline;
    return std::max(pixels, mayVanish && !hasThree_ ? 0.0 : 1.0);
}

void StemGrid::AddThree(std::span<const GFStem> given)
{
    hasThree_ = true;
    stems_.clear();
    for (const GFStem &one : given) {
        Stem stem = MakeStem(one);
        const double width = RoundWidth(stem);
        stem.Place(IRound(stem.zone == Zone::Top ? stem.high.pixel - width : stem.low.pixel), width);
        stems_.push_back(stem);
    }
    std::ranges::sort(stems_, {}, [](const Stem &stem) { return stem.low.position; });

    Stem &first = stems_[0];
    Stem &middle = stems_[1];
    Stem &last = stems_[2];
    const double lowerGap = middle.low.pixel - first.high.pixel;
    const double upperGap = last.low.pixel - middle.high.pixel;
    const double ideal = IRound(scale_ * (middle.low.position - first.low.position) - first.GetPixelWidth());
    if (lowerGap == upperGap)
        return;
    const double towardLargerGap = lowerGap < upperGap ? 1 : -1;
    const bool narrowsLargerGap = ideal < std::max(lowerGap, upperGap);
    if (std::abs(lowerGap - upperGap) == 2) {
        middle.Shift(towardLargerGap);
    } else if (narrowsLargerGap == (lowerGap < upperGap)) {
        last.Shift(-towardLargerGap);
    } else {
        middle.Shift(towardLargerGap);
        last.Shift(towardLargerGap);
    }
}

// Horizontal edges are remembered from the last set, vertical ones from all.
void StemGrid::Reset()
{
    static constexpr std::size_t kMostRemembered = 192;
    Fit();
    if (horizontal_)
        earlierEdges_.clear();
    for (const Edge &edge : edges_)
        if (earlierEdges_.size() < kMostRemembered && std::ranges::count(earlierEdges_, edge.position, &Edge::position) == 0)
            earlierEdges_.push_back(edge);
    stems_.clear();
    edges_.clear();
    hasThree_ = false;
}

void StemGrid::Fit()
{
    if (!std::exchange(changed_, false) || stems_.empty())
        return;
    if (!hasThree_ && horizontal_)
        FitHorizontal();
    else if (!hasThree_)
        FitVertical();
    CollectEdges();
}

// The stems in zones are fixed, or else the outermost ones. Those between the two innermost fixed ones share the room.
void StemGrid::FitHorizontal()
{
    std::size_t lower = 0;
    std::size_t upper = stems_.size() - 1;
    for (std::size_t index = 0; index < stems_.size(); ++index) {
        Stem &stem = stems_[index];
        const double width = RoundWidth(stem);
        const bool hangsFromTop = stem.zone == Zone::Top || (stem.zone == Zone::None && index > 0 && index + 1 == stems_.size());
        stem.Place(hangsFromTop ? IRound(stem.high.pixel) - width : IRound(stem.low.pixel), width);
        if (stem.zone == Zone::Top)
            upper = std::min(upper, index);
        else if (stem.zone == Zone::Bottom && index < upper)
            lower = index;
    }
    if (upper > lower + 1)
        PlaceBetween(std::span(stems_).subspan(lower + 1, upper - lower - 1), stems_[lower].low, stems_[upper].high);
}

void StemGrid::PlaceBetween(std::span<Stem> stems, const Edge &lower, const Edge &upper)
{
    const double room = upper.pixel - lower.pixel;
    if (room < 2.0 * static_cast<double>(stems.size() + 2))
        return;
    const double scale = room / (upper.position - lower.position);
    for (Stem &stem : stems) {
        const double centre = (stem.low.position + stem.high.position) / 2;
        stem.Center(lower.pixel + scale * (centre - lower.position), stem.GetPixelWidth());
    }
}

// The stems are spread between the pixels of the side bearing and the advance width.
void StemGrid::FitVertical()
{
    const double start = IFloor(scale_ * sideBearing_ + offset_);
    const double end = IFloor(scale_ * width_ + offset_);
    const bool isSpread = end >= 1 && end != start;
    const auto spread = [&](double pixel) {
        const double position = (pixel - offset_) / scale_;
        return isSpread ? start + (position - sideBearing_) * (end - start) / (width_ - sideBearing_) : pixel;
    };
    const auto gapsDiffer = [this] {
        return (stems_[2].low.pixel - stems_[1].high.pixel) - (stems_[1].low.pixel - stems_[0].high.pixel);
    };
    const bool evensGaps = stems_.size() == 3 && std::abs(gapsDiffer()) < 0.5;

    for (Stem &stem : stems_) {
        const double width = RoundWidth(stem);
        if (stems_.size() > 1 && &stem == &stems_.front())
            stem.Place(IFloor(spread(stem.low.pixel)), width);
        else if (stems_.size() > 1 && &stem == &stems_.back())
            stem.Place(IRound(spread(stem.high.pixel)) - width, width);
        else
            stem.Center(spread((stem.low.pixel + stem.high.pixel) / 2), width);
    }
    if (evensGaps && std::abs(gapsDiffer()) == 2)
        stems_[1].Shift(gapsDiffer() / 2);
    else if (evensGaps && std::abs(gapsDiffer()) == 1)
        stems_[2].Shift(-gapsDiffer());
}

// A vertical edge takes the pixel of an earlier one that is less than a pixel away, a horizontal one only that of its equal.
bool StemGrid::TakeEarlierPixel(Edge &edge) const
{
    const auto distance = [&](const Edge &earlier) { return scale_ * std::abs(earlier.position - edge.position); };
    const auto nearest = std::ranges::min_element(earlierEdges_, {}, distance);
    if (nearest == earlierEdges_.end() || (horizontal_ ? distance(*nearest) > 0 : distance(*nearest) >= 1))
        return false;
    edge.pixel = nearest->pixel;
    return true;
}

void StemGrid::CollectEdges()
{
    static constexpr double kHighestNearBaseline = 50;
    edges_.clear();
    // Without this edge the baseline would move with the lowest stem.
    if (horizontal_ && stems_[0].low.position > kHighestNearBaseline)
        edges_.push_back({0, offset_});
    for (Stem stem : stems_) {
        const double width = stem.GetPixelWidth();
        if (stem.zone == Zone::None && !hasThree_ && TakeEarlierPixel(stem.low))
            stem.Place(stem.low.pixel, width);
        else if (stem.zone == Zone::None && !hasThree_ && TakeEarlierPixel(stem.high))
            stem.Place(stem.high.pixel - width, width);
        for (Edge edge : {stem.low, stem.high}) {
            if (!edges_.empty())
                edge = {std::max(edge.position, edges_.back().position), std::max(edge.pixel, edges_.back().pixel)};
            edges_.push_back(edge);
        }
    }
}

// Between two edges the map is linear; outside all edges it has the plain slope.
static double interpolateEdges(const std::vector<StemGrid::Edge> &edges, double StemGrid::Edge::*from, double StemGrid::Edge::*to,
                               double slope, double value)
{
    const auto above = std::ranges::upper_bound(edges, value, {}, from);
    const StemGrid::Edge &base = above == edges.begin() ? *above : *std::prev(above);
    if (above != edges.begin() && above != edges.end())
        slope = ((*above).*to - base.*to) / ((*above).*from - base.*from);
    return base.*to + slope * (value - base.*from);
}

double StemGrid::Map(double coordinate) const
{
    if (edges_.empty())
        return sign_ * (scale_ * coordinate + offset_);
    return sign_ * interpolateEdges(edges_, &Edge::position, &Edge::pixel, scale_, coordinate);
}

double StemGrid::Unmap(double pixel) const
{
    if (edges_.empty())
        return (sign_ * pixel - offset_) / scale_;
    return interpolateEdges(edges_, &Edge::pixel, &Edge::position, 1 / scale_, sign_ * pixel);
}
