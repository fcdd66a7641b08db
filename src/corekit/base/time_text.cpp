#include "corekit/base/time_text.h"

#include "platform/local_time.h"

#include <cstdio>

using namespace Qt::StringLiterals;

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

// Each row of zeros in the form becomes a number. Every log record has a time, and snprintf() takes ten times as long.
QString printMoment(QLatin1StringView form, std::initializer_list<int> numbers)
{
    QString text(form);
    const int *next = numbers.end();
    int rest = 0;
    for (qsizetype i = text.size() - 1; i >= 0; --i) {
        if (form[i] != u'0')
            continue;
        const bool isLastDigit = i + 1 == form.size() || form[i + 1] != u'0';
        if (isLastDigit)
            rest = *--next;
        text[i] = QChar(u'0' + rest % 10);
        rest /= 10;
    }
    return text;
}

QDateTime toDateTime(const Moment &m)
{
    const QDate date(m.year, m.month, m.day);
    const QTime time(m.hour, m.minute, m.second, m.millisecond);
    return date.isValid() && time.isValid() ? platform::localTime(date, time) : QDateTime();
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
    return printMoment("00.00.0000 00:00:00.000"_L1, {d.day(), d.month(), d.year(), t.hour(), t.minute(), t.second(), t.msec()});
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
    return printMoment("0000-00-00T00:00:00.000Z"_L1, {d.year(), d.month(), d.day(), t.hour(), t.minute(), t.second(), t.msec()});
}

QDateTime fromStampTime(const QString &text)
{
    Moment m;
    const int read = std::sscanf(text.toLatin1(), "%4d-%2d-%2dT%2d:%2d:%2d.%3d", &m.year, &m.month, &m.day, &m.hour, &m.minute,
                                 &m.second, &m.millisecond);
    return read >= 6 ? toDateTime(m) : QDateTime();
}

} // namespace ZECore
