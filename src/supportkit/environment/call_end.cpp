#include "supportkit/environment/call_end.h"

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

#include <algorithm>

using namespace Qt::StringLiterals;

using ZECore::FileHandler;
using ZECore::FirstStop;
using ZECore::IJT;
using ZECore::JobResult;
using ZECore::JobStep;
using ZECore::LogMessage;
using ZECore::LogType;
using ZECore::Presence;

namespace {

using Jobs = QList<CallJob *>;

bool becomesDataset(const JobOutput &output)
{
    return output.isLog && output.connection.getFieldAsString(ZECore::XMLKey::TRAFFICTYPE) == ZECore::XMLValues::DATAWITHLOG;
}

// A job stays when only reports of it are sent. A new one may be nothing but a report.
bool goesOn(const CallJob *job)
{
    const auto takesJobAlong = [&](const JobOutput &output) { return job->isNew() ? !becomesDataset(output) : !output.isLog; };
    return std::ranges::any_of(job->outputs, takesJobAlong);
}

// The script has neither sent it nor lets it wait, so it fails.
bool isForgotten(const CallJob &job)
{
    return job.hasArrived() && job.outcome == CallJob::Outcome::None && !job.mayWait && !goesOn(&job);
}

// It waits because its script wants that, and not for a retry.
bool isKeptWaiting(const CallJob &job)
{
    return job.result == JobResult::Hold && job.outcome == CallJob::Outcome::None;
}

// The first item at or below the path that this user may not read, or that holds no content, as a pipe does. Empty when there is
// none. A link can't go on without its folder.
QString findUnreadable(const QString &path)
{
    if (QFileInfo(path).isSymLink())
        return path;
    constexpr auto all = QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot;
    QDirIterator items(path, all, QDirIterator::Subdirectories);
    for (QFileInfo item(path);; item = items.nextFileInfo()) {
        // After the last one comes an item without a path.
        if (!(item.isFile() || item.isDir()) || !item.isReadable())
            return item.filePath();
    }
}

// It would be tried again for ever.
void failIfUnreadable(CallJob *job)
{
    for (const JobOutput &output : job->outputs)
        if (const QString path = findUnreadable(output.path); !path.isEmpty())
            job->setFailure(CallJob::Outcome::Fail, {LogType::Error, u"The script sent '%1', which can't be read"_s, path});
}

LogMessage asWarning(LogMessage message)
{
    message.type = LogType::Warning;
    return message;
}

struct CallEnd
{
    BaseFrameworkEnvironment &m_environment;
    std::map<QString, CallJob> &m_jobs;
    MovedFiles &m_files;

    // The files of the datasets that the present step has made. Nobody needs them when it fails.
    QStringList m_attached;

    // The jobs that go on with the present step.
    Jobs m_going;

    // The job that has arrived is tried again, now or by hand. Its script then does all of this once more.
    bool m_isRepeated = false;

    JobResult carryOut()
    {
        endJobsWithoutFile();
        sendAll();
        JobResult ofArrived = JobResult::Finalize;
        for (auto &[id, job] : m_jobs) {
            if (!job.result)
                job.result = stay(job);
            if (!job.hasArrived())
                continue;
            ofArrived = *job.result;
            m_isRepeated = ofArrived != JobResult::Finalize && !isKeptWaiting(job);
        }
        // All that was sent has gone by now, so the files of the others may return. Whoever has given up the run has settled its
        // job.
        const ZECore::Lease open = m_environment.keepRunOpen();
        Jobs jobs;
        for (auto &[id, job] : m_jobs)
            if (open || !job.hasArrived())
                jobs << &job;
        settleFiles(jobs);
        for (CallJob *job : std::as_const(jobs)) {
            noteLeftFiles(*job);
            if (job->origin == CallJob::Origin::Held)
                closeHeldJob(*job);
        }
        return ofArrived;
    }

