#pragma once

#include <QDateTime>
#include <QString>

namespace ZECore {

// No part set: always open; a window may pass midnight or the end of the week
class TimeWindow {
public:
    void setTimeOfDayWindow(const QString &from, const QString &to), setDayOfWeekWindow(const QString &from, const QString &to);
    void setDayOfMonthWindow(int day, const QString &relativeTo);
    bool accordWithTime(const QDateTime &) const;
};

} // namespace ZECore
