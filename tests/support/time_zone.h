#pragma once

#include <QByteArray>

#include <ctime>

// One west of Greenwich, and one east of it that is no whole number of hours away.
inline constexpr const char *distantZones[] = {"America/New_York", "Asia/Kolkata"};

// Puts this process, and those that it starts, into a time zone for as long as it lives.
class InTimeZone
{
public:
    explicit InTimeZone(const char *zone)
    {
        qputenv("TZ", zone);
        tzset();
    }
    ~InTimeZone()
    {
        if (m_before.isNull())
            qunsetenv("TZ");
        else
            qputenv("TZ", m_before);
        tzset();
    }

private:
    const QByteArray m_before = qgetenv("TZ");
};
