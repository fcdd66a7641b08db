#include "supportkit/environment/call_jobs.h"

#include "corekit/base/capacity.h"
#include "corekit/element/delivery.h"
#include "corekit/files/extent.h"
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
#include <ctime>

using namespace Qt::StringLiterals;

using ZECore::FirstStop;
using ZECore::IJT;
using ZECore::JobResult;
using ZECore::LogMessage;
using ZECore::LogType;
using ZECore::LogWeight;

namespace {

const QString wasAborted = u"Job execution was aborted"_s;

bool becomesDataset(const JobOutput &output)
{
    return output.isLog && output.connection.getFieldAsString(ZECore::XMLKey::TRAFFICTYPE) == ZECore::XMLValues::DATAWITHLOG;
}

bool sendsData(const CallJob &job)
{
    return std::any_of(job.outputs.begin(), job.outputs.end(), [](const JobOutput &output) { return !output.isLog; });
}

// A new job that has failed was meant to send something too.
bool mayCarryOthers(const CallJob &job)
{
    const bool hasFailed = job.outcome != CallJob::Outcome::None && job.outcome != CallJob::Outcome::End;
    return sendsData(job) || (job.origin == CallJob::Origin::New && hasFailed);
}

bool isNew(const CallJob *job)
{
    return job->origin == CallJob::Origin::New;
}

bool hasArrived(const CallJob *job)
{
    return job->origin == CallJob::Origin::Arrived;
}

bool goesOn(const CallJob *job)
{
    const bool mayGoOn = job->outcome == CallJob::Outcome::None || job->outcome == CallJob::Outcome::End;
    return mayGoOn && sendsData(*job);
}

// A job that the script has ended. It may still send a report.
bool endsHere(const CallJob *job)
{
    return job->outcome == CallJob::Outcome::End && !sendsData(*job) && !isNew(job);
}

LogMessage errorMessage(const QString &text, const QString &argument = {})
{
    LogMessage message;
    message.type = LogType::Error;
    message.text = text;
    message.argument = argument;
    return message;
}

// Where the job's file lay before the call.
MovedFiles::Job fileOf(const CallJob &job)
{
    return {job.before.getJobId(), isNew(&job) ? QString() : job.before.getActiveFileName()};
}

QString folderOfLists()
{
    const IFrameworkEntriesManager *manager = IFrameworkEntriesManager::instance();
    return manager ? manager->getMovedFilesFolder() : QString();
}

// For what would happen again at each further try.
void failForGood(const QString &path, const QString &text, CallJob &job)
{
    if (job.outcome != CallJob::Outcome::None && job.outcome != CallJob::Outcome::End)
        return;
    job.outcome = CallJob::Outcome::Fail;
    job.reason = errorMessage(text, path);
}

// The first item at or below the path that this user may not read, or that holds no content, as a pipe does. Empty when there is
// none.
QString findUnreadable(const QString &path)
{
    const auto isUnreadable = [](const QFileInfo &item) {
        const bool mayBeRead = (item.isFile() || item.isDir()) && item.isReadable();
        return item.exists() && !item.isSymLink() && !mayBeRead;
    };
    if (isUnreadable(QFileInfo(path)))
        return path;
    constexpr auto all = QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot;
    for (QDirIterator items(path, all, QDirIterator::Subdirectories); items.hasNext();)
        if (const QFileInfo item = items.nextFileInfo(); isUnreadable(item))
            return item.filePath();
    return {};
}

void failUnreadable(const std::vector<CallJob *> &jobs)
{
    for (CallJob *job : jobs)
        for (const JobOutput &output : job->outputs)
            if (const QString path = findUnreadable(output.path); !path.isEmpty())
                failForGood(path, u"The script sent '%1', which can't be read"_s, *job);
}

LogMessage asWarning(LogMessage message)
{
    message.type = LogType::Warning;
    return message;
}

// Disks date their files by this clock. It may be some milliseconds behind the exact one, and a short script takes less.
QDateTime diskTime()
{
    timespec time;
    ::clock_gettime(CLOCK_REALTIME_COARSE, &time);
    return QDateTime::fromMSecsSinceEpoch(time.tv_sec * 1000 + time.tv_nsec / 1'000'000);
}

} // namespace