    // A job that was waiting may have been removed, archived or sent as a new one instead of being sent to null. But a new name
    // in its folder or a temporary one ends nothing.
    void endJobsWithoutFile()
    {
        for (auto &[id, job] : m_jobs) {
            const QString own = job.file();
            const bool isLeftOut = job.origin == CallJob::Origin::Held && job.outcome == CallJob::Outcome::None;
            if (!isLeftOut || FileHandler::presenceOf(own) != Presence::Gone)
                continue;
            const QString place = m_files.placeOf(own);
            const bool isElsewhere = ZECore::folderOf(place) != ZECore::folderOf(own) && !m_environment.isTemporary(place);
            if (isElsewhere || m_files.isHidden(place) || isSentByOthers({&job}, place))
                job.outcome = CallJob::Outcome::End;
        }
    }

    // Sending

    void sendAll()
    {
        Jobs jobs;
        Jobs ending;
        const CallJob *failed = nullptr;
        for (auto &[id, job] : m_jobs) {
            if (job.result)
                continue;
            // A waiting job that sends nothing may fail alone.
            if (isForgotten(job) || (job.hasFailed() && (job.origin != CallJob::Origin::Held || goesOn(&job))))
                failed = &job;
            else if (goesOn(&job))
                jobs.push_back(&job);
            else if (job.outcome == CallJob::Outcome::End && !job.isNew())
                ending.push_back(&job);
        }
        // The script may have put the content of those that end into any other job, also into the failed one.
        jobs += ending;
        if (failed && !ending.empty())
            return holdBack(jobs, failed);
        const bool isOneStep = !ending.empty() || goOnTogether(jobs);
        Jobs step;
        for (qsizetype i = 0; i < jobs.size(); i += step.size()) {
            step = jobs.mid(i, isOneStep ? -1 : 1);
            if (send(step))
                continue;
            // One of them has sent what can't be read, and the others need not wait for it.
            if (std::ranges::any_of(step, &CallJob::hasFailed))
                return sendAll();
            // Nobody makes these again, so those go on that can.
            if (std::ranges::all_of(step, &CallJob::isNew))
                for (CallJob *job : step)
                    (void)send({job});
            m_environment.log().log(LogType::Error, u"The results of the script can't be delivered; the job is tried again"_s);
            return holdBack(jobs);
        }
    }

    // New jobs come into being all at once, and what others send out of a job's files has to be copied before they leave.
    bool goOnTogether(const Jobs &jobs) const
    {
        const auto sendsOfOthers = [&](const CallJob *job) {
            return std::ranges::any_of(job->outputs, [&](const JobOutput &output) {
                const CallJob *owner = jobFrom(output.path);
                return owner && owner != job;
            });
        };
        return std::ranges::any_of(jobs, [&](const CallJob *job) { return job->isNew() || sendsOfOthers(job); });
    }

    // Those that have not gone on stay for the next try. When one fails each time, the job that has arrived fails with it.
    void holdBack(const Jobs &jobs, const CallJob *failed = nullptr)
    {
        for (CallJob *job : jobs) {
            if (!job->result)
                job->result = failed && job->hasArrived() ? fail(*job, failed->reason) : JobResult::Suspend;
        }
    }

    // What can't reach its destination now waits at home.
    bool send(const Jobs &jobs)
    {
        // The next element gets its own retry.
        for (CallJob *job : jobs)
            job->ticket->setFailedOnce(false);
        return commit(jobs, FirstStop::Destination) || commit(jobs, FirstStop::Home);
    }

