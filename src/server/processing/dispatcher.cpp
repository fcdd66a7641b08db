#include "server/processing/dispatcher.h"

#include "corekit/files/extent.h"
#include "corekit/files/path_text.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/next_hop.h"
#include "corekit/log/log_manager.h"
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/element_problems.h"
#include "corekit/problems/in_hand.h"
#include "platform/files.h"
#include "platform/service.h"
#include "server/processing/job_files.h"
#include "server/settings/ostrel_settings.h"
#include "server/tools/built_in_tool.h"
#include "server/tools/job_needs.h"
#include "server/tools/move.h"
#include "server/tools/move_failure.h"

#include <QFile>
#include <QFileInfo>

using namespace ZECore;
using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

namespace {

constexpr auto fullScanEvery = 5s;
constexpr auto askForThreadsAgainAfter = 1s;
constexpr auto graceTime = 30s;
constexpr auto runsEndWithin = 10s;
constexpr auto longestRun = 24h;

const QString overdueText =
    u"The time for job '%1' is over, but it can't end while its files are being moved or their share does not answer"_s;

void reportTimeOut(JobRun &run)
{
    run.log().log(LogType::Error, u"Configurator was terminated because the operation timed out"_s, LogWeight::Decisive);
}

// Perhaps the element could not write its result, whatever it says itself. That is not the job's fault.
std::optional<JobResult> holdForLackOfMeans(JobRun &run, const QString &temporaryFolder)
{
    const bool isShort = platform::isDiskFull(temporaryFolder) || !findShortage().isEmpty();
    const bool hasFolder = QFileInfo::exists(run.workFolder());
    if ((hasFolder && !isShort) || run.presence() != Presence::There)
        return std::nullopt;
    return isShort ? holdForShortage(run) : logAndHold(run, u"Folder '%1' can't be created"_s, run.workFolder());
}

// Stands in for the tool of a type that this server doesn't know. Its jobs become problem jobs.
class UnknownTool : public BuiltInTool
{
public:
    UnknownTool() : BuiltInTool("Control", "Control", TaskCategory::Internal) {}

protected:
    JobResult executeJobImpl(JobRun &run) override
    {
        run.log().log(LogType::Error, u"Can't process job: encountered unknown tool '%1'"_s, run.ticket().getActiveActionType(),
                      LogWeight::Decisive);
        return JobResult::Discard;
    }
};

// For whoever asks why a job isn't processed.
void tellOfWait(const IJT &ticket, const Need &lacks)
{
    Logging::instance().log({.type = LogType::Debug,
                             .text = u"'%4' waits until there is a free '%1'"_s,
                             .argument = lacks.name,
                             .ticket = ticket.getJobId(),
                             .flow = ticket.getFlowName(),
                             .folder = folderOf(ticket.getActiveFileName()),
                             .file = fileNameOf(ticket.getActiveFileName())});
}

void reportMissingFlow(const IJT &ticket)
{
    Logging::instance().log({.type = LogType::Error,
                             .text = u"Flow with internal ID = %1 can't be found"_s,
                             .argument = ticket.getFlowId(),
                             .ticket = ticket.getJobId(),
                             .folder = folderOf(ticket.getActiveFileName()),
                             .file = fileNameOf(ticket.getActiveFileName())});
}

// A stay counts once, however often the element tries.
void endStayInFolder(JobRun &run)
{
    IJT leaving = run.ticket();
    if (leaving.getTimeStamp().first.isEmpty())
        return;
    noteStayInFolder(leaving);
    leaving.setTimeStamp({}, {});
    run.setTicket(leaving);
}

// A problem job may be retried.
JobResult refuseWork(JobRun &run, const QByteArray &work)
{
    run.log().log(LogType::Error, u"The server ended unexpectedly each time this job was in element '%1'"_s,
                  run.element().getName(), LogWeight::Decisive);
    InHand::pardon(work);
    return JobResult::Discard;
}

// Tickets know no size for folders. A small one would only wait for a second turn.
bool isQuicklyCopied(const QString &job)
{
    constexpr qint64 mostEntries = 200;
    const std::optional<Extent> extent = Extent::of(QFile::encodeName(job));
    return extent && extent->entries <= mostEntries && extent->bytes <= mostBytesOfSmallJob;
}

} // namespace

