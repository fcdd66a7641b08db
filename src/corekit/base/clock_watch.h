#pragma once

#include <QDateTime>

#include <chrono>

namespace ZECore {

// Notices that the clock was set forward, or that the machine slept: what was noted before looks older then than it is. Its calls
// must not overlap.
class ClockWatch
{
public:
    // Tells by how much since the last call, and at first since this object was made. Zero for a few seconds.
    std::chrono::seconds jump();

private:
    // Between the clock and the time that the machine has run.
    static std::chrono::nanoseconds difference();

    std::chrono::nanoseconds m_difference = difference();
};

// True for a time that was noted before the clock was set. Without a battery, it starts in a year like 1970 or 2000.
bool isFromUnsetClock(const QDateTime &);

} // namespace ZECore
