#pragma once

#include <atomic>

// The end of the time that a call may take. Any thread.
class TimeoutController
{
public:
    void initTimeOut(int seconds);
    bool isTimeOver() const;

    // Returns a whole day when no time-out was set.
    int getSecondsLeft() const;

private:
    // The deadline in milliseconds of the steady clock; 0 for none.
    std::atomic<long long> m_end{0};
};