    // A step continues one job. Of further ones that are not new the results go on as new jobs with the same history, while they
    // themselves end.
    bool commit(const Jobs &jobs, FirstStop firstStop)
    {
        const auto known = std::ranges::find_if_not(jobs, &CallJob::isNew);
        CallJob *const continued = known == jobs.end() ? jobs.front() : *known;
        const bool takesArrivedAlong = !continued->hasArrived() && std::ranges::any_of(jobs, &CallJob::hasArrived);
        JobStep step = takesArrivedAlong ? m_environment.call().run->within(JobStep(continued->claim)) : stepOf(*continued);
        IFrameworkEntriesManager &manager = *IFrameworkEntriesManager::instance();
        QString waitingFolder;
        m_attached.clear();
        m_going = jobs;
        const QStringList hiddenFiles = hiddenFilesOf(jobs);
        for (const QString &hidden : hiddenFiles)
            step.removeWithStep(hidden);
        Jobs ending;
        for (CallJob *job : jobs) {
            // Results that can't go on wait in the folder of the job's file.
            if (job->isNew()) {
                waitingFolder = manager.getWaitingFolder(*m_environment.element().getFlow());
                job->ticket->setActiveFileName(waitingFolder + u'/');
            }
            step.setTicket(*job->ticket);
            addOutputs(step, *job, firstStop);
            step.removeWithStep(m_files.listOf(job->before.getJobId()));
            if (job == continued || job->isNew())
                continue;
            // Otherwise a server that is killed before this job has ended would send its content once more.
            step.removeFileOf(job->before);
            ending.push_back(job);
        }
        // It may end here, and be known by this ticket only.
        step.setTicket(*continued->ticket);
        const bool lacksReport = std::ranges::any_of(jobs, &CallJob::hasFailed);
        if (lacksReport || !step.commit(m_environment.log())) {
            for (const QString &dataset : std::as_const(m_attached))
                QFile::remove(dataset);
            if (step.failure() == JobStep::Failure::Other)
                std::ranges::for_each(jobs, failIfUnreadable);
            return false;
        }
        for (const QString &hidden : hiddenFiles)
            m_files.forget(hidden);
        for (CallJob *job : jobs) {
            job->outputs.clear();
            job->result = JobResult::Finalize;
        }
        for (CallJob *job : ending)
            job->result = commit({job}, firstStop) ? JobResult::Finalize : JobResult::Suspend;
        // Nobody scans the waiting folder.
        for (const IJT &ticket : step.tickets())
            if (ZECore::folderOf(ticket.getActiveFileName()) == waitingFolder)
                manager.jobWaits(ticket);
        return true;
    }

    // Nobody needs these once the jobs have gone on: what was hidden for them, and what they take along although the script had
    // fetched it for another job.
    QStringList hiddenFilesOf(const Jobs &jobs) const
    {
        const auto isTakenAlong = [&](const QString &place) {
            const auto takes = [&](const JobOutput &output) { return holds(output.path, place); };
            return std::ranges::any_of(jobs, [&](const CallJob *job) { return std::ranges::any_of(job->outputs, takes); });
        };
        QStringList files;
        for (qsizetype i = 0; i < m_files.changes().size(); ++i) {
            const FileChange &change = m_files.changes()[i];
            if (change.original.isEmpty())
                continue;
            CallJob &owner = m_jobs.at(change.jobId);
            const bool comesBack = isNeededAgain(owner, m_files.originOf(change.from, i));
            if (jobs.contains(&owner) || (!comesBack && isTakenAlong(m_files.placeOf(change.from, i))))
                files << change.original;
        }
        return files;
    }

    void addOutputs(JobStep &step, CallJob &job, FirstStop firstStop)
    {
        const Jobs takers = m_going.isEmpty() ? Jobs{&job} : m_going;
        for (const JobOutput &output : job.outputs) {
            // A dataset is a copy, and the report itself would come in as a new job.
            const QStringList besides =
                becomesDataset(output) && liesBesideJob(output.path) ? QStringList{output.path} : QStringList();
            for (const QString &path : output.discarded + besides)
                if (!isSentByOthers(takers, path) && !mayComeBack(path))
                    step.removeWithStep(path);
            if (becomesDataset(output))
                continue;
            const bool isNewJob = output.isLog || job.isNew();
            IJT &ticket = addResult(step, output.connection, output.path, output.name, isNewJob, takeOf(job, output), firstStop);
            for (const JobOutput &log : job.outputs)
                if (becomesDataset(log) && log.connection == output.connection)
                    attachLog(job, ticket, log);
        }
    }

