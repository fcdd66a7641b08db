/*
 * Holds the numeric functions that scripts can call, in a table from their names in small letters
 * to an argument range and a function. Each function reads its arguments through a BuiltinCall and
 * gives its result the type that the argument calls for. The random functions share the generator
 * and the last number kept in the evaluator, so each script has a sequence of its own. The three
 * Format functions differ only in the NumberForm they pass to formatted.
 */
#include "vbscript/builtins.h"

#include "vbscript/evaluator.h"

#include <QLocale>

#include <cmath>

using namespace Qt::StringLiterals;

namespace vbs {

namespace {

// A double keeps 15 decimal digits reliably, so more decimals would show only noise.
constexpr int mostDecimals = 15;
constexpr int useDefault = -2;

// For functions whose result is a Double whatever the argument was. NaN marks an argument outside
// the function's domain, as in Sqr(-1).
template<double (*function)(double)>
Value real(const BuiltinCall &call)
{
    const double result = function(call.number(0));
    if (std::isnan(result))
        fail(Error::InvalidArgument);
    return numberAs(Type::Double, result);
}

// Keeps dates as dates and otherwise starts from the argument's own type. Int and Fix differ below
// zero: Int(-2.5) is -3, Fix(-2.5) is -2.
template<double (*function)(double)>
Value ofSameType(const BuiltinCall &call)
{
    const double result = function(call.number(0));
    if (call.arguments[0].is<Date>())
        return toDate(result);
    return numberAtLeast(arithmeticType(call.arguments[0]), result);
}

// A negative number shows the bits of its type: 16 for an Integer, else 32.
template<int base>
Value digitsInBase(const BuiltinCall &call)
{
    // Hex(-1) gives FFFF for an Integer and FFFFFFFF for a Long. A Byte takes the 32-bit way,
    // which makes no difference because it is never negative.
    const bool isShort = arithmeticType(call.arguments[0]) == Type::Integer;
    return QString::number(isShort ? quint16(call.integer(0)) : quint32(call.integer(0)), base).toUpper();
}

Value logarithm(const BuiltinCall &call)
{
    // The check in real would not catch 0, since its logarithm is minus infinity and not NaN.
    if (call.number(0) <= 0)
        fail(Error::InvalidArgument);
    return std::log(call.number(0));
}

// Halves are rounded to the even neighbour.
Value rounded(const BuiltinCall &call)
{
    const int digits = call.integer(1);
    if (digits < 0)
        fail(Error::InvalidArgument);
    // Round(0.125, 2) scales to 12.5, which nearbyint takes to 12, so the result is 0.12.
    const double scale = std::pow(10, qMin(digits, mostDecimals));
    return numberAtLeast(arithmeticType(call.arguments[0]), std::nearbyint(call.number(0) * scale) / scale);
}

Value colour(const BuiltinCall &call)
{
    // The first argument fills the lowest byte, and values above 255 count as 255: RGB(300, 0, 1)
    // is 255 + 65536 = 65791.
    const auto channel = [&](size_t i) { return qMin(call.integerIn(i, 0, INT_MAX), 0xFF); };
    return numberAs(Type::Long, channel(0) | channel(1) << 8 | channel(2) << 16);
}

// A hash keeps seeds with fractions apart: cut to whole numbers, 0.1 and 0.2 would start the same
// sequence.
quint32 seedFrom(double number)
{
    return quint32(qHash(number));
}

// A negative argument starts a sequence of its own, and 0 repeats the last number.
Value nextRandom(const BuiltinCall &call)
{
    // A float has 24 significant bits, so each of these steps is exact and the largest result
    // stays below 1. With more steps, rounding could give 1 itself.
    constexpr quint32 steps = 1 << 24;
    Evaluator &evaluator = call.evaluator;
    const double argument = call.number(0, 1);
    // The same negative argument seeds anew on each call, so Rnd(-1) gives the same number every
    // time.
    if (argument < 0)
        evaluator.random.seed(seedFrom(argument));
    if (argument != 0)
        evaluator.lastRandom = float(evaluator.random.bounded(steps)) / steps;
    return numberAs(Type::Single, evaluator.lastRandom);
}

Value randomize(const BuiltinCall &call)
{
    // lastRandom stays as it is, so Rnd(0) after this still repeats the earlier number.
    call.evaluator.random.seed(call.has(0) ? seedFrom(call.number(0)) : QRandomGenerator::global()->generate());
    return Empty{};
}

struct NumberForm
{
    double factor = 1;
    QString prefix;
    QString suffix;
    bool bracketsNegatives = false;
};

// Rounds to a whole count of the smallest shown unit and then writes its absolute value.
// FormatNumber(-1234.567, 1) has 12346 units of a tenth, which gives "1,234.6" and then
// "-1,234.6".
Value formatted(const BuiltinCall &call, const NumberForm &form)
{
    enum Argument { Number, Decimals, LeadingZero, Brackets, Groups };
    const auto option = [&](Argument argument, bool standard) {
        const int choice = call.integer(argument, useDefault);
        // Any number but 0 and useDefault means yes, so a script's True works whether it arrives
        // as -1 or 1.
        return choice == useDefault ? standard : choice != 0;
    };
    if (call.arguments[Number].is<Null>())
        fail(Error::TypeMismatch);
    // An omitted count and an explicit -1 both mean two decimals.
    const int wanted = call.integerIn(Decimals, -1, INT_MAX, -1);
    const int decimals = wanted < 0 ? 2 : qMin(wanted, mostDecimals);
    // The detour over 15 digits rounds 1.005 up, as it is written, although its binary form lies below the half.
    const double scale = std::pow(10, decimals);
    const double number = call.number(Number) * form.factor;
    const double units = std::round(QString::number(std::abs(number) * scale, 'g', mostDecimals).toDouble());
    QLocale locale = QLocale::c();
    locale.setNumberOptions(option(Groups, true) ? QLocale::DefaultNumberOptions : QLocale::OmitGroupSeparator);
    QString digits = locale.toString(units / scale, 'f', decimals);
    // Turns "0.50" into ".50". A lone "0" without decimals stays, or nothing would be left.
    if (!option(LeadingZero, true) && digits.startsWith(u"0."_s))
        digits.remove(0, 1);
    const QString text = form.prefix + digits + form.suffix;
    // A negative number that rounds to zero gets no sign: -0.001 with two decimals is "0.00".
    if (number >= 0 || units == 0)
        return text;
    // The sign or brackets go around the prefix too: FormatCurrency(-5) gives "($5.00)", or
    // "-$5.00" with brackets turned off.
    return option(Brackets, form.bracketsNegatives) ? u"(%1)"_s.arg(text) : u"-%1"_s.arg(text);
}

} // namespace

// Functions that read arguments[0] directly rely on a minimum of one argument here.
const BuiltinTable &numberFunctions()
{
    using Call = const BuiltinCall &;
    static const BuiltinTable table{
        {u"abs"_s, {1, 1, ofSameType<std::fabs>, Builtin::PassesFirst}},
        {u"atn"_s, {1, 1, real<std::atan>}},
        {u"cos"_s, {1, 1, real<std::cos>}},
        {u"exp"_s, {1, 1, real<std::exp>}},
        {u"fix"_s, {1, 1, ofSameType<std::trunc>, Builtin::PassesFirst}},
        {u"formatcurrency"_s, {1, 5, [](Call call) { return formatted(call, {.prefix = u"$"_s, .bracketsNegatives = true}); }}},
        {u"formatnumber"_s, {1, 5, [](Call call) { return formatted(call, {}); }}},
        {u"formatpercent"_s, {1, 5, [](Call call) { return formatted(call, {.factor = 100, .suffix = u"%"_s}); }}},
        {u"hex"_s, {1, 1, digitsInBase<16>, Builtin::PassesFirst}},
        {u"int"_s, {1, 1, ofSameType<std::floor>, Builtin::PassesFirst}},
        {u"log"_s, {1, 1, logarithm}},
        {u"oct"_s, {1, 1, digitsInBase<8>, Builtin::PassesFirst}},
        {u"randomize"_s, {0, 1, randomize}},
        {u"rgb"_s, {3, 3, colour}},
        {u"rnd"_s, {0, 1, nextRandom}},
        {u"round"_s, {1, 2, rounded, Builtin::PassesFirst}},
        {u"sgn"_s, {1, 1, [](Call call) { return Value((call.number(0) > 0) - (call.number(0) < 0)); }}},
        {u"sin"_s, {1, 1, real<std::sin>}},
        {u"sqr"_s, {1, 1, real<std::sqrt>}},
        {u"tan"_s, {1, 1, real<std::tan>}},
    };
    return table;
}

} // namespace vbs