bool CallJob::isChanged() const
{
    return ticket->toXml() != before.toXml();
}

CallJobs::CallJobs(BaseFrameworkEnvironment &environment)
    : m_environment(environment), m_begin(diskTime()), m_files(folderOfLists())
{
}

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

void CallJobs::addOutput(const QString &jobId, JobOutput output)
{
    output.changesBefore = m_files.changes().size();
    if (CallJob *job = find(jobId))
        job->outputs.append(output);
}

CallJob *CallJobs::arrivedJob()
{
    return m_environment.call().run ? find(m_environment.call().run->ticket().getJobId()) : nullptr;
}

// The job that needs the file again when it fails: it is its own, or the script has moved it for that job before, or has sent it.
// A script may also copy a file before it removes the original. Null for other files.
CallJob *CallJobs::ownerOf(const QString &path)
{
    for (auto &[id, job] : m_jobs)
        if (overlap(path, fileOf(job).path))
            return &job;
    if (CallJob *job = find(m_files.jobOf(path)))
        return job;
    for (auto &[id, job] : m_jobs)
        if (std::ranges::any_of(job.outputs, [&](const JobOutput &output) { return overlap(path, output.path); }))
            return &job;
    return std::ranges::any_of(m_copied, [&](const QString &copied) { return overlap(path, copied); }) ? arrivedJob() : nullptr;
}

