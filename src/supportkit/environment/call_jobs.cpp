#include "supportkit/environment/call_jobs.h"

#include "corekit/base/capacity.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/path_text.h"
#include "corekit/flow/flow.h"
#include "corekit/metadata/metadata_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/mounts.h"
#include "supportkit/environment/entries_manager.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/environment/left_files.h"

#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QFileInfo>
#include <QSet>

#include <algorithm>

using namespace Qt::StringLiterals;

using ZECore::FirstStop;
using ZECore::IJT;
using ZECore::JobResult;
using ZECore::LogMessage;
using ZECore::LogType;
using ZECore::LogWeight;
using ZECore::Presence;

namespace {

const QString wasAborted = u"Job execution was aborted"_s;

bool becomesDataset(const JobOutput &output)
{
    return output.isLog && output.connection.getFieldAsString(ZECore::XMLKey::TRAFFICTYPE) == ZECore::XMLValues::DATAWITHLOG;
}

bool isNew(const CallJob *job)
{
    return job->origin == CallJob::Origin::New;
}

bool hasArrived(const CallJob *job)
{
    return job->origin == CallJob::Origin::Arrived;
}

bool hasFailed(const CallJob *job)
{
    return job->outcome != CallJob::Outcome::None && job->outcome != CallJob::Outcome::End;
}

bool sendsData(const CallJob *job)
{
    return std::ranges::any_of(job->outputs, [](const JobOutput &output) { return !output.isLog; });
}

// A job that the script has ended. It may still send a report.
bool endsHere(const CallJob *job)
{
    return job->outcome == CallJob::Outcome::End && !sendsData(job) && !isNew(job);
}

LogMessage errorMessage(const QString &text, const QString &argument = {})
{
    LogMessage message;
    message.type = LogType::Error;
    message.text = text;
    message.argument = argument;
    return message;
}

// Where the job's file lay before the call; empty for a new job.
QString fileOf(const CallJob &job)
{
    return job.before.getActiveFileName();
}

MovedFiles::Job ownerFrom(const CallJob *job)
{
    return job ? MovedFiles::Job{job->before.getJobId(), fileOf(*job)} : MovedFiles::Job();
}

QString folderOfLists()
{
    const IFrameworkEntriesManager *manager = IFrameworkEntriesManager::instance();
    return manager ? manager->getMovedFilesFolder() : QString();
}

void failForGood(const QString &path, const QString &text, CallJob &job)
{
    if (hasFailed(&job))
        return;
    job.outcome = CallJob::Outcome::Fail;
    job.reason = errorMessage(text, path);
}

// The first item at or below the path that this user may not read, or that holds no content, as a pipe does. Empty when there is
// none.
QString findUnreadable(const QString &path)
{
    constexpr auto all = QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot;
    QDirIterator items(path, all, QDirIterator::Subdirectories);
    for (QFileInfo item(path);; item = items.nextFileInfo()) {
        if (!(item.isFile() || item.isDir()) || !item.isReadable())
            return item.filePath();
        if (!items.hasNext())
            return {};
    }
}

// It would be tried again for ever.
void failIfUnreadable(CallJob *job)
{
    for (const JobOutput &output : job->outputs)
        if (const QString path = findUnreadable(output.path); !path.isEmpty())
            failForGood(path, u"The script sent '%1', which can't be read"_s, *job);
}

LogMessage asWarning(LogMessage message)
{
    message.type = LogType::Warning;
    return message;
}

} // namespace

bool CallJob::isChanged() const
{
    return ticket->toXml() != before.toXml();
}

CallJobs::CallJobs(BaseFrameworkEnvironment &environment) : m_environment(environment), m_files(folderOfLists()) {}

CallJob &CallJobs::add(std::shared_ptr<IJT> ticket, CallJob::Origin origin, ZECore::JobClaim claim)
{
    CallJob &job = m_jobs[ticket->getJobId()];
    if (!job.ticket) {
        job.before = *ticket;
        job.ticket = std::move(ticket);
        job.origin = origin;
        job.claim = std::move(claim);
    }
    return job;
}

CallJob *CallJobs::find(const QString &jobId)
{
    const auto found = m_jobs.find(jobId);
    return found == m_jobs.end() ? nullptr : &found->second;
}

