#include "server/processing/dispatcher.h"

#include "corekit/files/path_text.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/log/log_manager.h"
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/problem_managers.h"
#include "platform/file_handles.h"
#include "platform/files.h"
#include "platform/spare_memory.h"
#include "platform/spare_process.h"
#include "server/settings/ostrel_settings.h"
#include "server/tools/move.h"
#include "server/tools/move_failure.h"

#include <QFileInfo>

using namespace ZECore;
using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

namespace {

constexpr int mostRuns = 50;
constexpr auto fullScanEvery = 5s;
constexpr auto askForThreadsAgainAfter = 1s;
constexpr auto graceTime = 30s;
constexpr auto runsEndWithin = 10s;
constexpr auto longestRun = 24h;

bool isBuiltInWork(TaskCategory category)
{
    return category == TaskCategory::Internal || category == TaskCategory::ShortProcess;
}

void reportTimeOut(JobRun &run)
{
    run.log().log(LogType::Error, u"Configurator was terminated because the operation timed out"_s, LogWeight::Decisive);
}

// Whether the element could perhaps not write its result, whatever it says itself.
bool lacksMeans(const JobRun &run, const QString &temporaryFolder)
{
    if (!QFileInfo::exists(run.workFolder())) {
        run.log().log(LogType::Error, u"Folder '%1' can't be created"_s, run.workFolder());
        return true;
    }
    return platform::isDiskFull(temporaryFolder) || platform::lacksFileHandles() || platform::lacksMemory() ||
           !platform::mayStartProcess();
}

} // namespace

Dispatcher::Dispatcher(IJTQueue &queue, const ToolRegistry &tools, TaskSlots &taskSlots, ExecutionGroupCounter &groups,
                       const OstrelSettings &settings)
    : m_queue(queue), m_tools(tools), m_slots(taskSlots), m_groups(groups), m_settings(settings), m_copyPlaces([this] {
          offerAgain(m_tools.elementTypes(TaskCategory::Internal) + m_tools.elementTypes(TaskCategory::ShortProcess));
      })
{
}

Dispatcher::~Dispatcher()
{
    stop();
}

void Dispatcher::start()
{
    m_queue.setWakeUp([this](const QString &type) { wake({type}); });
    m_slots.setFreed([this](TaskCategory category, bool wasFull) {
        if (wasFull)
            offerAgain(m_tools.elementTypes(category));
    });
    m_thread = std::jthread([this](std::stop_token stop) { work(stop); });
}

void Dispatcher::stop()
{
    if (!m_thread.joinable())
        return;
    m_queue.setWakeUp({});
    m_slots.setFreed({});
    m_thread.request_stop();
    m_thread.join();
    m_threads.waitForTasks(runsEndWithin);
}

void Dispatcher::wake(const QStringList &elementTypes)
{
    {
        const std::lock_guard lock(m_mutex);
        m_isAllDue = m_isAllDue || elementTypes.isEmpty();
        for (const QString &type : elementTypes)
            m_dueTypes.insert(type);
    }
    m_changed.notify_one();
}

void Dispatcher::work(std::stop_token stop)
{
    auto nextFullScan = Clock::now();
    while (!stop.stop_requested()) {
        std::unique_lock lock(m_mutex);
        m_changed.wait_until(lock, stop, nextFullScan, [this] { return m_isAllDue || !m_dueTypes.isEmpty(); });
        QStringList types = std::exchange(m_dueTypes, {}).values();
        const bool isFullScan = std::exchange(m_isAllDue, false) || Clock::now() >= nextFullScan;
        lock.unlock();
        if (isFullScan) {
            types = m_tools.elementTypes();
            m_queue.offerAgain();
            nextFullScan = Clock::now() + fullScanEvery;
        }
        // A dropped run makes its element type due again at once. The next full scan comes to all that is passed over here.
        if (!stop.stop_requested() && Clock::now() >= m_threadsLackUntil)
            dispatch(types);
    }
}

// Each kind of work gets as many jobs as it has room for.
void Dispatcher::dispatch(const QStringList &elementTypes)
{
    std::map<TaskCategory, QStringList> typesByCategory;
    for (const QString &type : elementTypes) {
        const IDawnlitPlugin *tool = m_tools.findTool(type);
        typesByCategory[tool ? tool->getTaskCategory() : TaskCategory::Internal] << type;
    }
    for (const auto &[category, types] : typesByCategory)
        dispatch(category, types);
}

// A run that can't begin is dropped and its element passed over, so the next round comes to the elements behind it. A category
// that keeps finding work gives way to the others after a while.
void Dispatcher::dispatch(TaskCategory category, const QStringList &elementTypes)
{
    for (int round = 0; round < mostRuns; ++round) {
        // Set before the count is read, so that a run that ends in between wakes us.
        m_isPoolFull = true;
        const int threads = freeThreads();
        m_isPoolFull = threads <= 0;
        const int free = std::min(threads, m_slots.freeSlots(category));
        if (free <= 0)
            return;
        const auto runs = m_queue.getExecutableIJTs(elementTypes, free);
        if (runs.empty())
            return;
        for (const auto &run : runs)
            begin(run);
    }
    wake(elementTypes);
}

