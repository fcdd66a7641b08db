#pragma once

#include <atomic>

// The end of the time that a call may take. Any thread.
class TimeoutController
{
public:
    void initTimeOut(int seconds);
    bool isTimeOver() const;
    int getSecondsLeft() const; // 86400 when none was set

private:
    std::atomic<long long> m_end{0}; // milliseconds of the steady clock
};