Dispatcher::Dispatcher(IJTQueue &queue, const ToolRegistry &tools, const OstrelSettings &settings)
    : m_queue(queue), m_tools(tools), m_settings(settings), m_unknownTool(std::make_unique<UnknownTool>())
{
}

Dispatcher::~Dispatcher()
{
    stop();
}

void Dispatcher::start()
{
    m_thread = std::jthread([this](std::stop_token stop) { work(stop); });
}

void Dispatcher::stop()
{
    if (!m_thread.joinable())
        return;
    m_thread.request_stop();
    m_thread.join();
    m_threads.waitForTasks(runsEndWithin);
}

// Nobody is told by name: a job that was passed over has a turn again as soon as what it lacked is free. The full scan is a net.
// What it catches although nothing has changed since the last look is a fault.
void Dispatcher::work(std::stop_token stop)
{
    auto nextFullScan = Clock::now() + fullScanEvery;
    while (!stop.stop_requested()) {
        quint64 known = m_capacity.lastChange();
        auto lookAgain = nextFullScan;
        beginJobs(stop, lookAgain);
        if (Clock::now() >= nextFullScan) {
            nextFullScan = lookAgain = Clock::now() + fullScanEvery;
            const quint64 offered = m_queue.offerAgain();
            const bool isOnlyChange = offered == known + 1;
            known = offered;
            const QString found = beginJobs(stop, lookAgain);
            if (isOnlyChange && !found.isEmpty() && m_capacity.lastChange() == known)
                log_debug("This job was overlooked: "_L1 + found, "Dispatcher::work");
        }
        if (Clock::now() < m_threadsLackUntil)
            lookAgain = m_threadsLackUntil;
        m_capacity.waitForChange(known, lookAgain, stop);
    }
}

// Begins all that can run now, and returns the id of the last one.
QString Dispatcher::beginJobs(std::stop_token stop, Clock::time_point &lookAgain)
{
    QString begun;
    // Some parts of the server end before this one. A job that begins meanwhile would hold up the end.
    const auto mayBegin = [&] { return !stop.stop_requested() && !platform::ShutdownSignals::wasRequested(); };
    while (mayBegin() && Clock::now() >= m_threadsLackUntil) {
        const IJT job = m_queue.next(lookAgain);
        if (job.isNull())
            break;
        if (begin(job))
            begun = job.getJobId();
    }
    return begun;
}

// False when the job can't begin now.
bool Dispatcher::begin(const IJT &ticket)
{
    const FlowPtr flow = IFlowManager::instance()->getFlow(ticket.getFlowId());
    if (!flow) {
        if (m_queue.passOver(ticket, {}, {.name = "flow "_L1 + ticket.getFlowId(), .places = 0}))
            reportMissingFlow(ticket);
        return false;
    }
    // Its connection may have been put on hold since the job was queued. One that arrives has yet to choose a connection.
    if (ticket.getActiveActionType() != IJTAction::arrivalType && withNextAction(ticket, *flow).isHeld()) {
        m_queue.addNext(ticket);
        return false;
    }
    IDawnlitPlugin *known = m_tools.findTool(ticket.getActiveActionType());
    IDawnlitPlugin *tool = known ? known : m_unknownTool.get();
    const JobNeeds needs = needsOf(ticket, *flow, *tool, *m_settings.values());
    Need lacks;
    Lease work = m_capacity.take(needs.work, &lacks);
    Lease element = work ? m_capacity.take(needs.element, &lacks) : Lease();
    if (!element) {
        if (m_queue.passOver(ticket, needs.all(), lacks))
            tellOfWait(ticket, lacks);
        return false;
    }
    const auto run = m_queue.start(ticket);
    if (!run)
        return false;
    run->keep(std::move(work));
    run->keep(std::move(element));
    prepare(*run, flow, *tool);
    const Active active{run, tool, flow->getId(), run->element().getName(), run->ticket().getActiveFileName()};
    std::unique_lock lock(m_mutex);
    m_active.push_back(active);
    if (m_threads.run([this, active] { runJob(active); }))
        return true;
    m_active.pop_back();
    lock.unlock();
    run->takeBackPreparation();
    m_threadsLackUntil = Clock::now() + askForThreadsAgainAfter;
    reportLackOfThreads();
    return false;
}

