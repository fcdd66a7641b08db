/*
 * Keeps up to three optional rules, set from text, and tells whether a moment satisfies them all.
 * Hours or weekdays that can't be read leave the rule as it was. A query first turns the moment
 * into plain wall clock time, then tests the rules in turn until one fails.
 */
#include "server/watch/time_window.h"

#include <QStringList>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

int weekday(const QString &name)
{
    static const QStringList names{"Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday", "Sunday"};
    // An unknown name gives -1 + 1 = 0, which the caller rejects.
    return int(names.indexOf(name)) + 1;
}

template<class Point>
bool isBetween(const Point &from, const Point &value, const Point &to)
{
    // From Friday to Monday, 5 > 1, so 5, 6, 7 and 1 match.
    return from <= to ? from <= value && value <= to : value >= from || value <= to;
}

} // namespace

void TimeWindow::setTimeOfDayWindow(const QString &from, const QString &to)
{
    const Hours hours{QTime::fromString(from, u"h:m"_s), QTime::fromString(to, u"h:m"_s)};
    if (hours.from.isValid() && hours.to.isValid() && hours.from != hours.to)
        m_hours = hours;
}

void TimeWindow::setDayOfWeekWindow(const QString &from, const QString &to)
{
    const Weekdays days{weekday(from), weekday(to)};
    if (days.from > 0 && days.to > 0)
        m_weekdays = days;
}

void TimeWindow::setDayOfMonthWindow(int day, const QString &relativeTo)
{
    m_monthDay = MonthDay{qBound(1, day, 31), relativeTo.startsWith(u"End"_s)};
}

// When summer time begins, an hour is skipped, and the window may lie in it. So the next hour counts as that one, too.
bool TimeWindow::accordWithTime(const QDateTime &moment) const
{
    constexpr int hour = 3600;
    const int skipped = moment.offsetFromUtc() - moment.addSecs(-hour).offsetFromUtc();
    // UTC skips no hour, so at 03:15 after a jump from 02:00, 02:15 can be tested too.
    const QDateTime shown(moment.date(), moment.time(), Qt::UTC);
    return isOpenAt(shown) || (skipped > 0 && isOpenAt(shown.addSecs(-skipped)));
}

bool TimeWindow::isOpenAt(const QDateTime &moment) const
{
    const QDate date = moment.date();
    const QTime time = moment.time();
    if (m_hours && (time == m_hours->to || !isBetween(m_hours->from, time, m_hours->to)))
        return false;
    if (m_weekdays && !isBetween(m_weekdays->from, date.dayOfWeek(), m_weekdays->to))
        return false;
    if (!m_monthDay)
        return true;
    // Day 31 becomes 30 in April; counted from the end, day 1 is 30 + 1 - 1 = 30.
    const int day = std::min(m_monthDay->day, date.daysInMonth());
    return date.day() == (m_monthDay->fromEnd ? date.daysInMonth() + 1 - day : day);
}

} // namespace ZECore
