#pragma once

#include <span>
#include <vector>

// A function that is given by samples on a grid. Ranges are pairs of a minimum and a maximum.
struct GSampledFunction
{
    enum Order { Linear = 1, Cubic = 3 };

    Order order = Linear;

    // One pair for each input. Without `encode` the domain is spread over the whole grid.
    std::vector<double> domain;
    std::vector<double> encode;

    // One pair for each output. Without `decode` the samples' range is spread over `range`.
    std::vector<double> range;
    std::vector<double> decode;
    std::vector<double> sampleRange;

    // The number of grid points along each input.
    std::vector<int> size;

    // The outputs of every grid point, the first input varying fastest.
    std::vector<double> samples;

    // True when all lists have the lengths that the sizes call for, and an evaluation takes a bounded time.
    bool IsValid() const;

    // Throws InvalidData for an invalid function and for a wrong number of inputs.
    std::vector<double> Evaluate(std::span<const double> inputs) const;

    // Returns the outputs at a position on the grid, whose coordinates count the grid points from 0. It throws like Evaluate.
    std::vector<double> EvaluateOnGrid(std::span<const double> position) const;
};

// Maps x linearly so that `from` becomes `to`. Both are pairs; an empty `from` gives the start of `to`.
double MapInterval(double x, const double *from, const double *to);

// Keeps x inside a pair. What is not a number becomes the minimum.
double ClipToInterval(double x, const double *interval);