QList<std::shared_ptr<IJT>> CallJobs::heldTickets() const
{
    QList<std::shared_ptr<IJT>> tickets;
    for (const auto &[id, job] : m_jobs)
        if (job.origin == CallJob::Origin::Held)
            tickets.append(job.ticket);
    std::sort(tickets.begin(), tickets.end(),
              [](const auto &one, const auto &other) { return one->getArrivalStamp() < other->getArrivalStamp(); });
    return tickets;
}

void CallJobs::discard(CallJob &job, const QString &path)
{
    const auto sends = [&](const auto &entry) {
        return std::ranges::any_of(entry.second.outputs, [&](const JobOutput &output) { return output.path == path; });
    };
    if (!QFileInfo(path).isDir() || std::ranges::any_of(m_jobs, sends))
        job.discarded.append(path);
    else
        m_environment.log().log(LogType::Warning, u"Folder '%1' stays, because the script has not sent it"_s, path);
}

void CallJobs::addOutput(const QString &jobId, JobOutput output)
{
    if (output.name.isEmpty())
        output.name = ZECore::fileNameOf(output.path);
    output.changesBefore = m_files.changes().size();
    if (CallJob *job = find(jobId))
        job->outputs.append(output);
}

CallJob *CallJobs::arrivedJob()
{
    return m_environment.call().run ? find(m_environment.call().run->ticket().getJobId()) : nullptr;
}

// What the script does to files

// The job that needs the file again when it fails: it is its own, or the script has moved it for that job before, or has sent it.
// A script may also copy a file before it removes the original. Null for other files.
CallJob *CallJobs::ownerOf(const QString &path)
{
    if (m_environment.isTemporary(path))
        return nullptr;
    for (auto &[id, job] : m_jobs)
        if (overlap(path, fileOf(job)))
            return &job;
    if (CallJob *job = find(m_files.jobOf(path)))
        return job;
    for (auto &[id, job] : m_jobs)
        if (std::ranges::any_of(job.outputs, [&](const JobOutput &output) { return overlap(path, output.path); }))
            return &job;
    return std::ranges::any_of(m_copied, [&](const QString &copied) { return overlap(path, copied); }) ? arrivedJob() : nullptr;
}

// Where a file can wait. In a job, or in a folder that was sent, it would go along.
QString CallJobs::folderToHide(const QString &path) const
{
    QString outermost = path;
    const auto lookAt = [&](const QString &folder) {
        if (holds(folder, outermost))
            outermost = folder;
    };
    for (const auto &[id, job] : m_jobs) {
        lookAt(fileOf(job));
        for (const JobOutput &output : job.outputs)
            lookAt(output.path);
    }
    return ZECore::folderOf(outermost);
}

bool CallJobs::moveFile(const QString &from, const QString &to)
{
    const QString source = QDir::cleanPath(from);
    const QString target = QDir::cleanPath(to);
    const bool isFetched = m_environment.isTemporary(target) && !m_environment.isTemporary(source);
    CallJob *owner = ownerOf(source);
    // What a timer has fetched becomes a problem job when it fails.
    if (isFetched && (!owner || isNew(owner)))
        owner = arrivedJob();
    const MovedFiles::Job job = ownerFrom(owner);
    // A flow would take the file as soon as it has the name.
    ZECore::Lease newName = ZECore::Capacity::instance().take({{target}});
    bool isMoved = false;
    if (owner && isFetched) {
        // The script may change the file there, and temporary folders are removed.
        isMoved = ZECore::FileHandler::copy(source, target) && m_files.hide(job, source, folderToHide(source), target);
    } else {
        // What the script has made of an original may be all that is left when that goes.
        isMoved = (owner || ZECore::FileHandler::flush(source)) && m_files.rename(job, source, target);
    }
    if (!isMoved)
        m_environment.log().log(LogType::Warning, u"Failed to move %1"_s, u"'%1' to '%2'"_s.arg(from, to));
    else if (owner)
        owner->newNames.push_back(std::move(newName));
    return isMoved;
}

bool CallJobs::copyFile(const QString &from, const QString &to)
{
    if (!ZECore::FileHandler::copy(from, to, &m_environment.log()))
        return false;
    m_copied.insert(QDir::cleanPath(from));
    return true;
}

std::optional<bool> CallJobs::removeFile(const QString &path)
{
    const QString file = QDir::cleanPath(path);
    const CallJob *owner = ownerOf(file);
    if (!owner)
        return std::nullopt;
    return m_files.hide(ownerFrom(owner), file, folderToHide(file));
}

