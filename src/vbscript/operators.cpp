/*
 * Computes the script's operators on two values or one. operate first replaces objects by their
 * default values, then settles arrays and Null, and only then picks the function for the sign, so
 * the helpers behind it can expect plain operands. Numbers are calculated as doubles or, for bits,
 * as 32-bit integers; the result type is chosen separately from the operand types and applied at
 * the end.
 */
#include "vbscript/operators.h"

#include "vbscript/object.h"

#include <cmath>

namespace vbs {

namespace {

// Empty and texts are not numbers here, although comparableNumber can turn both into one.
bool isNumber(const Value &value)
{
    return value.is<qint32>() || value.is<double>() || value.is<bool>() || value.is<Date>();
}

// The type of a sum is the more precise one of its operands.
Type widerType(const Value &left, const Value &right)
{
    const Type a = arithmeticType(left);
    const Type b = arithmeticType(right);
    const auto isEither = [&](Type type) { return a == type || b == type; };
    if (a == b)
        return a;
    // A Single has too few digits for every Long, so neither of the two types would do.
    if (isEither(Type::Single) && isEither(Type::Long))
        return Type::Double;
    for (const Type type : {Type::Currency, Type::Double, Type::Single, Type::Long})
        if (isEither(type))
            return type;
    // Only a Byte with an Integer gets here; two Bytes have already returned as a Byte.
    return Type::Integer;
}

// A Double outranks a Currency in a product, but not in a sum.
Type typeOfProduct(const Value &left, const Value &right)
{
    const bool hasDouble = arithmeticType(left) == Type::Double || arithmeticType(right) == Type::Double;
    return hasDouble ? Type::Double : widerType(left, right);
}

// Types with fractions, and Currency, give a Long.
Type wholeType(Type type)
{
    return type == Type::Byte || type == Type::Integer ? type : Type::Long;
}

std::optional<double> comparableNumber(const Value &value, const Value &other)
{
    if (isNumber(value) || value.is<Empty>())
        return toNumber(value);
    if (!value.is<QString>())
        return std::nullopt;
    // Next to a date, a text is first tried as a date and only then as a number.
    if (other.is<Date>())
        if (const auto date = readDate(value.as<QString>()))
            return date->day;
    return readNumberOrTruth(value.as<QString>());
}

// A number and a text that reads as one compare as numbers, everything else as text.
int compareValues(const Value &left, const Value &right)
{
    // At least one side must be a real number. 10 is greater than "9", but "10" is less than "9",
    // because two texts compare letter by letter.
    if (isNumber(left) || isNumber(right)) {
        const auto a = comparableNumber(left, right);
        const auto b = comparableNumber(right, left);
        if (a && b)
            return (*a > *b) - (*a < *b);
    }
    if (left.subtype == Subtype::OddBytes || right.subtype == Subtype::OddBytes)
        return toBytes(left).compare(toBytes(right));
    return toText(left).compare(toText(right));
}

// Takes the sign of a comparison result, not its size. The default stands for greater-or-equal,
// and operate sends each sign it does not list here, so a new operator needs its own case there.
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

qint32 combinedBits(Operator sign, qint32 a, qint32 b)
{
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
        // This is Imp: "a implies b" is "not a, or b".
        return ~a | b;
    }
}

Value bitsAs(Type type, qint32 bits)
{
    // A Byte keeps only the low eight bits: Not 5 is -6, which becomes 250.
    return numberAs(type, type == Type::Byte ? quint8(bits) : bits);
}

// Truth values stay truth values; numbers are combined bit by bit.
Value combineBits(Operator sign, const Value &left, const Value &right)
{
    const qint32 bits = combinedBits(sign, toInteger(left), toInteger(right));
    // Needs True to convert to -1, with all bits set. Were it 1, True Eqv False would give -2 and
    // count as true.
    if (left.is<bool>() && right.is<bool>())
        return bits != 0;
    return bitsAs(wholeType(widerType(left, right)), bits);
}

Value joinValues(const Value &left, const Value &right)
{
    if (left.is<Null>() && right.is<Null>())
        return Null{};
    // A single Null joins like an empty text; only two of them give Null.
    if (left.is<Null>() || right.is<Null>())
        return toText(left.is<Null>() ? right : left);
    if (left.subtype == Subtype::OddBytes || right.subtype == Subtype::OddBytes)
        return fromBytes(toBytes(left) + toBytes(right));
    const QString a = toText(left);
    const QString b = toText(right);
    // Checked before joining, so that a text that is too long is never built.
    requireTextLength(qint64(a.size()) + b.size());
    return a + b;
}

// The operands may exceed a Long, because sizes of files do.
Value divideWhole(Operator sign, const Value &left, const Value &right)
{
    const double a = std::nearbyint(toNumber(left));
    const double b = std::nearbyint(toNumber(right));
    if (b == 0)
        fail(Error::DivisionByZero);
    return numberAtLeast(wholeType(widerType(left, right)), sign == Operator::Mod ? std::fmod(a, b) : std::trunc(a / b));
}

Value addOrSubtract(Operator sign, const Value &left, const Value &right)
{
    const double result = sign == Operator::Plus ? toNumber(left) + toNumber(right) : toNumber(left) - toNumber(right);
    // The difference of two dates is a number of days; with only one date involved, the result is
    // a date again.
    const bool isSpan = sign == Operator::Minus && left.is<Date>() && right.is<Date>();
    if (!isSpan && (left.is<Date>() || right.is<Date>()))
        return toDate(result);
    return numberAtLeast(widerType(left, right), result);
}

Value add(const Value &left, const Value &right)
{
    const auto isTextOrEmpty = [](const Value &value) { return value.is<QString>() || value.is<Empty>(); };
    // "2" + "3" is "23", but "2" + 3 is 5. Empty next to a text joins too, while two Empties are
    // added as numbers.
    const bool joins = (left.is<QString>() && isTextOrEmpty(right)) || (right.is<QString>() && left.is<Empty>());
    return joins ? joinValues(left, right) : addOrSubtract(Operator::Plus, left, right);
}

Value divide(const Value &left, const Value &right)
{
    const double a = toNumber(left);
    const double b = toNumber(right);
    // 0 / 0 is reported as an overflow, any other number over 0 as a division by zero.
    if (b == 0)
        fail(a == 0 ? Error::Overflow : Error::DivisionByZero);
    // Even two Integers give a Double, since a quotient is seldom whole; only a Single with
    // nothing wider stays a Single.
    return numberAs(widerType(left, right) == Type::Single ? Type::Single : Type::Double, a / b);
}

Value raiseToPower(double base, double exponent)
{
    const double result = std::pow(base, exponent);
    // NaN comes from a negative base with a fractional exponent. 0 to a negative power gives
    // infinity instead, so it needs its own test.
    if (std::isnan(result) || (base == 0 && exponent < 0))
        fail(Error::InvalidArgument);
    return numberAs(Type::Double, result);
}

// Null is unknown, and so is the result, unless the other side alone decides it: "IsNull(line) Or line = x".
Value combineWithNull(Operator sign, const Value &left, const Value &right)
{
    const Value &known = left.is<Null>() ? right : left;
    if (known.is<Null>())
        return Null{};
    // Rewritten as "Not left Or right", so the rule for Or below decides: False Imp Null becomes
    // True Or Null, which is True.
    if (sign == Operator::Imp)
        return combineWithNull(Operator::Or, operate(Operator::Not, left), right);
    // Combining the known side with itself keeps its value in the type that the operator would
    // give: 5 Or Null is 5.
    if ((sign == Operator::And && toInteger(known) == 0) || (sign == Operator::Or && toInteger(known) != 0))
        return combineBits(sign, known, known);
    return Null{};
}

bool areSameObject(const Value &left, const Value &right)
{
    if (!left.isObject() || !right.isObject())
        fail(Error::ObjectRequired);
    // Compares identity, not content; two null pointers count as the same.
    return left.as<platform::DispatchPtr>() == right.as<platform::DispatchPtr>();
}

} // namespace

