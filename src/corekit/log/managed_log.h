#pragma once

#include "corekit/log/log_interface.h"

#include <QSet>

#include <mutex>
#include <vector>

namespace ZECore {

// A log whose records go to the log manager.
class ManagedLog final : public ILogInterface
{
public:
    // The defaults fill the empty fields of each record. For a job that is tried again, the log of its last try comes along:
    // until there is news, what that has told becomes debug messages.
    explicit ManagedLog(const LogMessage &defaults, const ILogInterface *lastTry = nullptr);

    QString moduleName() const override;
    LogMessage lastRecord() const override;
    void attach(std::shared_ptr<ILogInterface>) override;

protected:
    void write(const LogMessage &, LogWeight) override;

private:
    LogMessage completed(const LogMessage &) const;
    bool isNews(const LogMessage &);
    void remember(const LogMessage &, LogWeight);

    const LogMessage m_defaults;
    mutable std::mutex m_mutex;
    LogMessage m_lastDecisive;
    LogMessage m_lastError;
    std::vector<std::shared_ptr<ILogInterface>> m_attached;

    // Checksums of what has been told about a job, now and at its last try. The latter is empty once there is news.
    QSet<size_t> m_told;
    QSet<size_t> m_toldBefore;
};

} // namespace ZECore