// Where an original can wait. In a job, or in a folder that was sent, it would go along.
QString CallJobs::folderToHide(const QString &path) const
{
    QString outermost = path;
    const auto lookAt = [&](const QString &folder) {
        if (!folder.isEmpty() && platform::isWithin(outermost, folder))
            outermost = folder;
    };
    for (const auto &[id, job] : m_jobs) {
        lookAt(fileOf(job).path);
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
    if (!owner && isFetched)
        owner = arrivedJob();
    if (!owner)
        return m_files.rename({}, source, target, m_environment.log());
    const MovedFiles::Job job = fileOf(*owner);
    // Temporary folders are removed, and the script may change the file there.
    if (isFetched)
        return m_files.moveAsCopy(job, source, target, folderToHide(source), m_environment.log());
    if (!m_files.rename(job, source, target, m_environment.log()))
        return false;
    if (ZECore::folderOf(target) == ZECore::folderOf(job.path) && m_files.placeOf(job.path) == target)
        owner->newcomerLock = ZECore::Capacity::instance().take({{target}});
    return true;
}

bool CallJobs::copyFile(const QString &from, const QString &to)
{
    const QString source = QDir::cleanPath(from);
    if (!m_files.copy(from, to, m_environment.log()))
        return false;
    if (m_environment.isTemporary(QDir::cleanPath(to)) && !m_environment.isTemporary(source))
        m_copied.insert(source);
    return true;
}

std::optional<bool> CallJobs::removeFile(const QString &path)
{
    const QString file = QDir::cleanPath(path);
    const CallJob *owner = m_environment.isTemporary(file) ? nullptr : ownerOf(file);
    if (!owner)
        return std::nullopt;
    return m_files.remove(fileOf(*owner), file, folderToHide(file));
}

void CallJobs::abandon(const LogMessage &reason)
{
    // The error is logged with the job that it fails, or by itself when there is none.
    bool isReported = false;
    for (auto &[id, job] : m_jobs) {
        if (job.origin == CallJob::Origin::Arrived && m_environment.call().run && job.outcome != CallJob::Outcome::Fail) {
            job.outcome = CallJob::Outcome::Fail;
            job.reason = reason;
            isReported = true;
        } else if (job.origin != CallJob::Origin::Arrived) {
            *job.ticket = job.before;
            job.outputs.clear();
            job.outcome = CallJob::Outcome::None;
            // A job without an outcome may stay as the script has left it, so its files are put back at once.
            m_files.putBack(fileOf(job));
        }
    }
    if (!isReported)
        m_environment.log().log(reason);
    if (m_environment.isTick())
        m_reasonToKeepFiles = reason;
}

// What was sent goes on from where it lies now. When the script has written a new file in the place of one of its own, that one
// goes; elsewhere the new file may come from a customer.
void CallJobs::findOutputs()
{
    const auto placeOf = [this](const JobOutput &output) { return m_files.placeOf(output.path, output.changesBefore); };
    QSet<QString> sentPaths;
    QSet<QString> places;
    for (const auto &[id, job] : m_jobs) {
        for (const JobOutput &output : job.outputs) {
            sentPaths.insert(output.path);
            places.insert(placeOf(output));
        }
    }
    spareFoldersExcept(sentPaths);
    for (auto &[id, job] : m_jobs) {
        for (JobOutput &output : job.outputs) {
            const QString sent = output.path;
            const QString place = placeOf(output);
            if (place != sent && output.name.isEmpty())
                output.name = ZECore::fileNameOf(sent);
            if (places.contains(sent) || !isWrittenAnew(sent))
                output.path = place;
            // A script may remove a file after it has sent it.
            if (isMissing(output.path))
                failForGood(sent, u"The script sent '%1', which does not exist"_s, job);
        }
    }
}

// A timer sends the folders that it finds, and then sends them to null. Any other folder may hold what nobody wants to lose.
void CallJobs::spareFoldersExcept(const QSet<QString> &sent)
{
    for (auto &[id, job] : m_jobs) {
        job.discarded.removeIf([&](const QString &path) {
            const bool isSpared = QFileInfo(path).isDir() && !sent.contains(path);
            if (isSpared)
                m_environment.log().log(LogType::Warning, u"Folder '%1' stays, because the script has not sent it"_s, path);
            return isSpared;
        });
    }
}

bool CallJobs::isWrittenAnew(const QString &path) const
{
    const auto isPartOf = [&](const auto &entry) {
        const QString own = fileOf(entry.second).path;
        return !own.isEmpty() && platform::isWithin(path, own);
    };
    return ZECore::FileHandler::presenceOf(path) == ZECore::Presence::There &&
           (m_environment.isTemporary(path) || std::ranges::any_of(m_jobs, isPartOf));
}

// A script may have emptied a folder before it has removed it.
bool CallJobs::isMissing(const QString &path) const
{
    return ZECore::FileHandler::presenceOf(path) == ZECore::Presence::Gone ||
           (m_files.isOriginal(path) && ZECore::FileHandler::getFileCount(path) == 0);
}

// Jobs that send something come first: what they carry may have come from the others. Those end only when all of it was
// delivered. Among the first, new jobs come before the others, since nothing could make them again once those have gone on. A job
// whose own file others send as well goes on after them.
JobResult CallJobs::carryOut()
{
    findOutputs();
    std::vector<CallJob *> jobs;
    // A call without a run has only read its job.
    for (auto &[id, job] : m_jobs) {
        if (job.origin != CallJob::Origin::Arrived || m_environment.call().run)
            jobs.push_back(&job);
        for (const JobOutput &output : job.outputs)
            m_senders.emplace(output.path, &job);
    }
    const auto others = std::stable_partition(jobs.begin(), jobs.end(), [](const CallJob *job) { return mayCarryOthers(*job); });
    const auto known = std::stable_partition(jobs.begin(), others, isNew);
    std::stable_partition(known, others,
                          [this](const CallJob *job) { return !isSentByAnother(*job, job->before.getActiveFileName()); });
    const auto absorbOthers = [&] { std::copy_if(others, jobs.end(), std::back_inserter(m_absorbed), endsHere); };
    absorbOthers();
    const std::optional<JobResult> together = sendTogether({jobs.begin(), others});
    m_absorbed.clear();
    std::vector<JobResult> results;
    const CallJob *undelivered = nullptr;
    for (CallJob *job : jobs) {
        const bool isOneOfThem = together && mayCarryOthers(*job);
        const bool isLastSender = others != jobs.begin() && job == *std::prev(others);
        if (isLastSender && !together && !undelivered)
            absorbOthers();
        const bool mustStay = undelivered && !mayCarryOthers(*job) && job->outcome == CallJob::Outcome::End;
        JobResult ofJob = together.value_or(JobResult::Finalize);
        if (mustStay)
            ofJob = stayFor(*undelivered, *job);
        else if (!isOneOfThem)
            ofJob = carryOut(*job);
        if (mayCarryOthers(*job) && ofJob != JobResult::Finalize)
            undelivered = job;
        results.push_back(ofJob);
        m_absorbed.clear();
    }
    // All that was sent has gone by now, so the files of the others may return.
    JobResult result = JobResult::Finalize;
    for (size_t i = 0; i < jobs.size(); ++i) {
        settle(*jobs[i], results[i]);
        if (jobs[i]->origin == CallJob::Origin::Arrived)
            result = results[i];
    }
    m_senders.clear();
    m_jobs.clear();
    if (m_environment.isTick() && m_environment.isAborting())
        m_reasonToKeepFiles = errorMessage(wasAborted);
    return result;
}

// New jobs come into being in one step, and the jobs that go on take part in it. Otherwise a server that is killed in between
// would make some of them twice, or none of those that are left. Returns nothing when each goes by itself.
std::optional<JobResult> CallJobs::sendTogether(const std::vector<CallJob *> &jobs)
{
    if (jobs.size() < 2 || !std::ranges::any_of(jobs, isNew) || !std::ranges::all_of(jobs, goesOn) || m_environment.isAborting())
        return std::nullopt;
    for (const CallJob *job : jobs)
        job->ticket->setFailedOnce(false);
    if (commitOutputs(jobs, FirstStop::Destination) || commitOutputs(jobs, FirstStop::Home))
        return JobResult::Finalize;
    // Only when the job that arrived is tried again does the script make the new ones again.
    if (std::ranges::none_of(jobs, hasArrived) || !std::ranges::all_of(jobs, goesOn))
        return std::nullopt;
    for (CallJob *job : jobs) {
        if (!isNew(job))
            continue;
        job->outputs.clear();
        job->outcome = CallJob::Outcome::None;
    }
    reportUndelivered();
    return JobResult::Suspend;
}

void CallJobs::reportUndelivered() const
{
    m_environment.log().log(LogType::Error, u"The results of the script can't be delivered; the job is tried again"_s);
}

// A job that has arrived would be run again and again for a result that fails each time, so it fails with it.
JobResult CallJobs::stayFor(const CallJob &undelivered, CallJob &job)
{
    if (undelivered.outcome == CallJob::Outcome::Fail && job.origin == CallJob::Origin::Arrived)
        return fail(job, undelivered.reason);
    return JobResult::Suspend;
}

void CallJobs::settle(CallJob &job, JobResult result)
{
    if (result == JobResult::Finalize || staysAsItIs(job, result))
        m_files.accept(job.before.getJobId());
    else
        m_files.putBack(fileOf(job));
    noteLeftFiles(job, result);
    if (job.origin == CallJob::Origin::Held)
        closeHeldJob(job, result);
}

// A job that waits keeps what the script has made of it, and one that was waiting may have been removed or archived on purpose.
// But under a new name in its folder it would come in again, and a temporary folder is removed.
bool CallJobs::staysAsItIs(const CallJob &job, JobResult result) const
{
    const QString own = fileOf(job).path;
    const bool waits = result == JobResult::Hold && job.outcome == CallJob::Outcome::None && !m_environment.isAborting();
    if (!waits || own.isEmpty())
        return false;
    // What the script has written into the job must have reached the disk before the originals go.
    if (ZECore::FileHandler::presenceOf(own) == ZECore::Presence::There)
        return ZECore::FileHandler::flush(own);
    const QString place = m_files.placeOf(own);
    const bool isElsewhere = ZECore::folderOf(place) != ZECore::folderOf(own) && !m_environment.isTemporary(place);
    return job.origin == CallJob::Origin::Held && (isElsewhere || m_files.isOriginal(place));
}

void CallJobs::noteLeftFiles(const CallJob &job, JobResult result)
{
    if (result == JobResult::Finalize) {
        for (const QString &path : job.discarded)
            m_environment.markForRemoval(path);
        return;
    }
    const bool isNew = job.origin == CallJob::Origin::New;
    if (isNew ? mayCarryOthers(job) : ZECore::FileHandler::presenceOf(job.before.getActiveFileName()) == ZECore::Presence::Gone)
        m_reasonToKeepFiles = job.reason.text.isEmpty() ? errorMessage(u"The script has not delivered this file"_s) : job.reason;
}

JobResult CallJobs::carryOut(CallJob &job)
{
    // The script makes it again when the job that has arrived is run again.
    if (isNew(&job) && m_environment.isAborting() && m_environment.call().run) {
        job.outputs.clear();
        job.outcome = CallJob::Outcome::None;
    }
    if (m_environment.endsWithServer())
        return job.origin == CallJob::Origin::Arrived ? JobResult::Suspend : JobResult::Hold;
    if (m_environment.isAborting())
        return job.origin == CallJob::Origin::Arrived ? fail(job, errorMessage(wasAborted)) : JobResult::Hold;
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
        return send(job);
    case CallJob::Outcome::None:
        break;
    }
    if (sendsData(job))
        return send(job);
    if (job.mayWait || job.origin != CallJob::Origin::Arrived)
        return keep(job, JobResult::Hold);
    if (!job.outputs.isEmpty() && keep(job, JobResult::Hold) == JobResult::Suspend)
        return JobResult::Suspend;
    return fail(job, errorMessage(u"Script did not send job '%1'"_s,
                                  ZECore::JobName::fileNameWithoutPrefix(QFileInfo(job.ticket->getActiveFileName()).fileName())));
}

