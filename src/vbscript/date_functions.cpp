/*
 * Implements the date and time functions of the script language and lists them in one table for
 * the lookup by name. Arguments become QDateTime values, the arithmetic is done on those, and the
 * result goes back as a Date, a number or a text. Times built here are labelled UTC even when they
 * hold the local clock's reading, so no change to or from summer time can shift a result. Interval
 * names are turned into a Unit, which adding, subtracting and taking parts of a date share.
 */
#include "vbscript/builtins.h"

#include <QLocale>

#include <cmath>

using namespace Qt::StringLiterals;

namespace vbs {

namespace {

constexpr int sunday = 1;
constexpr int secondsOfMinute = 60;
constexpr int secondsOfHour = 60 * secondsOfMinute;
constexpr int secondsOfWholeDay = 24 * secondsOfHour;
// The values are those of vbFirstJan1, vbFirstFourDays and vbFirstFullWeek, because the script's
// argument is compared with them directly.
enum FirstWeek { WithFirstOfJanuary = 1, WithFourDays = 2, WithSevenDays = 3 };

// The days count from Sunday, which is also what 0, the system's choice, stands for.
int firstDayArgument(const BuiltinCall &call, size_t argument)
{
    // A left-out argument reads as 0, passes the range check and is then raised to 1, Sunday.
    return qMax(sunday, call.integerIn(argument, 0, 7));
}

QDateTime currentTime()
{
    // The clock is read once, so that date and time cannot come from two sides of midnight. The
    // integer division drops the milliseconds: 1999 ms count as 1 second.
    const QDateTime now = QDateTime::currentDateTime();
    return QDateTime(now.date(), QTime(0, 0), Qt::UTC).addSecs(now.time().msecsSinceStartOfDay() / 1000);
}

// Gives 1 for firstDay itself and 7 for the day before it. Qt counts Monday as 1 and Sunday as 7,
// so with firstDay 2 a Monday gives (1 + 8 - 2) % 7 + 1 = 1 and a Sunday gives 13 % 7 + 1 = 7. The
// 8 keeps the left side of % positive.
qint32 weekdayOf(QDate date, int firstDay)
{
    return (date.dayOfWeek() + 8 - firstDay) % 7 + 1;
}

int weekOfYear(QDate day, int firstDay, int rule)
{
    // Week 1 is the one with 1 January, however short; rule 0 counts the same way. If 1 January is
    // a Monday and weeks start on Sunday, 6 January gives (6 + 2 - 2) / 7 + 1 = 1 and 7 January
    // gives 2.
    if (rule <= WithFirstOfJanuary)
        return (day.dayOfYear() + weekdayOf(QDate(day.year(), 1, 1), firstDay) - 2) / 7 + 1;
    // A week belongs to the year of its fourth day, or of its first day when only full weeks
    // count. With weeks from Monday and the four-day rule, Sunday 1 January 2023 moves back 3 days
    // to 29 December 2022, day 363, and so lies in week 362 / 7 + 1 = 52.
    const QDate decidingDay = day.addDays((rule == WithFourDays ? 4 : 1) - weekdayOf(day, firstDay));
    return (decidingDay.dayOfYear() - 1) / 7 + 1;
}

enum class Unit { Year, Quarter, Month, DayOfYear, Day, Weekday, Week, Hour, Minute, Second };

Unit unitArgument(const BuiltinCall &call)
{
    static const QHash<QString, Unit> units{{u"yyyy"_s, Unit::Year},   {u"q"_s, Unit::Quarter}, {u"m"_s, Unit::Month},
                                            {u"y"_s, Unit::DayOfYear}, {u"d"_s, Unit::Day},     {u"w"_s, Unit::Weekday},
                                            {u"ww"_s, Unit::Week},     {u"h"_s, Unit::Hour},    {u"n"_s, Unit::Minute},
                                            {u"s"_s, Unit::Second}};
    // Capital letters are accepted. Note that "m" is the month and "n" the minute.
    const auto unit = units.constFind(call.text(0).toLower());
    if (unit == units.constEnd())
        fail(Error::InvalidArgument);
    return *unit;
}

// Takes 64 bits because callers multiply a script's number by 12 or 3 first. The limit of 120000
// in either direction makes the narrowing to int exact.
int months(qint64 count)
{
    constexpr int monthsOfAllYears = 12 * 10000;
    if (qAbs(count) > monthsOfAllYears)
        fail(Error::InvalidArgument);
    return int(count);
}

// Results of date arithmetic pass through here, so that only years 100 to 9999 reach the script.
Date checkedDate(const QDateTime &time)
{
    if (!time.isValid() || time.date().year() < 100 || time.date().year() > 9999)
        fail(Error::InvalidArgument);
    return fromDateTime(time);
}

Value addToDate(const BuiltinCall &call)
{
    const int count = call.integer(1);
    const QDateTime time = call.time(2);
    const auto added = [&] {
        switch (unitArgument(call)) {
        case Unit::Year:
            // Qt keeps the day within the target month: 31 January plus one month is the last day
            // of February.
            return time.addMonths(months(12 * qint64(count)));
        case Unit::Quarter:
            return time.addMonths(months(3 * qint64(count)));
        case Unit::Month:
            return time.addMonths(months(count));
        // These three intervals all add plain days; "w" does not skip weekends.
        case Unit::DayOfYear:
        case Unit::Day:
        case Unit::Weekday:
            return time.addDays(count);
        case Unit::Week:
            return time.addDays(7 * qint64(count));
        case Unit::Hour:
            return time.addSecs(secondsOfHour * qint64(count));
        case Unit::Minute:
            return time.addSecs(secondsOfMinute * qint64(count));
        case Unit::Second:
            return time.addSecs(count);
        }
        return time;
    };
    return checkedDate(added());
}

// The number of the unit that a moment lies in, counted through all years: their difference is how many ends of it lie between.
qint64 unitNumber(Unit unit, const QDateTime &time, int firstDay)
{
    const QDate day = time.date();
    switch (unit) {
    case Unit::Year:
        return day.year();
    case Unit::Quarter:
        // Quarters run on across years: December 2023 is 4 * 2023 + 3 = 8095 and January 2024 is
        // 8096, a difference of 1.
        return 4 * qint64(day.year()) + (day.month() - 1) / 3;
    case Unit::Month:
        return 12 * qint64(day.year()) + day.month();
    case Unit::DayOfYear:
    case Unit::Day:
    case Unit::Weekday:
        return day.toJulianDay();
    case Unit::Week:
        // Julian day 6 is a Sunday.
        return (day.toJulianDay() + 2 - firstDay) / 7;
    case Unit::Hour:
        // Seconds before 1970 are negative, and integer division would round them towards zero.
        // With floor, second -1 lies in hour -1 and not in hour 0.
        return qint64(std::floor(double(time.toSecsSinceEpoch()) / secondsOfHour));
    case Unit::Minute:
        return qint64(std::floor(double(time.toSecsSinceEpoch()) / secondsOfMinute));
    case Unit::Second:
        return time.toSecsSinceEpoch();
    }
    return 0;
}

Value dateDifference(const BuiltinCall &call)
{
    const Unit unit = unitArgument(call);
    const int firstDay = firstDayArgument(call, 3);
    // The result is positive when the second date is the later one. Boundaries are counted, not
    // elapsed time: from 31 December to 1 January is one year.
    const qint64 difference = unitNumber(unit, call.time(2), firstDay) - unitNumber(unit, call.time(1), firstDay);
    // "w" counts spans of seven days between the two dates, while "ww" counts how often a week
    // starts.
    return numberAtLeast(Type::Long, double(unit == Unit::Weekday ? difference / 7 : difference));
}

Value datePart(const BuiltinCall &call)
{
    const QDateTime time = call.time(1);
    const QDate day = time.date();
    const int firstDay = firstDayArgument(call, 2);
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
        // The rule for the first week is read only here, so a bad value goes unnoticed with other
        // intervals. The first day of the week is checked for all of them.
        return weekOfYear(day, firstDay, call.integerIn(3, 0, WithSevenDays));
    case Unit::Hour:
        return time.time().hour();
    case Unit::Minute:
        return time.time().minute();
    case Unit::Second:
        return time.time().second();
    }
    return Empty{};
}

// Months and days beyond their range carry over.
Value dateOfParts(const BuiltinCall &call)
{
    // Counting starts at 1 January, so DateSerial(2024, 3, 0) goes two months on to 1 March and
    // one day back to 29 February. The LL keeps the subtraction from overflowing at the smallest
    // integer.
    const QDate date =
        QDate(fullYear(call.integer(0)), 1, 1).addMonths(months(call.integer(1) - 1LL)).addDays(call.integer(2) - 1LL);
    return checkedDate(QDateTime(date, QTime(0, 0), Qt::UTC));
}

Value timeOfParts(const BuiltinCall &call)
{
    // The sum is made in double, so large parts cannot overflow. Parts may exceed their range: 1
    // hour and 90 minutes are 9000 seconds, or 2:30.
    return toDate((double(call.integer(0)) * secondsOfHour + double(call.integer(1)) * secondsOfMinute + call.integer(2)) /
                  secondsOfWholeDay);
}

// The forms stand in the order of vbGeneralDate, vbLongDate, vbShortDate, vbLongTime and vbShortTime.
Value formatDateTime(const BuiltinCall &call)
{
    static const QStringList forms{u""_s, u"dddd, d MMMM yyyy"_s, u"yyyy-MM-dd"_s, u"hh:mm:ss"_s, u"hh:mm"_s};
    const int form = call.integer(1);
    if (form < 0 || form >= forms.size())
        fail(Error::InvalidArgument);
    // The C locale gives English day and month names whatever the system's language is.
    return form == 0 ? toText(toDate(call.arguments[0])) : QLocale::c().toString(call.time(0), forms[form]);
}

Value nameOf(const QStringList &names, int number, bool isShort)
{
    if (number < 1 || number > names.size())
        fail(Error::InvalidArgument);
    return isShort ? names[number - 1].left(3) : names[number - 1];
}

Value monthName(const BuiltinCall &call)
{
    static const QStringList names{u"January"_s, u"February"_s, u"March"_s,     u"April"_s,   u"May"_s,      u"June"_s,
                                   u"July"_s,    u"August"_s,   u"September"_s, u"October"_s, u"November"_s, u"December"_s};
    return nameOf(names, call.integer(0), call.integer(1) != 0);
}

Value weekdayName(const BuiltinCall &call)
{
    static const QStringList names{u"Sunday"_s,   u"Monday"_s, u"Tuesday"_s, u"Wednesday"_s,
                                   u"Thursday"_s, u"Friday"_s, u"Saturday"_s};
    const int number = call.integer(0);
    // This must be checked before the shift below, whose % 7 would turn 8 into a valid day.
    if (number < 1 || number > 7)
        fail(Error::InvalidArgument);
    // The number counts from the chosen first day, the names from Sunday. With Monday as first
    // day, 1 gives (1 + 2 - 2) % 7 + 1 = 2, Monday, and 7 gives 1, Sunday.
    return nameOf(names, (number + firstDayArgument(call, 2) - 2) % 7 + 1, call.integer(1) != 0);
}

Date dayOf(const QDateTime &time)
{
    return fromDateTime(QDateTime(time.date(), QTime(0, 0), Qt::UTC));
}

Date timeOf(const QDateTime &time)
{
    // A time is a fraction of a day: 6:00 gives 0.25. The 1000.0 forces a floating-point division;
    // an integer one would give 0.
    return Date{time.time().msecsSinceStartOfDay() / (1000.0 * secondsOfWholeDay)};
}

} // namespace

