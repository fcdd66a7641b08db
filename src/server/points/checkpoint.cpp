#include "server/points/checkpoint.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/path_text.h"
#include "corekit/jobs/job_step.h"
#include "corekit/jobs/next_hop.h"
#include "corekit/log/silent_log.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/problems/problem_jobs.h"
#include "corekit/tickets/count_manager.h"
#include "corekit/users/user_db.h"
#include "env/xml_key.h"

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

QString argumentPair(const QString &first, const QString &second)
{
    return conv(first) + u',' + conv(second);
}

// The job keeps its base name. A file brings its own suffix, and a folder has none: "Ad 1.2" and "Ad 1.3" stay apart. A dot at
// the start of the name begins no suffix.
QString nameOfReplacement(const QFileInfo &job, const QFileInfo &replacement)
{
    const bool hasSuffix = !job.isDir() && JobName::fileNameWithoutPrefix(job.fileName()).lastIndexOf(u'.') > 0;
    const QString baseName = hasSuffix ? job.completeBaseName() : job.fileName();
    if (replacement.isFile() && !job.isDir() && replacement.suffix() == job.suffix())
        return job.fileName();
    if (replacement.isFile() && !replacement.suffix().isEmpty())
        return baseName + u'.' + replacement.suffix();
    return baseName;
}

} // namespace

CheckpointConnection CheckpointConnection::of(const FlowObject &connection)
{
    if (!connection.getName().isEmpty() || !connection.getFlow())
        return {connection.getId(), connection.getName()};
    return {connection.getId(), connection.getFlow()->getFlowObject(connection.destinationId()).getName()};
}

QList<FlowObject> Checkpoint::allowedTo(const QString &user, const Flow &flow)
{
    const Permission permission = UserDBManager::instance().selectUserCheckpoints(user, flow.getId());
    QList<FlowObject> points = flow.getFlowObjects(ElementType::Checkpoint);
    points.removeIf([&](const FlowObject &point) { return !permission.allows(point.getId()); });
    return points;
}

std::optional<Checkpoint> Checkpoint::find(const Flow &flow, const QString &elementId, const QString &user)
{
    const FlowObject element = withId(allowedTo(user, flow), elementId);
    return element.isNull() ? std::nullopt : open(element, user);
}

std::optional<Checkpoint> Checkpoint::of(const FlowObject &element)
{
    if (!element.is(ElementType::Checkpoint)) {
        log_assert(u"Invalid object type"_s, "Checkpoint::of");
        return std::nullopt;
    }
    return open(element, {});
}

std::optional<Checkpoint> Checkpoint::open(const FlowObject &element, const QString &user)
{
    const Checkpoint checkpoint(element, user);
    if (!checkpoint.hasBackingFolder(u"Checkpoint backing folder path is empty; reactivate the flow"_s,
                                     u"Checkpoint backing folder '%1' does not exist; reactivate the flow"_s))
        return std::nullopt;
    return checkpoint;
}

bool Checkpoint::requiresMetadata() const
{
    return m_element.getFieldAsBool(XMLKey::METADATA);
}

bool Checkpoint::allowsMultipleOutputs() const
{
    return m_element.getFieldAsBool(XMLKey::MULTIPLEOUTPUTS);
}

bool Checkpoint::allowsReplacing() const
{
    return m_element.getFieldAsBool(XMLKey::ALLOWREPLACINGJOB);
}

bool Checkpoint::showsReports() const
{
    return m_element.getFieldAsBool(XMLKey::ENABLEREPORTVIEWING);
}

// Prefixes count up, so the order of the names is the order in which the jobs entered the system.
QStringList Checkpoint::entries() const
{
    QStringList names = namesIn(m_folder, Names::OfAll);
    names.removeIf([this](const QString &name) { return FileManager::instance().isIgnoredFile(m_folder + u'/' + name); });
    return names;
}

QList<IJT> Checkpoint::scanForJobs() const
{
    const FileManager &files = FileManager::instance();
    QList<IJT> tickets;
    for (const QString &name : entries()) {
        const QString jobId = JobName::getPrefix(name);
        if (jobId.isEmpty()) {
            reportSight(record(LogType::Warning, u"Checkpoint contains job '%1' without unique name prefix"_s, name));
            continue;
        }
        if (files.isClaimed(jobId))
            continue;
        const std::optional<IJT> ticket = files.getFileIJTByPrefix(jobId);
        if (!ticket)
            reportSight(record(LogType::Warning, u"Failed to find job ticket for job '%1'"_s, jobId, jobId));
        else if (ticket->getActiveFileName() != m_folder + u'/' + name)
            tickets << takeMovedJob(m_folder + u'/' + name, *ticket);
        else if (isWaiting(*ticket))
            tickets << *ticket;
    }
    tickets.removeIf([](const IJT &ticket) { return ticket.isNull(); });
    return tickets;
}

