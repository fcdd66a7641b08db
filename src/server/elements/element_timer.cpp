#include "server/elements/element_timer.h"

#include "corekit/flow/flow_manager.h"
#include "scripthost/base_entries_manager.h"
#include "server/elements/flow_element_adaptor.h"
#include "server/tools/task_slots.h"

#include <condition_variable>

using namespace ZECore;

namespace {

// Scripts see this interval until they have chosen one, or until the first tick is over.
constexpr auto notChosen = std::chrono::milliseconds(0);

constexpr auto standardInterval = std::chrono::seconds(300);
constexpr auto whileHeld = std::chrono::seconds(10);
constexpr auto askAgainAfter = std::chrono::milliseconds(500);

// Retries until it gets the lease. The lease is empty when a stop was requested first.
template<class Acquire>
Lease waitForLease(std::stop_token stop, Acquire acquire)
{
    std::mutex mutex;
    std::condition_variable_any neverNotified;
    Lease lease = acquire();
    while (!lease && !stop.stop_requested()) {
        std::unique_lock lock(mutex);
        neverNotified.wait_for(lock, stop, askAgainAfter, [] { return false; });
        lease = acquire();
    }
    return lease;
}

} // namespace

FETimer::FETimer(const QString &flowId, const QString &elementId, FlowElementAdaptor &adaptor, ExecutionGroupCounter &groups)
    : m_flowId(flowId), m_elementId(elementId), m_adaptor(adaptor), m_groups(groups),
      m_timer(notChosen, [this](std::stop_token stop) { fire(stop); }),
      m_registration(BaseEntriesManager::instanceSE()->registerTimer(flowId, elementId, m_timer))
{
}

// A script that has not chosen its interval yet runs soon after its element is released.
bool FETimer::isHeld(const FlowObject &element)
{
    const bool isHeld = !element.acceptFile();
    const auto interval = m_timer.interval();
    if (isHeld && (interval == notChosen || interval == standardInterval)) {
        m_timer.setInterval(whileHeld);
        m_isIntervalShortened = true;
    } else if (!isHeld && std::exchange(m_isIntervalShortened, false)) {
        m_timer.setInterval(notChosen);
    }
    return isHeld;
}

// The first tick is the script's chance to choose an interval of its own.
void FETimer::fire(std::stop_token stop)
{
    tick(stop);
    if (m_timer.interval() <= notChosen)
        m_timer.setInterval(standardInterval);
}

void FETimer::tick(std::stop_token stop)
{
    const FlowPtr flow = IFlowManager::instance()->getFlow(m_flowId);
    if (!flow || isHeld(flow->getFlowObject(m_elementId)))
        return;
    const Lease element = waitForLease(stop, [this] { return m_adaptor.acquirePlugin(m_flowId, m_elementId, nullptr); });
    const bool takesGroup = m_adaptor.getExecutionMode() == ExecutionMode::Serialized;
    const Lease group =
        takesGroup ? waitForLease(stop, [this] { return m_groups.acquire(m_adaptor.getExecutionGroup()); }) : Lease([] {});
    if (!element || !group || stop.stop_requested())
        return;
    if (!m_adaptor.runTimerFired(flow, m_elementId))
        m_timer.stop();
}
