/*
 * Models the design space of a Multiple Master font and turns a request for axis coordinates into
 * one weight per master. Of reads the space from the font's dictionaries and hands it out only if
 * FindFault finds its tables consistent, which lets the other methods index them without further
 * checks. A caller first gets a complete design vector from GetDesignVector and then passes it to
 * GetWeights. That step normalizes each coordinate and weighs the masters, using the font's own
 * conversion programs where it has them. Failures give an empty result, with the reason in the
 * messages.
 */
#include "pdf/postscript/multiplemaster/design_space.h"

#include "pdf/postscript/charstrings/charstring.h"
#include "pdf/postscript/errors.h"
#include "pdf/postscript/multiplemaster/value_text.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace Facet {

// The dictionary entry holds the number of a subroutine, not the program. A missing entry, a
// number out of range and an absent subroutine all give "", which ComputeWeights takes as a sign
// to use its built-in conversion.
static std::string findConversionProgram(const Type1Font &font, std::string_view key)
{
    const int number = ReadInteger(font.dicts.privateDict.Get(key)).value_or(-1);
    return number >= 0 && number < std::ssize(font.subrs) ? font.subrs[number].value_or("") : "";
}

std::optional<FacetMMSpace> FacetMMSpace::Of(const Type1Font &font, Messages &messages)
{
    using Texts = std::vector<std::string_view>;
    const Definitions &info = font.dicts.fontInfo;
    const auto positions = ReadNumberLists(info.Get("BlendDesignPositions"));
    // A font without readable positions is not treated as faulty, so no message is added.
    if (!positions)
        return {};
    FacetMMSpace space;
    space.fontName_ = font.GetName();
    space.masters_ = *positions;
    // An unreadable map becomes an empty one and keeps its place, so the axes stay aligned and
    // FindFault rejects the font.
    for (const std::string_view map : ReadElements(info.Get("BlendDesignMap")).value_or(Texts()))
        space.axes_.push_back(ReadNumberLists(map).value_or(AxisMap()));
    for (const std::string_view type : ReadElements(info.Get("BlendAxisTypes")).value_or(Texts()))
        space.axisTypes_.emplace_back(type.substr(type.starts_with('/') ? 1 : 0));
    // Types are looked up by axis number, so a list of another length is dropped as a whole. The
    // font stays usable, but its axes can then be requested only by label.
    if (space.axisTypes_.size() != space.axes_.size())
        space.axisTypes_.clear();
    space.axisLabels_.resize(space.axes_.size());
    space.normalizeProgram_ = findConversionProgram(font, "NDV");
    space.convertProgram_ = findConversionProgram(font, "CDV");
    space.defaultDesign_ = ReadNumbers(font.dicts.font.Get("DesignVector")).value_or(space.defaultDesign_);
    space.defaultWeights_ = ReadNumbers(font.dicts.font.Get("WeightVector")).value_or(space.defaultWeights_);
    if (const std::string_view fault = space.FindFault(); !fault.empty()) {
        space.Report(fault, messages);
        return {};
    }
    return space;
}

void FacetMMSpace::Report(std::string_view text, Messages &messages) const
{
    // Text with a leading space continues the sentence that the font name begins, as in "ABCMM has
    // no `Slant' axis"; other text follows a colon.
    messages.push_back(fontName_ + (text.starts_with(' ') ? "" : ": ") + std::string(text));
}

