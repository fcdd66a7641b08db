#include "vbscript/value.h"

#include <QLocale>
#include <QMap>
#include <QRegularExpression>

#include <algorithm>
#include <cmath>
#include <limits>

namespace vbs {

namespace {

constexpr qint64 maxTextLength = 128 * 1024 * 1024; // characters of two bytes
constexpr qint64 maxItems = 16 * 1024 * 1024;
constexpr int maxNestedArrays = 100;
constexpr double secondsOfDay = 86400;
const QDate dayZero{1899, 12, 30};

const QMap<int, QString> &errorTexts()
{
    static const QMap<int, QString> texts{
        {5, "Invalid procedure call or argument"},
        {6, "Overflow"},
        {7, "Out of memory"},
        {9, "Subscript out of range"},
        {11, "Division by zero"},
        {13, "Type mismatch"},
        {28, "Out of stack space"},
        {91, "Object variable not set"},
        {92, "For loop not initialized"},
        {94, "Invalid use of Null"},
        {424, "Object required"},
        {429, "Can't create object"},
        {438, "Object doesn't support this property or method"},
        {450, "Wrong number of arguments or invalid property assignment"},
        {457, "This key is already associated with an element of this collection"},
        {500, "Variable is undefined"},
        {501, "Illegal assignment"},
        {1002, "Syntax error"},
        {32811, "Element not found"},
    };
    return texts;
}

template<class... Cases>
struct Match : Cases...
{
    using Cases::operator()...;
};

template<class... Cases>
Match(Cases...) -> Match<Cases...>;

QString numberText(double number)
{
    return QString::number(number, 'g', 15).toUpper();
}

QString dateText(Date date) // a day without a time, and a time without a day, show only what they have
{
    const QDateTime time = toDateTime(date);
    if (time.date() == dayZero)
        return time.toString("hh:mm:ss");
    return time.toString(time.time() == QTime(0, 0) ? "yyyy-MM-dd" : "yyyy-MM-dd hh:mm:ss");
}

double numberFromText(const QString &text)
{
    if (const auto number = readNumber(text))
        return *number;
    if (text.compare("true", Qt::CaseInsensitive) == 0)
        return -1;
    if (text.compare("false", Qt::CaseInsensitive) == 0)
        return 0;
    fail(13);
}

Array deepCopy(const ArrayData &array, int depth)
{
    if (depth > maxNestedArrays)
        fail(7);
    auto copy = std::make_shared<ArrayData>(array);
    for (Value &item : copy->items)
        if (item.is<Array>())
            item = deepCopy(*item.as<Array>(), depth + 1);
    return copy;
}

// One list a dimension, as a script of another language would write it.
QVariantList toList(const ArrayData &array, size_t dimension, size_t &next)
{
    QVariantList list;
    const int size = dimension < array.sizes.size() ? array.sizes[dimension] : 0;
    for (int i = 0; i < size; ++i) {
        if (dimension + 1 < array.sizes.size())
            list.append(QVariant(toList(array, dimension + 1, next)));
        else
            list.append(toVariant(array.items[next++]));
    }
    return list;
}

} // namespace

Failure failureOf(int code)
{
    return {code, errorTexts().value(code, "Unknown runtime error"), "VBScript runtime error"};
}

void fail(int code)
{
    throw failureOf(code);
}

void fail(int code, const QString &description)
{
    throw Failure{code, description, "VBScript runtime error"};
}

void requireTextLength(qint64 characters)
{
    if (characters > maxTextLength)
        fail(7);
}

static size_t itemCount(const std::vector<int> &sizes)
{
    qint64 count = sizes.empty() ? 0 : 1;
    for (const int size : sizes) {
        if (size < 0)
            fail(9);
        count *= size;
        if (count > maxItems)
            fail(7);
    }
    return size_t(count);
}

Array ArrayData::make(std::vector<int> sizes)
{
    auto array = std::make_shared<ArrayData>();
    array->items.resize(itemCount(sizes));
    array->sizes = std::move(sizes);
    return array;
}

Array ArrayData::fromValues(std::vector<Value> values)
{
    auto array = std::make_shared<ArrayData>();
    array->sizes = {int(values.size())};
    array->items = std::move(values);
    return array;
}

void ArrayData::resize(std::vector<int> newSizes)
{
    if (newSizes.size() != sizes.size())
        fail(9);
    if (sizes.size() == 1) { // lists grow by one again and again
        items.resize(itemCount(newSizes));
        sizes = std::move(newSizes);
        return;
    }
    const Array resized = make(std::move(newSizes));
    std::vector<int> indexes(sizes.size(), 0);
    for (Value &item : items) {
        if (std::equal(indexes.begin(), indexes.end(), resized->sizes.begin(), std::less<int>()))
            resized->items[resized->position(indexes)] = std::move(item);
        for (size_t i = indexes.size(); i-- > 0 && ++indexes[i] == sizes[i];)
            indexes[i] = 0;
    }
    std::swap(*this, *resized);
}

size_t ArrayData::position(const std::vector<int> &indexes) const
{
    if (indexes.size() != sizes.size() || sizes.empty())
        fail(9);
    size_t position = 0;
    for (size_t i = 0; i < sizes.size(); ++i) {
        if (indexes[i] < 0 || indexes[i] >= sizes[i])
            fail(9);
        position = position * size_t(sizes[i]) + size_t(indexes[i]);
    }
    return position;
}

QString toText(const Value &value)
{
    return std::visit(Match{
                          [](Empty) { return QString(); },
                          [](Null) -> QString { fail(94); },
                          [](bool flag) { return QString(flag ? "True" : "False"); },
                          [](qint32 number) { return QString::number(number); },
                          [](double number) { return numberText(number); },
                          [](Date date) { return dateText(date); },
                          [](const QString &text) { return text; },
                          [](const Array &) -> QString { fail(13); },
                          [&value](const platform::DispatchPtr &) { return toText(plainValue(value)); },
                      },
                      value);
}

double toNumber(const Value &value)
{
    return std::visit(Match{
                          [](Empty) { return 0.0; },
                          [](Null) -> double { fail(94); },
                          [](bool flag) { return flag ? -1.0 : 0.0; },
                          [](qint32 number) { return double(number); },
                          [](double number) { return number; },
                          [](Date date) { return date.day; },
                          [](const QString &text) { return numberFromText(text); },
                          [](const Array &) -> double { fail(13); },
                          [&value](const platform::DispatchPtr &) { return toNumber(plainValue(value)); },
                      },
                      value);
}

qint32 toInteger(const Value &value)
{
    const double number = std::nearbyint(toNumber(value));
    if (!(number >= std::numeric_limits<qint32>::min() && number <= std::numeric_limits<qint32>::max()))
        fail(6);
    return qint32(number);
}

bool toBool(const Value &value)
{
    return value.is<bool>() ? value.as<bool>() : toNumber(value) != 0;
}

Date toDate(const Value &value)
{
    if (value.is<QString>()) {
        if (const auto date = readDate(value.as<QString>()))
            return *date;
    }
    const double day = toNumber(value);
    if (!(day > -657435 && day < 2958466)) // the years 100 to 9999
        fail(value.is<QString>() ? 13 : 6);
    return Date{day};
}

std::optional<double> readNumber(const QString &text)
{
    const QString trimmed = text.trimmed();
    bool valid = false;
    if (trimmed.startsWith("&h", Qt::CaseInsensitive) || trimmed.startsWith("&o", Qt::CaseInsensitive)) {
        const int base = trimmed[1].toLower() == 'h' ? 16 : 8;
        const uint bits = trimmed.mid(2).toUInt(&valid, base); // &HFFFFFFFF is -1
        return valid ? std::optional<double>(qint32(bits)) : std::nullopt;
    }
    const double number = trimmed.toDouble(&valid);
    return valid && std::isfinite(number) ? std::optional(number) : std::nullopt;
}

std::optional<Date> readDate(const QString &text)
{
    static const QStringList days{"yyyy-M-d", "yyyy/M/d", "M/d/yyyy", "d.M.yyyy", "d MMMM yyyy", "d MMM yyyy", "MMMM d, yyyy"};
    static const QStringList times{"h:m", "h:m:s", "h:m:s.z", "h:m AP", "h:m:s AP"};
    static const QRegularExpression shortYear(R"(^(\d{1,2}([./])\d{1,2}\2)(\d\d)(?!\d))"); // "29.2.24"
    const QLocale locale = QLocale::c();
    QString plain = text.trimmed();
    if (const auto match = shortYear.match(plain); match.hasMatch())
        plain.insert(match.capturedStart(3), QString::number(fullYear(match.captured(3).toInt()) / 100));
    if (plain.size() > 10 && plain[10].toUpper() == 'T')
        plain[10] = ' ';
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
    return year < 0 || year > 99 ? year : year + (year < 30 ? 2000 : 1900);
}

Value wholeOr(double number)
{
    if (!std::isfinite(number))
        fail(6);
    const bool whole = std::abs(number) <= std::numeric_limits<qint32>::max() && number == std::trunc(number);
    return whole ? Value(qint32(number)) : Value(number);
}

Value invoke(const platform::DispatchPtr &object, const QString &member, platform::Dispatch::Access access,
             const QVariantList &arguments)
{
    if (!object)
        fail(91);
    try {
        return fromVariant(object->invoke(member, access, arguments));
    } catch (const platform::AutomationError &error) {
        throw Failure{error.code, error.description, error.source};
    }
}

Value plainValue(const Value &value)
{
    if (!value.is<platform::DispatchPtr>())
        return value;
    const Value plain = invoke(value.as<platform::DispatchPtr>(), {}, platform::Dispatch::Call);
    if (plain.is<platform::DispatchPtr>())
        fail(438);
    return plain;
}

Value storable(Value value)
{
    if (value.is<Array>() && value.as<Array>().use_count() > 1)
        return deepCopy(*value.as<Array>(), 0);
    return value;
}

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
    return Date{days < 0 ? days - fraction : days + fraction};
}

Value fromVariant(const QVariant &variant)
{
    if (variant.metaType() == QMetaType::fromType<platform::DispatchPtr>())
        return variant.value<platform::DispatchPtr>();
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
        return time.isValid() ? Value(fromDateTime(time)) : Value(Empty{});
    }
    case QMetaType::QStringList:
    case QMetaType::QVariantList: {
        std::vector<Value> values;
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
        return number ? wholeOr(value) : Value(variant.toString());
    }
}

QVariant toVariant(const Value &value)
{
    return std::visit(Match{
                          [](Empty) { return QVariant(); },
                          [](Null) { return QVariant::fromValue(nullptr); },
                          [](bool flag) { return QVariant(flag); },
                          [](qint32 number) { return QVariant(number); },
                          [](double number) { return QVariant(number); },
                          [](Date date) {
                              const QDateTime time = toDateTime(date);
                              return QVariant(QDateTime(time.date(), time.time()));
                          },
                          [](const QString &text) { return QVariant(text); },
                          [](const Array &array) {
                              size_t next = 0;
                              return QVariant(toList(*array, 0, next));
                          },
                          [](const platform::DispatchPtr &object) { return QVariant::fromValue(object); },
                      },
                      value);
}

} // namespace vbs
