#pragma once

#include "corekit/base/lease.h"
#include "corekit/base/timer_thread.h"
#include "server/tools/built_in_tool.h"

#include <QString>

#include <map>
#include <memory>
#include <mutex>

class BinContents;

// The bins of all active flows, with one timer. Any thread.
class RecycleBins
{
public:
    RecycleBins();

    // The bin accepts jobs and applies its limits while the lease is held.
    ZECore::Lease open(const QString &flowId, const QString &elementId);

    ZECore::JobResult acceptJob(ZECore::JobRun &);

private:
    void startTimer();
    void clean();

    std::mutex m_mutex;

    // The keys are made of flow id and element id.
    std::map<QString, std::shared_ptr<BinContents>> m_bins;

    ZECore::TimerThread m_timer;
};

// Hands a job to its bin.
class ActionRecycle : public BuiltInTool
{
public:
    explicit ActionRecycle(RecycleBins &);

    bool readsJob(const ZECore::FlowObject &) const override { return false; }

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override;

private:
    RecycleBins &m_bins;
};
