/*
 * Implements the arithmetic, bitwise, logical and comparison operators and hands them out as one
 * table of names and functions. An operator reads its operands in place, where depth 0 is the top
 * of the stack, and puts the result in with Replace as its last step, so a check that fails before
 * it leaves the operands as they were. Where two integers meet in add, sub, mul, idiv or mod, the
 * work is done in 64 bits and integerResult picks the result's type. Real results mostly pass
 * through RealResult, which is also the range check of functions such as sqrt and ln.
 */
#include "pdf/postscript/interpreter/operators.h"

#include <cmath>
#include <functional>
#include <numbers>

static constexpr double kRadiansPerDegree = std::numbers::pi / 180;

PSObject RealResult(double value)
{
    const auto real = static_cast<float>(value);
    // Tested after the conversion, because a finite double such as 1e39 becomes infinite in single
    // precision. It also stops the NaN of a negative square root or logarithm and the infinity of
    // the logarithm of 0, which have no check of their own.
    Require(std::isfinite(real), PSError::RangeCheck);
    return PSObject::Real(real);
}

float SineOfDegrees(double degrees)
{
    // Brings the angle into -180 to 180 without a rounding error. Half turns need the test below
    // because pi is inexact, so std::sin would give a tiny nonzero value. 540 becomes -180 here,
    // hence the absolute value.
    const double angle = std::remainder(degrees, 360);
    if (angle == 0 || std::abs(angle) == 180)
        return 0;
    return static_cast<float>(std::sin(angle * kRadiansPerDegree));
}

// Integers are exact within 32 bits and become reals beyond.
static PSObject integerResult(std::int64_t value)
{
    // Negating -2147483648 gives 2147483648, which is one too many for an integer and so becomes a
    // real.
    if (value < INT32_MIN || value > INT32_MAX)
        return RealResult(static_cast<double>(value));
    return PSObject::Integer(static_cast<std::int32_t>(value));
}

static bool hasTwoIntegers(const PSMachine &machine)
{
    return machine.At(1).Is(PSType::Integer) && machine.At(0).Is(PSType::Integer);
}

// Widening the left operand makes the whole operation 64 bits wide, and even the largest product,
// 2 to the power of 62, fits.
template<class Operation>
static void opArithmetic(PSMachine &machine)
{
    if (hasTwoIntegers(machine))
        machine.Replace(2, integerResult(Operation()(std::int64_t{machine.At(1).integer}, machine.At(0).integer)));
    else
        machine.Replace(2, RealResult(Operation()(machine.NumberAt(1), machine.NumberAt(0))));
}

static void requireDivisor(const PSMachine &machine)
{
    // The value is dropped. Reading the dividend first lets a bad one be reported before a zero
    // divisor.
    machine.NumberAt(1);
    Require(machine.NumberAt(0) != 0, PSError::UndefinedResult);
}

static void opDiv(PSMachine &machine)
{
    requireDivisor(machine);
    machine.Replace(2, RealResult(machine.NumberAt(1) / machine.NumberAt(0)));
}

// Rounds toward zero, so -7 and 2 give -3. The 64-bit division also keeps -2147483648 divided by
// -1 from overflowing; the quotient becomes a real.
static void opIdiv(PSMachine &machine)
{
    Require(hasTwoIntegers(machine), PSError::TypeCheck);
    requireDivisor(machine);
    opArithmetic<std::divides<>>(machine);
}

static void opMod(PSMachine &machine)
{
    requireDivisor(machine);
    // The result takes the sign of the dividend: -5 and 3 give -2. The lowest integer modulo -1
    // would be undefined in 32 bits, and is 0 in 64.
    if (hasTwoIntegers(machine))
        machine.Replace(2, integerResult(std::int64_t{machine.At(1).integer} % machine.At(0).integer));
    else
        machine.Replace(2, RealResult(std::fmod(machine.NumberAt(1), machine.NumberAt(0))));
}