std::string_view FacetMMSpace::FindFault() const
{
    static constexpr std::size_t kMostMasters = 16;
    static constexpr std::size_t kMostAxes = 4;
    const auto allHave = [](const std::vector<std::vector<double>> &lists, std::size_t size) {
        return !lists.empty() &&
               std::ranges::all_of(lists, [size](const std::vector<double> &list) { return list.size() == size; });
    };
    // The order of the tests matters: masters_[0] may be read only once the list is known not to
    // be empty, and its length then sets the number of axes for the rest.
    if (masters_.empty())
        return "bad BlendDesignPositions";
    if (masters_.size() > kMostMasters)
        return "number of masters must be between 1 and 16";
    if (masters_[0].empty() || masters_[0].size() > kMostAxes)
        return "number of axes must be between 1 and 4";
    if (!allHave(masters_, masters_[0].size()))
        return "inconsistent BlendDesignPositions";
    // Each axis needs at least one pair of a design and a normalized coordinate, because Clamp and
    // normalizeCoordinate read the first and last pair unconditionally.
    if (axes_.size() != masters_[0].size() || !std::ranges::all_of(axes_, [&](const AxisMap &map) { return allHave(map, 2); }))
        return "bad BlendDesignMap";
    if (!defaultDesign_.empty() && defaultDesign_.size() != axes_.size())
        return "inconsistent design vector";
    return !defaultWeights_.empty() && defaultWeights_.size() != masters_.size() ? "inconsistent weight vector" : "";
}

void FacetMMSpace::SetAxisLabel(std::size_t axis, std::string label)
{
    // An axis number out of range throws std::out_of_range.
    axisLabels_.at(axis) = std::move(label);
}

std::optional<double> FacetMMSpace::FindRequested(std::size_t axis, const std::map<std::string, int> &request) const
{
    static constexpr std::string_view kRequestable[] = {"Weight", "Width", "OpticalSize", "Style"};
    // Without types the name is "", which is not requestable, so the lookup falls through to the
    // label. If a request names both, the type wins.
    const std::string type = axisTypes_.empty() ? "" : axisTypes_[axis];
    if (request.contains(type) && std::ranges::count(kRequestable, type) > 0)
        return request.at(type);
    const std::string &label = axisLabels_[axis];
    return !label.empty() && request.contains(label) ? std::optional<double>(request.at(label)) : std::nullopt;
}

double FacetMMSpace::Clamp(std::size_t axis, double coordinate, Messages &messages) const
{
    // The ends of the axis map are the limits. On a map from 200 to 900, a request for 950 becomes
    // 900 and is reported as "lowering".
    const double clamped = std::min(std::max(coordinate, axes_[axis].front()[0]), axes_[axis].back()[0]);
    if (clamped != coordinate)
        messages.push_back((clamped > coordinate ? "raising " : "lowering ") + fontName_ + "'s " +
                           (axisTypes_.empty() ? "" : axisTypes_[axis]) + " to " + WriteValue(clamped));
    return clamped;
}

std::optional<std::vector<double>> FacetMMSpace::GetDesignVector(const std::map<std::string, int> &request,
                                                                 Messages &messages) const
{
    // An unknown name is reported but does not stop the instance; its coordinate is ignored.
    for (const auto &[name, coordinate] : request)
        if (std::ranges::count(axisTypes_, name) + std::ranges::count(axisLabels_, name) == 0)
            Report(" has no `" + name + "' axis", messages);
    std::vector<double> design;
    for (std::size_t axis = 0; axis < axes_.size(); ++axis) {
        if (const auto requested = FindRequested(axis, request)) {
            design.push_back(Clamp(axis, *requested, messages));
        } else if (!defaultDesign_.empty()) {
            // The font's own default is taken as it stands, without clamping. That keeps it equal
            // to defaultDesign_, which GetWeights compares exactly.
            design.push_back(defaultDesign_[axis]);
        } else {
            messages.push_back("must specify " + fontName_ + "'s " + (axisTypes_.empty() ? "" : axisTypes_[axis]) +
                               " coordinate");
            return {};
        }
    }
    return design;
}

static double normalizeCoordinate(const std::vector<std::vector<double>> &map, double coordinate)
{
    if (coordinate < map.front()[0])
        return map.front()[1];
    // With the pairs 200 0, 500 0.4 and 900 1, the coordinate 700 lies halfway through the second
    // segment and gives 0.7. A segment of no width matches no coordinate, so the division never
    // meets zero. The last coordinate and those above it fall through to the final value.
    for (std::size_t index = 1; index < map.size(); ++index) {
        const std::vector<double> &low = map[index - 1];
        const std::vector<double> &high = map[index];
        if (coordinate >= low[0] && coordinate < high[0])
            return std::lerp(low[1], high[1], (coordinate - low[0]) / (high[0] - low[0]));
    }
    return map.back()[1];
}

