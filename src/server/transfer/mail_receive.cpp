#include "server/transfer/mail_receive.h"

#include "corekit/flow/flow.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/log/log_manager.h"
#include "server/settings/ostrel_settings.h"
#include "server/tools/task_slots.h"
#include "server/transfer/mail_poll.h"

using namespace ZECore;

MailReceive::MailReceive(const QString &flowId, const QString &elementId, std::chrono::minutes interval,
                         const OstrelSettings &settings, TaskSlots &taskSlots, std::shared_ptr<LeaveOriginalsList> originals,
                         const TimeWindow &window)
    : flowId_(flowId), elementId_(elementId), interval_(std::max<std::chrono::milliseconds>(interval, std::chrono::seconds(1))),
      settings_(settings), slots_(taskSlots), originals_(std::move(originals)), window_(window),
      timer_(interval_, [this](std::stop_token stop) { poll(stop); })
{
}

void MailReceive::start()
{
    timer_.start();
}
void MailReceive::stop()
{
    timer_.stop();
}
bool MailReceive::hasStopped() const
{
    return !timer_.isRunning();
}
void MailReceive::wakeNow()
{
    timer_.wake();
}

void MailReceive::poll(std::stop_token stop)
{
    const FlowPtr flow = IFlowManager::instance()->getFlow(flowId_);
    const FlowObject element = flow ? flow->getFlowObject(elementId_) : FlowObject();
    const bool mayBegin =
        !element.isNull() && element.hasNonHoldOutgoingConnection() && window_.accordWithTime(QDateTime::currentDateTime());
    const Lease slot = mayBegin ? slots_.acquire(TaskCategory::FileTransfer) : Lease();
    timer_.setInterval(slot ? interval_ : std::min<std::chrono::milliseconds>(interval_, std::chrono::minutes(1)));
    if (!slot)
        return;
    const auto log = LogManager::instance().createLogInterface(QStringLiteral("Mail receive"), flow->getFlowName(),
                                                               element.getName(), flowId_, elementId_);
    MailPoll(element, *settings_.values(), originals_, *log, stop).run();
}
