#pragma once

#include <chrono>
#include <optional>

// Adds up the time between starts and stops. Setting the computer's clock does not disturb it.
class GStopwatch
{
public:
    // Begins again at zero.
    void Start()
    {
        Reset();
        Resume();
    }

    // Goes on counting from where it was stopped.
    void Resume()
    {
        if (!runningSince_)
            runningSince_ = Clock::now();
    }

    void Stop()
    {
        counted_ = Elapsed();
        runningSince_.reset();
    }

    // Stops at zero.
    void Reset() { *this = {}; }

    // Returns the seconds counted.
    double Elapsed() const
    {
        if (!runningSince_)
            return counted_;
        return counted_ + std::chrono::duration<double>(Clock::now() - *runningSince_).count();
    }

private:
    using Clock = std::chrono::steady_clock;

    std::optional<Clock::time_point> runningSince_;
    double counted_ = 0;
};
