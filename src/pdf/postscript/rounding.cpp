/*
 * Converts doubles to 32-bit integers. IRound and IFloor throw when the result doesn't fit, while
 * ITruncate clamps it.
 */
#include "pdf/postscript/rounding.h"

#include "pdf/postscript/errors.h"

#include <algorithm>
#include <cmath>

static std::int32_t checkedWholeNumber(double whole, const char *tooLarge, const char *tooSmall)
{
    // The range is tested before the cast, which is undefined outside it. NaN passes both
    // comparisons, so it needs its own test.
    if (whole < INT32_MIN)
        throw GFException(GFError::NumberOutOfRange, GFDetail::NumberOutOfRange, {tooSmall});
    if (whole > INT32_MAX || std::isnan(whole))
        throw GFException(GFError::NumberOutOfRange, GFDetail::NumberOutOfRange, {tooLarge});
    return static_cast<std::int32_t>(whole);
}

std::int32_t IRound(double value)
{
    return checkedWholeNumber(std::round(value), "iround():float exceeds max_int_float",
                              "iround():float less than min_int_float");
}

std::int32_t IFloor(double value)
{
    return checkedWholeNumber(std::floor(value), "ifloor():float exceeds max_int_float",
                              "ifloor():float less than min_int_float");
}

std::int32_t ITruncate(double value)
{
    // NaN would pass through clamp unchanged. Otherwise the cast drops the fraction, so -2.7 gives
    // -2.
    if (std::isnan(value))
        return 0;
    return static_cast<std::int32_t>(std::clamp<double>(value, INT32_MIN, INT32_MAX));
}