// The job goes on as what was sent.
JobResult CallJobs::send(CallJob &job)
{
    if (job.outputs.isEmpty() && job.origin == CallJob::Origin::New)
        return JobResult::Finalize;
    // The next element gets its own retry.
    job.ticket->setFailedOnce(false);
    if (commitOutputs({&job}, FirstStop::Destination) || commitOutputs({&job}, FirstStop::Home))
        return JobResult::Finalize;
    if (job.outcome == CallJob::Outcome::Fail)
        return fail(job, job.reason);
    reportUndelivered();
    return JobResult::Suspend;
}

// A step continues one job. Of further ones that are not new the results go on as new jobs with the same history, while they
// themselves end.
bool CallJobs::commitOutputs(const std::vector<CallJob *> &jobs, FirstStop firstStop)
{
    m_attached.clear();
    const auto known = std::ranges::find_if_not(jobs, isNew);
    ZECore::JobStep step = stepOf(known == jobs.end() ? *jobs.front() : **known);
    std::vector<CallJob *> ending(m_absorbed.begin(), m_absorbed.end());
    if (known != jobs.end())
        std::copy_if(std::next(known), jobs.end(), std::back_inserter(ending), std::not_fn(isNew));
    const auto add = [&](CallJob *job) {
        step.setTicket(ticketForStep(*job));
        addOutputs(step, *job, firstStop);
    };
    std::ranges::for_each(jobs, add);
    std::ranges::for_each(m_absorbed, add);
    QSet<const CallJob *> all(jobs.begin(), jobs.end());
    all.unite({m_absorbed.begin(), m_absorbed.end()});
    const QList<qsizetype> changes = changesThatEndWith(all);
    const auto isDiscarded = [&](const QString &path) { return !isSentByOthersThan(all, path); };
    for (const QString &path : leftoversOf(all, changes, isDiscarded))
        step.removeWithStep(path);
    // Otherwise a server that is killed before these jobs have ended would send their content once more.
    for (const CallJob *job : ending)
        step.removeFileOf(job->before);
    if (!step.commit(m_environment.log())) {
        for (const QString &dataset : std::as_const(m_attached))
            QFile::remove(dataset);
        if (step.failure() == ZECore::JobStep::Failure::Other)
            failUnreadable(jobs);
        return false;
    }
    for (CallJob *job : ending) {
        job->outputs.clear();
        job->outcome = CallJob::Outcome::End;
    }
    for (const qsizetype change : changes)
        m_files.settle(change);
    for (const auto &sent : {jobs, ending})
        for (CallJob *job : sent)
            job->discarded.removeIf(isDiscarded);
    if (std::ranges::any_of(jobs, isNew))
        reportWaiting(step.tickets());
    return true;
}