// When the whole call fails

void CallJobs::abandon(const LogMessage &reason)
{
    const CallJob *arrived = arrivedJob();
    const bool isReported = arrived && arrived->outcome != CallJob::Outcome::Fail;
    // The error is logged with the job that it fails, or by itself.
    if (!isReported)
        m_environment.log().log(reason);
    failAll(arrived && !isReported ? arrived->reason : reason);
}

void CallJobs::failAll(const LogMessage &reason)
{
    for (auto &[id, job] : m_jobs) {
        if (hasArrived(&job)) {
            job.outcome = CallJob::Outcome::Fail;
            job.reason = reason;
            continue;
        }
        *job.ticket = job.before;
        job.outputs.clear();
        job.outcome = CallJob::Outcome::None;
        // A job without an outcome may stay as the script has left it, so its files are put back at once.
        m_files.putBack(ownerFrom(&job));
    }
    if (m_environment.isTick())
        m_reasonToKeepFiles = reason;
}

// When it has ended

JobResult CallJobs::carryOut()
{
    if (m_environment.isAborting())
        failAll(errorMessage(wasAborted));
    findOutputs();
    endJobsWithoutFile();
    sendAll();
    for (auto &[id, job] : m_jobs)
        if (!job.result)
            job.result = stay(job);
    const CallJob *arrived = arrivedJob();
    const JobResult result = arrived ? *arrived->result : JobResult::Finalize;
    // All that was sent has gone by now, so the files of the others may return.
    for (auto &[id, job] : m_jobs)
        settle(job, result);
    m_jobs.clear();
    return result;
}

// What was sent goes on from where it lies now. When the script has put another file in the place of one of its own, that one
// goes; elsewhere it may come from a customer.
void CallJobs::findOutputs()
{
    for (auto &[id, job] : m_jobs) {
        for (JobOutput &output : job.outputs) {
            const QString sent = output.path;
            if (!isWrittenAnew(sent))
                output.path = m_files.placeOf(sent, output.changesBefore);
            if (isMissing(output.path))
                failForGood(sent, u"The script sent '%1', which does not exist"_s, job);
        }
    }
}

bool CallJobs::isWrittenAnew(const QString &path) const
{
    const auto isPartOf = [&](const auto &entry) { return holds(fileOf(entry.second), path); };
    return ZECore::FileHandler::presenceOf(path) == Presence::There &&
           (m_environment.isTemporary(path) || std::ranges::any_of(m_jobs, isPartOf));
}

// A script may have emptied a folder before it has removed it.
bool CallJobs::isMissing(const QString &path) const
{
    return ZECore::FileHandler::presenceOf(path) == Presence::Gone ||
           (m_files.isHidden(path) && ZECore::FileHandler::getFileCount(path) == 0);
}

// A job that was waiting may have been removed, archived or sent as a new one instead of being sent to null. But a new name in
// its folder or a temporary one ends nothing.
void CallJobs::endJobsWithoutFile()
{
    for (auto &[id, job] : m_jobs) {
        const QString own = fileOf(job);
        const bool isLeftOut = job.origin == CallJob::Origin::Held && job.outcome == CallJob::Outcome::None;
        if (!isLeftOut || ZECore::FileHandler::presenceOf(own) != Presence::Gone)
            continue;
        const QString place = m_files.placeOf(own);
        const bool isElsewhere = ZECore::folderOf(place) != ZECore::folderOf(own) && !m_environment.isTemporary(place);
        if (isElsewhere || m_files.isHidden(place) || isSentByOthers({&job}, place))
            job.outcome = CallJob::Outcome::End;
    }
}

// Sending

