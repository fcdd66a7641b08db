/*
 * Converts between script values, numbers, texts, dates, bytes and the host's QVariant. A Value
 * holds one of nine alternatives plus a subtype that tells, for instance, a Long from an Integer;
 * typeOf reads the two together, and numberAs makes numbers that agree with it. The conversions
 * switch on the alternative, and those that meet an object ask plainValue for its default value
 * and start again. Texts become numbers through readNumber and dates through readDate, while
 * fromVariant and toVariant stand at the border to the host.
 */
#include "vbscript/value.h"

#include "platform/local_time.h"
#include "vbscript/object.h"
#include "vbscript/stop_scope.h"

#include <QLocale>
#include <QRegularExpression>

#include <cmath>
#include <limits>

using namespace Qt::StringLiterals;

namespace vbs {

namespace {

// Counted in characters of two bytes, so the largest text takes 256 MiB.
constexpr qint64 maxTextLength = 128 * 1024 * 1024;
constexpr int maxListNesting = 200;
// The largest signed 64-bit whole number divided by 10000, as a Currency counts in
// ten-thousandths.
constexpr double largestCurrency = 922337203685477.5807;
// 2 to the power of 53. Up to here a double holds each whole number exactly.
constexpr double largestExactWhole = 1LL << std::numeric_limits<double>::digits;
constexpr double currencyUnits = 10000;
constexpr double secondsOfDay = 86400;
// The day with number 0. Earlier days have negative numbers.
const QDate dayZero{1899, 12, 30};

// Joins several lambdas into one overloaded object, so that std::visit picks the one whose
// parameter fits the alternative held.
template<class... Cases>
struct Match : Cases...
{
    using Cases::operator()...;
};
template<class... Cases>
Match(Cases...) -> Match<Cases...>;

QString numberText(double number, Subtype subtype)
{
    // Used only on text with four decimals, so the zeros of the whole part are never touched:
    // "100.0000" becomes "100", and "12.5000" becomes "12.5".
    static const QRegularExpression trailingZeros(u"\\.?0*$"_s);
    if (subtype == Subtype::Currency)
        return QString::number(number, 'f', 4).remove(trailingZeros);
    // Fifteen digits hide the rounding noise of binary fractions: 0.1 + 0.2 shows as 0.3. Large
    // numbers get an exponent, in a capital letter, as in 1E+20.
    return QString::number(number, 'g', subtype == Subtype::Single ? 7 : 15).toUpper();
}

// A day without a time, and a time without a day, show only what they have.
QString dateText(Date date)
{
    const QDateTime time = toDateTime(date);
    // Midnight of day 0 has neither part, and shows as "00:00:00".
    if (time.date() == dayZero)
        return time.toString(u"hh:mm:ss"_s);
    return time.toString(time.time() == QTime(0, 0) ? u"yyyy-MM-dd"_s : u"yyyy-MM-dd hh:mm:ss"_s);
}

// Reads the groups, the currency sign and the brackets that FormatNumber and FormatCurrency write: "($1,234.50)" is -1234.5.
std::optional<double> readFormattedNumber(const QString &text)
{
    constexpr qsizetype longest = 100;
    // The captures are the minus sign, the opening bracket, the whole part, the decimals and the
    // closing bracket. Commas must part groups of three, so "1,23" doesn't match.
    static const QRegularExpression form(uR"(^(-?)(\(?)\$?(\d{1,3}(?:,\d{3})+|\d*)(\.\d+)?(\)?)$)"_s);
    const QRegularExpressionMatch match = text.size() <= longest ? form.match(text) : QRegularExpressionMatch();
    const bool isBracketed = !match.captured(2).isEmpty();
    // Refuses a bracket that stands on one side only.
    if (!match.hasMatch() || isBracketed == match.captured(5).isEmpty())
        return std::nullopt;
    bool valid = false;
    // For "($1,234.50)" this reads "1234" and ".50" joined. The form also lets "$" alone through;
    // nothing is left of it, and the conversion fails.
    const double number = QString(match.captured(3).remove(',') + match.captured(4)).toDouble(&valid);
    if (!valid)
        return std::nullopt;
    // A minus sign and brackets together negate just once.
    const bool isNegative = isBracketed || !match.captured(1).isEmpty();
    return isNegative ? -number : number;
}

// "1e-400" is closer to 0 than any number that has a value of its own.
bool isNextToZero(const QString &text)
{
    static const QRegularExpression form(uR"(^[+-]?(\d+\.?\d*|\.\d+)e-\d+$)"_s, QRegularExpression::CaseInsensitiveOption);
    // The simple search comes first and spares most texts the regular expression.
    return text.contains(u"e-"_s, Qt::CaseInsensitive) && form.match(text).hasMatch();
}

// The limits belong to the range, and NaN fits nowhere. Use it only for types whose limits a
// double can hold exactly, which the largest 64-bit number is not.
template<class Whole>
bool fitsInto(double number)
{
    return number >= std::numeric_limits<Whole>::min() && number <= std::numeric_limits<Whole>::max();
}

template<class Whole>
qint32 roundedTo(double number)
{
    // Rounded before the check, so 32767.4 still fits into an Integer, while 32767.5 becomes 32768
    // and overflows. Halves go to the even neighbour.
    number = std::nearbyint(number);
    if (!fitsInto<Whole>(number))
        fail(Error::Overflow);
    return qint32(number);
}

double limitedTo(double largest, double number)
{
    // Written as a negated comparison so that NaN fails along with infinity.
    if (!(std::abs(number) <= largest))
        fail(Error::Overflow);
    // Adding 0 turns a negative zero into a plain one.
    return number + 0.0;
}

// Declared ahead because arrays and their elements convert each other in turn.
QVariant toVariantAtDepth(const Value &value, int depth);

// The elements whose first indexes are given, as one list for each further dimension.
QVariantList toList(const ArrayData &array, std::vector<int> indexes, int depth)
{
    // Arrays can hold arrays, and each level is a further call, so the depth is limited before the
    // stack runs out.
    if (depth > maxListNesting)
        fail(Error::OutOfMemory);
    stopIfRequested();
    const size_t dimension = indexes.size();
    // An array without dimensions becomes an empty list.
    const int size = array.sizes.empty() ? 0 : array.sizes[dimension];
    QVariantList list;
    // The last index counts through its dimension, and those before it stay fixed. Sizes of 2 and
    // 3 give two lists: {0} leads to a call that reads {0,0} to {0,2}, and {1} to another.
    for (indexes.push_back(0); indexes.back() < size; ++indexes.back()) {
        if (indexes.size() < array.sizes.size())
            list.append(QVariant(toList(array, indexes, depth + 1)));
        else
            list.append(toVariantAtDepth(array.items[array.position(indexes)], depth + 1));
    }
    return list;
}

// The host would write a whole Double such as 1000000 with an exponent, and a Single with too many digits.
QVariant numberVariant(double number, Subtype subtype)
{
    if (fitsInto<qint32>(number) && number == std::trunc(number))
        return qint32(number);
    // Whole numbers beyond 32 bits stay whole as long as a double is exact. A Single is left to
    // the line below.
    if (std::abs(number) <= largestExactWhole && number == std::trunc(number) && subtype != Subtype::Single)
        return qint64(number);
    // A Single of 0.1 is held as 0.10000000149; going through its seven digits gives the host 0.1.
    return subtype == Subtype::Single ? numberText(number, subtype).toDouble() : number;
}

// Empty becomes an invalid QVariant and Null a null pointer. fromVariant relies on this difference
// to tell them apart again.
QVariant toVariantAtDepth(const Value &value, int depth)
{
    return std::visit(Match{
                          [](Empty) { return QVariant(); },
                          [](Null) { return QVariant::fromValue(nullptr); },
                          [](bool flag) { return QVariant(flag); },
                          [](qint32 number) { return QVariant(number); },
                          [&value](double number) { return numberVariant(number, value.subtype); },
                          [](Date date) {
                              const QDateTime time = toDateTime(date);
                              return QVariant(platform::localTime(time.date(), time.time()));
                          },
                          [](const QString &text) { return QVariant(text); },
                          [depth](const Array &array) { return QVariant(toList(*array, {}, depth)); },
                          [](const platform::DispatchPtr &object) { return QVariant::fromValue(object); },
                      },
                      value);
}

} // namespace

// Meant to be called before a text is made or while it grows. It also polls for a stop, so loops
// that call it can be interrupted.
void requireTextLength(qint64 characters)
{
    stopIfRequested();
    if (characters > maxTextLength)
        fail(Error::OutOfMemory);
}

Type typeOf(const Value &value)
{
    // A subtype that names a number type decides alone, so a Long of 5 stays Long.
    switch (value.subtype) {
    case Subtype::Byte:
        return Type::Byte;
    case Subtype::Long:
        return Type::Long;
    case Subtype::Single:
        return Type::Single;
    case Subtype::Currency:
        return Type::Currency;
    default:
        break;
    }
    // The types stand in the order of the alternatives of Value.
    static constexpr Type types[] = {Type::Empty, Type::Null,   Type::Boolean, Type::Integer, Type::Double,
                                     Type::Date,  Type::String, Type::Array,   Type::Object};
    // The index of the alternative picks the entry, so a change to the order in Value has to be
    // made in this list too.
    const Type type = types[value.index()];
    // Whole numbers without a subtype are typed by size: 30000 is an Integer, and 40000 a Long.
    return type == Type::Integer && !fitsInto<qint16>(value.as<qint32>()) ? Type::Long : type;
}

// Rounds to what the type can hold, and fails with an overflow when the number is out of range.
// Integer and Double carry no subtype, since typeOf finds them from the alternative alone.
Value numberAs(Type type, double number)
{
    switch (type) {
    case Type::Byte:
        return {roundedTo<quint8>(number), Subtype::Byte};
    case Type::Integer:
        return roundedTo<qint16>(number);
    case Type::Long:
        return {roundedTo<qint32>(number), Subtype::Long};
    case Type::Single:
        // The range is checked before the cast, because casting a double that a float can't hold
        // is undefined.
        return {double(float(limitedTo(std::numeric_limits<float>::max(), number))), Subtype::Single};
    case Type::Currency:
        // Rounds to four decimals: 1.23456 becomes 12345.6, then 12346, and ends as 1.2346.
        return {limitedTo(largestCurrency, std::nearbyint(number * currencyUnits) / currencyUnits), Subtype::Currency};
    default:
        return limitedTo(std::numeric_limits<double>::max(), number);
    }
}

// Keeps the given type if the number fits, and otherwise moves up through Integer and Long to
// Double. The order of the checks lets one call climb several steps: 3000000000 as a Byte ends as
// a Double. Currency and Single are not widened and can still overflow.
Value numberAtLeast(Type type, double number)
{
    if (type == Type::Byte && !fitsInto<quint8>(number))
        type = Type::Integer;
    if (type == Type::Integer && !fitsInto<qint16>(number))
        type = Type::Long;
    if (type == Type::Long && !fitsInto<qint32>(number))
        type = Type::Double;
    return numberAs(type, number);
}

// Null, arrays and objects without a usable default value have no text and fail; Empty gives an
// empty one. A text marked OddBytes loses its last character, which holds only half of real data.
QString toText(const Value &value)
{
    return std::visit(Match{
                          [](Empty) { return QString(); },
                          [](Null) -> QString { fail(Error::InvalidUseOfNull); },
                          [](bool flag) { return flag ? u"True"_s : u"False"_s; },
                          [](qint32 number) { return QString::number(number); },
                          [&value](double number) { return numberText(number, value.subtype); },
                          [](Date date) { return dateText(date); },
                          [&value](const QString &text) { return value.subtype == Subtype::OddBytes ? text.chopped(1) : text; },
                          [](const Array &) -> QString { fail(Error::TypeMismatch); },
                          [&value](const platform::DispatchPtr &) { return toText(plainValue(value)); },
                      },
                      value);
}

// True counts as -1, and Empty as 0. A date gives its day number, with the time as the fraction.
double toNumber(const Value &value)
{
    return std::visit(Match{
                          [](Empty) { return 0.0; },
                          [](Null) -> double { fail(Error::InvalidUseOfNull); },
                          [](bool flag) { return flag ? -1.0 : 0.0; },
                          [](qint32 number) { return double(number); },
                          [](double number) { return number; },
                          [](Date date) { return date.day; },
                          [](const QString &text) {
                              if (const auto number = readNumberOrTruth(text))
                                  return *number;
                              fail(Error::TypeMismatch);
                          },
                          [](const Array &) -> double { fail(Error::TypeMismatch); },
                          [&value](const platform::DispatchPtr &) { return toNumber(plainValue(value)); },
                      },
                      value);
}

qint32 toInteger(const Value &value)
{
    // Other values are rounded with halves to the even neighbour, and fail outside 32 bits.
    return value.is<qint32>() ? value.as<qint32>() : roundedTo<qint32>(toNumber(value));
}

bool toBool(const Value &value)
{
    // Nothing is rounded, so 0.5 is true. A text has to read as a number, "true" or "false";
    // others fail.
    return value.is<bool>() ? value.as<bool>() : toNumber(value) != 0;
}

Date toDate(const Value &value)
{
    // Both limits are excluded: the days from -657434, the first of year 100, to 2958465, the last
    // of year 9999, are allowed.
    constexpr double dayBeforeYear100 = -657435;
    constexpr double dayAfterYear9999 = 2958466;
    // Unwrapped before the test for text, so that a default value such as "2024-01-15" is read as
    // a date and not just as a number.
    if (value.isObject())
        return toDate(plainValue(value));
    if (value.is<QString>()) {
        if (const auto date = readDate(value.as<QString>()))
            return *date;
    }
    // Text that is no date may still be a day number: "45000" is 15 March 2023.
    const double day = toNumber(value);
    // The negated form also catches NaN.
    if (!(day > dayBeforeYear100 && day < dayAfterYear9999))
        fail(value.is<QString>() ? Error::TypeMismatch : Error::Overflow);
    return Date{day};
}

QByteArray toBytes(const Value &value)
{
    // Text is taken directly, because toText would cut off the last character of an OddBytes text,
    // and its byte with it.
    const QString text = value.is<QString>() ? value.as<QString>() : toText(value);
    // Each character holds two bytes, and an odd text has one byte of padding: two characters
    // marked OddBytes give three bytes.
    const qsizetype size = 2 * text.size() - (value.subtype == Subtype::OddBytes ? 1 : 0);
    return QByteArray(reinterpret_cast<const char *>(text.constData()), size);
}

Value fromBytes(QByteArray bytes)
{
    requireTextLength(bytes.size() / 2);
    // An odd count is padded with a zero byte to fill the last character, and the subtype
    // remembers it, so that toBytes gives back the same bytes.
    const bool isOdd = bytes.size() % 2 != 0;
    if (isOdd)
        bytes.append('\0');
    const QString text(reinterpret_cast<const QChar *>(bytes.constData()), bytes.size() / 2);
    return {text, isOdd ? Subtype::OddBytes : Subtype::Plain};
}

std::optional<double> readNumber(const QString &text)
{
    const QString trimmed = text.trimmed();
    bool valid = false;
    if (trimmed.startsWith(u"&h"_s, Qt::CaseInsensitive) || trimmed.startsWith(u"&o"_s, Qt::CaseInsensitive)) {
        const int base = trimmed[1].toLower() == 'h' ? 16 : 8;
        // The highest bit is the sign: &HFFFFFFFF is -1.
        const uint bits = trimmed.mid(2).toUInt(&valid, base);
        return valid ? std::optional<double>(qint32(bits)) : std::nullopt;
    }
    const double number = trimmed.toDouble(&valid);
    // Reached when the plain reading fails, as for "1e-400", which counts as 0, or for text with
    // groups, a currency sign or brackets.
    if (!valid)
        return isNextToZero(trimmed) ? 0 : readFormattedNumber(trimmed);
    return std::isfinite(number) ? std::optional(number) : std::nullopt;
}

// The words are compared without trimming, so " true" is not read as a truth value, although
// spaces around a number are allowed.
std::optional<double> readNumberOrTruth(const QString &text)
{
    if (text.compare(u"true"_s, Qt::CaseInsensitive) == 0)
        return -1;
    if (text.compare(u"false"_s, Qt::CaseInsensitive) == 0)
        return 0;
    return readNumber(text);
}

// Tries the forms in order, and the first that fits wins: "3/4/2024" is 4 March, while "13/4/2024"
// fails as month first and is read as 13 April. Nothing is returned when no form fits.
std::optional<Date> readDate(const QString &text)
{
    // Where the first number can't be the month, it is the day.
    static const QStringList days{u"yyyy-M-d"_s,   u"yyyy/M/d"_s,     u"M/d/yyyy"_s,    u"d.M.yyyy"_s,    u"d MMMM yyyy"_s,
                                  u"d MMM yyyy"_s, u"MMMM d, yyyy"_s, u"MMM d, yyyy"_s, u"MMMM d yyyy"_s, u"MMM d yyyy"_s,
                                  u"d-MMM-yyyy"_s, u"M-d-yyyy"_s,     u"d/M/yyyy"_s,    u"d-M-yyyy"_s};
    static const QStringList times{u"h:m"_s,      u"h:m:s"_s, u"h:m:s.z"_s, u"h:m AP"_s,
                                   u"h:m:s AP"_s, u"h:mAP"_s, u"h:m:sAP"_s, u"h AP"_s};
    static const QRegularExpression shortYear(uR"(^(\d{1,2}([./])\d{1,2}\2|\d{1,2}-[A-Za-z]{3}-)(\d\d)(?!\d))"_s);
    // The C locale keeps month names English, whatever the user's settings.
    const QLocale locale = QLocale::c();
    QString plain = text.trimmed();
    // Puts the century before a year of two digits, as the forms need four: "1/2/24" becomes
    // "1/2/2024". The expression leaves longer years alone.
    if (const auto match = shortYear.match(plain); match.hasMatch())
        plain.insert(match.capturedStart(3), QString::number(fullYear(match.captured(3).toInt()) / 100));
    // Turns the "T" of "2024-01-15T10:30:00" into the space that the combined forms expect.
    if (plain.size() > 10 && plain[10].toUpper() == 'T' && plain[9].isDigit())
        plain[10] = ' ';
    // A time alone belongs to day 0, so only the fraction remains: "06:00" gives 0.25.
    for (const QString &time : times)
        if (const QTime read = locale.toTime(plain, time); read.isValid())
            return fromDateTime(QDateTime(dayZero, read, Qt::UTC));
    for (const QString &day : days) {
        if (const QDate read = locale.toDate(plain, day); read.isValid())
            return fromDateTime(QDateTime(read, QTime(0, 0), Qt::UTC));
        for (const QString &time : times)
            if (const QDateTime read = locale.toDateTime(plain, day + ' ' + time); read.isValid())
                return fromDateTime(QDateTime(read.date(), read.time(), Qt::UTC));
    }
    return std::nullopt;
}

int fullYear(int year)
{
    constexpr int firstYearOfLastCentury = 30;
    if (year < 0 || year > 99)
        return year;
    // 29 becomes 2029, and 30 becomes 1930.
    return year + (year < firstYearOfLastCentury ? 2000 : 1900);
}

// The fraction counts forward from midnight even for negative days: -1.25 is 06:00 on the day
// before day 0. UTC has no clock changes that could shift the added seconds, and a fraction that
// rounds up to a full day moves on to the next date.
QDateTime toDateTime(Date date)
{
    const double days = std::trunc(date.day);
    const double seconds = std::round(std::abs(date.day - days) * secondsOfDay);
    return QDateTime(dayZero.addDays(qint64(days)), QTime(0, 0), Qt::UTC).addSecs(qint64(seconds));
}

Date fromDateTime(const QDateTime &time)
{
    const double days = double(dayZero.daysTo(time.date()));
    const double fraction = time.time().msecsSinceStartOfDay() / (secondsOfDay * 1000);
    // The reverse of toDateTime: before day 0 the time is taken off, so 06:00 on day -1 gives
    // -1.25 and not -0.75.
    return Date{days < 0 ? days - fraction : days + fraction};
}

Value fromVariant(const QVariant &variant)
{
    // Types registered at run time have no constant for a case label, so they are compared before
    // the switch.
    if (variant.metaType() == QMetaType::fromType<platform::DispatchPtr>())
        return variant.value<platform::DispatchPtr>();
    if (variant.metaType() == QMetaType::fromType<KeptValue>())
        return variant.value<KeptValue>().value;
    switch (variant.typeId()) {
    case QMetaType::UnknownType:
        return Empty{};
    case QMetaType::Nullptr:
        return Null{};
    case QMetaType::Bool:
        return variant.toBool();
    case QMetaType::QDate:
    case QMetaType::QDateTime: {
        const QDateTime time = variant.toDateTime();
        // A date that isn't valid has no day number, and becomes Empty.
        return time.isValid() ? Value(fromDateTime(time)) : Value(Empty{});
    }
    case QMetaType::QStringList:
    case QMetaType::QVariantList: {
        std::vector<Value> values;
        // A list inside a list becomes an array held as an element. An array of two dimensions
        // that went out through toVariant therefore comes back as an array of arrays.
        for (const QVariant &item : variant.toList())
            values.push_back(fromVariant(item));
        return ArrayData::fromValues(std::move(values));
    }
    case QMetaType::QString:
    case QMetaType::QByteArray:
    case QMetaType::QChar:
        return variant.toString();
    default:
        bool number = false;
        const double value = variant.toDouble(&number);
        if (!number)
            return variant.toString();
        // Whole numbers get the smallest type from Integer up, whatever type the host used: 5.0 is
        // an Integer, 70000 a Long, and 2.5 a Double.
        return numberAtLeast(value == std::trunc(value) ? Type::Integer : Type::Double, value);
    }
}

QVariant toVariant(const Value &value)
{
    return toVariantAtDepth(value, 0);
}

} // namespace vbs