    void attachLog(CallJob &job, IJT &ticket, const JobOutput &log)
    {
        const QString name = log.connection.getFieldAsString(ZECore::XMLKey::DATASETNAME);
        ZECore::MetadataManager &datasets = ZECore::MetadataManager::instance();
        if (datasets.createDataset(ticket, name, log.model, log.path))
            m_attached << datasets.getDatasetPath(ticket, name);
        else
            job.setFailure(CallJob::Outcome::Retry, {LogType::Error, u"Can't attach the report as dataset '%1'"_s, name});
    }

    // Results are moved. What is needed once more, or belongs to somebody else, goes as a copy. Of a file that is sent several
    // times, the first output takes the file itself.
    JobStep::Take takeOf(CallJob &job, const JobOutput &output) const
    {
        const QString path = output.path;
        const bool isMadeHere = m_environment.isTemporary(path) || (liesBesideJob(path) && !mayComeBack(path));
        const bool isOurs = path == job.file() || (isMadeHere && !isSentByOthers({&job}, path));
        const bool isNeededAgain = std::ranges::any_of(job.outputs, [&](const JobOutput &other) {
            return other.path == path ? &other < &output : platform::isWithin(path, other.path);
        });
        return isOurs && !isNeededAgain ? JobStep::Take::Move : JobStep::Take::Copy;
    }

    // The job whose file or part this was before the call, wherever the script has put it. Null for other files.
    CallJob *jobFrom(const QString &path) const
    {
        const QString origin = m_files.originOf(path);
        const auto owner = std::ranges::find_if(m_jobs, [&](const auto &entry) { return overlap(entry.second.file(), origin); });
        return owner == m_jobs.end() ? nullptr : &owner->second;
    }

    // A job that stays needs its own file again, and one that fails also each part of it.
    static bool isNeededAgain(const CallJob &owner, const QString &origin)
    {
        return holds(origin, owner.file()) || ((owner.hasFailed() || isForgotten(owner)) && holds(owner.file(), origin));
    }

    // It belongs to a job that does not go on, or not yet.
    bool mayComeBack(const QString &path) const
    {
        CallJob *owner = jobFrom(path);
        return owner && !m_going.contains(owner) && owner->result != JobResult::Finalize &&
               isNeededAgain(*owner, m_files.originOf(path));
    }

    // Scripts write results beside the job, such as "<path of the job>.pdf". Left there, they would come in as new jobs.
    bool liesBesideJob(const QString &path) const
    {
        const QString prefix = ZECore::JobName::getPrefix(ZECore::fileNameOf(path));
        return std::ranges::any_of(m_jobs, [&](const auto &entry) {
            const QString own = entry.second.file();
            const bool isNoOtherJob = prefix.isEmpty() || prefix == entry.first;
            return path != own && ZECore::folderOf(path) == ZECore::folderOf(own) && isNoOtherJob;
        });
    }

    bool isSentByOthers(const Jobs &jobs, const QString &path) const
    {
        // In this order, because a timer may send thousands of jobs at once.
        return std::ranges::any_of(m_jobs,
                                   [&](const auto &entry) { return entry.second.sends(path) && !jobs.contains(&entry.second); });
    }

    JobStep stepOf(CallJob &job) const
    {
        const auto &run = m_environment.call().run;
        if (job.hasArrived())
            return run->step();
        if (!job.isNew())
            return JobStep(job.claim);
        // When the run is given up, the script is called again for its job, and makes the new ones again.
        JobStep step(job.ticket->getFlowId(), job.ticket->getFlowName());
        return run ? run->within(std::move(step)) : step;
    }

    // Staying

