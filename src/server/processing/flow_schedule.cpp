/*
 * Takes requests to start and stop flows from any thread, and leaves the work to whoever calls
 * processScheduledFlows(). A request changes the flow's state, notes its id in m_starting or
 * m_stopping and calls m_wakeUp; a stop may take several rounds until the last job has ended. The
 * ids of the active flows are also written to a settings file. After a restart, recallFlows()
 * reads them into m_recalled, and reactivateFlows() starts each one when its check allows it.
 * m_mutex guards the id lists, m_startMutex makes check and start one step, and m_memoryMutex
 * orders the writing.
 */
#include "server/processing/flow_schedule.h"

#include "corekit/base/in_parallel.h"
#include "corekit/files/file_handler.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/log/log_interface.h"
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/element_problems.h"
#include "env/env_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/files.h"
#include "platform/settings_store.h"
#include "server/flows/chosen_folders.h"
#include "server/settings/ostrel_settings.h"

#include <QSettings>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

using namespace std::chrono_literals;

// This is the key in the settings file, and also the one under which the warning about a lost list
// is kept, so that start() can withdraw it.
const QString toReactivate = u"FlowsToReactivate"_s;
const QString toSkip = u"FlowsToSkip"_s;
const QString notStartedText =
    u"Flow '%1' was active, but has not started again with the server; it stays off until you activate it"_s;
const QString lostListText = u"No flow has started with the server, since '%1' doesn't say any more which were active"_s;

void reportFlow(LogType type, const char *text, const QString &argument, const QString &flowName = {})
{
    LogMessage record{type, QLatin1String(text), argument};
    record.flow = flowName;
    Logging::instance().log(record);
}

std::unique_ptr<QSettings> openFlowMemory()
{
    return platform::openSettings(platform::SettingsScope::User, EnvManager::serverId());
}

QStringList flowsIn(const QSettings &memory, const QString &key)
{
    // A missing or empty value gives an empty list. Without SkipEmptyParts it would give one flow
    // with an empty id.
    return memory.value(key).toString().split(u';', Qt::SkipEmptyParts);
}

} // namespace

FlowSchedule::FlowSchedule(FlowRegistry &flows, FlowProcessor &processor, IJTQueue &queue, Dispatcher &dispatcher,
                           const OstrelSettings &settings)
    : m_flows(flows), m_processor(processor), m_queue(queue), m_dispatcher(dispatcher), m_settings(settings)
{
}

// This has to be set before the first start or stop, as calling an empty std::function throws. The
// same holds for setFlowStarts() and the first start.
void FlowSchedule::setWakeUp(std::function<void()> wakeUp)
{
    m_wakeUp = std::move(wakeUp);
}

bool FlowSchedule::hasGlobalProblemFolder(const Flow &flow)
{
    for (const FlowObject &element : flow.getFlowObjects(ElementType::ProblemFilesFolder))
        if (element.getFieldAsString(XMLKey::PROBLEMFILESFOLDERSCOPE) == XMLValues::GLOBAL)
            return true;
    return false;
}

bool FlowSchedule::activeWithGlobalFolder() const
{
    for (const QString &id : m_flows.getFlowIdList()) {
        const FlowPtr flow = m_flows.getFlow(id);
        // Whatever isn't Ready counts, so a flow that is still stopping keeps its claim on the
        // global folder. The flow that asks doesn't count itself, since mayStart() has already
        // found it to be Ready.
        if (flow && m_flows.getFlowState(id) != FlowState::Ready && hasGlobalProblemFolder(*flow))
            return true;
    }
    return false;
}

bool FlowSchedule::lacksInodes(const QString &folder)
{
    constexpr quint64 leastFree = 200;
    // An unknown number passes: value_or() gives 200, which isn't below 200. A known 199 counts as
    // a lack.
    return platform::freeInodes(folder).value_or(leastFree) < leastFree;
}

bool FlowSchedule::hasDiskSpace() const
{
    const auto values = m_settings.values();
    const auto space = FileHandler::getFreeSpace(values->root);
    // The shift by 20 turns megabytes into bytes: 500 becomes 524288000. When the free space can't
    // be found out, it counts as enough.
    return !lacksInodes(values->root) && (!space || *space >= quint64(values->stopBelowMB) << 20);
}