// The type with which a value enters a calculation. Texts and dates count as Doubles, so "2" + 3
// gives a Double.
Type arithmeticType(const Value &value)
{
    switch (const Type type = typeOf(value)) {
    case Type::Empty:
    case Type::Boolean:
        return Type::Integer;
    case Type::Byte:
    case Type::Integer:
    case Type::Long:
    case Type::Single:
    case Type::Currency:
        return type;
    default:
        return Type::Double;
    }
}

Value operate(Operator sign, const Value &left, const Value &right)
{
    // Must come before objects are replaced by their values, since Is asks about the objects
    // themselves.
    if (sign == Operator::Is)
        return areSameObject(left, right);
    if (left.isObject() || right.isObject()) {
        // A default member can run script code, and C++ leaves the order of function arguments
        // open. The separate variable makes the left side run first.
        const Value plainLeft = plainValue(left);
        return operate(sign, plainLeft, plainValue(right));
    }
    // Join has its own rule for Null, so it must leave before the general one.
    if (sign == Operator::Join)
        return joinValues(left, right);
    if (left.is<Array>() || right.is<Array>())
        fail(Error::TypeMismatch);
    if (left.is<Null>() || right.is<Null>())
        return combineWithNull(sign, left, right);
    switch (sign) {
    case Operator::And:
    case Operator::Or:
    case Operator::Xor:
    case Operator::Eqv:
    case Operator::Imp:
        return combineBits(sign, left, right);
    case Operator::Mod:
    case Operator::IntDivide:
        return divideWhole(sign, left, right);
    case Operator::Plus:
        return add(left, right);
    case Operator::Minus:
        return addOrSubtract(sign, left, right);
    case Operator::Times:
        return numberAtLeast(typeOfProduct(left, right), toNumber(left) * toNumber(right));
    case Operator::Divide:
        return divide(left, right);
    case Operator::Power:
        return raiseToPower(toNumber(left), toNumber(right));
    default:
        return holds(sign, compareValues(left, right));
    }
}

Value operate(Operator sign, const Value &operand)
{
    const Value value = plainValue(operand);
    if (value.is<Null>())
        return value;
    if (sign == Operator::Negate)
        return numberAtLeast(arithmeticType(value), -toNumber(value));
    // For numbers Not turns over each bit, so Not 1 is -2, which still counts as true; a truth
    // value must therefore be negated as such.
    if (value.is<bool>())
        return !value.as<bool>();
    return bitsAs(wholeType(arithmeticType(value)), ~toInteger(value));
}

} // namespace vbs
