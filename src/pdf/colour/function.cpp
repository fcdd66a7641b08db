/*
 * Turns PDF function objects into callable rules and evaluates them. GOFunction::Read starts a
 * fresh reader, which reads domain and range, picks a rule by FunctionType and comes back to
 * itself for the parts of a stitching function. One budget and one map of functions already read
 * span the whole tree, so that nesting, sharing and sheer size stay bounded. Errors are thrown
 * while reading and become an empty result at the top. Evaluate then clips the inputs, runs the
 * rule and clips the outputs.
 */
#include "pdf/colour/function.h"

#include "foundation/geometry/sampled_function.h"
#include "foundation/streams/bits.h"
#include "pdf/colour/calculator.h"
#include "pdf/objects/containers.h"

#include <algorithm>
#include <cmath>
#include <map>

static void requireOfFunction(bool condition)
{
    if (!condition)
        throw GSimpleException(GError::InvalidData);
}

// Reads one function with the functions inside it, each of them once. Whatever is wrong throws.
class GOFunctionReader
{
public:
    // The depth is 0 for the outermost function and grows by one for each level of stitching.
    std::shared_ptr<const GOFunction> Read(const GAObject &object, int depth);

private:
    using Rule = GOFunction::Rule;

    // The function's object, domain and range must be filled in before this is called, since the
    // rules take their sizes from them.
    Rule ReadRule(const GOFunction &function, int depth);
    Rule ReadSampled(const GOFunction &function);
    Rule ReadExponential(const GADict &dict);
    Rule ReadStitching(const GOFunction &function, int depth);
    Rule ReadCalculator(const GOFunction &function);
    std::vector<double> ReadNumbers(const GAObject &array);
    void Spend(double count);

    // A function that is still being read is null here.
    std::map<const void *, std::shared_ptr<const GOFunction>> read_;

    // How many more numbers all of the functions together may hold.
    double budget_ = 1 << 23;
};

// Reading an element of an array or a byte of a program costs as much as this many samples.
static constexpr double costOfElement = 16;

// Callers charge for data before they allocate or copy it where the size is known beforehand. At
// 16 for each element, the full budget of 8388608 pays for 524288 array elements.
void GOFunctionReader::Spend(double count)
{
    budget_ -= count;
    requireOfFunction(budget_ >= 0);
}

std::vector<double> GOFunctionReader::ReadNumbers(const GAObject &array)
{
    // Anything other than an array costs nothing here.
    Spend(array.IsArray() ? costOfElement * GAArray(array).GetCount() : 0);
    return GetNumbers(array);
}

std::shared_ptr<const GOFunction> GOFunctionReader::Read(const GAObject &object, int depth)
{
    constexpr int deepest = 100;
    GOFunction function;
    function.object_ = object;
    // Identity gets no rule, and Evaluate recognises it by that.
    if (object == kNameIdentity)
        return std::make_shared<GOFunction>(function);
    const GADict dict(object);
    // A new entry stays null until its function is complete. A function that contains itself meets
    // that null and throws below, while a part used twice is read and charged once. The iterator
    // outlasts nested reads because inserting into a map does not invalidate it.
    const auto [place, isNew] = read_.try_emplace(object.GetIdentity());
    if (isNew) {
        function.domain_ = ReadNumbers(dict.Get(kNameDomain));
        function.range_ = ReadNumbers(dict.Get(kNameRange));
        // The domain needs whole pairs and at least one, which guarantees the rules a first input.
        // The range may be empty at this point.
        requireOfFunction(depth < deepest && !function.domain_.empty() && function.domain_.size() % 2 == 0);
        function.rule_ = std::make_shared<Rule>(ReadRule(function, depth));
        place->second = std::make_shared<GOFunction>(std::move(function));
    }
    requireOfFunction(place->second != nullptr);
    return place->second;
}

GOFunction::Rule GOFunctionReader::ReadRule(const GOFunction &function, int depth)
{
    enum Type { Sampled = 0, Exponential = 2, Stitching = 3, Calculator = 4 };
    const GADict dict(function.object_);
    switch (dict.Get(kNameFunctionType).GetInteger()) {
    case Sampled:
        return ReadSampled(function);
    case Exponential:
        return ReadExponential(dict);
    case Stitching:
        return ReadStitching(function, depth);
    case Calculator:
        return ReadCalculator(function);
    default:
        throw GSimpleException(GError::InvalidData);
    }
}

GOFunction::Rule GOFunctionReader::ReadSampled(const GOFunction &function)
{
    const GADict dict(function.object_);
    // Any Order other than cubic, or none, is taken as linear.
    GSampledFunction sampled{.order = dict.FindInteger(kNameOrder) == GSampledFunction::Cubic ? GSampledFunction::Cubic
                                                                                              : GSampledFunction::Linear,
                             .domain = function.domain_,
                             .encode = ReadNumbers(dict.Get(kNameEncode)),
                             .range = function.range_,
                             .decode = ReadNumbers(dict.Get(kNameDecode))};
    const int bits = dict.Get(kNameBitsPerSample).GetInteger();
    const std::size_t outputs = sampled.range.size() / 2;
    // The outputs are counted from the range, so a sampled function without one is refused.
    requireOfFunction(bits >= 1 && bits <= 32 && outputs > 0);
    // Raw samples run from 0 to the largest number of that width, such as 255 for 8 bits.
    for (std::size_t i = 0; i < outputs; ++i)
        sampled.sampleRange.insert(sampled.sampleRange.end(), {0, std::exp2(bits) - 1});
    // The number of samples is the outputs times each dimension: 3 outputs and a Size of 10 by 20
    // make 600. Comparing with the budget before the conversion also keeps each size within the
    // range of int.
    double count = static_cast<double>(outputs);
    for (const double points : ReadNumbers(dict.Get(kNameSize))) {
        requireOfFunction(points >= 1 && count * points <= budget_);
        count *= sampled.size.emplace_back(static_cast<int>(points));
    }
    Spend(count);

    // The samples are packed without gaps and the total is rounded up to whole bytes: 5 samples of
    // 12 bits are 60 bits, so 8 bytes. A stream with less data is refused.
    std::string data((static_cast<std::size_t>(count) * bits + 7) / 8, '\0');
    requireOfFunction(GAStream(function.object_).GetDecodedStream()->Read(data) == data.size());
    sampled.samples.resize(static_cast<std::size_t>(count));
    GBitReader reader(data);
    for (double &sample : sampled.samples)
        sample = reader.Read(bits);
    requireOfFunction(sampled.IsValid());
    return [sampled = std::move(sampled)](std::span<const double> inputs) { return sampled.Evaluate(inputs); };
}

