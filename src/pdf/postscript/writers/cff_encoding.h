#pragma once

#include "pdf/postscript/charstrings/cff_structures.h"

// Builds the bytes of a CFF DICT, entry by entry.
class CFFDictWriter
{
public:
    // Whole numbers are written as integers, others as reals of six digits.
    void Add(CFFKey key, std::span<const double> operands);
    void Add(CFFKey key, double operand) { Add(key, {&operand, 1}); }

    const std::string &GetBytes() const { return bytes_; }

private:
    void AppendInteger(std::int32_t value);
    void AppendReal(double value);

    std::string bytes_;
};

std::string WriteCFFIndex(std::span<const std::string_view> items);