// What nobody needs once these jobs have gone on: the lists of what was changed for them, the originals, and what they have sent
// to null.
QStringList CallJobs::leftoversOf(const QSet<const CallJob *> &jobs, const QList<qsizetype> &changes,
                                  const std::function<bool(const QString &)> &isDiscarded) const
{
    QStringList paths;
    for (const CallJob *job : jobs) {
        paths.append(m_files.listOf(job->before.getJobId()));
        std::ranges::copy_if(job->discarded, std::back_inserter(paths), isDiscarded);
    }
    for (const qsizetype change : changes)
        paths.append(m_files.changes()[change].original);
    paths.removeAll(QString());
    return paths;
}

// The changes that nobody undoes once these jobs have gone on: those made for them, and those of files that they take along
// although the script had moved them for another job. Its own file such a job needs again, unless it was left out of the call.
QList<qsizetype> CallJobs::changesThatEndWith(const QSet<const CallJob *> &jobs)
{
    const auto isTakenAlong = [&](const QString &place) {
        return std::ranges::any_of(jobs, [&](const CallJob *job) {
            return std::ranges::any_of(job->outputs,
                                       [&](const JobOutput &output) { return platform::isWithin(place, output.path); });
        });
    };
    QList<qsizetype> ending;
    for (qsizetype i = 0; i < m_files.changes().size(); ++i) {
        const FileChange &change = m_files.changes()[i];
        const CallJob *owner = find(change.jobId);
        if (!owner || (!change.original.isEmpty() && isSentByOthersThan(jobs, change.original)))
            continue;
        const bool isLeftOut = owner->origin == CallJob::Origin::Held && owner->outcome == CallJob::Outcome::None;
        const bool isNeeded = overlap(change.from, fileOf(*owner).path) && !(isLeftOut && owner->outputs.isEmpty());
        const auto place = [&] { return m_files.placeOf(change.to.isEmpty() ? change.original : change.to, i + 1); };
        if (jobs.contains(owner) || (!isNeeded && isTakenAlong(place())))
            ending.append(i);
    }
    return ending;
}

