#include "server/watch/time_window.h"

#include <QStringList>

namespace ZECore {

namespace {

int weekday(const QString &name)
{
    static const QStringList names{"Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday", "Sunday"};
    return int(names.indexOf(name)) + 1;
}

template<class Point>
bool isBetween(const Point &from, const Point &value, const Point &to)
{
    return from <= to ? from <= value && value <= to : value >= from || value <= to;
}

} // namespace

void TimeWindow::setTimeOfDayWindow(const QString &from, const QString &to)
{
    const Hours hours{QTime::fromString(from, QStringLiteral("h:m")), QTime::fromString(to, QStringLiteral("h:m"))};
    if (hours.from.isValid() && hours.to.isValid() && hours.from != hours.to)
        hours_ = hours;
}

void TimeWindow::setDayOfWeekWindow(const QString &from, const QString &to)
{
    const Weekdays days{weekday(from), weekday(to)};
    if (days.from > 0 && days.to > 0)
        weekdays_ = days;
}

void TimeWindow::setDayOfMonthWindow(int day, const QString &relativeTo)
{
    monthDay_ = MonthDay{qBound(1, day, 31), relativeTo.startsWith(QStringLiteral("End"))};
}

bool TimeWindow::accordWithTime(const QDateTime &moment) const
{
    const QDate date = moment.date();
    const QTime time = moment.time();
    if (hours_ &&
        !(hours_->from < hours_->to ? hours_->from <= time && time < hours_->to : time >= hours_->from || time < hours_->to))
        return false;
    if (weekdays_ && !isBetween(weekdays_->from, date.dayOfWeek(), weekdays_->to))
        return false;
    if (!monthDay_)
        return true;
    const int day = std::min(monthDay_->day, date.daysInMonth());
    return date.day() == (monthDay_->fromEnd ? date.daysInMonth() + 1 - day : day);
}

} // namespace ZECore
