/*
 * Turns a flow into running parts, such as folder watchers, receivers and timers, and takes them
 * down again in stages. process() builds an ActiveFlow, enters it in m_active, hands the jobs left
 * from earlier to the queue and starts all but the element timers, which wait for
 * startRunnables(). deactivateFlow() asks the parts to stop but leaves the flow in m_active; once
 * hasStopped() is true, deleteFlow() takes it out. m_mutex guards that map. Methods that go
 * through all active flows loop over a copy of the ids, so they call the runnables without holding
 * the lock.
 */
#include "server/processing/flow_processor.h"

#include "corekit/base/in_parallel.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/next_hop.h"
#include "corekit/log/log_interface.h"
#include "corekit/problems/alert_manager.h"
#include "server/elements/element_timer.h"
#include "server/elements/flow_element_adaptor.h"
#include "server/points/checkpoint.h"
#include "server/processing/folder_check.h"
#include "server/processing/intake.h"
#include "server/settings/ostrel_settings.h"
#include "server/transfer/mail_receive.h"
#include "supportkit/element/framework_constants.h"

#include <ranges>
#include <system_error>

using namespace Qt::StringLiterals;

using namespace ZECore;

namespace {

void report(LogType type, const char *text, const QString &flowName)
{
    LogMessage record{type, QLatin1String(text), flowName};
    record.flow = flowName;
    Logging::instance().log(record);
}

void reportNotActive(const QString &flowId)
{
    const FlowPtr flow = IFlowManager::instance()->getFlow(flowId);
    report(LogType::Error, "Flow is not active", flow ? flow->getFlowName() : QString());
}

// What is put into such a folder goes on from either element by chance, and what one delivers there the other may take again.
void warnOfSharedFolders(const Flow &flow)
{
    QMap<QString, FlowObject> elementOfFolder;
    for (const FlowObject &element : flow.getFlowObjects()) {
        const QString folder = element.isConnection() ? QString() : element.getFolderPath();
        if (folder.isEmpty())
            continue;
        const FlowObject other = elementOfFolder.value(folder);
        // The map keeps the latest element of each folder, so each one is compared with the one
        // before it. If A, B and C share a folder, the log pairs B with A and C with B, but not C
        // with A.
        elementOfFolder.insert(folder, element);
        const auto takesJobs = [&](const FlowObject &object) { return !flow.getOutgoingConnections(object.getId()).isEmpty(); };
        // Two elements without outgoing connections only put jobs there, so neither can take one
        // from the other.
        if (other.isNull() || (!takesJobs(element) && !takesJobs(other)))
            continue;
        LogMessage record{LogType::Warning, u"Element '%1' uses this folder, too"_s, other.getName()};
        record.flow = flow.getFlowName();
        record.element = element.getName();
        record.folder = folder;
        Logging::instance().log(record);
    }
}

// A thread that can't be created shows up as std::system_error and becomes false, so that the
// caller can try again later. Any other exception passes through.
bool startIfThreadIsFree(Runnable &runnable)
{
    try {
        runnable.start();
        return true;
    } catch (const std::system_error &) {
        return false;
    }
}

const QString noSuchFlow = u"There is no flow with specified id"_s;

} // namespace

// Both observers are shared by the watch folders of all flows. The callback keeps a reference to
// the queue, which therefore has to outlive this object.
FlowProcessor::FlowProcessor(IJTQueue &queue, const ToolRegistry &tools, RecycleBins &recycleBins, const OstrelSettings &settings,
                             SilentSites &silentSites)
    : m_queue(queue), m_tools(tools), m_recycleBins(recycleBins), m_settings(settings), m_silentSites(silentSites),
      m_folderObserver(std::make_shared<WatchFolderObserver>(queue, settings)),
      m_ftpObserver(std::make_shared<FtpWatchFolderObserver>(queue)),
      m_watchFolders([&queue](const QString &path) { queue.takeResult(path); })
{
}

// This doesn't wait for the runnables to end, nor does it call deleteFlow(). A caller that needs
// an orderly end must have gone through hasStopped() before.
FlowProcessor::~FlowProcessor()
{
    for (const QString &id : getActiveFlowIds())
        deactivateFlow(id);
}