// First what is sent, since it may lie in the files of others. New jobs come into being in one step, and the jobs that go on take
// part in it. Otherwise a server that is killed in between would make some of them twice, or none of those that are left. Jobs
// that end do so in the last step: what they held may have gone into the results.
void CallJobs::sendAll()
{
    Jobs jobs;
    const CallJob *failed = nullptr;
    for (auto &[id, job] : m_jobs) {
        if (hasFailed(&job) && (isNew(&job) || sendsData(&job)))
            failed = &job;
        else if (!job.result && (sendsData(&job) || endsHere(&job)))
            jobs.push_back(&job);
    }
    const auto isSentByOthers = [this](CallJob *job) { return this->isSentByOthers({job}, fileOf(*job)); };
    std::ranges::stable_partition(jobs, std::not_fn(isSentByOthers));
    const auto ending = std::ranges::stable_partition(jobs, std::not_fn(endsHere));
    // What should have been sent may have been made of them.
    if (failed && !ending.empty())
        return holdBack(jobs, failed);
    const bool isOneStep = std::ranges::any_of(jobs, isNew);
    QList<Jobs> steps;
    for (CallJob *job : jobs) {
        if (steps.empty() || !(isOneStep || endsHere(job)))
            steps.emplace_back();
        steps.back().push_back(job);
    }
    for (const Jobs &each : std::as_const(steps)) {
        if (send(each))
            continue;
        // One of them has sent what can't be read, and the others need not wait for it.
        if (std::ranges::any_of(each, hasFailed))
            return sendAll();
        // Nobody makes these again, so those go on that can.
        if (std::ranges::all_of(each, isNew))
            for (CallJob *job : each)
                (void)send({job});
        return holdBack(jobs);
    }
}

// The jobs stay for the next try. When one fails each time, the job that has arrived fails with it.
void CallJobs::holdBack(const Jobs &jobs, const CallJob *failed)
{
    if (!failed)
        m_environment.log().log(LogType::Error, u"The results of the script can't be delivered; the job is tried again"_s);
    for (CallJob *job : jobs) {
        if (job->result)
            continue;
        job->result = failed && hasArrived(job) ? fail(*job, failed->reason) : JobResult::Suspend;
    }
}

// What can't reach its destination now waits at home.
bool CallJobs::send(const Jobs &jobs)
{
    // The next element gets its own retry.
    for (CallJob *job : jobs)
        job->ticket->setFailedOnce(false);
    return commit(jobs, FirstStop::Destination) || commit(jobs, FirstStop::Home);
}

// A step continues one job. Of further ones that are not new the results go on as new jobs with the same history, while they
// themselves end.
bool CallJobs::commit(const Jobs &jobs, FirstStop firstStop)
{
    const auto known = std::ranges::find_if_not(jobs, isNew);
    CallJob *const continued = known == jobs.end() ? jobs.front() : *known;
    ZECore::JobStep step = stepOf(*continued);
    const bool makesJobs = std::ranges::any_of(jobs, isNew);
    IFrameworkEntriesManager &manager = *IFrameworkEntriesManager::instance();
    const QString waitingFolder = makesJobs ? manager.getWaitingFolder(*m_environment.element().getFlow()) : QString();
    m_attached.clear();
    m_leaving = hiddenFilesOf(jobs);
    QStringList leaving = m_leaving;
    Jobs ending;
    for (CallJob *job : jobs) {
        // Results that can't go on wait in the folder of the job's file.
        if (isNew(job))
            job->ticket->setActiveFileName(waitingFolder + u'/');
        step.setTicket(*job->ticket);
        addOutputs(step, *job, firstStop);
        if (const QString list = m_files.listOf(job->before.getJobId()); !list.isEmpty())
            leaving << list;
        std::ranges::copy_if(job->discarded, std::back_inserter(leaving),
                             [&](const QString &path) { return !isSentByOthers(jobs, path); });
        if (job == continued || isNew(job))
            continue;
        // Otherwise a server that is killed before this job has ended would send its content once more.
        step.removeFileOf(job->before);
        ending.push_back(job);
    }
    // It may end here, and be known by this ticket only.
    step.setTicket(*continued->ticket);
    for (const QString &path : std::as_const(leaving))
        step.removeWithStep(path);
    if (!step.commit(m_environment.log())) {
        for (const QString &dataset : std::as_const(m_attached))
            QFile::remove(dataset);
        if (step.failure() == ZECore::JobStep::Failure::Other)
            std::ranges::for_each(jobs, failIfUnreadable);
        return false;
    }
    for (const QString &hidden : std::as_const(m_leaving))
        m_files.forget(hidden);
    for (CallJob *job : jobs) {
        job->discarded.clear();
        job->result = JobResult::Finalize;
    }
    for (CallJob *job : ending) {
        job->outputs.clear();
        job->result = commit({job}, firstStop) ? JobResult::Finalize : JobResult::Suspend;
    }
    // Nobody scans the waiting folder.
    for (const IJT &ticket : step.tickets())
        if (ZECore::folderOf(ticket.getActiveFileName()) == waitingFolder)
            manager.jobWaits(ticket);
    return true;
}

