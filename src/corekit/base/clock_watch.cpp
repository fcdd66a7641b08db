#include "corekit/base/clock_watch.h"

using namespace std::chrono;

namespace ZECore {

nanoseconds ClockWatch::difference()
{
    return system_clock::now().time_since_epoch() - steady_clock::now().time_since_epoch();
}

seconds ClockWatch::jump()
{
    constexpr auto noJump = 10s;
    const auto present = difference();
    const auto grown = present - std::exchange(m_difference, present);
    return grown > noJump ? duration_cast<seconds>(grown) : 0s;
}

bool isFromUnsetClock(const QDateTime &time)
{
    constexpr int firstYearOfUse = 2026;
    return time.date().year() < firstYearOfUse && QDate::currentDate().year() >= firstYearOfUse;
}

} // namespace ZECore