bool FlowProcessor::process(FlowPtr flow)
{
    if (getActiveFlowIds().contains(flow->getId())) {
        report(LogType::Error, "Flow is already active", flow->getFlowName());
        return false;
    }
    const auto active = std::make_shared<ActiveFlow>();
    active->flow = flow;
    active->folderObserver = m_folderObserver;
    active->ftpObserver = m_ftpObserver;
    active->settings = &m_settings;
    active->silentSites = &m_silentSites;
    // Old problems go before the checks below report new ones. In the other order, this would wipe
    // what they have just found.
    ElementProblems::instance().resetFlow(flow->getId());
    noteMountsOf(*flow);
    warnOfSharedFolders(*flow);
    tellOfMissingTools(*flow);
    m_queue.addFlowIJT(flow->getId());
    for (const FlowObject &bin : flow->getFlowObjects(ElementType::RecycleBin))
        active->leases.push_back(m_recycleBins.open(flow->getId(), bin.getId()));
    // The order of this list counts: the runnables start in the order in which they were added,
    // and deactivateFlow() stops them in reverse.
    for (const auto build : {addSubmitPoints, addDismantlers, addApplications, addFolders, addSubmitHierarchies, addProblemFolder,
                             addFtpReceivers, addMailReceivers})
        build(*active);
    addElementTimers(*active);
    {
        // The flow is listed before its first runnable starts, so whatever that one sets off
        // already finds it active. The block ends the lock early because warnOfRival() below takes
        // the same mutex, which isn't recursive.
        const std::lock_guard lock(m_mutex);
        m_active.emplace(flow->getId(), active);
    }
    for (const FlowObject &element : flow->getFlowObjects(ElementType::Checkpoint))
        if (const std::optional<Checkpoint> checkpoint = Checkpoint::of(element))
            checkpoint->processCopiedJobs();
    // The queue gets these jobs before any folder of the flow is watched, so they are already
    // known to it at the first scan.
    takeUpWaitingJobs(*flow);
    for (const auto &runnable : active->runnables) {
        if (const auto folder = std::dynamic_pointer_cast<WatchFolder>(runnable)) {
            // The search comes before the registration, since a folder that is registered already
            // could be found as its own rival and hide a real one.
            warnOfRival(*flow, *folder);
            m_watchFolders.registerWatchFolder(folder);
        }
        // Timers stay behind until startRunnables(), so no script's timer fires while the flow is
        // still being set up.
        if (runnable->getType() != RunnableType::ElementTimer)
            start(*active, runnable);
    }
    return true;
}

void FlowProcessor::startRunnables(const QString &id)
{
    const std::shared_ptr<ActiveFlow> active = findActive(id);
    if (!active)
        return log_assert(u"Flow is not running: "_s + id, "FlowProcessor::process");
    for (const auto &runnable : active->runnables)
        if (runnable->getType() == RunnableType::ElementTimer)
            start(*active, runnable);
}

void FlowProcessor::start(ActiveFlow &active, const std::shared_ptr<Runnable> &runnable)
{
    if (startIfThreadIsFree(*runnable))
        return;
    // Only the first failure is reported. If five runnables get no thread, the log has one error
    // and the list five entries. When startRest() has emptied the list, the next failure is
    // reported anew.
    if (active.unstarted.empty())
        report(LogType::Error, "The system allows no further threads; jobs wait until it does", active.flow->getFlowName());
    active.unstarted.push_back(runnable);
}

void FlowProcessor::startRest()
{
    // A runnable leaves the list when its start succeeds. The others stay in it for the next call.
    for (const QString &id : getActiveFlowIds())
        std::erase_if(findActive(id)->unstarted, [](const auto &runnable) { return startIfThreadIsFree(*runnable); });
}

// Two flows that take jobs from one folder share them by chance: most often one is a copy of the other.
void FlowProcessor::warnOfRival(const Flow &flow, const BasicWatchFolder &folder) const
{
    const auto rival = m_watchFolders.findRival(folder.getFolder());
    // A rival in the same flow is the business of warnOfSharedFolders(). Two folders that both
    // leave the originals in place take nothing from each other.
    if (!rival || rival->flowId() == flow.getId() || (rival->leavesOriginals() && folder.leavesOriginals()))
        return;
    // The lock is held to the end, because the iterator and the flow behind it are used until the
    // message is logged.
    const std::lock_guard lock(m_mutex);
    const auto other = m_active.find(rival->flowId());
    const FlowObject element = flow.getFlowObject(folder.flowObjectId());
    const auto holdsProblems = [](const FlowObject &object) { return object.is(ElementType::ProblemFilesFolder); };
    // The rival's flow may be gone from the map, so this has to be tested before the iterator is
    // dereferenced. Folders for problem files may be shared by flows without a warning.
    if (other == m_active.end() || holdsProblems(element) ||
        holdsProblems(other->second->flow->getFlowObject(rival->flowObjectId())))
        return;
    LogMessage record{LogType::Warning, u"Flow '%1' takes jobs from this folder, too"_s, other->second->flow->getFlowName()};
    record.flow = flow.getFlowName();
    record.element = element.getName();
    record.folder = folder.getFolder();
    Logging::instance().log(record);
}