// Each refusal is logged with its reason, so callers that try again and again have to test for
// likely reasons first, as reactivateWhenReady() does with the disk space. For the answer to hold
// until the state changes, the caller must hold m_startMutex.
bool FlowSchedule::mayStart(const Flow &flow) const
{
    const QString name = flow.getFlowName();
    if (m_refuses || m_flows.getFlowState(flow.getId()) != FlowState::Ready) {
        reportFlow(LogType::Error, "Flow '%1' is not ready for activation", name, name);
        return false;
    }
    if (!hasDiskSpace()) {
        if (lacksInodes(m_settings.values()->root))
            reportFlow(LogType::Error, "The disk with the server's data takes hardly any more files", {}, name);
        else
            reportFlow(LogType::Error,
                       "There is not enough free disk space. The preference 'Stop processing if free disk space for application "
                       "data is less than, MB' asks for %1",
                       QString::number(m_settings.values()->stopBelowMB), name);
        return false;
    }
    if (hasGlobalProblemFolder(flow) && activeWithGlobalFolder()) {
        reportFlow(LogType::Error, "Another flow with a global problem jobs folder is already active", {}, name);
        return false;
    }
    return true;
}

// The flow was checked when it was submitted, but the server's data may have moved into one of its folders since.
bool FlowSchedule::mayUseItsFolders(const Flow &flow) const
{
    // All findings are reported, not just the first, so the user can mend them in one go.
    const QList<Finding> forbidden = findFoldersWithOurData(flow, *m_settings.values());
    for (const Finding &finding : forbidden) {
        const FlowObject element = flow.getFlowObject(finding.objectId);
        const LogMessage reason{.type = LogType::Error,
                                .text = u"Flow '%1' stays off because of folder '%2': "_s + finding.text,
                                .argument = flow.getFlowName(),
                                .flow = flow.getFlowName(),
                                .element = element.getName(),
                                .folder = element.getFolderPath()};
        AlertManager::instance().addTrouble(element.getId(), reason, flow.getId());
    }
    return forbidden.isEmpty();
}

void FlowSchedule::setFlowStarts(std::function<void(const QString &flowId)> flowStarts)
{
    m_flowStarts = std::move(flowStarts);
}

bool FlowSchedule::startFlowById(const QString &id)
{
    return start(id, false);
}

// Serves both a user's request and a reactivation. The latter gives way if the flow has left
// m_recalled meanwhile.
bool FlowSchedule::start(const QString &id, bool isReactivation)
{
    const FlowPtr flow = m_flows.getFlow(id);
    if (!flow) {
        reportFlow(LogType::Error, "Flow with internal ID = %1 is not loaded", id);
        return false;
    }
    // This runs before any lock is taken, so however long it takes, no other start waits for it.
    const bool hasFitFolders = mayUseItsFolders(*flow);
    // The checks and the change to Starting must be one step. Otherwise two flows with a global
    // problem folder could each find that no other is active, and both would start.
    std::unique_lock oneByOne(m_startMutex);
    const bool mayBegin = hasFitFolders && mayStart(*flow);
    // The state changes and the id leaves m_recalled under one lock. Between the two,
    // flowsToReactivate() could otherwise miss the flow or write a list without it.
    std::unique_lock lock(m_mutex);
    // Somebody has stopped or started the flow since its reactivation began. That is no error, so
    // it ends below without a message.
    const bool wasStopped = isReactivation && !m_recalled.contains(id);
    // changeState() comes last, so the state stays untouched when one of the other conditions
    // fails.
    const bool starts = mayBegin && !wasStopped && m_flows.changeState(id, FlowState::Ready, FlowState::Starting);
    if (starts && !m_recalled.removeOne(id))
        m_staysOff.removeOne(id);
    // Both locks must go before remember(), which takes m_mutex again by way of
    // flowsToReactivate().
    lock.unlock();
    oneByOne.unlock();
    if (wasStopped)
        return false;
    if (!starts) {
        reportFlow(LogType::Error, "Flow '%1' can't be activated", flow->getFlowName(), flow->getFlowName());
        return false;
    }
    ElementProblems::instance().remove({}, toReactivate);
    // This comes before the id is put into m_starting, so it has returned by the time another
    // thread can carry out the start.
    m_flowStarts(id);
    {
        const std::lock_guard lock(m_mutex);
        m_starting << id;
    }
    log_debug(u"Flow has been scheduled for starting: "_s + id, "FlowSchedule::startFlowById");
    remember();
    // The wake-up follows the entry in the list. The other way round, the woken thread could find
    // no work and sleep on.
    m_wakeUp();
    return true;
}