void Dispatcher::prepare(JobRun &run, FlowPtr flow, const IDawnlitPlugin &tool) const
{
    const auto lastTry = ElementProblems::instance().takeFailedTry(run.ticket().getJobId());
    const auto log = LogManager::instance().createLogInterface(tool.getShortName(), &run.ticket(), flow.get(), lastTry.get());
    run.prepare(flow, log, timeOutFor(tool), m_settings.values()->temp);
}

// The lack may last all night, so it is logged once an hour at most.
void Dispatcher::reportLackOfThreads()
{
    if (m_reportedLackAt && Clock::now() - *m_reportedLackAt < 1h)
        return;
    m_reportedLackAt = Clock::now();
    Logging::instance().log(LogType::Error, u"The system allows no further threads; jobs wait until it does"_s);
}

std::chrono::seconds Dispatcher::timeOutFor(const IDawnlitPlugin &tool) const
{
    std::chrono::minutes limit = 0min;
    if (tool.getTaskCategory() == TaskCategory::FileTransfer)
        limit = std::chrono::minutes(m_settings.values()->abortTransfersMinutes);
    else if (tool.getTaskCategory() == TaskCategory::ExternalProcess || tool.getTaskCategory() == TaskCategory::LongProcess)
        limit = std::chrono::minutes(m_settings.values()->abortProcessesMinutes);
    return limit > 0min ? limit : longestRun;
}

void Dispatcher::runJob(const Active &active)
{
    JobRun &run = *active.run;
    if (closeIfFileIsMissing(run))
        return ended(run);
    if (run.ticket().getActiveActionType() != IJTAction::arrivalType)
        endStayInFolder(run);
    run.log().log(LogType::Started, u"Job was started"_s);
    const std::optional<JobResult> result = execute(run, *active.tool);
    if (!result)
        return getInLineAgain(run);
    const bool isTriedAgain = *result == JobResult::Hold && run.hasProblem();
    if (isTriedAgain)
        ElementProblems::instance().keepFailedTry(run.ticket().getJobId(), run.log().shared_from_this());
    else if (*result == JobResult::Finalize || *result == JobResult::Hold)
        ElementProblems::instance().noteSuccess(run.flow().getId(), run.elementId());
    const bool isClosed = active.tool->finalizeJobExecution(run, *result);
    ended(run);
    if (!isClosed) // closeOverdueRuns() has given up on it.
        return;
    const bool waits = isTriedAgain || *result == JobResult::Suspend;
    run.log().log(LogType::Finished, waits ? u"Job waits to be tried again"_s : u"Job was finished"_s);
}

// A job whose share is away waits for it. One whose file is gone waits no more, unless it has only another place by now. Should
// it come back, its folder has to report it again.
bool Dispatcher::closeIfFileIsMissing(JobRun &run)
{
    const Presence presence = run.presence();
    if (presence == Presence::There)
        return false;
    if (presence == Presence::Unknown) {
        run.close(JobResult::Suspend);
        return true;
    }
    run.close(JobResult::Finalize);
    const QString path = run.ticket().getActiveFileName();
    const auto now = FileManager::instance().getFileIJTByPrefix(run.ticket().getJobId());
    if (now && now->getActiveFileName() != path)
        m_queue.requeue(now->getJobId());
    else
        FileManager::instance().tellArrivals({path});
    return true;
}

void Dispatcher::getInLineAgain(JobRun &run)
{
    run.log().log(LogType::Finished, u"Job is ready, and waits for its turn"_s);
    if (run.close(JobResult::Finalize))
        m_queue.addIJT(run.ticket());
    ended(run);
}

// Empty for a large job that was only copied. That may take long, so others could have the element meanwhile.
std::optional<JobResult> Dispatcher::execute(JobRun &run, IDawnlitPlugin &tool) const
{
    // Neither a move of the job nor its download can end the server, and moves come too often to be noted.
    const bool readsJob = tool.readsJob(run.element());
    JobFiles files(run, m_settings.values()->taken);
    const QByteArray work = readsJob ? InHand::keyOf(run.ticket()) : QByteArray();
    if (readsJob && InHand::refused(work)) {
        const JobResult result = refuseWork(run, work);
        files.putBack(result);
        return result;
    }
    std::optional<InHand> inHand;
    if (readsJob)
        inHand.emplace(work);
    // A large job may be on its way for hours, and sites that are down have an alert of their own.
    const bool isTransfer = tool.getTaskCategory() == TaskCategory::FileTransfer;
    const Lease alert = isTransfer ? Lease()
                                   : AlertManager::instance().setLongProcessStart(tool.getShortName(), run.flow().getFlowName(),
                                                                                  run.element().getName());
    bool hasLeftElement = false;
    const auto leaveElement = [&] {
        hasLeftElement = leavesElementToOthers(run.ticket(), run.element(), tool) && !isQuicklyCopied(run.jobPath());
        if (hasLeftElement)
            run.leaveElement();
    };
    const std::optional<JobResult> refusal = readsJob ? files.takeIn(leaveElement) : std::nullopt;
    if (hasLeftElement && !refusal)
        return std::nullopt;
    // A run that was stopped meanwhile may have lost its places to others.
    const bool mayBegin = !refusal && !run.stopToken().stop_requested();
    const JobResult result = judge(run, mayBegin ? tool.executeJob(run) : refusal.value_or(JobResult::Suspend));
    files.putBack(result);
    return result;
}

