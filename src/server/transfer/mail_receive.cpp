#include "server/transfer/mail_receive.h"

#include "corekit/flow/flow.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/log/log_manager.h"
#include "env/xml_key.h"
#include "server/settings/ostrel_settings.h"
#include "server/tools/job_needs.h"

#include <algorithm>
#include <vector>

using namespace Qt::StringLiterals;
using namespace ZECore;

// How soon a mailbox is looked at when its element is released or its hours begin.
static constexpr std::chrono::milliseconds whileClosed = std::chrono::minutes(1);

static constexpr auto longestWaitForSlot = std::chrono::minutes(1);

MailReceive::MailReceive(const QString &flowId, const QString &elementId, std::chrono::minutes interval,
                         const OstrelSettings &settings, SilentSites &silentSites, std::shared_ptr<LeaveOriginalsList> originals,
                         const TimeWindow &window)
    : m_flowId(flowId), m_elementId(elementId),
      m_interval(std::max<std::chrono::milliseconds>(interval, std::chrono::seconds(1))), m_settings(settings),
      m_silentSites(silentSites), m_originals(std::move(originals)), m_window(window),
      m_timer(m_interval, [this](std::stop_token stop) { poll(stop); })
{
}

void MailReceive::start()
{
    m_timer.start();
}
void MailReceive::stop()
{
    m_timer.stop();
}
bool MailReceive::hasStopped() const
{
    return !m_timer.isRunning();
}
void MailReceive::wakeNow()
{
    m_timer.wake();
}

void MailReceive::poll(std::stop_token stop)
{
    const FlowPtr flow = IFlowManager::instance()->getFlow(m_flowId);
    const FlowObject element = flow ? flow->getFlowObject(m_elementId) : FlowObject();
    const bool mayBegin =
        !element.isNull() && element.hasNonHoldOutgoingConnection() && m_window.accordWithTime(QDateTime::currentDateTime());
    if (!mayBegin)
        return m_timer.setInterval(std::min(m_interval, whileClosed));
    // In line, or a queue of uploads would take each slot that gets free. The number of slots may change meanwhile. Whoever waits
    // for a server must not keep a place from other mails, nor who waits for these a slot from files.
    const auto values = m_settings.values();
    const auto until = Capacity::Clock::now() + longestWaitForSlot;
    const Needs needs = placesForMail(*values, element.getFieldAsString(XMLKey::POP3SERVER))
                        << slotFor(TaskCategory::FileTransfer, *values);
    std::vector<Lease> places;
    const bool mayPoll = std::ranges::all_of(
        needs, [&](const Need &need) { return bool(places.emplace_back(Capacity::instance().waitFor({need}, stop, until))); });
    m_timer.setInterval(mayPoll ? m_interval : std::chrono::milliseconds(0));
    if (!mayPoll)
        return;
    const auto log = LogManager::instance().createLogInterface(u"Mail receive"_s, flow->getFlowName(), element.getName());
    MailPoll(element, *m_settings.values(), m_silentSites, m_originals, m_unreadableMails, *log, stop).run();
}
