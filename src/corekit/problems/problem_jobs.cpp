#include "corekit/problems/problem_jobs.h"
#include "corekit/base/time_text.h"
#include "corekit/element/held_job.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/path_text.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/job_step.h"
#include "corekit/jobs/ticket_store.h"
#include "corekit/log/log_manager.h"
#include "corekit/log/message_text.h"
#include "corekit/problems/alert_manager.h"
#include "env/xml_key.h"
#include "platform/files.h"

#include <QDir>
#include <QFileInfo>

using namespace Qt::StringLiterals;

namespace ZECore {

static constexpr auto usualPause = std::chrono::minutes(1);
static constexpr auto pauseWhileClaimed = std::chrono::milliseconds(200);

ProblemJobManager &ProblemJobManager::instance()
{
    static ProblemJobManager *manager = new ProblemJobManager;
    return *manager;
}

void ProblemJobManager::finalize()
{
    instance().m_retry.stopAndWait();
}

ProblemJobManager::ProblemJobManager() : m_retry(usualPause, [this](std::stop_token) { forceProcessingQueuedJobs(); }) {}

void ProblemJobManager::setProblemFilesFolder(const QString &folder)
{
    const std::lock_guard lock(m_mutex);
    m_folder = folder;
}

void ProblemJobManager::startScanning()
{
    m_retry.start();
}

bool ProblemJobManager::moveProblemFile(JobClaim &claim, const ProblemJobInfo &info, const Flow &flow, ILogInterface &log)
{
    QString folder;
    {
        const std::lock_guard lock(m_mutex);
        folder = m_folder + u'/' + flow.getFolderName();
    }
    const IJT job = claim.ticket();
    const QString path = job.getActiveFileName();
    // A run that is given up may have sent the job on just before. What a script has left behind comes without a path.
    const bool hasGoneOn = !info.jobPath.isEmpty() && info.jobPath != path;
    if (hasGoneOn || FileHandler::presenceOf(path) != Presence::There)
        return false;
    const auto fill = [&](IJT &ticket) {
        ProblemJobInfo problem = info;
        problem.reason = info.message;
        problem.flowId = flow.getId();
        problem.activeActionId = job.getActiveAction().getProperty(XMLKey::ID_);
        problem.jobPath = job.getHomePath(); // A job that was taken in is retried where its users see it.
        // One that has arrived still names the connection over which it came.
        problem.connectionId = ticket.getState() == IJTState::Waiting ? ticket.getCopiedForConnection() : QString();
        problem.time = ticketTime();
        ticket.setProblem(problem);
        ticket.setFlowInfo(flow.getId(), flow.getFlowName()); // It may have come from another one just now.
        ticket.setState(IJTState::EndedBadly);
        ticket.setCopiedForConnection({});
        ticket.setHold(false);
        ticket.setTimeStamp({}, {}); // The folder's statistics have counted it.
        OccurrenceFullInfo failed;
        failed.type = u"Failed"_s;
        failed.module = info.module;
        failed.flow = flow.getFlowName();
        failed.elementId = info.elementId;
        ticket.addOccurrence(failed);
    };
    JobStep step(claim);
    // If the move fails, it becomes a problem job where it lies.
    JobStep stay(claim);
    fill(step.putJob(path, folder));
    fill(stay.keepJob());
    if (!(QDir().mkpath(folder) && step.commit(log)) && !stay.commit(log))
        return false;
    AlertManager::instance().setProblemJob(JobName::fileNameWithoutPrefix(QFileInfo(path).fileName()), flow.getFlowName(),
                                           info.message);
    return true;
}

// The files in a folder by the jobs whose prefixes they have. Whoever types a whole new name drops the prefix, too. Then only the
// file itself tells which job it is.
static QHash<QString, QString> jobFilesIn(const QString &folder)
{
    QHash<QString, QString> files;
    for (const FolderEntry &entry : listFolder(diskPath(folder)).value_or(std::vector<FolderEntry>())) {
        const QString path = folder + u'/' + entry.name;
        const QString prefix = JobName::getPrefix(entry.name);
        files.insert(prefix.isEmpty() ? platform::lastingPartOf(platform::identityOf(path)) : prefix, path);
    }
    // A file that has just gone has no identity, and neither have the tickets of earlier versions.
    files.remove(QString());
    return files;
}

static QString renamedFileOf(const IJT &ticket, const QHash<QString, QString> &files)
{
    const QString path = files.value(ticket.getJobId());
    const bool isTheJob = FileManager::instance().identify(path, ticket) == Newcomer::KnownJob;
    return isTheJob ? path : files.value(platform::lastingPartOf(ticket.getFileIdentity()));
}

// Those of these failed jobs whose files are there. A job may have failed because of its name, and people put that right where it
// lies. No folder reports it there, so its ticket learns the new name here.
static QList<IJT> presentAmong(const QList<IJT> &failed)
{
    FileManager &jobs = FileManager::instance();
    QList<IJT> present;
    QHash<QString, QHash<QString, QString>> filesByFolder;
    for (const IJT &ticket : failed) {
        if (!jobs.hasVanished(ticket)) {
            present << ticket;
            continue;
        }
        const QString folder = folderOf(ticket.getActiveFileName());
        if (!filesByFolder.contains(folder))
            filesByFolder.insert(folder, jobFilesIn(folder));
        const QString path = renamedFileOf(ticket, filesByFolder[folder]);
        if (path.isEmpty())
            continue;
        JobClaim claim = jobs.claim(ticket.getJobId());
        // Somebody works on it, or has just done so.
        if (claim.ticket().getActiveFileName() != ticket.getActiveFileName())
            continue;
        claim.noteMovedTo(path);
        IJT renamed = claim.ticket();
        ProblemJobInfo problem = renamed.getProblem();
        problem.jobPath = folderOf(problem.jobPath) + u'/' + fileNameOf(path);
        renamed.setProblem(problem);
        if (!claim.save(renamed))
            log_assert("Job ticket can't be saved: "_L1 + ticket.getJobId(), "ProblemJobManager");
        present << renamed;
    }
    return present;
}

static QString jobIdIn(const QString &idOrPath)
{
    const QString dashboardPrefix = u"Job_"_s;
    if (idOrPath.startsWith(dashboardPrefix))
        return idOrPath.mid(dashboardPrefix.size());
    const QString prefix = JobName::getPrefix(QFileInfo(idOrPath).fileName());
    if (!prefix.isEmpty())
        return prefix;
    if (!idOrPath.contains(u'/'))
        return idOrPath;
    // Somebody may have typed a whole new name.
    const QList<IJT> failed = presentAmong(TicketStore::instance().failed());
    const auto renamed = std::ranges::find(failed, idOrPath, &IJT::getActiveFileName);
    return renamed == failed.end() ? QString() : renamed->getJobId();
}

void ProblemJobManager::queueJobForRetry(const QString &id)
{
    const QString jobId = jobIdIn(id);
    // Whatever else was selected can't be claimed, and would be tried again for ever.
    if (!FileManager::instance().getFileIJTByPrefix(jobId))
        return;
    {
        const std::lock_guard lock(m_mutex);
        m_queued.insert(jobId);
    }
    m_retry.wake();
}

void ProblemJobManager::forceProcessingQueuedJobs()
{
    QStringList queued;
    {
        const std::lock_guard lock(m_mutex);
        queued = m_queued.values();
    }
    // Their ids grow, so the jobs go on in the order in which they came.
    queued.sort();
    QList<IJT> tickets;
    for (const QString &jobId : std::as_const(queued)) {
        if (const std::optional<IJT> ticket = TicketStore::instance().find(jobId))
            tickets << *ticket;
    }
    (void)presentAmong(tickets); // They go on under the names that people have given them.
    for (const QString &jobId : std::as_const(queued)) {
        if (!sendBack(jobId))
            continue;
        const std::lock_guard lock(m_mutex);
        m_queued.remove(jobId);
    }
    // A job that has only just failed is still claimed.
    const std::lock_guard lock(m_mutex);
    m_retry.setInterval(m_queued.isEmpty() ? usualPause : pauseWhileClaimed);
}

// The flow in which the job has failed. Tickets of earlier versions otherwise name the one from which it had come.
static FlowPtr flowOf(const IJT &failed)
{
    return IFlowManager::instance()->getFlow(failed.getProblem().flowId);
}

// The folder in which the job goes on: the one in which it failed, or that of its element, which may have another one by now. The
// former one may belong to another customer. Empty when the element has been removed, or the job came from a script's temporary
// folder.
static QString wayBack(const IJT &ticket)
{
    const FlowPtr flow = flowOf(ticket);
    if (!flow)
        return {};
    const ProblemJobInfo problem = ticket.getProblem();
    // The connection itself may begin at another customer's folder by now.
    const FlowObject holder =
        flow->getFlowObject(problem.connectionId.isEmpty() ? problem.elementId : ticket.getActiveAction().sourceId());
    // An element "Problem jobs" takes its jobs from the problem folder, which is in no flow.
    if (holder.is(ElementType::ProblemFilesFolder) || !flow->findFolderObjectId(problem.jobPath).isEmpty())
        return folderOf(problem.jobPath);
    // From other elements' folders, nobody would send it on.
    return holder.isWatchedFolder() ? holder.getFolderPath() : QString();
}

// The dashboard and the log say why the retry has failed, and no longer why the job had.
static void explainStay(JobClaim &claim, ILogInterface &log, const LogMessage &reason)
{
    IJT ticket = claim.ticket();
    ProblemJobInfo problem = ticket.getProblem();
    log.log(reason);
    problem.logMessage = log.lastRecord();
    problem.message = fillMessage(problem.logMessage);
    ticket.setProblem(problem);
    if (!claim.save(ticket))
        log_assert("Job ticket can't be saved: "_L1 + ticket.getJobId(), "ProblemJobManager::sendBack");
}

// The element in whose folder the job lay when it failed.
static FlowObject holderOf(const IJT &failed)
{
    const FlowPtr flow = flowOf(failed);
    return flow ? flow->getFlowObject(flow->findFolderObjectId(failed.getProblem().jobPath)) : FlowObject();
}

// The job goes on over the connection that it had chosen when it failed. Its siblings have taken the others. In a checkpoint, its
// user decides again.
static void chooseWay(IJT &again, const IJT &failed)
{
    const FlowObject holder = holderOf(failed);
    const bool isAtCheckpoint = holder.is(ElementType::Checkpoint);
    if (isAtCheckpoint)
        again.setNextAction(holder.getId(), holder.getId(), holder.getType());
    again.setCopiedForConnection(isAtCheckpoint ? QString() : failed.getProblem().connectionId);
    again.setState(again.getCopiedForConnection().isEmpty() ? IJTState::New : IJTState::Waiting);
    if (again.getState() == IJTState::New)
        return;
    // A connection counts only in the folder in which it was chosen.
    IJTAction way = again.getActiveAction();
    way.setProperty(XMLKey::SOURCEFILENAME, again.getActiveFileName());
    again.setActiveAction(way);
}

// Returns false when the job is claimed just now and must stay in the queue.
bool ProblemJobManager::sendBack(const QString &jobId)
{
    JobClaim claim = FileManager::instance().claim(jobId);
    if (!claim)
        return false;
    const IJT ticket = claim.ticket();
    // Somebody may have asked for the retry twice.
    if (ticket.getState() != IJTState::EndedBadly)
        return true;
    const auto log = LogManager::instance().createLogInterface(u"Problem jobs"_s, &ticket);
    const QString folder = wayBack(ticket);
    const QString path = ticket.getActiveFileName();
    if (folder.isEmpty()) {
        explainStay(
            claim, *log,
            {LogType::Error,
             u"No element takes jobs from the folder in which this job failed; move it by hand from '%1' to the folder in "
             "which it is to go on"_s,
             path});
        return true;
    }
    // When the job left its folder, its source may have stayed behind under its name.
    const bool isNameTaken = FileManager::instance().isIgnoredFile(folder + u'/' + QFileInfo(path).fileName());
    JobStep step(claim);
    IJT &again = isNameTaken ? step.putNewJob(path, folder) : step.putJob(path, folder);
    chooseWay(again, ticket);
    again.setProblem({});
    again.setCheckpointEnterTime(); // Otherwise a job that failed because it was overdue would fail again at once.
    if (!step.commit(*log)) {
        const QString reason = reasonToWait(step.failure(), path);
        explainStay(claim, *log,
                    {.type = LogType::Error,
                     .text = reason.isEmpty() ? u"Failed to move job to folder '%1'"_s : reason,
                     .argument = folder,
                     .folder = folder});
    }
    return true;
}

QList<ProblemJobDetails> ProblemJobManager::getDisplayData() const
{
    QSet<QString> queued;
    {
        const std::lock_guard lock(m_mutex);
        queued = m_queued;
    }
    QList<ProblemJobDetails> jobs;
    for (const IJT &ticket : presentAmong(TicketStore::instance().failed())) {
        const ProblemJobInfo problem = ticket.getProblem();
        jobs << ProblemJobDetails{ticket.getJobId(),
                                  problem.flowId,
                                  problem.elementId,
                                  problem.time,
                                  problem.module,
                                  problem.jobPath,
                                  problem.message,
                                  ticket.getActiveFileName(),
                                  queued.contains(ticket.getJobId()) ? ProblemJobStatus::QueuedForRetry
                                                                     : ProblemJobStatus::Problem,
                                  problem.logMessage};
    }
    return jobs;
}

} // namespace ZECore