GOFunction::Rule GOFunctionReader::ReadExponential(const GADict &dict)
{
    // C0 defaults to 0 and C1 to 1, so a function with neither has one output.
    const std::vector<double> start = dict.HasKey(kNameC0) ? ReadNumbers(dict.Get(kNameC0)) : std::vector{0.0};
    const std::vector<double> end = dict.HasKey(kNameC1) ? ReadNumbers(dict.Get(kNameC1)) : std::vector{1.0};
    requireOfFunction(!start.empty() && start.size() == end.size());
    return [start, end, exponent = dict.GetNumber(kNameN)](std::span<const double> inputs) {
        // With C0 0, C1 1 and exponent 2, an input of 0.5 gives 0.25. Zero raised to a negative
        // exponent is infinite, and the outputs then stay at C0.
        const double share = std::pow(inputs[0], exponent);
        std::vector<double> outputs = start;
        for (std::size_t i = 0; i < outputs.size() && std::isfinite(share); ++i)
            outputs[i] += share * (end[i] - start[i]);
        return outputs;
    };
}

GOFunction::Rule GOFunctionReader::ReadStitching(const GOFunction &function, int depth)
{
    const GADict dict(function.object_);
    std::vector<double> bounds = ReadNumbers(dict.Get(kNameBounds));
    const std::vector<double> encode = ReadNumbers(dict.Get(kNameEncode));
    const std::size_t count = dict.GetArray(kNameFunctions).GetCount();
    // There is one bound fewer than parts, which also means at least one part, and each part needs
    // an encode pair.
    requireOfFunction(bounds.size() + 1 == count && encode.size() >= 2 * count);
    // With the ends of the domain added, part i covers bounds i to i + 1. Domain 0 to 1 and a
    // bound of 0.5 give 0, 0.5, 1.
    bounds.insert(bounds.begin(), function.domain_[0]);
    bounds.push_back(function.domain_[1]);
    std::vector<std::shared_ptr<const GOFunction>> parts;
    for (const GAObject &part : GetElements(dict.Get(kNameFunctions)))
        parts.push_back(Read(part, depth + 1));
    return [bounds, encode, parts](std::span<const double> inputs) {
        std::size_t i = 0;
        // An input equal to a bound belongs to the later part, so 0.5 above selects the second.
        // The last test keeps an input at the start of the domain in the first part even when the
        // first bound equals that start.
        while (i + 1 < parts.size() && inputs[0] >= bounds[i + 1] && inputs[0] > bounds[0])
            ++i;
        // A part receives one value, so a part that has more than one input throws from its own
        // Evaluate.
        return parts[i]->Evaluate(std::array{MapInterval(inputs[0], &bounds[i], &encode[2 * i])});
    };
}

GOFunction::Rule GOFunctionReader::ReadCalculator(const GOFunction &function)
{
    const std::size_t outputs = function.range_.size() / 2;
    requireOfFunction(outputs > 0);
    // The rest of the budget, at 16 for each byte, sets the size passed to GetData, and the bytes
    // returned are then charged.
    const std::string program = GAStream(function.object_).GetData(static_cast<std::uint64_t>(budget_ / costOfElement));
    Spend(costOfElement * static_cast<double>(program.size()));
    return
        [calculator = GOCalculator(program), outputs](std::span<const double> inputs) { return calculator.Run(inputs, outputs); };
}

std::optional<GOFunction> GOFunction::Read(const GAObject &object)
{
    try {
        // The reader lives for this call alone, so its budget starts full each time. The returned
        // copy keeps the shared rule alive.
        return *GOFunctionReader().Read(object, 0);
    } catch (const GException &) {
        return std::nullopt;
    }
}

static void clipToIntervals(std::vector<double> &values, const std::vector<double> &intervals)
{
    // Values without an interval stay as they are, so a missing range clips nothing.
    for (std::size_t i = 0; i < std::min(values.size(), intervals.size() / 2); ++i)
        values[i] = ClipToInterval(values[i], &intervals[2 * i]);
}

std::vector<double> GOFunction::Evaluate(std::span<const double> inputs) const
{
    std::vector<double> values(inputs.begin(), inputs.end());
    if (!rule_)
        return values;
    // This check must come before the rule, because the exponential and stitching rules read the
    // first input unchecked.
    requireOfFunction(values.size() == domain_.size() / 2);
    clipToIntervals(values, domain_);
    values = (*rule_)(values);
    clipToIntervals(values, range_);
    return values;
}
