#pragma once

#include <chrono>

class GStopwatch
{
public:
    void Start()
    {
        elapsed_ = {};
        Resume();
    }
    void Stop()
    {
        elapsed_ = Elapsed();
        running_ = false;
    }
    void Resume()
    {
        if (!running_)
            begin_ = Clock::now();
        running_ = true;
    }
    std::chrono::nanoseconds Elapsed() const { return running_ ? elapsed_ + (Clock::now() - begin_) : elapsed_; }

private:
    using Clock = std::chrono::steady_clock;
    Clock::time_point begin_;
    std::chrono::nanoseconds elapsed_{};
    bool running_ = false;
};
