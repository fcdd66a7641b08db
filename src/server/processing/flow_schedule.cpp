#include "server/processing/flow_schedule.h"

#include "corekit/files/file_handler.h"
#include "corekit/log/log_interface.h"
#include "env/env_manager.h"
#include "platform/settings_store.h"
#include "server/settings/ostrel_settings.h"

#include <QSettings>

using namespace ZECore;

namespace {

using namespace std::chrono_literals;

const QString toReactivate = QStringLiteral("FlowsToReactivate"), toSkip = QStringLiteral("FlowsToSkip");

void reportFlow(LogType type, const char *text, const QString &argument, const QString &flowName = {})
{
    LogMessage record{type, QLatin1String(text), argument};
    record.flow = flowName;
    Logging::instance().log(record);
}

std::unique_ptr<QSettings> memory()
{
    return platform::openSettings(platform::SettingsScope::User, EnvManager::serverId());
}

} // namespace

FlowSchedule::FlowSchedule(FlowRegistry &flows, FlowProcessor &processor, IJTQueue &queue, Dispatcher &dispatcher,
                           const OstrelSettings &settings)
    : flows_(flows), processor_(processor), queue_(queue), dispatcher_(dispatcher), settings_(settings)
{
}

void FlowSchedule::setWakeUp(std::function<void()> wakeUp)
{
    wakeUp_ = std::move(wakeUp);
}

bool FlowSchedule::hasGlobalProblemFolder(const Flow &flow)
{
    for (const FlowObject &element : flow.getFlowObjects(ElementType::ProblemFilesFolder))
        if (element.getFieldAsString(QStringLiteral("ProblemFilesFolderScope")) == u"All flows")
            return true;
    return false;
}

bool FlowSchedule::activeWithGlobalFolder(const QString &exceptId) const
{
    for (const QString &id : flows_.getFlowIdList()) {
        const FlowPtr flow = flows_.getFlow(id);
        if (id != exceptId && flow && flows_.getFlowState(id) != FlowState::Ready && hasGlobalProblemFolder(*flow))
            return true;
    }
    return false;
}

bool FlowSchedule::mayStart(const Flow &flow) const
{
    const QString name = flow.getFlowName();
    if (refuses_ || flows_.getFlowState(flow.getId()) != FlowState::Ready) {
        reportFlow(LogType::Error, "Flow '%1' is not ready for activation", name, name);
        return false;
    }
    const auto space = FileHandler::getFreeSpace(settings_.values()->root);
    if (space && *space < quint64(settings_.values()->stopBelowMB) << 20) {
        reportFlow(LogType::Error, "There is not enough free disk space", {}, name);
        return false;
    }
    if (hasGlobalProblemFolder(flow) && activeWithGlobalFolder(flow.getId())) {
        reportFlow(LogType::Error, "Another flow with a global problem jobs folder is already active", {}, name);
        return false;
    }
    return true;
}

void FlowSchedule::setFlowStarts(std::function<void(const QString &flowId)> flowStarts)
{
    flowStarts_ = std::move(flowStarts);
}

bool FlowSchedule::startFlowById(const QString &id)
{
    const FlowPtr flow = flows_.getFlow(id);
    if (!flow) {
        reportFlow(LogType::Error, "Flow with internal ID = %1 is not loaded", id);
        return false;
    }
    if (!mayStart(*flow) || !flows_.changeState(id, FlowState::Ready, FlowState::Starting)) {
        reportFlow(LogType::Error, "Flow '%1' can't be activated", flow->getFlowName(), flow->getFlowName());
        return false;
    }
    if (flowStarts_)
        flowStarts_(id);
    {
        const std::lock_guard lock(mutex_);
        starting_ << id;
        recalled_.removeOne(id);
    }
    remember();
    if (wakeUp_)
        wakeUp_();
    return true;
}

bool FlowSchedule::stopFlowById(const QString &id)
{
    const FlowPtr flow = flows_.getFlow(id);
    if (!flow) {
        reportFlow(LogType::Error, "Flow with internal ID = %1 is not loaded", id);
        return false;
    }
    const QString name = flow->getFlowName();
    {
        const std::lock_guard lock(mutex_);
        recalled_.removeOne(id);
    }
    if (!flows_.changeState(id, FlowState::Running, FlowState::Stopping)) {
        reportFlow(LogType::Error, "Flow '%1' is not active", name, name);
        reportFlow(LogType::Error, "Flow '%1' can't be deactivated", name, name);
        return false;
    }
    {
        const std::lock_guard lock(mutex_);
        stopping_.insert(id, false);
    }
    remember();
    if (wakeUp_)
        wakeUp_();
    return true;
}

bool FlowSchedule::stopAllFlows(QStringList &stillRunning)
{
    stillRunning.clear();
    for (const QString &id : flows_.getFlowIdList()) {
        const FlowState state = flows_.getFlowState(id);
        if (state == FlowState::Running)
            stopFlowById(id);
        if (state != FlowState::Ready && state != FlowState::CheckedOut)
            stillRunning << id;
    }
    return stillRunning.isEmpty();
}

bool FlowSchedule::hasWork() const
{
    const std::lock_guard lock(mutex_);
    return !starting_.isEmpty() || !stopping_.isEmpty();
}

