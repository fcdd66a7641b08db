/*
 * Moves jobs into the backing folders of recycle bins and has a timer apply the bins' limits.
 * open() enters a bin in the map under its element's unique id, and the end of the lease takes it
 * out; acceptJob() and clean() find their bins there. Both copy the shared pointer under the lock
 * and work on the bin without it, so disk work does not block the map, and a bin in use outlives
 * its lease.
 */
#include "server/tools/recycle_bin.h"

#include "corekit/flow/flow_manager.h"
#include "corekit/log/log_manager.h"
#include "server/tools/bin_contents.h"
#include "server/tools/move_failure.h"

#include <QFileInfo>

#include <system_error>

using namespace Qt::StringLiterals;
using namespace ZECore;

// The timer is the last member, so the map and the mutex that clean() uses are built before it and
// destroyed after it.
RecycleBins::RecycleBins() : m_timer(std::chrono::minutes(1), [this](std::stop_token) { clean(); }) {}

Lease RecycleBins::open(const QString &flowId, const QString &elementId)
{
    const FlowPtr flow = IFlowManager::instance()->getFlow(flowId);
    // An unknown flow gives an empty lease, and no bin is entered.
    if (!flow)
        return {};
    const FlowObject element = flow->getFlowObject(elementId);
    const auto log = LogManager::instance().createLogInterface(u"Recycle bin"_s, flow->getFlowName(), element.getName());
    const auto bin = std::make_shared<BinContents>(element, log);
    const QString key = element.getUniqueId();
    {
        const std::lock_guard lock(m_mutex);
        m_bins.insert_or_assign(key, bin);
    }
    startTimer();
    m_timer.wake();
    return Lease([this, key] {
        const std::lock_guard lock(m_mutex);
        m_bins.erase(key);
        if (m_bins.empty())
            m_timer.stop();
    });
}

// When the system has no thread to spare, the next job tries again.
void RecycleBins::startTimer()
{
    try {
        m_timer.start();
    } catch (const std::system_error &) {
        log_debug(u"The system allows no further threads"_s, "RecycleBins::startTimer");
    }
}

void RecycleBins::clean()
{
    std::vector<std::shared_ptr<BinContents>> bins;
    {
        const std::lock_guard lock(m_mutex);
        for (const auto &bin : m_bins)
            bins.push_back(bin.second);
    }
    for (const auto &bin : bins)
        bin->applyLimits();
}

JobResult RecycleBins::acceptJob(JobRun &run)
{
    std::shared_ptr<BinContents> bin;
    {
        const std::lock_guard lock(m_mutex);
        const auto found = m_bins.find(run.element().getUniqueId());
        // Without an open bin the job is suspended, not discarded.
        if (found == m_bins.end()) {
            log_debug(u"Can not find recycle bin"_s, "RecycleBins::acceptJob");
            return JobResult::Suspend;
        }
        bin = found->second;
    }
    startTimer();
    JobStep step = run.step();
    IJT &ticket = step.putJob(run.jobPath(), bin->folder());
    ticket.setState(IJTState::New);
    ticket.setLeftFlow(true);
    // Before the commit, so that the bin has heard of the job when its file appears in the folder;
    // addArrived() follows with the name from the committed ticket.
    bin->expect(ticket, run.jobPath());
    if (!step.commit(run.log()))
        return explainFailedMove(run, step, bin->folder());
    const QFileInfo job(step.tickets().first().getActiveFileName());
    LogMessage record{LogType::Info, u"Job '%4' was moved to the recycle bin's backing folder"_s};
    record.file = job.fileName();
    record.folder = job.path();
    run.log().log(record);
    bin->addArrived(job.fileName());
    return JobResult::Finalize;
}

ActionRecycle::ActionRecycle(RecycleBins &bins) : BuiltInTool("RecycleBin", "Recycle bin", TaskCategory::Internal), m_bins(bins)
{
}

JobResult ActionRecycle::executeJobImpl(JobRun &run)
{
    run.log().log(LogType::Progress, u"Moving job into recycle bin..."_s);
    return m_bins.acceptJob(run);
}