void Dispatcher::begin(const std::shared_ptr<JobRun> &run)
{
    const IJT &ticket = run->ticket();
    const FlowPtr flow = IFlowManager::instance()->getFlow(ticket.getFlowId());
    if (!flow) {
        LogMessage record{LogType::Error, u"Flow with internal ID = %1 can't be found"_s, ticket.getFlowId()};
        record.ticket = ticket.getJobId();
        record.folder = folderOf(ticket.getActiveFileName());
        record.file = fileNameOf(ticket.getActiveFileName());
        return Logging::instance().log(record);
    }
    IDawnlitPlugin *tool = m_tools.findTool(ticket.getActiveActionType());
    if (!tool)
        return refuse(*run, flow, u"Can't process job: encountered unknown tool '%1'"_s);
    const QString copyRoute = isBuiltInWork(tool->getTaskCategory()) ? CopyPlaces::routeOf(ticket, *flow) : QString();
    if (!acquireLeases(*run, *tool, copyRoute))
        return;
    if (ticket.getActiveActionType() == elementTypeText(ElementType::Checkpoint)) {
        IJT entering = ticket;
        entering.setCheckpointEnterTime();
        entering.setCheckpointLock({});
        run->setTicket(entering);
    }
    const auto log = LogManager::instance().createLogInterface(tool->getShortName(), &ticket, flow.get());
    run->prepare(flow, log, timeOutFor(*tool), m_settings.values()->temp);
    const Active active{run, tool, !copyRoute.isEmpty()};
    std::unique_lock lock(m_mutex);
    m_active.push_back(active);
    if (m_threads.run([this, active] { runJob(active); }))
        return;
    m_active.pop_back();
    lock.unlock();
    run->prepare({}, {}, longestRun, {}); // As one that was dropped before it was prepared, its job is offered again soon.
    m_threadsLackUntil = Clock::now() + askForThreadsAgainAfter;
    reportLackOfThreads();
}

// It may last all night; one record an hour is enough.
void Dispatcher::reportLackOfThreads()
{
    if (m_reportedLackAt && Clock::now() - *m_reportedLackAt < 1h)
        return;
    m_reportedLackAt = Clock::now();
    Logging::instance().log(LogType::Error, u"The system allows no further threads; jobs wait until it does"_s);
}

// Acquires the element, its execution group and a task slot (or a copy place): all of them or none.
bool Dispatcher::acquireLeases(JobRun &run, IDawnlitPlugin &tool, const QString &copyRoute)
{
    Lease element = tool.acquirePlugin(run.ticket().getFlowId(), run.elementId(), &run.ticket());
    if (!element)
        return false;
    const bool isSerialized = tool.getExecutionMode() == ExecutionMode::Serialized;
    Lease group = m_groups.acquire(isSerialized ? tool.getExecutionGroup() : QString());
    if (!group)
        return false;
    Lease place = copyRoute.isEmpty() ? m_slots.acquire(tool.getTaskCategory()) : m_copyPlaces.acquire(copyRoute);
    if (!place)
        return false;

    // This lease is given back last. Then the element has room again, and so have all others of a shared group.
    const bool sharesGroup = isSerialized && tool.getExecutionGroup() != tool.getName();
    const QStringList waitingTypes = sharesGroup ? QStringList() : QStringList{run.ticket().getActiveActionType()};
    run.keep(Lease([this, waitingTypes] { offerAgain(waitingTypes); }));
    // The element is released before the slot. Otherwise the next job could take the slot, find the element still busy, and
    // start one more instance of its helper program than there are slots.
    run.keep(std::move(place));
    run.keep(std::move(element));
    run.keep(std::move(group));
    return true;
}

void Dispatcher::offerAgain(const QStringList &elementTypes)
{
    m_queue.offerAgain(elementTypes);
    wake(elementTypes);
}

// Those with a copy place have threads of their own.
int Dispatcher::freeThreads() const
{
    const std::lock_guard lock(m_mutex);
    return mostRuns - m_refusals - int(std::ranges::count(m_active, false, &Active::hasCopyPlace));
}

void Dispatcher::threadGotFree()
{
    if (m_isPoolFull.exchange(false))
        wake(m_tools.elementTypes());
}

// Making a problem job touches files, so it is left to a thread of its own.
void Dispatcher::refuse(JobRun &run, FlowPtr flow, const QString &why)
{
    const QString type = run.ticket().getActiveActionType();
    const auto log = LogManager::instance().createLogInterface(u"Control"_s, &run.ticket(), flow.get());
    run.prepare(flow, log, longestRun, m_settings.values()->temp);
    log->log(LogType::Error, why, type, LogWeight::Decisive);
    ProblemJobInfo problem;
    problem.message = why.arg(type);
    problem.logMessage = log->lastRecord();
    problem.flowId = flow->getId();
    problem.elementId = run.elementId();
    problem.module = u"Control"_s;
    ++m_refusals;
    const auto makeProblemJob = [this, run = run.shared_from_this(), problem] {
        run->close(JobResult::Discard, [&](JobClaim &claim) {
            return ProblemJobManager::instance().moveProblemFile(claim, problem, run->flow(), run->log());
        });
        --m_refusals;
        threadGotFree();
    };
    if (!m_threads.run(makeProblemJob))
        --m_refusals;
}