static void opNeg(PSMachine &machine)
{
    if (machine.At(0).Is(PSType::Integer))
        machine.Replace(1, integerResult(-std::int64_t{machine.At(0).integer}));
    else
        machine.Replace(1, PSObject::Real(-machine.NumberAt(0)));
}

static void opAbs(PSMachine &machine)
{
    // The sign bit is asked instead of comparing with 0, so that -0.0 is negated too and becomes
    // 0.
    if (std::signbit(machine.NumberAt(0)))
        opNeg(machine);
}

// An integer stays as it is, and a real stays a real. Adding 0 turns -0 into 0.
static void roundOperand(PSMachine &machine, double (*round)(double))
{
    if (!machine.At(0).Is(PSType::Integer))
        machine.Replace(1, RealResult(round(machine.NumberAt(0)) + 0.0));
}

static void opSqrt(PSMachine &machine)
{
    machine.Replace(1, RealResult(std::sqrt(machine.NumberAt(0))));
}

static void opAtan(PSMachine &machine)
{
    const double numerator = machine.NumberAt(1);
    const double denominator = machine.NumberAt(0);
    Require(numerator != 0 || denominator != 0, PSError::UndefinedResult);
    // atan2 answers from -180 to 180, and a negative angle is moved up by a full turn: -1 over 0
    // gives -90 and so 270. The absolute value turns -0 into 0.
    const double degrees = std::atan2(numerator, denominator) / kRadiansPerDegree;
    machine.Replace(2, RealResult(degrees < 0 ? degrees + 360 : std::abs(degrees)));
}

static void opExp(PSMachine &machine)
{
    const double base = machine.NumberAt(1);
    const double exponent = machine.NumberAt(0);
    // An integer exponent allows a negative base, as in -2 to the power of 3, which is -8. With a
    // real exponent a negative base raises rangecheck, and a base of 0 is answered before pow,
    // which would give infinity for a negative exponent.
    if (machine.At(0).Is(PSType::Integer))
        return machine.Replace(2, RealResult(std::pow(base, machine.At(0).integer)));
    Require(base >= 0, PSError::RangeCheck);
    machine.Replace(2, base == 0 ? PSObject::Integer(0) : RealResult(std::pow(base, exponent)));
}

static void opBitShift(PSMachine &machine)
{
    static constexpr int kBits = 32;
    const auto bits = static_cast<std::uint32_t>(machine.At(1, PSType::Integer).integer);
    const std::int32_t shift = machine.At(0, PSType::Integer).integer;
    std::uint32_t result = 0;
    // C++ leaves shifts by 32 or more undefined, so those keep the result 0. The bits are
    // unsigned, so a right shift fills with zeros: -1 shifted by -28 gives 15. The range test also
    // keeps the lowest integer from being negated.
    if (shift > -kBits && shift < kBits)
        result = shift >= 0 ? bits << shift : bits >> -shift;
    machine.Replace(2, PSObject::Integer(static_cast<std::int32_t>(result)));
}

template<class Operation>
static void opLogical(PSMachine &machine)
{
    // The copy of the left operand gives the result its type, which the right operand must share.
    // Booleans are stored as 0 or 1, so the bitwise operations serve them as well: true xor true
    // is 1 ^ 1, which is 0.
    PSObject result = machine.At(1).AsExecutable(false);
    Require(result.Is(PSType::Integer) || result.Is(PSType::Boolean), PSError::TypeCheck);
    result.integer = Operation()(result.integer, machine.At(0, result.type).integer);
    machine.Replace(2, result);
}

static void opNot(PSMachine &machine)
{
    // Booleans need their own branch, because ~1 is -2, which would still count as true.
    if (machine.At(0).Is(PSType::Boolean))
        machine.Replace(1, PSObject::Boolean(!machine.At(0).IsTrue()));
    else
        machine.Replace(1, PSObject::Integer(~machine.At(0, PSType::Integer).integer));
}