    JobResult stay(CallJob &job)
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
            m_environment.setRetried();
            job.ticket->setFailedOnce(true);
            return keep(job, JobResult::Suspend);
        case CallJob::Outcome::ProblemProcess:
            m_environment.reportProblemProcess(job.reason, job.file());
            return keep(job, JobResult::Hold);
        case CallJob::Outcome::Undo:
            return JobResult::Suspend;
        case CallJob::Outcome::End:
        case CallJob::Outcome::None:
            break;
        }
        // A new job for which nothing was sent does not come into being.
        if (job.isNew())
            return JobResult::Finalize;
        // When the run was given up, the script is called for the job once more.
        if (job.hasArrived() && m_environment.call().run->presentTicket().isNull())
            return JobResult::Suspend;
        // The reports that it has sent leave in any case.
        const JobResult kept = keep(job, JobResult::Hold);
        if (!isForgotten(job))
            return kept;
        const QString name = ZECore::JobName::fileNameWithoutPrefix(ZECore::fileNameOf(job.file()));
        return fail(job, {LogType::Error, u"Script did not send job '%1'"_s, name});
    }

    // The job stays where it is, with what the script has changed in its ticket and with the logs it has sent.
    JobResult keep(CallJob &job, JobResult result)
    {
        const bool isChanged = job.ticket->toXml() != job.before.toXml();
        if (job.isNew() || (job.outputs.isEmpty() && !isChanged))
            return result;
        const bool sendsReports = job.outcome == CallJob::Outcome::None;
        m_going.clear();
        for (const FirstStop firstStop : {FirstStop::Destination, FirstStop::Home}) {
            JobStep step = stepOf(job);
            step.setTicket(*job.ticket);
            step.keepJob();
            if (sendsReports)
                addOutputs(step, job, firstStop);
            if (!step.commit(m_environment.log())) {
                if (step.failure() == JobStep::Failure::Other)
                    failIfUnreadable(&job);
                continue;
            }
            if (sendsReports)
                job.outputs.clear();
            return result;
        }
        return job.outcome == CallJob::Outcome::Fail ? fail(job, job.reason) : JobResult::Suspend;
    }

    JobResult fail(CallJob &job, const LogMessage &reason)
    {
        job.reason = reason;
        job.reason.ticket = job.ticket->getJobId();
        // The dashboard shows the decisive one for the job that has arrived. Others have their own reasons.
        m_environment.log().log(job.reason, job.hasArrived() ? ZECore::LogWeight::Decisive : ZECore::LogWeight::Note);
        return JobResult::Discard;
    }

    // Ending

    void settleFiles(const Jobs &jobs)
    {
        QStringList returning;
        for (const CallJob *job : jobs) {
            const QString id = job->before.getJobId();
            if (job->result == JobResult::Finalize || keepsChanges(*job))
                m_files.accept(id);
            else
                returning << id;
        }
        m_files.putBack(returning);
    }

    // What the script has written into a job that waits must have reached the disk before the originals go. A part that another
    // job could not deliver comes back.
    bool keepsChanges(const CallJob &job) const
    {
        const bool isChanged = !m_files.listOf(job.before.getJobId()).isEmpty();
        const auto isOfJob = [&](const JobOutput &output) { return jobFrom(output.path) == &job; };
        const auto owesPart = [&](const auto &entry) { return std::ranges::any_of(entry.second.outputs, isOfJob); };
        return isKeptWaiting(job) && !m_isRepeated && isChanged && std::ranges::none_of(m_jobs, owesPart) &&
               FileHandler::flush(job.file());
    }

    void noteLeftFiles(const CallJob &job)
    {
        if (job.result == JobResult::Finalize)
            return;
        const bool isLost = job.isNew() ? !m_isRepeated : FileHandler::presenceOf(job.file()) == Presence::Gone;
        if (isLost)
            m_environment.keepTemporaryFiles(job.reason);
    }

    void closeHeldJob(CallJob &job)
    {
        const bool hasLeft =
            job.result == JobResult::Finalize ||
            (job.result == JobResult::Discard && makeProblemJob(job.claim, m_environment.element(), job.reason,
                                                                m_environment.call().elementName, m_environment.log()));
        if (hasLeft)
            IFrameworkEntriesManager::instance()->heldJobMovedOn(job.before);
    }
};

} // namespace

JobResult endCall(BaseFrameworkEnvironment &environment, std::map<QString, CallJob> &jobs, MovedFiles &files)
{
    return CallEnd{environment, jobs, files}.carryOut();
}