bool FlowSchedule::stopFlowById(const QString &id)
{
    const FlowPtr flow = m_flows.getFlow(id);
    if (!flow) {
        reportFlow(LogType::Error, "Flow with internal ID = %1 is not loaded", id);
        return false;
    }
    // A flow that merely waits for its reactivation, or has stayed off, needs no stop: it is
    // enough to forget it. The same goes for a paused one that is still stopping. If it is
    // running, the stop below follows.
    if (forgetRecalled(id)) {
        ElementProblems::instance().resetFlow(id);
        remember();
        const FlowState state = m_flows.getFlowState(id);
        if (state == FlowState::Ready || state == FlowState::Stopping)
            return true;
    }
    return scheduleStop(*flow);
}

bool FlowSchedule::scheduleStop(const Flow &flow)
{
    const QString id = flow.getId();
    const QString name = flow.getFlowName();
    // Only a running flow can be stopped. One that is still starting is refused here.
    if (!m_flows.changeState(id, FlowState::Running, FlowState::Stopping)) {
        reportFlow(LogType::Error, "Flow '%1' is not active", name, name);
        reportFlow(LogType::Error, "Flow '%1' can't be deactivated", name, name);
        return false;
    }
    {
        const std::lock_guard lock(m_mutex);
        // The value tells whether deactivateFlow() has been called; carryOutStop() sets it to true
        // in its first round.
        m_stopping.insert(id, false);
    }
    log_debug(u"Flow has been scheduled for stopping: "_s + id, "FlowSchedule::stopFlowById");
    remember();
    m_wakeUp();
    return true;
}

// Meant to be called until the list is empty. The state is read before the stop, so a flow that
// has just been told to stop is listed too. A starting one is listed but left alone, and a later
// call stops it once it runs.
QStringList FlowSchedule::stopAllFlows()
{
    QStringList stillRunning;
    for (const QString &id : m_flows.getFlowIdList()) {
        const FlowState state = m_flows.getFlowState(id);
        if (state == FlowState::Running)
            stopFlowById(id);
        if (state != FlowState::Ready && state != FlowState::CheckedOut)
            stillRunning << id;
    }
    return stillRunning;
}

void FlowSchedule::pauseAllFlows()
{
    for (const QString &id : m_flows.getFlowIdList()) {
        const FlowPtr flow = m_flows.getFlow(id);
        if (!flow || m_flows.getFlowState(id) != FlowState::Running)
            continue;
        // It is listed before it stops, so that a server that is killed now starts it again.
        std::unique_lock lock(m_mutex);
        m_recalled << id;
        // scheduleStop() takes the mutex itself, so it can't be held during the call.
        lock.unlock();
        if (scheduleStop(*flow))
            continue;
        lock.lock();
        // The flow was no longer running, so it wasn't paused and must not be started again on
        // that account.
        m_recalled.removeOne(id);
    }
}

bool FlowSchedule::hasWork() const
{
    const std::lock_guard lock(m_mutex);
    // A stopping flow stays in its list until its last job has ended, so this remains true and the
    // caller knows to look again.
    return !m_starting.isEmpty() || !m_stopping.isEmpty();
}

void FlowSchedule::processScheduledFlows()
{
    QStringList starting;
    QStringList stopping;
    {
        const std::lock_guard lock(m_mutex);
        // Starts are taken out of the list, as one round settles them, apart from those that
        // carryOutStart() puts back. Stops are only copied, because they may need further rounds.
        starting = std::exchange(m_starting, {});
        stopping = m_stopping.keys();
    }
    // Hundreds of thousands of waiting jobs take long to take up, and no other flow should wait for those.
    std::multimap<qsizetype, QString> byWaitingJobs;
    // The multimap sorts by the number of jobs and allows equal ones. Flows with 300000, 0 and 12
    // waiting jobs start in the order 0, 12, 300000.
    for (const QString &id : std::as_const(starting))
        byWaitingJobs.emplace(FileManager::instance().getJobIds(id).size(), id);
    for (const auto &[jobs, id] : byWaitingJobs)
        carryOutStart(id);
    for (const QString &id : std::as_const(stopping))
        carryOutStop(id);
    // The last attempt to write the list failed, so each round tries again.
    if (m_isForgotten)
        remember();
}