// Nobody scans the waiting folder, so the queue learns here of the jobs in it.
void CallJobs::reportWaiting(const QList<IJT> &tickets)
{
    IFrameworkEntriesManager *manager = IFrameworkEntriesManager::instance();
    const ZECore::FlowPtr flow = m_environment.element().getFlow();
    if (!manager || !flow)
        return;
    const QString folder = manager->getWaitingFolder(*flow);
    for (const IJT &ticket : tickets)
        if (ticket.getState() == ZECore::IJTState::Waiting && QFileInfo(ticket.getActiveFileName()).path() == folder)
            manager->jobWaits(ticket);
}

// The job stays where it is, with what the script has changed in its ticket and with the logs it has sent.
JobResult CallJobs::keep(CallJob &job, JobResult result)
{
    if (job.origin == CallJob::Origin::New || (job.outputs.isEmpty() && !job.isChanged()))
        return result;
    ZECore::JobStep step = stepOf(job);
    step.keepJob();
    if (job.outcome == CallJob::Outcome::None)
        addOutputs(step, job, FirstStop::Destination);
    return step.commit(m_environment.log()) ? result : JobResult::Suspend;
}

JobResult CallJobs::fail(CallJob &job, const LogMessage &reason)
{
    LogMessage message = reason;
    message.ticket = job.ticket->getJobId();
    m_environment.log().log(message, LogWeight::Decisive);
    job.reason = message;
    return JobResult::Discard;
}

ZECore::JobStep CallJobs::stepOf(CallJob &job)
{
    ZECore::JobStep step = [&] {
        if (job.origin == CallJob::Origin::Arrived)
            return m_environment.call().run->step();
        if (job.origin == CallJob::Origin::Held)
            return ZECore::JobStep(job.claim);
        return ZECore::JobStep(job.ticket->getFlowId(), job.ticket->getFlowName());
    }();
    step.setTicket(ticketForStep(job));
    return step;
}

const IJT &CallJobs::ticketForStep(const CallJob &job) const
{
    IFrameworkEntriesManager *manager = IFrameworkEntriesManager::instance();
    const ZECore::FlowPtr flow = m_environment.element().getFlow();
    // The folder of the job's file is where results wait when they cannot go on.
    if (job.origin == CallJob::Origin::New && manager && flow)
        job.ticket->setActiveFileName(manager->getWaitingFolder(*flow) + u'/');
    return *job.ticket;
}

