#pragma once

#include "corekit/log/log_interface.h"

#include <mutex>
#include <vector>

namespace ZECore {

// A log whose records go to the log manager.
class ManagedLog final : public ILogInterface
{
public:
    // The defaults fill the empty fields of each record.
    explicit ManagedLog(const LogMessage &defaults);

    QString moduleName() const override;
    LogMessage lastRecord() const override;
    void attach(std::shared_ptr<ILogInterface>) override;

protected:
    void write(const LogMessage &, LogWeight) override;

private:
    LogMessage completed(const LogMessage &) const;
    void remember(const LogMessage &, LogWeight);

    const LogMessage m_defaults;
    mutable std::mutex m_mutex;
    LogMessage m_lastDecisive;
    LogMessage m_lastError;
    std::vector<std::shared_ptr<ILogInterface>> m_attached;
};

} // namespace ZECore