// The jobs of such an element become problem jobs, but nobody would notice a timer that never runs.
void FlowProcessor::tellOfMissingTools(const Flow &flow) const
{
    for (const FlowObject &element : flow.getFlowObjects()) {
        if (m_tools.isKnownElementType(element.getType()))
            continue;
        const LogMessage record{
            .type = LogType::Error,
            .text = u"Element '%11' of flow '%12' does nothing: its script package or plug-in is missing or damaged. Install it "
                    "again, and restart the server"_s,
            .argument = conv(element.getName()) + u',' + conv(flow.getFlowName()),
            .flow = flow.getFlowName(),
            .element = element.getName()};
        AlertManager::instance().addTrouble(element.getId(), record, flow.getId());
    }
}

void FlowProcessor::addElementTimers(ActiveFlow &active) const
{
    for (const FlowObject &element : active.flow->getFlowObjects()) {
        // The cast gives null for an element without a plug-in as well as for one that isn't run
        // by an adaptor. Each element gets a timer of its own, but those of one type refer to the
        // same adaptor.
        auto *adaptor = dynamic_cast<FlowElementAdaptor *>(m_tools.findPlugin(element.getType()));
        if (adaptor && adaptor->element().hasEntryPoint(FrameworkConstants::TIMERFIRED))
            active.add(std::make_shared<FETimer>(active.flow->getId(), element.getId(), *adaptor));
    }
}

// Jobs whose next step was decided before the flow stopped, and those that the server has kept in a folder of an element that has
// been removed since. All others are found by the first scan of the folder in which they stand.
void FlowProcessor::takeUpWaitingJobs(const Flow &flow)
{
    // The slash at the end keeps similar names apart: without it, a base folder ending in "flow1"
    // would also match the files below "flow10".
    const QString base = flow.getFlowBaseFolder(m_settings.values()->backing) + u'/';
    QList<IJT> tickets;
    for (const QString &jobId : FileManager::instance().getJobIds(flow.getId()))
        tickets << FileManager::instance().getFileIJTByPrefix(jobId).value_or(IJT());
    // A job is taken up when it belongs to the server, still has a next step in this flow and
    // hasn't vanished. The tests run in this order, so hasVanished() is asked only about tickets
    // that have passed the others.
    m_queue.addNext(filterInParallel(tickets, [&](const IJT &ticket) {
        const bool isOurs =
            ticket.getState() == IJTState::Waiting || ticket.isTakenIn() || ticket.getActiveFileName().startsWith(base);
        return isOurs && !withNextAction(ticket, flow).isNull() && !FileManager::instance().hasVanished(ticket);
    }));
}

// The flow stays in m_active after this, since hasStopped() and deleteFlow() still have to find
// it.
bool FlowProcessor::deactivateFlow(const QString &id)
{
    const std::shared_ptr<ActiveFlow> active = findActive(id);
    if (!active) {
        reportNotActive(id);
        return false;
    }
    ElementProblems::instance().resetFlow(id);
    for (const FlowObject &element : active->flow->getFlowObjects()) {
        if (IDawnlitPlugin *tool = m_tools.findTool(element.getType()))
            tool->stop(id);
    }
    // Otherwise startRest() could start these after the flow was told to stop.
    active->unstarted.clear();
    for (const auto &runnable : active->runnables | std::views::reverse) {
        runnable->stop();
        if (const auto folder = std::dynamic_pointer_cast<WatchFolder>(runnable))
            m_watchFolders.unregisterWatchFolder(*folder);
    }
    // The queue is cleared after the runnables were told to stop, as they could add further jobs
    // before that. The result tells whether jobs were still waiting; these are found again by
    // takeUpWaitingJobs() or by a scan at the next start.
    if (m_queue.clearFlowIJT(id)) {
        const QString name = active->flow->getFlowName();
        Logging::instance().log({.type = LogType::Warning,
                                 .text = u"Some jobs have been scheduled for processing in the flow '%1'; they will be processed "
                                         "when the flow is started again"_s,
                                 .argument = name,
                                 .flow = name});
    }
    return true;
}

// An unknown flow has no runnables, and all_of() is true for an empty list, so such a flow counts
// as stopped.
bool FlowProcessor::hasStopped(const QString &id) const
{
    const auto runnables = runnablesOf(id);
    return std::all_of(runnables.begin(), runnables.end(), [](const auto &runnable) { return runnable->hasStopped(); });
}

bool FlowProcessor::hasRunningTimer(const QString &id) const
{
    return std::ranges::any_of(runnablesOf(id), [](const auto &runnable) {
        return runnable->getType() == RunnableType::ElementTimer && !runnable->hasStopped();
    });
}

