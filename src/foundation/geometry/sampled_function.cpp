/*
 * Evaluates a function of several inputs from a grid of samples, by linear or cubic interpolation.
 * Evaluate clips the inputs to the domain and turns them into grid positions; EvaluateOnGrid finds
 * the weights of the neighbouring grid points for each input, adds up the weighted samples and
 * maps the sums to the output range. Both check IsValid first, since the later steps index the
 * lists without checks of their own.
 */
#include "foundation/geometry/sampled_function.h"

#include "foundation/errors/exception.h"
#include "foundation/geometry/curves.h"

#include <algorithm>
#include <cmath>

double MapInterval(double x, const double *from, const double *to)
{
    // A pair without extent would make the division below one by 0.
    if (from[0] == from[1])
        return to[0];
    return to[0] + (x - from[0]) * (to[1] - to[0]) / (from[1] - from[0]);
}

double ClipToInterval(double x, const double *interval)
{
    return x > interval[0] ? std::min(x, interval[1]) : interval[0];
}

bool GSampledFunction::IsValid() const
{
    constexpr double mostSamplesRead = 1 << 22;
    // Cubic interpolation reads up to 6 grid points along an input and linear up to 2, and these
    // multiply over the inputs. With one output, 8 cubic inputs need 6^8 = 1679616 reads and pass;
    // 9 need 10077696 and fail.
    const double neighbours = order == Cubic ? 6 : 2;
    // The products are kept as doubles, because large sizes could overflow an integer and wrap to
    // a matching count.
    double count = static_cast<double>(range.size() / 2);
    double samplesRead = count;
    for (const int points : size) {
        if (points < 1)
            return false;
        count *= points;
        samplesRead *= points > 1 ? neighbours : 1;
    }
    const bool inputsFit =
        !size.empty() && domain.size() == 2 * size.size() && (encode.empty() || encode.size() == domain.size());
    const bool outputsFit = !range.empty() && range.size() % 2 == 0 && sampleRange.size() == range.size() &&
                            (decode.empty() || decode.size() == range.size());
    return inputsFit && outputsFit && count == static_cast<double>(samples.size()) && samplesRead <= mostSamplesRead;
}

// Mirrors positions beyond the grid at its end points. With 5 points the period is 8, so -1
// becomes 1 and 5 becomes 3. It needs at least 2 points, or the period is 0; a single point always
// has a whole coordinate and returns before this is called.
static int reflectIntoGrid(int position, int points)
{
    const int period = 2 * (points - 1);
    const int folded = std::abs(position) % period;
    return folded < points ? folded : period - folded;
}

// Finds the parameter at which a Bézier curve with the control abscissae 0, 0.2686, 0.7314 and 1 reaches x.
static double findCurveParameter(double x)
{
    std::array<double, 3> roots{};
    double parameter = x;
    // The coefficients come from the abscissae: 3 * 0.2686 = 0.8058, 3 * (0.7314 - 2 * 0.2686) =
    // 0.5826, and -0.3884 makes the sum 1. Roots outside 0 to 1 are passed over, those within
    // rounding of an end snap to it, and x itself stands in if none fits.
    for (const double root : std::span(roots).first(std::max(GMath::SolveCubic(-0.3884, 0.5826, 0.8058, -x, roots), 0))) {
        if (GMath::AlmostEqual(root, 0) || GMath::AlmostEqual(root, 1))
            parameter = std::round(root);
        else if (root > 0 && root < 1)
            parameter = root;
    }
    return parameter;
}

namespace {
// The share that one grid position along an input has in the result.
struct GridWeight
{
    int position;
    double weight;
};
} // namespace

static std::vector<GridWeight> weighNeighbours(double coordinate, int points, GSampledFunction::Order order)
{
    const int k = static_cast<int>(coordinate);
    const double t = coordinate - k;
    // On a grid point that point alone counts. This also keeps the linear case from reading past
    // the last point. Otherwise, a coordinate of 2.25 gives point 2 the weight 0.75 and point 3
    // the weight 0.25.
    if (t == 0)
        return {{k, 1}};
    if (order == GSampledFunction::Linear)
        return {{k, 1 - t}, {k + 1, t}};

    // The inner control values of the curve take their slopes from the near and the far neighbours.
    constexpr double near = 0.2677;
    constexpr double far = 0.0667;
    const double u = findCurveParameter(t);
    const double b[] = {(1 - u) * (1 - u) * (1 - u), 3 * u * (1 - u) * (1 - u), 3 * u * u * (1 - u), u * u * u};
    // The weights belong to the positions k - 2 to k + 3 and add up to 1, so constant samples stay
    // constant. Near the border two of them may be reflected to the same position; addSamples
    // simply adds both.
    const double weights[] = {
        far * b[1], -near * b[1] - far * b[2], b[0] + b[1] + near * b[2], near * b[1] + b[2] + b[3], -far * b[1] - near * b[2],
        far * b[2]};
    std::vector<GridWeight> result;
    for (int position = k - 2; const double weight : weights)
        result.push_back({reflectIntoGrid(position++, points), weight});
    return result;
}

// Adds the weighted samples of the first inputs to the sums; `index` stands for the position along the others.
static void addSamples(const GSampledFunction &function, std::span<const std::vector<GridWeight>> inputs, std::size_t index,
                       double weight, std::vector<double> &sums)
{
    if (inputs.empty()) {
        for (std::size_t i = 0; i < sums.size(); ++i)
            sums[i] += weight * function.samples[index * sums.size() + i];
        return;
    }
    const std::size_t last = inputs.size() - 1;
    // Going from the last input to the first builds the index so that the first varies fastest.
    // For sizes 4 and 3 and the position (1, 2) it is 2, then 2 * 4 + 1 = 9.
    for (const GridWeight &neighbour : inputs[last])
        addSamples(function, inputs.first(last), index * function.size[last] + neighbour.position, weight * neighbour.weight,
                   sums);
}

std::vector<double> GSampledFunction::Evaluate(std::span<const double> inputs) const
{
    if (!IsValid() || inputs.size() != size.size())
        throw GSimpleException(GError::InvalidData);
    std::vector<double> position;
    for (std::size_t i = 0; i < size.size(); ++i) {
        const double grid[] = {0, size[i] - 1.0};
        const double input = ClipToInterval(inputs[i], &domain[2 * i]);
        position.push_back(MapInterval(input, &domain[2 * i], encode.empty() ? grid : &encode[2 * i]));
    }
    return EvaluateOnGrid(position);
}

std::vector<double> GSampledFunction::EvaluateOnGrid(std::span<const double> position) const
{
    if (!IsValid() || position.size() != size.size())
        throw GSimpleException(GError::InvalidData);
    std::vector<std::vector<GridWeight>> weights;
    for (std::size_t i = 0; i < size.size(); ++i) {
        const double grid[] = {0, size[i] - 1.0};
        // Clips again, since `encode` or a direct caller may give a position outside the grid.
        weights.push_back(weighNeighbours(ClipToInterval(position[i], grid), size[i], order));
    }
    std::vector<double> outputs(range.size() / 2);
    addSamples(*this, weights, 0, 1, outputs);
    const std::vector<double> &target = decode.empty() ? range : decode;
    // With a sample range of 0 to 255 and a target of 0 to 1, a sum of 51 becomes 0.2. The final
    // clip matters because cubic weights can be negative and overshoot the samples.
    for (std::size_t i = 0; i < outputs.size(); ++i)
        outputs[i] = ClipToInterval(MapInterval(outputs[i], &sampleRange[2 * i], &target[2 * i]), &range[2 * i]);
    return outputs;
}