void FlowSchedule::processScheduledFlows()
{
    QStringList starting, stopping;
    {
        const std::lock_guard lock(mutex_);
        starting = std::exchange(starting_, {});
        stopping = stopping_.keys();
    }
    for (const QString &id : std::as_const(starting))
        carryOutStart(id);
    for (const QString &id : std::as_const(stopping))
        carryOutStop(id);
}

void FlowSchedule::carryOutStart(const QString &id)
{
    if (flows_.isReserved(id)) { // a submission is just ending
        const std::lock_guard lock(mutex_);
        starting_ << id;
        return;
    }
    const FlowPtr flow = flows_.getFlow(id);
    if (!flow)
        return;
    const bool running = processor_.process(flow);
    (void)flows_.changeState(id, FlowState::Starting, running ? FlowState::Running : FlowState::Ready);
    reportFlow(running ? LogType::Info : LogType::Error, running ? "Flow '%1' was activated" : "Flow '%1' can't be activated",
               flow->getFlowName(), flow->getFlowName());
    remember();
}

void FlowSchedule::carryOutStop(const QString &id)
{
    const FlowPtr flow = flows_.getFlow(id);
    const QString name = flow ? flow->getFlowName() : QString();
    bool told;
    {
        const std::lock_guard lock(mutex_);
        told = std::exchange(stopping_[id], true);
    }
    if (!told) {
        if (!processor_.deactivateFlow(id))
            reportFlow(LogType::Error, "Flow '%1' can't be deactivated", name, name);
        dispatcher_.stopTransfers(id);
    }
    if (queue_.containsActiveIJTs(id) || !processor_.hasStopped(id)) {
        const std::lock_guard lock(mutex_);
        if (queue_.containsActiveIJTs(id) && !std::exchange(waitingIsReported_, true))
            reportFlow(LogType::Warning,
                       "Some jobs are being processed in the flow '%1'; the flow will be stopped as soon as they completed", name,
                       name);
        return;
    }
    processor_.deleteFlow(id);
    {
        const std::lock_guard lock(mutex_);
        stopping_.remove(id);
        waitingIsReported_ = false;
    }
    reportFlow(LogType::Info, "Flow '%1' was deactivated", name, name);
    (void)flows_.changeState(id, FlowState::Stopping, FlowState::Ready);
    remember();
}

void FlowSchedule::refuseStarts()
{
    refuses_ = true;
}

void FlowSchedule::startRemembering()
{
    remembers_ = true;
    remember();
}

// A server killed while it reactivates forgets none.
void FlowSchedule::remember() const
{
    if (!remembers_ || refuses_)
        return;
    QStringList active;
    for (const QString &id : flows_.getFlowIdList()) {
        const FlowState state = flows_.getFlowState(id);
        if (state == FlowState::Starting || state == FlowState::Running)
            active << id;
    }
    active += recalledFlows();
    const auto settings = memory();
    settings->setValue(toReactivate, active.join(u';'));
    settings->setValue(toSkip, QString());
}

void FlowSchedule::rememberToSkip(const QStringList &ids) const
{
    memory()->setValue(toSkip, ids.join(u';'));
}

void FlowSchedule::recallFlows(bool lastRunWasKilled)
{
    if (!settings_.values()->reactivateFlows)
        return;
    const auto settings = memory();
    const QStringList heldUpTheStop = settings->value(toSkip).toString().split(u';', Qt::SkipEmptyParts);
    for (const QString &id : settings->value(toReactivate).toString().split(u';', Qt::SkipEmptyParts)) {
        const FlowPtr flow = flows_.getFlow(id);
        if (!flow) {
            reportFlow(LogType::Warning, "Flow %1 is not automatically reactivated since it is no longer registered", id);
        } else if (lastRunWasKilled && heldUpTheStop.contains(id)) {
            reportFlow(LogType::Warning, "Flow %1 is not automatically reactivated since the server was terminated unexpectedly",
                       flow->getFlowName(), flow->getFlowName());
        } else {
            const std::lock_guard lock(mutex_);
            recalled_ << id;
        }
    }
}

void FlowSchedule::reactivateFlows(const Check &check)
{
    for (const QString &id : recalledFlows()) {
        const FlowPtr flow = flows_.getFlow(id);
        const Readiness readiness = flow ? check(*flow) : Readiness::Invalid;
        if (readiness == Readiness::Later && !std::exchange(isToldToWait_[id], true))
            reportFlow(LogType::Info, "Flow %1 will be reactivated as soon as its folders and applications can be reached",
                       flow->getFlowName(), flow->getFlowName());
        if (readiness == Readiness::Later || refuses_)
            continue;
        if (flow && readiness == Readiness::Invalid)
            reportFlow(LogType::Warning, "Flow %1 is not automatically reactivated since it is invalid", flow->getFlowName(),
                       flow->getFlowName());
        if (readiness == Readiness::Ready && flows_.getFlowState(id) == FlowState::Ready && startFlowById(id))
            continue;
        const std::lock_guard lock(mutex_);
        recalled_.removeOne(id);
    }
}

QStringList FlowSchedule::recalledFlows() const
{
    const std::lock_guard lock(mutex_);
    return recalled_;
}
