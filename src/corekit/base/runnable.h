#pragma once

namespace ZECore {

enum class RunnableType {
    Upload = 0,
    MailReceive = 1,
    ElementTimer = 2,
    FtpFolder = 4,
    ApplicationInput = 5,
    WatchFolder = 6,
    RecycleBin = 9,
    SubmitHierarchy = 10,
    ProblemFolder = 11
};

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

    virtual RunnableType getType() const = 0;
};

} // namespace ZECore
