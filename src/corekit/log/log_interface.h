#pragma once

#include "corekit/log/log_message.h"

#include <QString>

#include <memory>

namespace ZECore {

class IJT;
class Flow;

// A decisive record tells why the job ended as it did.
enum class LogWeight { Note, Decisive };

// The log of one job, of one element or of the process. Any thread; logging never waits for a disk unless the user
// asked for that.
class ILogInterface : public std::enable_shared_from_this<ILogInterface>
{
public:
    virtual ~ILogInterface() = default;
    void log(LogType, const QString &text, LogWeight = LogWeight::Note);
    void log(LogType, const QString &text, const QString &argument, LogWeight = LogWeight::Note);

    // Module, flow, element and job are filled in where they are empty.
    void log(const LogMessage &, LogWeight = LogWeight::Note);

    virtual QString moduleName() const = 0;

    // The latest decisive record, else the latest error, else an empty message.
    virtual LogMessage lastRecord() const = 0;

    // From now on, records also go to the other log.
    virtual void attach(std::shared_ptr<ILogInterface>) = 0;

protected:
    virtual void write(const LogMessage &, LogWeight) = 0;
};

// The process-wide log; carries no job.
struct Logging
{
    static ILogInterface &instance();
};

} // namespace ZECore