void CallJobs::addOutputs(ZECore::JobStep &step, const CallJob &job, FirstStop firstStop)
{
    for (qsizetype i = 0; i < job.outputs.size(); ++i) {
        const JobOutput &output = job.outputs[i];
        if (becomesDataset(output))
            continue;
        const bool isNewJob = output.isLog || job.origin == CallJob::Origin::New;
        IJT &ticket = addResult(step, output.connection, output.path, output.name, isNewJob, takeOf(job, i), firstStop);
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
ZECore::JobStep::Take CallJobs::takeOf(const CallJob &job, qsizetype output) const
{
    const QString path = job.outputs[output].path;
    const bool isOwnFile = path == job.before.getActiveFileName();
    const bool isMadeHere = m_environment.isTemporary(path) || m_files.isOriginal(path) || isMadeBesideJob(path);
    const bool isOurs = isOwnFile || (isMadeHere && !isSentByAnother(job, path));
    const bool isFirstUse = std::none_of(job.outputs.begin(), job.outputs.begin() + output,
                                         [&](const JobOutput &earlier) { return earlier.path == path; });
    const bool goesWithFolder = std::ranges::any_of(job.outputs, [&](const JobOutput &other) {
        return path.startsWith(other.path) && path.mid(other.path.size(), 1) == "/"_L1;
    });
    return isOurs && isFirstUse && !goesWithFolder ? ZECore::JobStep::Take::Move : ZECore::JobStep::Take::Copy;
}

// Scripts write results beside the job, such as "<path of the job>.pdf". Left there, they would come in as new jobs. A file
// without a prefix that is older than the call has arrived by itself, and becomes a job of its own.
bool CallJobs::isMadeBesideJob(const QString &path) const
{
    const QFileInfo made(path);
    const QString prefix = ZECore::JobName::getPrefix(made.fileName());
    const QString movedFor = m_files.jobOf(path);
    const auto isYoung = [&] {
        const auto extent = ZECore::Extent::of(QFile::encodeName(path));
        return extent && extent->changedAt() >= m_begin;
    };
    return std::ranges::any_of(m_jobs, [&](const auto &entry) {
        const QString own = entry.second.before.getActiveFileName();
        const bool isBeside = path != own && made.path() == QFileInfo(own).path();
        const bool isKnown = prefix == entry.first || movedFor == entry.first;
        return isBeside && (isKnown || (prefix.isEmpty() && isYoung()));
    });
}

// True as well when the other job sends a folder around the path, or something in it.
bool CallJobs::isSentByAnother(const CallJob &job, const QString &path) const
{
    // A new job has no file of its own.
    if (path.isEmpty())
        return false;
    const auto isOther = [&](const auto &sender) { return sender.second != &job; };
    for (QString around = path; !around.isEmpty(); around.truncate(around.lastIndexOf(u'/'))) {
        const auto [first, last] = m_senders.equal_range(around);
        if (std::any_of(first, last, isOther))
            return true;
    }
    const QString folder = path + u'/';
    for (auto sender = m_senders.lower_bound(folder); sender != m_senders.end() && sender->first.startsWith(folder); ++sender)
        if (isOther(*sender))
            return true;
    return false;
}

bool CallJobs::isSentByOthersThan(const QSet<const CallJob *> &jobs, const QString &path) const
{
    return std::ranges::any_of(
        m_senders, [&](const auto &sender) { return !jobs.contains(sender.second) && platform::isWithin(sender.first, path); });
}

void CallJobs::closeHeldJob(CallJob &job, JobResult result)
{
    IFrameworkEntriesManager *manager = IFrameworkEntriesManager::instance();
    if (result == JobResult::Hold || result == JobResult::Suspend || !manager)
        return;
    if (result == JobResult::Discard &&
        !makeProblemJob(job.claim, m_environment.element(), job.reason, m_environment.call().elementName, m_environment.log()))
        return;
    manager->heldJobMovedOn(job.before);
}
