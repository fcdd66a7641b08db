#include "server/processing/dispatcher.h"

#include "corekit/base/time_text.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/log/log_manager.h"
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/problem_managers.h"
#include "server/settings/ostrel_settings.h"

#include <QFileInfo>

using namespace ZECore;

namespace {

using namespace std::chrono_literals;

constexpr int mostRuns = 50;
constexpr auto fullLookEvery = 5s, graceTime = 30s;

} // namespace

Dispatcher::Dispatcher(IJTQueue &queue, const ToolRegistry &tools, TaskSlots &taskSlots, ExecutionGroupCounter &groups,
                       const OstrelSettings &settings)
    : queue_(queue), tools_(tools), slots_(taskSlots), groups_(groups), settings_(settings)
{
    pool_.setMaxThreadCount(mostRuns);
    pool_.setExpiryTimeout(30'000);
}

Dispatcher::~Dispatcher()
{
    stop();
}

void Dispatcher::start()
{
    queue_.setWakeUp([this](const QString &type) { wake({type}); });
    slots_.setFreed([this](TaskCategory category, bool wasFull) {
        if (!wasFull)
            return;
        const QStringList types = tools_.elementTypes(category);
        queue_.offerAgain(types);
        wake(types);
    });
    thread_ = std::jthread([this](std::stop_token stop) { work(stop); });
}

void Dispatcher::stop()
{
    if (!thread_.joinable())
        return;
    queue_.setWakeUp({});
    slots_.setFreed({});
    thread_.request_stop();
    changed_.notify_all();
    thread_.join();
    pool_.waitForDone(10'000);
}

void Dispatcher::wake(const QStringList &elementTypes)
{
    {
        const std::lock_guard lock(mutex_);
        allDue_ = allDue_ || elementTypes.isEmpty();
        for (const QString &type : elementTypes)
            due_.insert(type);
    }
    changed_.notify_one();
}

void Dispatcher::work(std::stop_token stop)
{
    auto fullLook = Clock::now();
    while (!stop.stop_requested()) {
        QStringList types;
        {
            std::unique_lock lock(mutex_);
            changed_.wait_until(lock, stop, fullLook, [this] { return allDue_ || !due_.isEmpty(); });
            types = QStringList(due_.begin(), due_.end());
            due_.clear();
            if (std::exchange(allDue_, false) || Clock::now() >= fullLook) {
                types = tools_.elementTypes();
                queue_.offerAgain();
                fullLook = Clock::now() + fullLookEvery;
            }
        }
        if (!stop.stop_requested())
            dispatch(types);
    }
}

// Each kind of work gets as many jobs as it has room for.
void Dispatcher::dispatch(const QStringList &elementTypes)
{
    std::array<QStringList, 4> kinds;
    for (const QString &type : elementTypes) {
        const IDawnlitPlugin *tool = tools_.findTool(type);
        kinds[size_t(tool ? tool->getTaskCategory() : TaskCategory::Internal)] << type;
    }
    for (size_t kind = 0; kind < kinds.size(); ++kind)
        if (!kinds[kind].isEmpty())
            dispatch(TaskCategory(kind), kinds[kind]);
}

// Again and again, until no run comes: the job that just left may have made room for the next.
void Dispatcher::dispatch(TaskCategory category, const QStringList &elementTypes)
{
    while (true) {
        const int threads = mostRuns - pool_.activeThreadCount();
        isFull_ = threads <= 0; // the next run that ends wakes us
        const int free = std::min(threads, slots_.freeSlots(category));
        if (free <= 0)
            return;
        bool any = false;
        for (const auto &run : queue_.getExecutableIJTs(elementTypes, free))
            any = begin(run) || any;
        if (!any)
            return;
    }
}

bool Dispatcher::begin(const std::shared_ptr<JobRun> &run)
{
    const IJT &ticket = run->ticket();
    const FlowPtr flow = IFlowManager::instance()->getFlow(ticket.getFlowId());
    if (!flow) {
        log_assert(QStringLiteral("Flow of the job is not known: ") + ticket.getFlowId(), "Dispatcher::begin");
        return false;
    }
    IDawnlitPlugin *tool = tools_.findTool(ticket.getActiveActionType());
    if (!tool) {
        refuse(*run, flow, QStringLiteral("Can't find flow element implementation for '%1'"));
        return true;
    }
    if (!takeWhatItNeeds(*run, *tool))
        return false; // dropped: it goes back to its place
    if (ticket.getActiveActionType() == u"Checkpoint") {
        IJT entering = ticket;
        entering.setCheckpointEnterTime();
        run->setTicket(entering);
    }
    const auto log = LogManager::instance().createLogInterface(tool->getShortName(), &ticket, flow.get());
    run->prepare(flow, log, timeOutFor(*tool), settings_.values()->temp);
    enterStatistics(*run);
    {
        const std::lock_guard lock(mutex_);
        active_.push_back({run, tool, {}});
    }
    pool_.start([this, run, tool] { runJob(run, *tool); });
    return true;
}

bool Dispatcher::takeWhatItNeeds(JobRun &run, IDawnlitPlugin &tool)
{
    const QString type = run.ticket().getActiveActionType();
    Lease plugin = tool.acquirePlugin(run.ticket().getFlowId(), run.elementId(), &run.ticket());
    Lease group =
        plugin && tool.getExecutionMode() == ExecutionMode::Serialized ? groups_.acquire(tool.getExecutionGroup()) : Lease([] {});
    Lease slot = plugin && group ? slots_.acquire(tool.getTaskCategory()) : Lease();
    if (!slot)
        return false;
    const bool sharesGroup = tool.getExecutionMode() == ExecutionMode::Serialized && tool.getExecutionGroup() != tool.getName();
    // Given back last: the element, or others of its group, may have more to do.
    run.keep(Lease([this, waiting = sharesGroup ? QStringList() : QStringList{type}] {
        queue_.offerAgain(waiting);
        wake(waiting);
    }));
    run.keep(std::move(plugin));
    run.keep(std::move(group));
    run.keep(std::move(slot));
    return true;
}

void Dispatcher::refuse(JobRun &run, FlowPtr flow, const QString &why)
{
    const auto log = LogManager::instance().createLogInterface(QStringLiteral("Control"), &run.ticket(), flow.get());
    run.prepare(flow, log, 1h, settings_.values()->temp);
    log->log(LogType::Error, why, run.ticket().getActiveActionType(), LogWeight::Decisive);
    ProblemJobInfo problem;
    problem.message = why;
    problem.logMessage = log->lastRecord();
    problem.flowId = flow->getId();
    problem.elementId = run.elementId();
    problem.module = QStringLiteral("Control");
    run.close(JobResult::Discard,
              [&](JobClaim &claim) { return ProblemJobManager::instance().moveProblemFile(claim, problem, *flow, *log); });
}

std::chrono::seconds Dispatcher::timeOutFor(const IDawnlitPlugin &tool) const
{
    const auto values = settings_.values();
    switch (tool.getTaskCategory()) {
    case TaskCategory::FileTransfer:
        return std::chrono::minutes(values->abortTransfersMinutes);
    case TaskCategory::ExternalProcess:
        return std::chrono::minutes(values->abortProcessesMinutes);
    default:
        return 24h;
    }
}

void Dispatcher::enterStatistics(const JobRun &run) const
{
    const auto [stamp, folder] = run.ticket().getTimeStamp();
    if (!stamp.isEmpty() && !folder.isEmpty() && run.ticket().getActiveActionType() != u"Arrival")
        LogManager::instance().addFolderStatItem(folder, fromStampTime(stamp));
}

void Dispatcher::runJob(std::shared_ptr<JobRun> run, IDawnlitPlugin &tool)
{
    const auto log = run->log().shared_from_this();
    log->log(LogType::Started, QStringLiteral("Job was started"));
    const Lease alert =
        AlertManager::instance().setLongProcessStart(tool.getShortName(), run->flow().getFlowName(), run->element().getName());
    JobResult result = tool.executeJob(*run);
    if (result == JobResult::Suspend && run->isTimeOver()) { // or it would come back for ever
        log->log(LogType::Error, QStringLiteral("Configurator was terminated because the operation timed out"),
                 LogWeight::Decisive);
        result = JobResult::Discard;
    }
    const bool closed = tool.finalizeJobExecution(*run, result);
    ended(*run);
    if (closed)
        log->log(LogType::Finished, QStringLiteral("Job was finished"));
    else
        pool_.reserveThread(); // back after all: its place was given away
}

void Dispatcher::ended(const JobRun &run)
{
    {
        const std::lock_guard lock(mutex_);
        std::erase_if(active_, [&](const Active &active) { return active.run.get() == &run; });
    }
    if (isFull_.exchange(false))
        wake();
}

QList<RunningJob> Dispatcher::runningJobs(const QString &flowId) const
{
    const std::lock_guard lock(mutex_);
    QList<RunningJob> jobs;
    for (const Active &active : active_) {
        if (flowId.isEmpty() || active.run->flow().getId() == flowId)
            jobs << RunningJob{active.run->flow().getId(), active.tool->getShortName(), active.run->element().getName(),
                               QFileInfo(active.run->jobPath()).fileName()};
    }
    return jobs;
}

void Dispatcher::stopTransfers(const QString &flowId)
{
    std::vector<std::shared_ptr<JobRun>> transfers;
    {
        const std::lock_guard lock(mutex_);
        for (const Active &active : active_)
            if (active.run->flow().getId() == flowId && active.tool->getTaskCategory() == TaskCategory::FileTransfer)
                transfers.push_back(active.run);
    }
    for (const auto &run : transfers)
        run->abort();
}

// First a request to stop, then time to do so; only then the run is closed over the head of its thread.
void Dispatcher::closeOverdueRuns()
{
    std::vector<Active> late;
    {
        const std::lock_guard lock(mutex_);
        for (Active &active : active_) {
            if (!active.run->isTimeOver())
                continue;
            if (active.abortedAt == Clock::time_point()) {
                active.abortedAt = Clock::now();
                late.push_back(active);
            } else if (Clock::now() - active.abortedAt >= graceTime) {
                late.push_back(active);
            }
        }
    }
    for (const Active &active : late) {
        if (Clock::now() - active.abortedAt < graceTime) {
            active.run->abort();
            active.tool->abortWork(active.run->jobPath());
            continue;
        }
        active.tool->terminatePlugin(*active.run);
        active.run->log().log(LogType::Error, QStringLiteral("Configurator was terminated because the operation timed out"),
                              LogWeight::Decisive);
        if (!active.tool->finalizeJobExecution(*active.run, JobResult::Discard))
            continue;
        active.run->log().log(LogType::Finished, QStringLiteral("Job was finished"));
        ended(*active.run);
        pool_.releaseThread(); // its thread may never come back; its place goes to another
    }
}
