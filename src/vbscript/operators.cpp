#include "vbscript/syntax.h"

#include <cmath>

namespace vbs {

namespace {

bool isNumber(const Value &value)
{
    return value.is<bool>() || value.is<qint32>() || value.is<double>() || value.is<Date>();
}

std::optional<double> comparableNumber(const Value &value, const Value &other)
{
    if (isNumber(value) || value.is<Empty>())
        return toNumber(value);
    if (!value.is<QString>())
        return std::nullopt;
    if (other.is<Date>())
        if (const auto date = readDate(value.as<QString>()))
            return date->day;
    return readNumber(value.as<QString>());
}

// A number and a text that reads as one compare as numbers, everything else as text.
int compareValues(const Value &left, const Value &right)
{
    if (isNumber(left) || isNumber(right)) {
        const auto a = comparableNumber(left, right), b = comparableNumber(right, left);
        if (a && b)
            return (*a > *b) - (*a < *b);
    }
    return toText(left).compare(toText(right));
}

bool holds(Operator comparison, int order)
{
    switch (comparison) {
    case Operator::Equal:
        return order == 0;
    case Operator::Unequal:
        return order != 0;
    case Operator::Less:
        return order < 0;
    case Operator::Greater:
        return order > 0;
    case Operator::LessEqual:
        return order <= 0;
    default:
        return order >= 0;
    }
}

// Truth values stay truth values; numbers are combined bit by bit.
Value combineBits(Operator sign, const Value &left, const Value &right)
{
    const qint32 a = toInteger(left), b = toInteger(right);
    const qint32 bits = [&] {
        switch (sign) {
        case Operator::And:
            return a & b;
        case Operator::Or:
            return a | b;
        case Operator::Xor:
            return a ^ b;
        case Operator::Eqv:
            return ~(a ^ b);
        default:
            return ~a | b;
        }
    }();
    return left.is<bool>() && right.is<bool>() ? Value(bits != 0) : Value(bits);
}

Value joinValues(const Value &left, const Value &right)
{
    const QString a = left.is<Null>() ? QString() : toText(left), b = right.is<Null>() ? QString() : toText(right);
    requireTextLength(qint64(a.size()) + b.size());
    return a + b;
}

Value divideWhole(Operator sign, const Value &left, const Value &right)
{
    const double a = std::nearbyint(toNumber(left)), b = std::nearbyint(toNumber(right)); // sizes of files can be long
    if (b == 0)
        fail(11);
    return wholeOr(sign == Operator::Mod ? std::fmod(a, b) : std::trunc(a / b));
}

Value calculate(Operator sign, const Value &left, const Value &right)
{
    const double a = toNumber(left), b = toNumber(right);
    const bool isDate = (left.is<Date>() != right.is<Date>()) && (sign == Operator::Plus || sign == Operator::Minus);
    if (sign == Operator::Divide && b == 0)
        fail(11);
    const double result = sign == Operator::Plus     ? a + b
                          : sign == Operator::Minus  ? a - b
                          : sign == Operator::Times  ? a * b
                          : sign == Operator::Divide ? a / b
                                                     : std::pow(a, b);
    if (std::isnan(result))
        fail(5);
    return isDate ? Value(toDate(result)) : wholeOr(result);
}

// Null is unknown, and so is the result, unless the other side alone decides it: "IsNull(line) Or line = x".
Value combineWithNull(Operator sign, const Value &left, const Value &right)
{
    const Value &known = left.is<Null>() ? right : left;
    const bool isDecided = !known.is<Null>() &&
                           ((sign == Operator::And && toInteger(known) == 0) || (sign == Operator::Or && toInteger(known) == -1));
    return isDecided ? known : Value(Null{});
}

bool areSameObject(const Value &left, const Value &right)
{
    if (!left.is<platform::DispatchPtr>() || !right.is<platform::DispatchPtr>())
        fail(424);
    return left.as<platform::DispatchPtr>() == right.as<platform::DispatchPtr>();
}

} // namespace

Value operate(Operator sign, const Value &leftValue, const Value &rightValue)
{
    if (sign == Operator::Is)
        return areSameObject(leftValue, rightValue);
    const Value left = plainValue(leftValue), right = plainValue(rightValue);
    if (sign == Operator::Join)
        return joinValues(left, right);
    if (left.is<Null>() || right.is<Null>())
        return combineWithNull(sign, left, right);
    switch (sign) {
    case Operator::Equal:
    case Operator::Unequal:
    case Operator::Less:
    case Operator::Greater:
    case Operator::LessEqual:
    case Operator::GreaterEqual:
        return holds(sign, compareValues(left, right));
    case Operator::And:
    case Operator::Or:
    case Operator::Xor:
    case Operator::Eqv:
    case Operator::Imp:
        return combineBits(sign, left, right);
    case Operator::Mod:
    case Operator::IntDivide:
        return divideWhole(sign, left, right);
    default:
        if (sign == Operator::Plus && left.is<QString>() && right.is<QString>())
            return joinValues(left, right);
        return calculate(sign, left, right);
    }
}

Value operate(Operator sign, const Value &operand)
{
    const Value value = plainValue(operand);
    if (value.is<Null>())
        return value;
    if (sign == Operator::Negate)
        return wholeOr(-toNumber(value));
    return value.is<bool>() ? Value(!value.as<bool>()) : Value(~toInteger(value));
}

} // namespace vbs
