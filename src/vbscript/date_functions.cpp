#include "vbscript/builtins.h"

#include <QLocale>

#include <cmath>

namespace vbs {

namespace {

QDateTime currentTime()
{
    const QDateTime now = QDateTime::currentDateTime();
    return QDateTime(now.date(), QTime(0, 0), Qt::UTC).addSecs(now.time().msecsSinceStartOfDay() / 1000);
}

qint32 weekdayOf(QDate date, int firstDay = 1) // days count from Sunday
{
    return (date.dayOfWeek() + 8 - qBound(1, firstDay, 7)) % 7 + 1;
}

// The first week of a year is the one with 1 January, or (2) the first with four days in the year, or (3) with all seven.
int weekOfYear(QDate day, int firstDay, int rule)
{
    if (rule < 2)
        return (day.dayOfYear() + weekdayOf(QDate(day.year(), 1, 1), firstDay) - 2) / 7 + 1;
    const QDate decidingDay = day.addDays((rule == 2 ? 4 : 1) - weekdayOf(day, firstDay));
    return (decidingDay.dayOfYear() - 1) / 7 + 1;
}

enum class Unit { Year, Quarter, Month, DayOfYear, Day, Weekday, Week, Hour, Minute, Second };

Unit unitArgument(const BuiltinCall &call)
{
    static const QHash<QString, Unit> units{
        {"yyyy", Unit::Year}, {"q", Unit::Quarter}, {"m", Unit::Month}, {"y", Unit::DayOfYear}, {"d", Unit::Day},
        {"w", Unit::Weekday}, {"ww", Unit::Week},   {"h", Unit::Hour},  {"n", Unit::Minute},    {"s", Unit::Second}};
    const auto unit = units.constFind(call.text(0).toLower());
    if (unit == units.constEnd())
        fail(5);
    return *unit;
}

int months(qint64 count) // more than all years from 100 to 9999 have
{
    if (qAbs(count) > 120000)
        fail(5);
    return int(count);
}

Value addToDate(const BuiltinCall &call)
{
    const int count = call.integer(1);
    const QDateTime time = call.time(2);
    const auto added = [&] {
        switch (unitArgument(call)) {
        case Unit::Year:
            return time.addMonths(months(12 * qint64(count)));
        case Unit::Quarter:
            return time.addMonths(months(3 * qint64(count)));
        case Unit::Month:
            return time.addMonths(months(count));
        case Unit::DayOfYear:
        case Unit::Day:
        case Unit::Weekday:
            return time.addDays(count);
        case Unit::Week:
            return time.addDays(7 * qint64(count));
        case Unit::Hour:
            return time.addSecs(3600 * qint64(count));
        case Unit::Minute:
            return time.addSecs(60 * qint64(count));
        case Unit::Second:
            return time.addSecs(count);
        }
        return time;
    };
    return toDate(fromDateTime(added()).day);
}

// The number of the unit that a moment lies in, counted through all years: their difference is how many ends of it lie between.
qint64 unitNumber(Unit unit, const QDateTime &time, int firstDay)
{
    const QDate day = time.date();
    switch (unit) {
    case Unit::Year:
        return day.year();
    case Unit::Quarter:
        return 4 * qint64(day.year()) + (day.month() - 1) / 3;
    case Unit::Month:
        return 12 * qint64(day.year()) + day.month();
    case Unit::DayOfYear:
    case Unit::Day:
    case Unit::Weekday:
        return day.toJulianDay();
    case Unit::Week:
        return (day.toJulianDay() + 2 - qBound(1, firstDay, 7)) / 7; // Julian day 6 is a Sunday
    case Unit::Hour:
        return qint64(std::floor(double(time.toSecsSinceEpoch()) / 3600));
    case Unit::Minute:
        return qint64(std::floor(double(time.toSecsSinceEpoch()) / 60));
    case Unit::Second:
        return time.toSecsSinceEpoch();
    }
    return 0;
}

Value dateDifference(const BuiltinCall &call)
{
    const Unit unit = unitArgument(call);
    const int firstDay = call.integer(3, 1);
    const qint64 difference = unitNumber(unit, call.time(2), firstDay) - unitNumber(unit, call.time(1), firstDay);
    return wholeOr(double(unit == Unit::Weekday ? difference / 7 : difference));
}

Value datePart(const BuiltinCall &call)
{
    const QDateTime time = call.time(1);
    const QDate day = time.date();
    const int firstDay = call.integer(2, 1);
    switch (unitArgument(call)) {
    case Unit::Year:
        return day.year();
    case Unit::Quarter:
        return (day.month() - 1) / 3 + 1;
    case Unit::Month:
        return day.month();
    case Unit::DayOfYear:
        return day.dayOfYear();
    case Unit::Day:
        return day.day();
    case Unit::Weekday:
        return weekdayOf(day, firstDay);
    case Unit::Week:
        return weekOfYear(day, firstDay, call.integer(3, 1));
    case Unit::Hour:
        return time.time().hour();
    case Unit::Minute:
        return time.time().minute();
    case Unit::Second:
        return time.time().second();
    }
    return Empty{};
}

Value dateOfParts(const BuiltinCall &call) // months and days beyond their range count on
{
    const QDate date =
        QDate(fullYear(call.integer(0)), 1, 1).addMonths(months(call.integer(1) - 1LL)).addDays(call.integer(2) - 1LL);
    if (!date.isValid())
        fail(5);
    return fromDateTime(QDateTime(date, QTime(0, 0), Qt::UTC));
}

Value timeOfParts(const BuiltinCall &call)
{
    return Date{(call.number(0) * 3600 + call.number(1) * 60 + call.number(2)) / 86400};
}

Value formatDateTime(const BuiltinCall &call) // as vbLongDate, vbShortDate, vbLongTime or vbShortTime says
{
    static const QStringList forms{"", "dddd, d MMMM yyyy", "yyyy-MM-dd", "hh:mm:ss", "hh:mm"};
    const int form = call.integer(1);
    if (form < 0 || form >= forms.size())
        fail(5);
    return form == 0 ? toText(toDate(call.arguments[0])) : QLocale::c().toString(call.time(0), forms[form]);
}

Value nameOf(const QStringList &names, int number, bool isShort)
{
    if (number < 1 || number > names.size())
        fail(5);
    return isShort ? names[number - 1].left(3) : names[number - 1];
}

Value monthName(const BuiltinCall &call)
{
    static const QStringList names{"January", "February", "March",     "April",   "May",      "June",
                                   "July",    "August",   "September", "October", "November", "December"};
    return nameOf(names, call.integer(0), call.integer(1) != 0);
}

Value weekdayName(const BuiltinCall &call)
{
    static const QStringList names{"Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"};
    const int number = call.integer(0);
    if (number < 1 || number > 7)
        fail(5);
    return nameOf(names, (number + qBound(1, call.integer(2, 1), 7) - 2) % 7 + 1, call.integer(1) != 0);
}

Date dayOf(const QDateTime &time)
{
    return fromDateTime(QDateTime(time.date(), QTime(0, 0), Qt::UTC));
}

Date timeOf(const QDateTime &time)
{
    return Date{time.time().msecsSinceStartOfDay() / 86400000.0};
}

} // namespace

const BuiltinTable &dateFunctions()
{
    using Call = const BuiltinCall &;
    static const BuiltinTable table{
        {"date", {0, 0, [](Call) { return Value(dayOf(currentTime())); }}},
        {"dateadd", {3, 3, addToDate}},
        {"datediff", {3, 5, dateDifference}},
        {"datepart", {2, 4, datePart}},
        {"dateserial", {3, 3, dateOfParts}},
        {"datevalue", {1, 1, [](Call call) { return Value(dayOf(call.time(0))); }}},
        {"day", {1, 1, [](Call call) { return Value(call.time(0).date().day()); }}},
        {"formatdatetime", {1, 2, formatDateTime}},
        {"hour", {1, 1, [](Call call) { return Value(call.time(0).time().hour()); }}},
        {"minute", {1, 1, [](Call call) { return Value(call.time(0).time().minute()); }}},
        {"month", {1, 1, [](Call call) { return Value(call.time(0).date().month()); }}},
        {"monthname", {1, 2, monthName}},
        {"now", {0, 0, [](Call) { return Value(fromDateTime(currentTime())); }}},
        {"second", {1, 1, [](Call call) { return Value(call.time(0).time().second()); }}},
        {"time", {0, 0, [](Call) { return Value(timeOf(currentTime())); }}},
        {"timer", {0, 0, [](Call) { return Value(QTime::currentTime().msecsSinceStartOfDay() / 1000.0); }}},
        {"timeserial", {3, 3, timeOfParts}},
        {"timevalue", {1, 1, [](Call call) { return Value(timeOf(call.time(0))); }}},
        {"weekday", {1, 2, [](Call call) { return Value(weekdayOf(call.time(0).date(), call.integer(1, 1))); }}},
        {"weekdayname", {1, 3, weekdayName}},
        {"year", {1, 1, [](Call call) { return Value(call.time(0).date().year()); }}},
    };
    return table;
}

} // namespace vbs