// Such as a problem job, when the dashboard tells to move it by hand to where it is to go on.
IJT Checkpoint::takeMovedJob(const QString &path, const IJT &ticket) const
{
    if (FileManager::instance().identify(path, ticket) != Newcomer::KnownJob)
        return {};
    JobClaim claim = FileManager::instance().claim(ticket.getJobId());
    if (claim.ticket().getActiveFileName() != ticket.getActiveFileName() || !QFileInfo::exists(path))
        return {};
    claim.noteMovedTo(path);
    IJT moved = claim.ticket();
    moved.setFlowInfo(m_flow->getId(), m_flow->getFlowName());
    moved.setLeftFlow(false);
    moved.setProblem({});
    letWait(moved);
    return claim.save(moved) ? moved : IJT();
}

void Checkpoint::letWait(IJT &ticket) const
{
    ticket.setState(IJTState::New);
    ticket.setCopiedForConnection({});
    ticket.setNextAction(getId(), getId(), m_element.getType());
    ticket.setCheckpointEnterTime();
}

bool Checkpoint::isWaiting(const IJT &ticket) const
{
    return !ticket.isNull() && ticket.getState() == IJTState::New && QFileInfo(ticket.getActiveFileName()).path() == m_folder;
}

std::optional<IJT> Checkpoint::waitingJob(const QString &jobId, const QString &displayName) const
{
    const FileManager &files = FileManager::instance();
    if (!JobName::isPrefix(jobId) || files.isClaimed(jobId))
        return std::nullopt;
    const std::optional<IJT> ticket = files.getFileIJTByPrefix(jobId);
    if (!ticket || !isWaiting(*ticket)) {
        report(record(LogType::Warning, u"Job '%1' is missing; it has been removed or processed"_s,
                      displayName.isEmpty() ? jobId : displayName, jobId));
        return std::nullopt;
    }
    if (!QFileInfo::exists(ticket->getActiveFileName())) {
        report(record(LogType::Warning, u"Failed to find file '%11' for job '%12'"_s,
                      argumentPair(ticket->getActiveFileName(), jobId), jobId));
        return std::nullopt;
    }
    return ticket;
}

// The first look keeps a caller from holding up, even for a moment, a job that is somewhere else.
JobClaim Checkpoint::claimJob(const QString &jobId, const QString &displayName) const
{
    if (!waitingJob(jobId, displayName))
        return {};
    JobClaim claim = FileManager::instance().claim(jobId);
    return isWaiting(claim.ticket()) ? std::move(claim) : JobClaim();
}

CheckpointJobInfo Checkpoint::getJobInfo(const IJT &ticket) const
{
    const IJFSubmitInfo submitted = ticket.getSubmitInfo().value_or(IJFSubmitInfo());
    const QString fullName = UserDBManager::instance().getUserFullName(submitterOf(submitted));
    SilentLog silent;
    return {.jobName = JobName::fileNameWithoutPrefix(QFileInfo(ticket.getActiveFileName()).fileName()),
            .userFullName = fullName.isEmpty() ? submitted.userName : fullName,
            .size = FileHandler::getByteCount(ticket.getActiveFileName()),
            .submitTime = submitted.submitTime,
            .enterTime = ticket.getCheckpointEnterTime(),
            .metadataToDisplay = MetadataManager::getMetadataToDisplay(m_element, ticket, &silent),
            .requiresMetadata = requiresMetadata(),
            .metadataToFill = MetadataManager::getMetadataToFill(m_element, ticket, &silent),
            .multipleOutputs = allowsMultipleOutputs(),
            .connections = getConnections(),
            .enableReportViewing = showsReports(),
            .allowReplacingJob = allowsReplacing(),
            .reportFileName = QFileInfo(getReportPath(ticket)).fileName()};
}

QList<CheckpointConnection> Checkpoint::getConnections() const
{
    QList<CheckpointConnection> connections;
    for (const FlowObject &connection : m_flow->getOutgoingConnections(getId()))
        connections << CheckpointConnection::of(connection);
    return connections;
}

QString Checkpoint::getReportPath(const IJT &ticket) const
{
    if (!showsReports())
        return {};
    const QString path =
        MetadataManager::instance().getDatasetPath(ticket, m_element.getFieldAsString(XMLKey::REPORTDATASETNAME));
    return QFileInfo::exists(path) ? path : QString();
}

bool Checkpoint::fireJob(JobClaim claim, const CheckpointDecision &decision, IJTQueue &queue) const
{
    const QString path = claim.ticket().getActiveFileName();
    return claim && send(claim, path, QFileInfo(path).fileName(), decision, queue);
}

bool Checkpoint::replaceJob(JobClaim claim, const QString &newPath, const CheckpointDecision &decision, IJTQueue &queue) const
{
    if (!claim || !allowsReplacing())
        return false;
    const QString name = nameOfReplacement(QFileInfo(claim.ticket().getActiveFileName()), QFileInfo(newPath));
    if (send(claim, newPath, name, decision, queue))
        return true;
    IJT unlocked = claim.ticket();
    unlocked.setCheckpointLock({});
    if (!claim.save(unlocked))
        log_assert(u"Job ticket can't be saved: "_s + unlocked.getJobId(), "Checkpoint::replaceJob");
    return false;
}

