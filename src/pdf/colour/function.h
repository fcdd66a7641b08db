#pragma once

#include "pdf/objects/value.h"

// A PDF function: Identity, or one of the types 0 (sampled), 2 (exponential), 3 (stitching) and 4 (calculator).
// Copies share what was read.
class GOFunction
{
public:
    // Gives nothing for any other object, for a malformed function, and for one that contains itself or is too large.
    static std::optional<GOFunction> Read(const GAObject &object);

    const GAObject &GetObject() const { return object_; }

    // Clips the inputs to the domain and the outputs to the range. Throws InvalidData for a wrong number of inputs, and
    // InvalidPostScriptFunction when a calculator program fails.
    std::vector<double> Evaluate(std::span<const double> inputs) const;

private:
    friend class GOFunctionReader;
    using Rule = std::function<std::vector<double>(std::span<const double> inputs)>;

    GOFunction() = default;

    GAObject object_;

    // Identity has neither.
    std::vector<double> domain_;
    std::vector<double> range_;
    std::shared_ptr<const Rule> rule_;
};