// Whether a run that has not succeeded is repeated, waits, or fails for good.
JobResult Dispatcher::judge(JobRun &run, JobResult result) const
{
    // A job that is suspended because it ran out of time would be retried for ever. One that was only copied has not begun.
    if (result == JobResult::Suspend && run.isTimeOver() && !run.hasLeftElement()) {
        reportTimeOut(run);
        return JobResult::Discard;
    }
    if (result == JobResult::Discard)
        return holdForLackOfMeans(run, m_settings.values()->temp).value_or(result);
    return result;
}

void Dispatcher::ended(const JobRun &run)
{
    m_lastRunEnded = Clock::now();
    const std::lock_guard lock(m_mutex);
    std::erase_if(m_active, [&](const Active &active) { return active.run.get() == &run; });
}

QList<RunningJob> Dispatcher::runningJobs(const QString &flowId) const
{
    const std::lock_guard lock(m_mutex);
    QList<RunningJob> jobs;
    for (const Active &active : m_active) {
        if (flowId.isEmpty() || active.flowId == flowId)
            jobs << RunningJob{active.flowId, active.tool->getShortName(), active.elementName, fileNameOf(active.jobPath),
                               active.run->isChangingFiles()};
    }
    return jobs;
}

void Dispatcher::stopLongWork(const QString &flowId)
{
    const auto isLong = [](TaskCategory category) {
        return category == TaskCategory::FileTransfer || category == TaskCategory::LongProcess;
    };
    std::unique_lock lock(m_mutex);
    const std::vector<Active> runs = m_active;
    lock.unlock();
    for (const Active &active : runs) {
        if (active.flowId == flowId && isLong(active.tool->getTaskCategory()))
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
        active.tool->abortWork(active.jobPath);
    }
    QSet<QString> overdue;
    for (const Active &active : toClose) {
        const bool mayTakeLonger = active.run->hasLeftElement() && FileHandler::answers(folderOf(active.jobPath));
        if (abandonRun(active) || mayTakeLonger)
            continue;
        overdue << active.jobPath;
        const QString name = JobName::fileNameWithoutPrefix(fileNameOf(active.jobPath));
        AlertManager::instance().addTrouble(active.jobPath, {LogType::Error, overdueText, name});
    }
    for (const QString &path : std::exchange(m_overdue, overdue) - overdue)
        ElementProblems::instance().remove({}, path);
}

// False while the run copies its job or changes files, and while the job's share doesn't answer: whoever touches the job then
// never returns. The next look tries again; until then the jobs of others can have its places.
bool Dispatcher::abandonRun(const Active &active)
{
    JobRun &run = *active.run;
    const bool mayBeTouched = !run.hasLeftElement() && FileHandler::answers(folderOf(run.jobPath()));
    const bool isClosed = mayBeTouched && run.close(JobResult::Discard, [&](JobClaim &claim) {
        const QString tool = active.tool->getFullName();
        Logging::instance().log(LogType::Debug, u"jobArrived thread for %1 is about to be terminated because of timeout"_s, tool);
        active.tool->terminatePlugin(run);
        Logging::instance().log(LogType::Error, u"jobArrived thread for %1 has been terminated"_s, tool);
        reportTimeOut(run);
        return active.tool->makeProblemJob(run, claim);
    });
    if (!isClosed) {
        run.giveBackLeases();
        return false;
    }
    run.log().log(LogType::Finished, u"Job was finished"_s);
    ended(run);
    return true;
}