// One step gives the job its content from `source`, makes its copies and decides where each goes next.
bool Checkpoint::send(JobClaim &claim, const QString &source, const QString &name, const CheckpointDecision &decision,
                      IJTQueue &queue) const
{
    QList<FlowObject> chosen = m_flow->getOutgoingConnections(getId());
    chosen.removeIf([&](const FlowObject &connection) { return !decision.connectionIds.contains(connection.getId()); });
    if (chosen.size() > 1 && !m_user.isEmpty() && !allowsMultipleOutputs())
        return false;

    const bool isReplaced = source != claim.ticket().getActiveFileName();
    IJT ticket = decided(claim.ticket(), decision);
    const std::optional<QString> dataset = attachFields(ticket, decision.metadata, "Checkpoint::fireJob");
    if (!dataset)
        return false;
    if (!chosen.isEmpty())
        ticket.addOccurrence(occurrence(XMLKey::OCCURRENCEPROCESSED));
    JobStep step(claim);
    step.setTicket(ticket);
    IJT &job = isReplaced ? step.putJob(source, m_folder, name) : step.keepJob();
    for (const FlowObject &connection : std::as_const(chosen)) {
        IJT &sent = connection == chosen.first() ? job : step.putNewJob(source, m_folder, name, {}, JobStep::Take::Copy);
        step.keepWholeName(sent);
        sendOver(sent, connection);
    }
    if (!step.commit(Logging::instance())) {
        reportFailedStep(source, job.getActiveFileName(), isReplaced);
        if (!dataset->isEmpty())
            QFile::remove(*dataset);
        return false;
    }
    if (chosen.isEmpty())
        return makeProblemJob(claim);
    claim.release();
    for (const IJT &committed : step.tickets())
        queue.addNext(committed);
    return true;
}

IJT Checkpoint::decided(IJT ticket, const CheckpointDecision &decision) const
{
    ticket.setFlowInfo(m_flow->getId(), m_flow->getFlowName());
    ticket.setCheckpointLock({});
    ticket.setArrivalStamp(CountManager::instance().getNextArrivalStamp());
    if (m_user.isEmpty())
        return ticket;
    attachUserAddress(ticket);
    IJFSubmitInfo submitted = ticket.getSubmitInfo().value_or(IJFSubmitInfo());
    if (submitted.userName.isEmpty() || m_element.getFieldAsBool(XMLKey::USEREMAILINFO)) {
        submitted.userName = m_user;
        submitted.jobName = decision.jobName;
        ticket.setSubmitInfo(submitted);
    }
    return ticket;
}

void Checkpoint::reportFailedStep(const QString &source, const QString &target, bool wasReplacement) const
{
    if (wasReplacement)
        report(record(LogType::Error, u"Failed to rename file '%11' to '%12'"_s, argumentPair(source, target),
                      JobName::getPrefix(fileNameOf(target))));
    else
        log_assert(u"File can't be copied: "_s + source, "Checkpoint::fireJob");
}

bool Checkpoint::makeProblemJob(JobClaim &claim) const
{
    ProblemJobInfo problem;
    problem.message = u"No outgoing connection accepts this job"_s;
    problem.module = u"Control"_s;
    problem.elementId = getId();
    problem.jobPath = claim.ticket().getActiveFileName();
    problem.logMessage = record(LogType::Error, problem.message);
    problem.logMessage.module = problem.module;
    problem.logMessage.ticket = claim.ticket().getJobId();
    problem.logMessage.file = QFileInfo(problem.jobPath).fileName();
    Logging::instance().log(problem.logMessage);
    return ProblemJobManager::instance().moveProblemFile(claim, problem, *m_flow, Logging::instance());
}

// The jobs whose way still exists go back to the queue with all other jobs of the flow.
void Checkpoint::processCopiedJobs() const
{
    for (const QString &name : entries()) {
        std::optional<IJT> ticket = FileManager::instance().getFileIJT(m_folder + u'/' + name);
        if (!ticket)
            report(record(LogType::Warning, u"Failed to find job ticket for job '%1'"_s, name, JobName::getPrefix(name)));
        if (!ticket || ticket->getState() != IJTState::Waiting)
            continue;
        if (!withNextAction(*ticket, *m_flow).isNull())
            continue;
        log_debug(u"Connection has been removed: "_s + ticket->getCopiedForConnection(), "Checkpoint::processCopiedJobs");
        letWait(*ticket);
        if (!FileManager::instance().claim(ticket->getJobId()).save(*ticket))
            log_assert(u"Job ticket can't be saved: "_s + ticket->getJobId(), "Checkpoint::processCopiedJobs");
    }
}
