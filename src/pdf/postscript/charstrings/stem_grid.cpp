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

static constexpr double kNarrowGhostWidth = 20;
static constexpr double kWideGhostWidth = 21;

// A stem of one of these two widths only marks one edge.
static bool isGhostWidth(double width)
{
    return width == kNarrowGhostWidth || width == kWideGhostWidth;
}

bool StemGrid::Stem::IsGhost() const
{
    return isGhostWidth(high.position - low.position);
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
    static constexpr double kLeftThird = 0.33;
    static constexpr double kRightThird = 0.67;
    const double width = std::abs(given.width);
    const double low = std::min(given.position, given.position + given.width);
    const double snapped = SnapWidth(width);
    // A stem that snaps keeps its centre. A vertical one in an outer third of the glyph keeps its outer edge instead.
    double shareDownward = 0.5;
    if (!horizontal_ && low + width / 2 > kRightThird * width_)
        shareDownward = 1;
    else if (!horizontal_ && low + width / 2 <= kLeftThird * width_)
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
    const double thinning = horizontal_ ? kThinning : kThinning + kVerticalThinning;
    const double pixels = IRound(stem.GetPixelWidth() - thinning + (hints_.forceBold ? 0.5 : 0));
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

void StemGrid::Reset()
{
    static constexpr std::size_t kMostRetained = 192;
    Fit();
    // An edge that has its pixel from an earlier one does not pass it on, or a row of close stems would end up in one place.
    if (!horizontal_) {
        std::vector<Edge> own;
        std::ranges::copy_if(edges_, std::back_inserter(own), [this](const Edge &edge) { return !FindRetained(edge); });
        own.resize(std::min(own.size(), kMostRetained - retainedEdges_.size()));
        std::ranges::copy(own, std::back_inserter(retainedEdges_));
    }
    previousEdges_ = std::exchange(edges_, {});
    stems_.clear();
    hasThree_ = false;
}

void StemGrid::Fit()
{
    if (!std::exchange(changed_, false) || stems_.empty())
        return;
    if (!hasThree_ && !ReusePreviousSet()) {
        if (horizontal_)
            FitHorizontal();
        else
            FitVertical();
    }
    CollectEdges();
}

std::optional<double> StemGrid::FindPreviousPixel(const Edge &edge) const
{
    const auto equal = std::ranges::find(previousEdges_, edge.position, &Edge::position);
    return equal == previousEdges_.end() ? std::nullopt : std::optional(equal->pixel);
}

bool StemGrid::ReusePreviousSet()
{
    const auto returns = [this](const Stem &stem) { return FindPreviousPixel(stem.low) && FindPreviousPixel(stem.high); };
    if (!std::ranges::all_of(stems_, returns))
        return false;
    for (Stem &stem : stems_) {
        stem.low.pixel = *FindPreviousPixel(stem.low);
        stem.high.pixel = *FindPreviousPixel(stem.high);
    }
    return true;
}

// The edges in zones are fixed. The innermost bottom and top one are the limits for the stems between them; where there is
// none, the outermost edge stands in for it.
void StemGrid::FitHorizontal()
{
    const auto inZone = [](Zone zone) { return [zone](const Stem &stem) { return stem.zone == zone; }; };
    const auto behindLastBottom = [&](auto end) {
        return std::find_if(std::reverse_iterator(end), stems_.rend(), inZone(Zone::Bottom)).base();
    };
    const auto behindLower = behindLastBottom(std::ranges::find_if(stems_, inZone(Zone::Top)));
    const auto lower = behindLower == stems_.begin() ? behindLower : std::prev(behindLower);
    const auto highest = std::prev(stems_.end());
    const auto upper = std::find_if(std::min(behindLastBottom(stems_.end()), highest), highest, inZone(Zone::Top));

    FitGroup({stems_.begin(), lower + 1}, Zone::Bottom);
    FitGroup({upper, stems_.end()}, Zone::Top);
    if (lower == upper)
        RoundStem(*lower);
    else
        FitBetweenLimits({lower, upper + 1});
}

// Gives the stem its rounded width without moving an edge that lies in a zone.
void StemGrid::RoundStem(Stem &stem) const
{
    const double width = RoundWidth(stem);
    stem.Place(stem.zone == Zone::Top ? IRound(stem.high.pixel) - width : IRound(stem.low.pixel), width);
}

// Fits the stems below the lower limit, or above the upper one. The group includes the limit's stem, of which only the fixed
// edge is used.
void StemGrid::FitGroup(std::span<Stem> group, Zone zone)
{
    const Stem *limit = zone == Zone::Bottom ? &group.back() : &group.front();
    const Edge *lastFixed = nullptr;
    std::vector<Edge *> between;
    for (Stem &stem : group) {
        if (&stem != limit && stem.zone != zone && !lastFixed)
            RoundStem(stem);
        const Edge *fixed = zone == Zone::Bottom ? &stem.low : &stem.high;
        for (Edge *edge : {&stem.low, &stem.high}) {
            if (stem.zone != zone || edge != fixed) {
                between.push_back(edge);
                continue;
            }
            if (lastFixed)
                StackEdges(between, *lastFixed, *edge);
            lastFixed = edge;
            between.clear();
        }
    }
    // Stems beyond the outermost zone have no neighbour to keep clear of.
    for (Stem &stem : group)
        if (&stem != limit && lastFixed && stem.low.position > lastFixed->position)
            RoundStem(stem);
}

// Gives each edge between two fixed ones a pixel of its own, except across a ghost's width. Crowded edges stay unfitted.
void StemGrid::StackEdges(std::span<Edge *const> edges, const Edge &lower, const Edge &upper) const
{
    const bool hasRoom = upper.pixel - lower.pixel >= static_cast<double>(edges.size());
    const Edge *below = &lower;
    for (Edge *edge : edges) {
        if (hasRoom) {
            const double gap = edge->position - below->position;
            const bool keepsClear = below == &lower ? gap > kWideGhostWidth : !isGhostWidth(gap);
            edge->pixel = std::max(FindPreviousPixel(*edge).value_or(IRound(edge->pixel)), below->pixel + (keepsClear ? 1 : 0));
        }
        edge->pixel = std::min(edge->pixel, upper.pixel);
        below = edge;
    }
}

static double pixelBetween(const StemGrid::Edge &lower, const StemGrid::Edge &upper, double position)
{
    if (upper.position == lower.position)
        return lower.pixel;
    return std::lerp(lower.pixel, upper.pixel, (position - lower.position) / (upper.position - lower.position));
}

// The limits are the lowest and the highest edge of these stems. With fewer pixels than edges only the limits are fitted.
void StemGrid::FitBetweenLimits(std::span<Stem> stems)
{
    Stem &first = stems.front();
    Stem &last = stems.back();
    const bool startsInLowerHalfOfPixel = IRound(first.low.pixel) <= first.low.pixel;
    if (first.zone == Zone::None)
        first.Shift(IRound(first.low.pixel) - first.low.pixel);
    if (last.zone == Zone::None)
        last.Shift(IRound(last.high.pixel) - last.high.pixel);
    first.low.pixel = IRound(first.low.pixel);
    last.high.pixel = IRound(last.high.pixel);

    if (last.high.pixel - first.low.pixel >= 2.0 * static_cast<double>(stems.size()))
        ShareRoom(stems);
    else if (last.high.pixel == first.low.pixel && (first.zone == Zone::Bottom || startsInLowerHalfOfPixel))
        ++last.high.pixel;
    else if (last.high.pixel == first.low.pixel)
        --first.low.pixel;

    // The free edge of a ghost marks nothing, so it must not bend the outline.
    const Edge lower = first.low;
    const Edge upper = last.high;
    if (first.zone == Zone::Bottom && first.IsGhost())
        first.high.pixel = pixelBetween(lower, upper, first.high.position);
    if (last.zone == Zone::Top && last.IsGhost())
        last.low.pixel = pixelBetween(lower, upper, last.low.position);
    for (Stem &stem : stems)
        for (Edge *edge : {&stem.low, &stem.high})
            edge->pixel = std::max(lower.pixel, std::min(edge->pixel, upper.pixel));
}

void StemGrid::ShareRoom(std::span<Stem> stems) const
{
    const Edge lower = stems.front().low;
    const Edge upper = stems.back().high;
    for (Stem &stem : stems) {
        const double width = RoundWidth(stem);
        if (stem.zone != Zone::None)
            RoundStem(stem);
        else if (&stem == &stems.front())
            stem.Place(lower.pixel, width);
        else if (&stem == &stems.back())
            stem.Place(upper.pixel - width, width);
        else
            stem.Center(pixelBetween(lower, upper, (stem.low.position + stem.high.position) / 2), width);
        if (stem.zone != Zone::Bottom)
            stem.low.pixel = FindPreviousPixel(stem.low).value_or(stem.low.pixel);
        if (stem.zone != Zone::Top)
            stem.high.pixel = FindPreviousPixel(stem.high).value_or(stem.high.pixel);
    }
}

// The stems are spread between the pixels of the side bearing and the advance width. Beyond these the plain scale holds, because
// the two can be nearly the same, as in an accent that stands behind its width.
void StemGrid::FitVertical()
{
    const double start = IFloor(scale_ * sideBearing_ + offset_);
    const double end = IFloor(scale_ * width_ + offset_);
    const bool isSpread = end >= 1 && end != start;
    const auto spread = [&](double pixel) {
        if (!isSpread)
            return pixel;
        const double position = (pixel - offset_) / scale_;
        const double share = (position - sideBearing_) / (width_ - sideBearing_);
        if (share < 0)
            return start + scale_ * (position - sideBearing_);
        return share > 1 ? end + scale_ * (position - width_) : std::lerp(start, end, share);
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
        TakeRetainedPixels(stem);
    }
    if (evensGaps && std::abs(gapsDiffer()) == 2)
        stems_[1].Shift(gapsDiffer() / 2);
    else if (evensGaps && std::abs(gapsDiffer()) == 1)
        stems_[2].Shift(-gapsDiffer());
}

// Returns the nearest retained edge that is less than a pixel away, or null.
const StemGrid::Edge *StemGrid::FindRetained(const Edge &edge) const
{
    const auto distance = [&](const Edge &earlier) { return scale_ * std::abs(earlier.position - edge.position); };
    const auto nearest = std::ranges::min_element(retainedEdges_, {}, distance);
    return nearest != retainedEdges_.end() && distance(*nearest) < 1 ? &*nearest : nullptr;
}

// Each edge takes the pixel of an earlier one that is less than a pixel away, but the stem does not vanish by that.
void StemGrid::TakeRetainedPixels(Stem &stem) const
{
    const double width = stem.GetPixelWidth();
    const auto take = [this](Edge &edge) {
        if (const Edge *retained = FindRetained(edge))
            edge.pixel = retained->pixel;
    };
    take(stem.low);
    take(stem.high);
    if (stem.GetPixelWidth() <= 0)
        stem.Place(stem.low.pixel, width);
}

void StemGrid::CollectEdges()
{
    static constexpr double kHighestNearBaseline = 50;
    edges_.clear();
    // Without this edge the baseline would move with the lowest stem.
    if (horizontal_ && stems_[0].low.position > kHighestNearBaseline)
        edges_.push_back({0, offset_});
    for (const Stem &stem : stems_) {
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
