/*
 * Turns a number of seconds into a deadline on the steady clock, which a change of the system time
 * doesn't move.
 */
#include "supportkit/environment/timeout_controller.h"

#include <algorithm>
#include <chrono>

namespace {

constexpr int secondsWithoutTimeOut = 24 * 60 * 60;

long long steadyMilliseconds()
{
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

} // namespace

void TimeoutController::initTimeOut(int seconds)
{
    m_end = steadyMilliseconds() + 1000LL * seconds;
}

bool TimeoutController::isTimeOver() const
{
    return m_end != 0 && steadyMilliseconds() >= m_end;
}

int TimeoutController::getSecondsLeft() const
{
    // Rounds down: 1999 milliseconds left give 1, and a deadline that has passed gives 0, not a
    // negative number.
    return m_end == 0 ? secondsWithoutTimeOut : int(std::max(0LL, m_end - steadyMilliseconds()) / 1000);
}
