#pragma once

#include <span>
#include <vector>

// A function given by samples on a grid, as PDF files hold them. Samples that are fewer than the sizes ask for: 2452.
struct GSampledFunction
{
    int order = 1; // 1 linear, 3 cubic
    std::vector<double> domain, range, encode, decode, samples, sampleRange;
    std::vector<int> size;

    std::vector<double> Evaluate(std::span<const double> inputs) const;
};
