#pragma once

#include "corekit/base/lease.h"
#include "corekit/base/timer_thread.h"
#include "server/tools/built_in_tool.h"

#include <QDateTime>
#include <QString>

#include <map>
#include <memory>
#include <mutex>

// The bins of all active flows, with one timer. A bin keeps jobs by number, then size, then age, and lives while its flow runs.
class RecycleBins
{
public:
    RecycleBins();
    ZECore::Lease open(const QString &flowId, const QString &elementId);
    ZECore::JobResult acceptJob(ZECore::JobRun &);

private:
    struct Bin;
    void clean();

    std::mutex m_mutex;
    std::map<QString, std::shared_ptr<Bin>> m_bins; // by flow and element
    ZECore::TimerThread m_timer;
};

// Hands a job to its bin.
class ActionRecycle : public BuiltInTool
{
public:
    explicit ActionRecycle(RecycleBins &);

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override;

private:
    RecycleBins &m_bins;
};
