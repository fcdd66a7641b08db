#include "corekit/log/managed_log.h"

#include "corekit/log/log_manager.h"

namespace ZECore {

ManagedLog::ManagedLog(const LogMessage &values) : defaults(values) {}

QString ManagedLog::moduleName() const
{
    return defaults.module;
}

QString ManagedLog::jobName() const
{
    return defaults.file;
}

LogMessage ManagedLog::lastRecord() const
{
    const std::lock_guard lock(mutex);
    return lastDecisive.type != LogType::None ? lastDecisive : lastError;
}

void ManagedLog::attach(std::shared_ptr<ILogInterface> other)
{
    const std::lock_guard lock(mutex);
    attached.push_back(std::move(other));
}

void ManagedLog::write(const LogMessage &message, LogWeight weight)
{
    const LogMessage record = completed(message);
    LogManager::instance().add(record);
    remember(record, weight);
}

LogMessage ManagedLog::completed(const LogMessage &message) const
{
    LogMessage record = message;
    for (const auto field : {&LogMessage::module, &LogMessage::ticket, &LogMessage::flow, &LogMessage::element, &LogMessage::user,
                             &LogMessage::folder, &LogMessage::file}) {
        if ((record.*field).isEmpty())
            record.*field = defaults.*field;
    }
    return record;
}

void ManagedLog::remember(const LogMessage &record, LogWeight weight)
{
    std::vector<std::shared_ptr<ILogInterface>> others;
    {
        const std::lock_guard lock(mutex);
        if (weight == LogWeight::Decisive)
            lastDecisive = record;
        if (record.type == LogType::Error)
            lastError = record;
        others = attached;
    }
    for (const auto &other : others) {
        // The log manager has the record already.
        if (auto *managed = dynamic_cast<ManagedLog *>(other.get()))
            managed->remember(record, weight);
        else
            other->log(record, weight);
    }
}

} // namespace ZECore
