#include "server/elements/element_timer.h"

#include "corekit/flow/flow_manager.h"
#include "corekit/problems/in_hand.h"
#include "scripthost/base_entries_manager.h"
#include "server/elements/flow_element_adaptor.h"

using namespace ZECore;

namespace {

// Scripts see this interval until they have chosen one, or until the first tick is over.
constexpr auto notChosen = std::chrono::milliseconds(0);

constexpr auto standardInterval = std::chrono::seconds(300);
constexpr auto whileHeld = std::chrono::seconds(10);

} // namespace

FETimer::FETimer(const QString &flowId, const QString &elementId, FlowElementAdaptor &adaptor)
    : m_flowId(flowId), m_elementId(elementId), m_adaptor(adaptor),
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

// In line, it comes before the jobs that the element gets meanwhile. A suspect needs the place for trials only once it can begin.
void FETimer::tick(std::stop_token stop)
{
    const FlowPtr flow = IFlowManager::instance()->getFlow(m_flowId);
    const FlowObject element = flow ? flow->getFlowObject(m_elementId) : FlowObject();
    if (!flow || isHeld(element))
        return;
    Lease use = Capacity::instance().waitFor(m_adaptor.needs(element, nullptr), stop);
    if (!use)
        return;
    const Lease trial = InHand::waitForTrial(FlowElementAdaptor::keyOfTimer(m_flowId, m_elementId), stop);
    if (!trial && stop.stop_requested())
        return;
    if (!m_adaptor.runTimerFired(flow, m_elementId, std::move(use)))
        m_timer.stop();
}
