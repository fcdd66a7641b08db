#pragma once

namespace ZECore {

// What an active flow starts and stops.
class Runnable
{
public:
    virtual ~Runnable() = default;
    virtual void start() = 0;

    // Only asks it to stop: a call may hang in a dead share or in foreign code.
    virtual void stop() = 0;

    // True when nothing of it runs any more, and nothing more will come from it.
    virtual bool hasStopped() const = 0;

    // True for the timer of an element, which starts only when its flow counts as running.
    virtual bool isTimer() const { return false; }
};

} // namespace ZECore
