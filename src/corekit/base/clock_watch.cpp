#include "corekit/base/clock_watch.h"

using namespace std::chrono;

namespace ZECore {

seconds ClockWatch::jump()
{
    constexpr auto noJump = 10s;
    const auto difference = system_clock::now().time_since_epoch() - steady_clock::now().time_since_epoch();
    const auto grown = difference - std::exchange(m_difference, difference).value_or(difference);
    return grown > noJump ? duration_cast<seconds>(grown) : 0s;
}

bool isFromUnsetClock(const QDateTime &time)
{
    constexpr int firstYearOfUse = 2026;
    return time.date().year() < firstYearOfUse && QDate::currentDate().year() >= firstYearOfUse;
}

} // namespace ZECore