template<bool wanted>
static void opEquality(PSMachine &machine)
{
    // The work is charged before the comparison, with the longer length as its bound.
    if (machine.At(1).Is(PSType::String) || machine.At(0).Is(PSType::String))
        machine.memory.SpendOnBytes(std::max(machine.At(1).length, machine.At(0).length));
    machine.Replace(2, PSObject::Boolean(AreEqual(machine.At(1), machine.At(0)) == wanted));
}

// A string may be compared with a name. The order is by bytes taken as unsigned, and a prefix
// comes before the longer text.
static std::string_view comparedText(PSMachine &machine, const PSObject &object)
{
    Require(object.Is(PSType::String) || object.Is(PSType::Name), PSError::TypeCheck);
    machine.memory.SpendOnBytes(object.Text().size());
    return object.Text();
}

template<class Relation>
static void opCompare(PSMachine &machine)
{
    Require(machine.operands.size() >= 2, PSError::TypeCheck);
    const PSObject left = machine.At(1);
    const PSObject right = machine.At(0);
    bool holds = false;
    // Integers are compared as such because Number() gives a float, in which 16777217 and 16777216
    // are equal.
    if (hasTwoIntegers(machine))
        holds = Relation()(left.integer, right.integer);
    else if (left.IsNumber() && right.IsNumber())
        holds = Relation()(left.Number(), right.Number());
    else
        holds = Relation()(comparedText(machine, left), comparedText(machine, right));
    machine.Replace(2, PSObject::Boolean(holds));
}

PSOperators GetArithmeticOperators()
{
    // Static, because the returned span points into it. In this table round takes halves upward,
    // so 2.5 gives 3 and -2.5 gives -2, and cos is the sine of the angle plus 90, so that it is
    // exact at the same angles.
    static constexpr PSOperator kOperators[] = {
        {"add", opArithmetic<std::plus<>>},
        {"sub", opArithmetic<std::minus<>>},
        {"mul", opArithmetic<std::multiplies<>>},
        {"div", opDiv},
        {"idiv", opIdiv},
        {"mod", opMod},
        {"neg", opNeg},
        {"abs", opAbs},
        {"ceiling", [](PSMachine &machine) { roundOperand(machine, [](double x) { return std::ceil(x); }); }},
        {"floor", [](PSMachine &machine) { roundOperand(machine, [](double x) { return std::floor(x); }); }},
        {"round", [](PSMachine &machine) { roundOperand(machine, [](double x) { return std::floor(x + 0.5); }); }},
        {"truncate", [](PSMachine &machine) { roundOperand(machine, [](double x) { return std::trunc(x); }); }},
        {"sqrt", opSqrt},
        {"sin", [](PSMachine &machine) { machine.Replace(1, PSObject::Real(SineOfDegrees(machine.NumberAt(0)))); }},
        {"cos", [](PSMachine &machine) { machine.Replace(1, PSObject::Real(SineOfDegrees(machine.NumberAt(0) + 90.0))); }},
        {"atan", opAtan},
        {"exp", opExp},
        {"ln", [](PSMachine &machine) { machine.Replace(1, RealResult(std::log(machine.NumberAt(0)))); }},
        {"log", [](PSMachine &machine) { machine.Replace(1, RealResult(std::log10(machine.NumberAt(0)))); }},
        {"bitshift", opBitShift},
        {"and", opLogical<std::bit_and<>>},
        {"or", opLogical<std::bit_or<>>},
        {"xor", opLogical<std::bit_xor<>>},
        {"not", opNot},
        {"eq", opEquality<true>},
        {"ne", opEquality<false>},
        {"lt", opCompare<std::less<>>},
        {"le", opCompare<std::less_equal<>>},
        {"ge", opCompare<std::greater_equal<>>},
        {"gt", opCompare<std::greater<>>},
    };
    return kOperators;
}