// A master that is not at a corner of the space has no weight without a conversion program.
static double cornerWeight(std::span<const double> master, std::span<const double> normalized)
{
    double weight = 1;
    for (std::size_t axis = 0; axis < master.size(); ++axis) {
        if (master[axis] != 0 && master[axis] != 1)
            return NAN;
        // For the master at 1, 0 and the normalized design 0.25, 0.6, the weight is 0.25 * 0.4 =
        // 0.1. Over all corners of the space these products add up to 1.
        weight *= master[axis] == 1 ? normalized[axis] : 1 - normalized[axis];
    }
    return weight;
}

// A program that fails leaves the font without weights, which is all that its caller needs to know.
static bool runConversionProgram(std::string_view program, CharstringRegistry &registry, std::span<const double> weights)
{
    try {
        // Each run gets a fresh budget, so the first program cannot use up the steps of the
        // second.
        CharstringBudget budget;
        EvaluateCharstring(program, kType1Charstrings, registry, budget, {weights.begin(), weights.end()});
        return true;
    } catch (const GFException &) {
        return false;
    }
}

// Returns no weights when a program fails. What stays unknown is NaN.
std::vector<double> FacetMMSpace::ComputeWeights(const std::vector<double> &design, Messages &messages) const
{
    CharstringRegistry registry;
    // These spans point into the registry, so values written here are what the programs see, and
    // their results are read back through the same spans.
    const std::span<double> normalized = registry.GetItem(CharstringRegistry::kNormalizedDesign).first(axes_.size());
    const std::span<double> weights = registry.GetItem(CharstringRegistry::kWeights).first(masters_.size());
    std::ranges::copy(design, registry.GetItem(CharstringRegistry::kUserDesign).begin());

    // With an NDV program the coordinates start as NaN, so one that the program fails to set is
    // caught by the check after the run.
    for (std::size_t axis = 0; axis < axes_.size(); ++axis)
        normalized[axis] = normalizeProgram_.empty() ? normalizeCoordinate(axes_[axis], design[axis]) : NAN;
    if (!runConversionProgram(normalizeProgram_, registry, weights)) {
        Report("error in NDV program", messages);
        return {};
    }
    if (std::ranges::any_of(normalized, [](double value) { return std::isnan(value); })) {
        Report("bad normalization", messages);
        return {};
    }
    // This has to follow the check on the normalized design, which cornerWeight multiplies. With a
    // CDV program the weights start as 1; if it sets none of them for two masters, their sum of 2
    // is rejected in GetWeights.
    for (std::size_t master = 0; master < masters_.size(); ++master)
        weights[master] = convertProgram_.empty() ? cornerWeight(masters_[master], normalized) : 1;
    if (!runConversionProgram(convertProgram_, registry, weights)) {
        Report("error in CDV program", messages);
        return {};
    }
    if (std::ranges::any_of(weights, [](double weight) { return std::isnan(weight); })) {
        Report(" requires intermediate master conversion programs", messages);
        return {};
    }
    return {weights.begin(), weights.end()};
}

std::optional<std::vector<double>> FacetMMSpace::GetWeights(const std::vector<double> &design, Messages &messages) const
{
    static constexpr double kTolerance = 0.0001;
    // At exactly the default design the font's stored weights are used and no conversion runs.
    const std::vector<double> weights =
        design == defaultDesign_ && !defaultWeights_.empty() ? defaultWeights_ : ComputeWeights(design, messages);
    // ComputeWeights has already reported the reason, so no second message is added.
    if (weights.empty())
        return {};
    const double sum = std::accumulate(weights.begin(), weights.end(), 0.0);
    // A sum of 0.99995 passes and 0.9998 does not. The weights are returned as they are, without
    // being scaled to 1.
    if (sum >= 1 - kTolerance && sum <= 1 + kTolerance)
        return weights;
    Report("bad conversion: weight vector doesn't sum to 1", messages);
    return {};
}

} // namespace Facet