std::chrono::seconds Dispatcher::timeOutFor(const IDawnlitPlugin &tool) const
{
    std::chrono::minutes limit = 0min;
    if (tool.getTaskCategory() == TaskCategory::FileTransfer)
        limit = std::chrono::minutes(m_settings.values()->abortTransfersMinutes);
    else if (tool.getTaskCategory() == TaskCategory::ExternalProcess)
        limit = std::chrono::minutes(m_settings.values()->abortProcessesMinutes);
    return limit > 0min ? limit : longestRun;
}

void Dispatcher::runJob(const Active &active)
{
    JobRun &run = *active.run;
    if (closeIfFileIsMissing(run))
        return ended(run);
    if (run.ticket().getActiveActionType() != IJTAction::arrivalType)
        noteStayInFolder(run.ticket());
    run.log().log(LogType::Started, u"Job was started"_s);
    const bool isClosed = active.tool->finalizeJobExecution(run, execute(run, *active.tool));
    ended(run);
    if (isClosed) // Otherwise closeOverdueRuns() has given up on it.
        run.log().log(LogType::Finished, u"Job was finished"_s);
}

// A job whose share is away waits for it. One whose file is gone waits no more; should it come back, its folder reports it.
bool Dispatcher::closeIfFileIsMissing(JobRun &run)
{
    const Presence presence = run.presence();
    if (presence == Presence::There)
        return false;
    run.close(presence == Presence::Unknown ? JobResult::Suspend : JobResult::Finalize);
    if (presence == Presence::Gone && !FileManager::instance().getFileIJT(run.ticket().getActiveFileName()))
        m_queue.requeue(run.ticket().getJobId());
    return true;
}

JobResult Dispatcher::execute(JobRun &run, IDawnlitPlugin &tool) const
{
    const Lease alert =
        AlertManager::instance().setLongProcessStart(tool.getShortName(), run.flow().getFlowName(), run.element().getName());
    const JobResult result = tool.executeJob(run);
    // A job that is suspended because it ran out of time would be retried for ever.
    if (result == JobResult::Suspend && run.isTimeOver()) {
        reportTimeOut(run);
        return JobResult::Discard;
    }
    // Whatever an element says when it can't write its result, that is not the job's fault.
    if (result == JobResult::Discard && lacksMeans(run, m_settings.values()->temp) && run.presence() == Presence::There)
        return holdForShortage(run);
    return result;
}

void Dispatcher::ended(const JobRun &run)
{
    m_lastRunEnded = Clock::now();
    {
        const std::lock_guard lock(m_mutex);
        std::erase_if(m_active, [&](const Active &active) { return active.run.get() == &run; });
    }
    threadGotFree();
}

QList<RunningJob> Dispatcher::runningJobs(const QString &flowId) const
{
    const std::lock_guard lock(m_mutex);
    QList<RunningJob> jobs;
    for (const Active &active : m_active) {
        const JobRun &run = *active.run;
        if (flowId.isEmpty() || run.flow().getId() == flowId)
            jobs << RunningJob{run.flow().getId(), active.tool->getShortName(), run.element().getName(),
                               fileNameOf(run.jobPath())};
    }
    return jobs;
}

void Dispatcher::stopTransfers(const QString &flowId)
{
    std::unique_lock lock(m_mutex);
    const std::vector<Active> runs = m_active;
    lock.unlock();
    for (const Active &active : runs) {
        if (active.run->flow().getId() == flowId && active.tool->getTaskCategory() == TaskCategory::FileTransfer)
            active.run->abort();
    }
}

void Dispatcher::closeOverdueRuns()
{
    std::vector<Active> toAbort;
    std::vector<Active> toClose;
    {
        const std::lock_guard lock(m_mutex);
        for (Active &active : m_active) {
            if (active.abortedAt && Clock::now() - *active.abortedAt >= graceTime) {
                toClose.push_back(active);
            } else if (!active.abortedAt && active.run->isTimeOver()) {
                active.abortedAt = Clock::now();
                toAbort.push_back(active);
            }
        }
    }
    for (const Active &active : toAbort) {
        active.run->abort();
        active.tool->abortWork(active.run->jobPath());
    }
    for (const Active &active : toClose)
        abandonRun(active);
}

void Dispatcher::abandonRun(const Active &active)
{
    const QString tool = active.tool->getFullName();
    Logging::instance().log(LogType::Debug, u"jobArrived thread for %1 is about to be terminated because of timeout"_s, tool);
    active.tool->terminatePlugin(*active.run);
    Logging::instance().log(LogType::Error, u"jobArrived thread for %1 has been terminated"_s, tool);
    reportTimeOut(*active.run);
    if (!active.tool->finalizeJobExecution(*active.run, JobResult::Discard))
        return;
    active.run->log().log(LogType::Finished, u"Job was finished"_s);
    ended(*active.run);
}
