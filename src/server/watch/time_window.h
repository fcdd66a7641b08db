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
    void setTimeOfDayWindow(const QString &from, const QString &to); // "08:30"
    void setDayOfWeekWindow(const QString &from, const QString &to); // "Monday"
    void setDayOfMonthWindow(int day, const QString &relativeTo);    // "Start of the month", "End of the month"
    bool isAlwaysOpen() const { return !hours_ && !weekdays_ && !monthDay_; }
    bool accordWithTime(const QDateTime &) const;

private:
    struct Hours
    {
        QTime from, to;
    };
    struct Weekdays
    {
        int from, to; // 1 is Monday
    };
    struct MonthDay
    {
        int day;
        bool fromEnd;
    };
    std::optional<Hours> hours_;
    std::optional<Weekdays> weekdays_;
    std::optional<MonthDay> monthDay_;
};

} // namespace ZECore
