#include "corekit/base/time_text.h"

#include "corekit/base/local_time.h"

#include <cstdio>

namespace ZECore {

namespace {

struct Moment
{
    int year = 0;
    int month = 0;
    int day = 0;
    int hour = 0;
    int minute = 0;
    int second = 0;
    int millisecond = 0;
};

// Written and read by hand: every log record has a time, and format strings cost ten times as much.
QString printMoment(const char *form, std::initializer_list<int> numbers)
{
    const int *n = numbers.begin();
    char text[64];
    const int length = std::snprintf(text, sizeof text, form, n[0], n[1], n[2], n[3], n[4], n[5], n[6]);
    return QString::fromLatin1(text, length);
}

QDateTime toDateTime(const Moment &m)
{
    const QDate date(m.year, m.month, m.day);
    const QTime time(m.hour, m.minute, m.second, m.millisecond);
    return date.isValid() && time.isValid() ? localTime(date, time) : QDateTime();
}

// Of the hour that comes twice when daylight saving ends, a text may mean either. What waits since then must not count as an hour
// older than it is.
QDateTime latestSuchTime(const QDateTime &time)
{
    constexpr int hour = 3600;
    const QDateTime again = time.addSecs(hour);
    return again.time() == time.time() && again <= QDateTime::currentDateTime() ? again : time;
}

} // namespace

QString ticketTime(const QDateTime &moment)
{
    if (!moment.isValid())
        return {};
    const QDate d = moment.date();
    const QTime t = moment.time();
    return printMoment("%02d.%02d.%04d %02d:%02d:%02d.%03d",
                       {d.day(), d.month(), d.year(), t.hour(), t.minute(), t.second(), t.msec()});
}

QDateTime fromTicketTime(const QString &text)
{
    Moment m;
    const int read = std::sscanf(text.toLatin1(), "%2d.%2d.%4d %2d:%2d:%2d.%3d", &m.day, &m.month, &m.year, &m.hour, &m.minute,
                                 &m.second, &m.millisecond);
    return read >= 6 ? latestSuchTime(toDateTime(m)) : QDateTime();
}

QString stampTime(const QDateTime &moment)
{
    if (!moment.isValid())
        return {};
    const QDate d = moment.date();
    const QTime t = moment.time();
    return printMoment("%04d-%02d-%02dT%02d:%02d:%02d.%03dZ",
                       {d.year(), d.month(), d.day(), t.hour(), t.minute(), t.second(), t.msec()});
}

QDateTime fromStampTime(const QString &text)
{
    Moment m;
    const int read = std::sscanf(text.toLatin1(), "%4d-%2d-%2dT%2d:%2d:%2d.%3d", &m.year, &m.month, &m.day, &m.hour, &m.minute,
                                 &m.second, &m.millisecond);
    return read >= 6 ? toDateTime(m) : QDateTime();
}

} // namespace ZECore
