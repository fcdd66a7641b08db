#pragma once

#include "corekit/log/log_message.h"

#include <QString>

#include <memory>

namespace ZECore {

class IJT;
class Flow;

enum class LogWeight { Note, Decisive }; // Decisive: this record tells why the job ended as it did

// The log of one job, of one element or of the process. Any thread; logging never waits for a disk unless the user
// asked for that.
class ILogInterface : public std::enable_shared_from_this<ILogInterface>
{
public:
    virtual ~ILogInterface() = default;
    void log(LogType, const QString &text, LogWeight = LogWeight::Note);
    void log(LogType, const QString &text, const QString &argument, LogWeight = LogWeight::Note);
    void log(const LogMessage &, LogWeight = LogWeight::Note); // module, flow, element and job are filled in where empty
    virtual QString moduleName() const = 0;
    virtual QString jobName() const = 0;
    virtual LogMessage lastRecord() const = 0;               // latest decisive record, else the latest error, else empty
    virtual void attach(std::shared_ptr<ILogInterface>) = 0; // records also go there

protected:
    virtual void write(const LogMessage &, LogWeight) = 0;
};

// The process-wide log; carries no job.
struct Logging
{
    static ILogInterface &instance();
};

} // namespace ZECore