// Nobody needs these once the jobs have gone on: what was hidden for them, and what they take along although the script had
// fetched it for another job. Its own file such a job needs again.
QStringList CallJobs::hiddenFilesOf(const Jobs &jobs)
{
    const auto isTakenAlong = [&](const QString &place) {
        return std::ranges::any_of(jobs, [&](const CallJob *job) {
            return std::ranges::any_of(job->outputs,
                                       [&](const JobOutput &output) { return platform::isWithin(place, output.path); });
        });
    };
    QStringList files;
    for (qsizetype i = 0; i < m_files.changes().size(); ++i) {
        const FileChange &change = m_files.changes()[i];
        CallJob *const owner = find(change.jobId);
        if (change.original.isEmpty())
            continue;
        const bool isOwnFile = overlap(change.from, fileOf(*owner));
        if (jobs.contains(owner) || (!isOwnFile && isTakenAlong(m_files.placeOf(change.from, i))))
            files << change.original;
    }
    return files;
}

void CallJobs::addOutputs(ZECore::JobStep &step, CallJob &job, FirstStop firstStop)
{
    for (const JobOutput &output : job.outputs) {
        if (becomesDataset(output))
            continue;
        const bool isNewJob = output.isLog || isNew(&job);
        IJT &ticket = addResult(step, output.connection, output.path, output.name, isNewJob, takeOf(job, output), firstStop);
        for (const JobOutput &log : job.outputs)
            if (becomesDataset(log) && log.connection == output.connection)
                attachLog(ticket, log);
    }
}

void CallJobs::attachLog(IJT &ticket, const JobOutput &log)
{
    const QString name = log.connection.getFieldAsString(ZECore::XMLKey::DATASETNAME);
    ZECore::MetadataManager &datasets = ZECore::MetadataManager::instance();
    if (datasets.createDataset(ticket, name, log.model, log.path))
        m_attached << datasets.getDatasetPath(ticket, name);
    else
        m_environment.log().log(LogType::Warning, u"Can't attach the report as dataset '%1'"_s, name);
}

// Results are moved. What is needed once more, or belongs to somebody else, goes as a copy.
ZECore::JobStep::Take CallJobs::takeOf(CallJob &job, const JobOutput &output) const
{
    const QString path = output.path;
    const bool isLeaving =
        std::ranges::any_of(m_leaving, [&](const QString &hidden) { return platform::isWithin(path, hidden); });
    const bool isMadeHere = m_environment.isTemporary(path) || isLeaving || liesBesideJob(path);
    const bool isOurs = path == fileOf(job) || (isMadeHere && !isSentByOthers({&job}, path));
    const bool isNeededAgain = std::ranges::any_of(job.outputs, [&](const JobOutput &other) {
        return other.path == path ? &other < &output : platform::isWithin(path, other.path);
    });
    return isOurs && !isNeededAgain ? ZECore::JobStep::Take::Move : ZECore::JobStep::Take::Copy;
}

// Scripts write results beside the job, such as "<path of the job>.pdf". Left there, they would come in as new jobs.
bool CallJobs::liesBesideJob(const QString &path) const
{
    const QString prefix = ZECore::JobName::getPrefix(ZECore::fileNameOf(path));
    return std::ranges::any_of(m_jobs, [&](const auto &entry) {
        const QString own = fileOf(entry.second);
        const bool isNoOtherJob = prefix.isEmpty() || prefix == entry.first;
        return path != own && ZECore::folderOf(path) == ZECore::folderOf(own) && isNoOtherJob;
    });
}

// True as well when another job sends a folder around the path, or something in it.
bool CallJobs::isSentByOthers(const Jobs &jobs, const QString &path) const
{
    return std::ranges::any_of(m_jobs, [&](const auto &entry) {
        return !jobs.contains(&entry.second) &&
               std::ranges::any_of(entry.second.outputs, [&](const JobOutput &output) { return overlap(output.path, path); });
    });
}

ZECore::JobStep CallJobs::stepOf(CallJob &job)
{
    if (hasArrived(&job))
        return m_environment.call().run->step();
    return isNew(&job) ? ZECore::JobStep(job.ticket->getFlowId(), job.ticket->getFlowName()) : ZECore::JobStep(job.claim);
}

