#pragma once

#include "pdf/content/graphic_state.h"

// The operators that build and paint paths, for the parser and the generator alike.

struct GOSegmentOperator
{
    std::string_view name;
    GPathSegment::Kind kind;
};

inline constexpr GOSegmentOperator segmentOperators[] = {
    {"m", GPathSegment::MoveTo},   {"re", GPathSegment::Rectangle}, {"l", GPathSegment::LineTo},   {"c", GPathSegment::CurveTo},
    {"v", GPathSegment::CurveToV}, {"y", GPathSegment::CurveToY},   {"h", GPathSegment::ClosePath}};

struct GOPaintOperator
{
    std::string_view name;
    bool strokes;
    GOFillRule fillRule;
    bool closes = false;
};

// The generator takes the first row that fits.
inline constexpr GOPaintOperator paintOperators[] = {
    {"n", false, GOFillRule::None},         {"S", true, GOFillRule::None},       {"f", false, GOFillRule::NonZero},
    {"f*", false, GOFillRule::EvenOdd},     {"B", true, GOFillRule::NonZero},    {"B*", true, GOFillRule::EvenOdd},
    {"F", false, GOFillRule::NonZero},      {"s", true, GOFillRule::None, true}, {"b", true, GOFillRule::NonZero, true},
    {"b*", true, GOFillRule::EvenOdd, true}};
