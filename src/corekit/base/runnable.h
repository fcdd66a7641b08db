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
    virtual void stop() = 0;             // only asks: a call may hang in a dead share or in foreign code
    virtual bool hasStopped() const = 0; // nothing of it runs any more, nothing more comes from it
    virtual RunnableType getType() const = 0;
};

} // namespace ZECore