const BuiltinTable &dateFunctions()
{
    using Call = const BuiltinCall &;
    // An entry holds the least and most arguments, the function and the Null rule. Entries without
    // a rule get Null passed on to their function. Those without arguments must stay that way,
    // since PassesFirst looks at the first argument.
    static const BuiltinTable table{
        {u"date"_s, {0, 0, [](Call) { return Value(dayOf(currentTime())); }}},
        {u"dateadd"_s, {3, 3, addToDate, Builtin::PassesAny}},
        {u"datediff"_s, {3, 5, dateDifference, Builtin::PassesAny}},
        {u"datepart"_s, {2, 4, datePart, Builtin::PassesAny}},
        {u"dateserial"_s, {3, 3, dateOfParts}},
        {u"datevalue"_s, {1, 1, [](Call call) { return Value(dayOf(call.time(0))); }}},
        {u"day"_s, {1, 1, [](Call call) { return Value(call.time(0).date().day()); }, Builtin::PassesFirst}},
        {u"formatdatetime"_s, {1, 2, formatDateTime}},
        {u"hour"_s, {1, 1, [](Call call) { return Value(call.time(0).time().hour()); }, Builtin::PassesFirst}},
        {u"minute"_s, {1, 1, [](Call call) { return Value(call.time(0).time().minute()); }, Builtin::PassesFirst}},
        {u"month"_s, {1, 1, [](Call call) { return Value(call.time(0).date().month()); }, Builtin::PassesFirst}},
        {u"monthname"_s, {1, 2, monthName}},
        {u"now"_s, {0, 0, [](Call) { return Value(fromDateTime(currentTime())); }}},
        {u"second"_s, {1, 1, [](Call call) { return Value(call.time(0).time().second()); }, Builtin::PassesFirst}},
        {u"time"_s, {0, 0, [](Call) { return Value(timeOf(currentTime())); }}},
        {u"timer"_s, {0, 0, [](Call) { return Value(QTime::currentTime().msecsSinceStartOfDay() / 1000.0); }}},
        {u"timeserial"_s, {3, 3, timeOfParts}},
        {u"timevalue"_s, {1, 1, [](Call call) { return Value(timeOf(call.time(0))); }}},
        {u"weekday"_s,
         {1, 2, [](Call call) { return Value(weekdayOf(call.time(0).date(), firstDayArgument(call, 1))); },
          Builtin::PassesFirst}},
        {u"weekdayname"_s, {1, 3, weekdayName}},
        {u"year"_s, {1, 1, [](Call call) { return Value(call.time(0).date().year()); }, Builtin::PassesFirst}},
    };
    return table;
}

} // namespace vbs