void FlowSchedule::carryOutStart(const QString &id)
{
    // A submission has not finished yet.
    if (m_flows.isReserved(id)) {
        const std::lock_guard lock(m_mutex);
        // The flow goes back into the list and is tried in the next round. Its state remains
        // Starting.
        m_starting << id;
        return;
    }
    const FlowPtr flow = m_flows.getFlow(id);
    if (!flow)
        return;
    const bool running = m_processor.process(flow);
    (void)m_flows.changeState(id, FlowState::Starting, running ? FlowState::Running : FlowState::Ready);
    // The timers start after the state has become Running, since scheduleStop() would refuse to
    // stop the flow before that.
    if (running)
        m_processor.startRunnables(id);
    const QString name = flow->getFlowName();
    if (running)
        reportFlow(LogType::Info, "Flow '%1' was activated", name, name);
    else
        reportFlow(LogType::Error, "Flow '%1' can't be activated", name, name);
    // If the start failed, the flow is Ready again and has to leave the stored list.
    remember();
}

void FlowSchedule::carryOutStop(const QString &id)
{
    const QString name = m_flows.getFlowName(id);
    bool wasDeactivated = false;
    {
        const std::lock_guard lock(m_mutex);
        // Marks the flow as deactivated and tells whether it was already, so that deactivateFlow()
        // is called in the first round only.
        wasDeactivated = std::exchange(m_stopping[id], true);
    }
    if (!wasDeactivated) {
        if (!m_processor.deactivateFlow(id))
            reportFlow(LogType::Error, "Flow '%1' can't be deactivated", name, name);
        log_debug(u"Flow IJT generation has been stopped. Waiting for all IJTProcessors: "_s + name,
                  "FlowSchedule::carryOutStop");
    }
    m_dispatcher.stopLongWork(id); // At each look: a run may have begun just before the flow's jobs left the queue.
    if (m_queue.containsActiveIJTs(id) || !m_processor.hasStopped(id)) {
        const std::lock_guard lock(m_mutex);
        // The queue is asked again because the flow may be waiting for a runnable rather than for
        // a job, and the text speaks of jobs. The flag keeps the warning from coming back at each
        // look.
        if (m_queue.containsActiveIJTs(id) && !std::exchange(m_waitingIsReported, true))
            reportFlow(LogType::Warning,
                       "Some jobs are being processed in the flow '%1'; the flow will be stopped as soon as they completed", name,
                       name);
        return;
    }
    // Only now has the last run ended, as deleteFlow() demands. When the state turns to Ready
    // below and a new start is admitted, the flow has already left the processor and m_stopping.
    m_processor.deleteFlow(id);
    {
        const std::lock_guard lock(m_mutex);
        m_stopping.remove(id);
        m_waitingIsReported = false;
    }
    reportFlow(LogType::Info, "Flow '%1' was deactivated", name, name);
    (void)m_flows.changeState(id, FlowState::Stopping, FlowState::Ready);
    remember();
}

// Besides new starts, this ends the writing of the list. Call it before stopAllFlows() at
// shutdown: the file then keeps the flows that were active, and the next start brings them back.
void FlowSchedule::refuseStarts()
{
    m_refuses = true;
}

// Until this is called, remember() writes nothing. recallFlows() must have read the list of the
// last run by then, or it would be overwritten first.
void FlowSchedule::startRemembering()
{
    m_remembers = true;
    remember();
}

// The flows that still wait for their reactivation count too, in case the server is killed before it gets to them. One that
// starts or pauses is listed as waiting, or has the state of an active one, at every moment that the lock allows to see.
QStringList FlowSchedule::flowsToReactivate() const
{
    const std::lock_guard lock(m_mutex);
    QStringList ids = m_recalled;
    for (const QString &id : m_flows.getFlowIdList()) {
        const FlowState state = m_flows.getFlowState(id);
        if (state == FlowState::Starting || state == FlowState::Running)
            ids << id;
    }
    // pauseAllFlows() lists a flow while it is still running, so for a moment it can be found both
    // ways.
    ids.removeDuplicates();
    return ids;
}

