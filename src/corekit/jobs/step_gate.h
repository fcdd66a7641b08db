#pragma once

#include <mutex>

namespace ZECore {

// Stands between a run's steps and its end: a closed run commits nothing, and a run does not end while it commits.
class StepGate
{
public:
    bool enter()
    {
        const std::lock_guard lock(mutex_);
        if (closed_ || inside_)
            return false;
        inside_ = true;
        return true;
    }

    void leave()
    {
        const std::lock_guard lock(mutex_);
        inside_ = false;
    }

    bool close() // false: closed already, or a step is under way
    {
        const std::lock_guard lock(mutex_);
        if (closed_ || inside_)
            return false;
        closed_ = true;
        return true;
    }

private:
    std::mutex mutex_;
    bool closed_ = false, inside_ = false;
};

} // namespace ZECore
