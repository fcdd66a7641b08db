#pragma once

#include <cstdint>

// Rounds halves away from zero. Throws GFError::NumberOutOfRange when the result does not fit.
std::int32_t IRound(double value);

// Rounds down. Throws GFError::NumberOutOfRange when the result does not fit.
std::int32_t IFloor(double value);

// Drops the fraction. What does not fit becomes the nearest number that does, and NaN becomes 0.
std::int32_t ITruncate(double value);