// Staying

JobResult CallJobs::stay(CallJob &job)
{
    if (m_environment.endsWithServer())
        return JobResult::Suspend;
    switch (job.outcome) {
    case CallJob::Outcome::Fail:
        return fail(job, job.reason);
    case CallJob::Outcome::Retry:
        if (job.before.failedOnce())
            return fail(job, job.reason);
        m_environment.log().log(asWarning(job.reason));
        m_retried.append(job.ticket->getActiveFileName());
        job.ticket->setFailedOnce(true);
        return keep(job, JobResult::Suspend);
    case CallJob::Outcome::ProblemProcess:
        m_environment.reportProblemProcess(job.reason, job.before.getActiveFileName());
        return keep(job, JobResult::Hold);
    case CallJob::Outcome::End:
    case CallJob::Outcome::None:
        break;
    }
    // A new job for which nothing was sent does not come into being.
    if (isNew(&job))
        return JobResult::Finalize;
    const JobResult kept = keep(job, JobResult::Hold);
    if (job.mayWait || !hasArrived(&job))
        return kept;
    return fail(job, errorMessage(u"Script did not send job '%1'"_s,
                                  ZECore::JobName::fileNameWithoutPrefix(ZECore::fileNameOf(job.ticket->getActiveFileName()))));
}

// The job stays where it is, with what the script has changed in its ticket and with the logs it has sent.
JobResult CallJobs::keep(CallJob &job, JobResult result)
{
    if (isNew(&job) || (job.outputs.isEmpty() && !job.isChanged()))
        return result;
    for (const FirstStop firstStop : {FirstStop::Destination, FirstStop::Home}) {
        ZECore::JobStep step = stepOf(job);
        step.setTicket(*job.ticket);
        step.keepJob();
        if (job.outcome == CallJob::Outcome::None)
            addOutputs(step, job, firstStop);
        if (step.commit(m_environment.log()))
            return result;
    }
    return JobResult::Suspend;
}

JobResult CallJobs::fail(CallJob &job, const LogMessage &reason)
{
    LogMessage message = reason;
    message.ticket = job.ticket->getJobId();
    m_environment.log().log(message, LogWeight::Decisive);
    job.reason = message;
    return JobResult::Discard;
}

// Ending

void CallJobs::settle(CallJob &job, JobResult ofArrived)
{
    if (job.result == JobResult::Finalize || keepsChanges(job))
        m_files.accept(job.before.getJobId());
    else
        m_files.putBack(ownerFrom(&job));
    noteLeftFiles(job, ofArrived);
    if (job.origin == CallJob::Origin::Held)
        closeHeldJob(job);
}

// What the script has written into a job that waits must have reached the disk before the originals go.
bool CallJobs::keepsChanges(const CallJob &job) const
{
    const bool isChanged = !m_files.listOf(job.before.getJobId()).isEmpty();
    return job.result == JobResult::Hold && job.outcome == CallJob::Outcome::None && isChanged &&
           ZECore::FileHandler::flush(fileOf(job));
}

void CallJobs::noteLeftFiles(const CallJob &job, JobResult ofArrived)
{
    if (job.result == JobResult::Finalize) {
        for (const QString &path : job.discarded)
            m_environment.markForRemoval(path);
        return;
    }
    // When the job that has arrived is tried again, now or by hand, its script makes the new ones again.
    const bool comesAgain = ofArrived == JobResult::Suspend || ofArrived == JobResult::Discard;
    const bool isLost = isNew(&job) ? !comesAgain && (hasFailed(&job) || !job.outputs.isEmpty())
                                    : ZECore::FileHandler::presenceOf(fileOf(job)) == Presence::Gone;
    if (isLost)
        m_reasonToKeepFiles = job.reason.text.isEmpty() ? errorMessage(u"The script has not delivered this file"_s) : job.reason;
}

void CallJobs::closeHeldJob(CallJob &job)
{
    const bool hasLeft =
        job.result == JobResult::Finalize ||
        (job.result == JobResult::Discard &&
         makeProblemJob(job.claim, m_environment.element(), job.reason, m_environment.call().elementName, m_environment.log()));
    if (hasLeft)
        IFrameworkEntriesManager::instance()->heldJobMovedOn(job.before);
}