QStringList FlowSchedule::flowsThatStayOff() const
{
    const std::lock_guard lock(m_mutex);
    return m_staysOff;
}

void FlowSchedule::remember()
{
    if (!m_remembers)
        return;
    // Several threads start and stop flows. The last one to write must have seen what all have done.
    const std::lock_guard lock(m_memoryMutex);
    const QString ids = flowsToReactivate().join(u';');
    // A shutdown stops the flows after this is set. Asked any earlier, it would not tell whether it has stopped some of these.
    if (m_refuses)
        return;
    auto settings = openFlowMemory();
    const QString file = settings->fileName();
    settings->setValue(toReactivate, ids);
    settings->setValue(toSkip, flowsThatStayOff().join(u';'));
    // Destroying the object writes out what is pending. Only then can isStored() tell whether the
    // file really holds the new list.
    settings.reset();
    m_isForgotten = !platform::isStored(file, toReactivate, ids);
    // The trouble is kept under the file's name, and a successful write withdraws it.
    if (!m_isForgotten)
        return ElementProblems::instance().remove({}, file);
    const QString text =
        u"File '%1' can't be written; until it can, the next start of the server doesn't know which flows are active"_s;
    AlertManager::instance().addTrouble(file, {LogType::Error, text, file});
}

void FlowSchedule::rememberToSkip(const QStringList &ids) const
{
    const auto settings = openFlowMemory();
    const QStringList wereActive = flowsIn(*settings, toReactivate);
    QStringList skipped = ids;
    // Only flows in the stored list are of interest. If that holds a and b, and the call names b
    // and c while d stays off, then b and d are written.
    skipped.removeIf([&](const QString &id) { return !wereActive.contains(id); });
    settings->setValue(toSkip, (skipped + flowsThatStayOff()).join(u';'));
}

void FlowSchedule::recallFlows(bool lastRunWasKilled)
{
    if (!m_settings.values()->reactivateFlows)
        return;
    const auto settings = openFlowMemory();
    // Each start writes the list, even when it is empty.
    if (!settings->contains(toReactivate) && !m_flows.getFlowIdList().isEmpty())
        AlertManager::instance().addTrouble(toReactivate, {LogType::Warning, lostListText, settings->fileName()});
    // Say a, b and c were active, and b and d are to be skipped. After a kill, a and c are
    // recalled while b and d stay off. After an orderly end, b is recalled as well.
    const QStringList wereActive = flowsIn(*settings, toReactivate);
    const QStringList skipped = flowsIn(*settings, toSkip);
    for (const QString &id : wereActive) {
        // While some flow files are unread, a missing flow may be in one of them, so it isn't
        // given up yet.
        if (!m_flows.getFlow(id) && m_flows.unreadFiles().isEmpty()) {
            const QString text = u"Flow %1 is not automatically reactivated since it is no longer registered"_s;
            AlertManager::instance().addTrouble(id, {LogType::Warning, text, id});
        } else if (lastRunWasKilled && skipped.contains(id)) {
            leaveOff(id, u"Flow %1 is not automatically reactivated since the server was terminated unexpectedly"_s);
        } else {
            const std::lock_guard lock(m_mutex);
            m_recalled << id;
        }
    }
    // The others have stayed off since an earlier start.
    for (const QString &id : skipped) {
        if (wereActive.contains(id))
            continue;
        if (m_flows.getFlow(id))
            leaveOff(id, notStartedText);
        else if (!m_flows.unreadFiles().isEmpty()) // One of them may be this flow.
            markAsOff(id);
    }
}

// A silent share is asked for ten seconds, and no flow is to wait for another one's.
void FlowSchedule::reactivateFlows(const Check &check)
{
    constexpr size_t mostChecks = 64;
    // The loop needs its own copy, since the calls take ids out of m_recalled while it runs.
    const QStringList ids = recalledFlows();
    inParallel(size_t(ids.size()), mostChecks, [&](size_t i) { reactivateWhenReady(ids[qsizetype(i)], check); });
}