void FlowProcessor::deleteFlow(const QString &id)
{
    const std::shared_ptr<ActiveFlow> active = findActive(id);
    if (!active)
        return reportNotActive(id);
    {
        // The local pointer keeps the flow alive after it has left the map. What is released with
        // it is therefore released outside the lock.
        const std::lock_guard lock(m_mutex);
        m_active.erase(id);
    }
    ElementProblems::instance().resetFlow(id); // Its last runs may have failed.
    // The leases are given back one by one, the latest first. A vector that is cleared or
    // destroyed promises no such order.
    while (!active->leases.empty())
        active->leases.pop_back();
}

// The ids are copied so that callers can loop over them and call findActive(), which takes the
// same mutex.
QStringList FlowProcessor::getActiveFlowIds() const
{
    const std::lock_guard lock(m_mutex);
    QStringList ids;
    for (const auto &entry : m_active)
        ids << entry.first;
    return ids;
}

std::shared_ptr<ActiveFlow> FlowProcessor::findActive(const QString &flowId) const
{
    const std::lock_guard lock(m_mutex);
    const auto found = m_active.find(flowId);
    return found == m_active.end() ? nullptr : found->second;
}

// The copy shares ownership, so the runnables outlive a deleteFlow() on another thread for as long
// as the caller loops over them. An inactive flow gives an empty list.
std::vector<std::shared_ptr<Runnable>> FlowProcessor::runnablesOf(const QString &flowId) const
{
    const std::shared_ptr<ActiveFlow> active = findActive(flowId);
    return active ? active->runnables : std::vector<std::shared_ptr<Runnable>>();
}

bool FlowProcessor::hasWaitingItems()
{
    bool found = false;
    for (const QString &flowId : getActiveFlowIds()) {
        for (const auto &runnable : runnablesOf(flowId)) {
            const auto folder = std::dynamic_pointer_cast<WatchFolder>(runnable);
            if (!folder)
                continue;
            folder->forceUpdate();
            // The result is gathered with |= and the loop goes on after a hit, because each folder
            // is to be scanned, not just those up to the first with items.
            found |= folder->getNumberOfItems() > 0;
        }
    }
    return found;
}

QStringList FlowProcessor::closedFolders() const
{
    QStringList closed;
    for (const QString &flowId : getActiveFlowIds()) {
        for (const auto &runnable : runnablesOf(flowId)) {
            if (const auto folder = std::dynamic_pointer_cast<WatchFolder>(runnable))
                closed << folder->closedFolders();
        }
    }
    return closed;
}

void FlowProcessor::scanFoldersNow(const QString &flowId, const QString &elementId)
{
    const auto runnables = runnablesOf(flowId);
    if (runnables.empty())
        log_debug(u"Flow is not active: quick scan is skipped"_s, "FlowProcessor::scanFoldersNow");
    for (const auto &runnable : runnables) {
        const auto folder = std::dynamic_pointer_cast<WatchFolder>(runnable);
        if (folder && (elementId.isEmpty() || folder->flowObjectId() == elementId))
            folder->forceUpdate();
    }
}

std::shared_ptr<FtpWatchFolder> FlowProcessor::getFtpWatchFolder(const QString &flowId, const QString &elementId) const
{
    if (!findActive(flowId))
        log_assert(noSuchFlow, "FlowProcessor::getFtpWatchFolder");
    // For an inactive flow the list is empty, and the result is null, as it is for an element that
    // isn't an FTP watch folder.
    for (const auto &runnable : runnablesOf(flowId)) {
        const auto folder = std::dynamic_pointer_cast<FtpWatchFolder>(runnable);
        if (folder && folder->flowObjectId() == elementId)
            return folder;
    }
    return nullptr;
}

void FlowProcessor::checkFtpNow(const QString &flowId, const QString &elementId)
{
    if (const auto folder = getFtpWatchFolder(flowId, elementId))
        folder->forceUpdate();
}

void FlowProcessor::checkMailNow(const QString &flowId, const QString &elementId)
{
    if (!findActive(flowId))
        log_assert(noSuchFlow, "FlowProcessor::getPlugin");
    for (const auto &runnable : runnablesOf(flowId)) {
        const auto receiver = std::dynamic_pointer_cast<MailReceive>(runnable);
        if (receiver && receiver->elementId() == elementId)
            receiver->wakeNow();
    }
}

void FlowProcessor::stopWatching()
{
    m_watchFolders.stop();
}

void FlowProcessor::endOverdueApplications()
{
    for (const QString &id : getActiveFlowIds())
        for (const auto &runnable : runnablesOf(id))
            if (const auto input = std::dynamic_pointer_cast<GAInputFolder>(runnable))
                input->killExternalApp();
}
