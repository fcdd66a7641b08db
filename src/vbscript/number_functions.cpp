#include "vbscript/builtins.h"

#include "vbscript/evaluator.h"

#include <cmath>

namespace vbs {

namespace {

template<double (*function)(double)>
Value real(const BuiltinCall &call)
{
    const double result = function(call.number(0));
    if (std::isnan(result))
        fail(5);
    if (std::isinf(result))
        fail(6);
    return result;
}

template<double (*function)(double)>
Value whole(const BuiltinCall &call)
{
    return wholeOr(function(call.number(0)));
}

Value inBase(const BuiltinCall &call, int base) // negative numbers as their 32 bits
{
    return QString::number(quint32(call.integer(0)), base).toUpper();
}

Value logarithm(const BuiltinCall &call)
{
    if (call.number(0) <= 0)
        fail(5);
    return std::log(call.number(0));
}

Value rounded(const BuiltinCall &call) // halves to the even neighbour
{
    const int digits = call.integer(1);
    if (digits < 0)
        fail(5);
    const double scale = std::pow(10, qMin(digits, 15));
    return wholeOr(std::nearbyint(call.number(0) * scale) / scale);
}

} // namespace

const BuiltinTable &numberFunctions()
{
    using Call = const BuiltinCall &;
    static const BuiltinTable table{
        {"abs", {1, 1, whole<std::fabs>}},
        {"atn", {1, 1, real<std::atan>}},
        {"cos", {1, 1, real<std::cos>}},
        {"exp", {1, 1, real<std::exp>}},
        {"fix", {1, 1, whole<std::trunc>}},
        {"hex", {1, 1, [](Call call) { return inBase(call, 16); }}},
        {"int", {1, 1, whole<std::floor>}},
        {"log", {1, 1, logarithm}},
        {"oct", {1, 1, [](Call call) { return inBase(call, 8); }}},
        {"rnd", {0, 1, [](Call call) { return Value(call.evaluator.random.generateDouble()); }}},
        {"round", {1, 2, rounded}},
        {"sgn", {1, 1, [](Call call) { return Value((call.number(0) > 0) - (call.number(0) < 0)); }}},
        {"sin", {1, 1, real<std::sin>}},
        {"sqr", {1, 1, real<std::sqrt>}},
        {"tan", {1, 1, real<std::tan>}},
        {"randomize",
         {0, 1,
          [](Call call) {
              const quint32 seed = call.has(0) ? quint32(qint64(call.number(0))) : QRandomGenerator::global()->generate();
              call.evaluator.random.seed(seed);
              return Value(Empty{});
          }}},
    };
    return table;
}

} // namespace vbs