void FlowSchedule::reactivateWhenReady(const QString &id, const Check &check)
{
    // The disk may have become full since it was last checked. Each refused start would be logged as an error.
    if (!hasDiskSpace())
        return;
    const FlowPtr flow = m_flows.getFlow(id);
    // A paused flow may still wait for its last jobs, and the file of an unknown one may not have been read yet.
    if (flow ? m_flows.getFlowState(id) == FlowState::Stopping : !m_flows.unreadFiles().isEmpty())
        return;
    // A flow that isn't there, although all files were read, counts as invalid and ends in
    // markAsOff() below.
    const Readiness readiness = flow ? check(*flow) : Readiness::Invalid;
    // The check may have taken long, and somebody may have stopped or started the flow in that
    // time. Going on would undo their decision.
    const bool wasStoppedMeanwhile = !recalledFlows().contains(id);
    if (wasStoppedMeanwhile || m_refuses)
        return;
    // The id stays in m_recalled, so the next call of reactivateFlows() tries again.
    if (readiness == Readiness::Later)
        return tellToWait(*flow);
    if (readiness == Readiness::Ready && reactivate(*flow))
        return;
    // Meanwhile, the disk may have become full, and somebody may have stopped the server or started the flow.
    if (m_refuses || !hasDiskSpace() || !forgetRecalled(id))
        return;
    if (flow)
        leaveOff(id, readiness == Readiness::Invalid ? u"Flow %1 is not automatically reactivated since it is invalid"_s
                                                     : notStartedText);
    else // Its file may be damaged. When somebody has repaired that, the next start tells that the flow is off.
        markAsOff(id);
    remember();
}

void FlowSchedule::markAsOff(const QString &id)
{
    const std::lock_guard lock(m_mutex);
    // remember() writes this list under the key for skipped flows, so that the next start of the
    // server knows of them too.
    m_staysOff << id;
}

void FlowSchedule::leaveOff(const QString &id, const QString &reason)
{
    markAsOff(id);
    const FlowPtr flow = m_flows.getFlow(id);
    const QString name = flow ? flow->getFlowName() : id;
    // What has kept it from starting may have told more.
    if (std::ranges::count(ElementProblems::instance().all(), id, &ElementProblem::flowId) == 0)
        AlertManager::instance().addTrouble({}, {.type = LogType::Warning, .text = reason, .argument = name, .flow = name}, id);
}

void FlowSchedule::tellToWait(const Flow &flow)
{
    {
        const std::lock_guard lock(m_mutex);
        // The check can say Later at many calls, but the message is logged once for each flow.
        if (m_toldToWait.contains(flow.getId()))
            return;
        m_toldToWait.insert(flow.getId());
    }
    reportFlow(LogType::Info, "Flow %1 will be reactivated as soon as its folders and applications can be reached",
               flow.getFlowName(), flow.getFlowName());
}

bool FlowSchedule::reactivate(const Flow &flow)
{
    // start() would refuse this as well, but would log it as an error. Here it is only a warning.
    if (m_flows.getFlowState(flow.getId()) != FlowState::Ready) {
        reportFlow(LogType::Warning, "Flow %1 is not automatically reactivated since it is not ready", flow.getFlowName(),
                   flow.getFlowName());
        return false;
    }
    log_debug(u"Reactivating memorized flow: "_s + flow.getId(), "FlowSchedule::reactivateFlows");
    return start(flow.getId(), true);
}

bool FlowSchedule::forgetRecalled(const QString &id)
{
    const std::lock_guard lock(m_mutex);
    // The second list is searched only when the id isn't in the first. False means that it was in
    // neither.
    return m_recalled.removeOne(id) || m_staysOff.removeOne(id);
}

QStringList FlowSchedule::recalledFlows() const
{
    const std::lock_guard lock(m_mutex);
    return m_recalled;
}

FlowState FlowSchedule::stateOf(const QString &id) const
{
    const FlowState state = m_flows.getFlowState(id);
    // Waiting is worked out here from m_recalled. A paused flow that still has jobs to end is
    // shown as Stopping, and as Waiting once it is Ready.
    return state == FlowState::Ready && recalledFlows().contains(id) ? FlowState::Waiting : state;
}
