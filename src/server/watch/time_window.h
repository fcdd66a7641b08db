#pragma once

#include <QDateTime>
#include <QString>

#include <optional>

namespace ZECore {

// When a folder is open. No part set: always; with several, all must agree. A window may pass midnight or the end of the
// week, and one that ends where it begins lasts the whole day.
class TimeWindow
{
public:
    // Times are written as "08:30".
    void setTimeOfDayWindow(const QString &from, const QString &to);

    // Days are written as "Monday".
    void setDayOfWeekWindow(const QString &from, const QString &to);

    // The day counts from the "Start of the month" or the "End of the month".
    void setDayOfMonthWindow(int day, const QString &relativeTo);

    bool isAlwaysOpen() const { return !m_hours && !m_weekdays && !m_monthDay; }
    bool accordWithTime(const QDateTime &) const;

private:
    bool isOpenAt(const QDateTime &) const;

    struct Hours
    {
        QTime from;
        QTime to;
    };

    // Monday is 1.
    struct Weekdays
    {
        int from;
        int to;
    };
    struct MonthDay
    {
        int day;
        bool fromEnd;
    };
    std::optional<Hours> m_hours;
    std::optional<Weekdays> m_weekdays;
    std::optional<MonthDay> m_monthDay;
};

} // namespace ZECore
