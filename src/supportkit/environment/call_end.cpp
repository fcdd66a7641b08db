#include "supportkit/environment/call_end.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/path_text.h"
#include "corekit/flow/flow.h"
#include "corekit/metadata/metadata_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/files.h"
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

// The script has neither sent nor ended nor failed it, but perhaps sent reports of it.
bool waits(const CallJob &job)
{
    return !job.isNew() && job.outcome == CallJob::Outcome::None && !goesOn(&job) && job.result != JobResult::Finalize;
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

    // Null when the call is one of timerFired.
    CallJob *m_arrived = nullptr;

    // The jobs that stay as they were before the call.
    Jobs m_unchanged;

    // Something could not go on, so the whole call is repeated.
    bool m_isHeldBack = false;

    JobResult carryOut()
    {
        for (auto &[id, job] : m_jobs)
            if (job.hasArrived())
                m_arrived = &job;
        (void)findOutputs();
        endJobsTakenAlong();
        if (m_arrived && waits(*m_arrived) && !m_arrived->mayWait) {
            const QString name = ZECore::JobName::fileNameWithoutPrefix(ZECore::fileNameOf(m_arrived->file()));
            m_arrived->setFailure(CallJob::Outcome::Forgotten, {LogType::Error, u"Script did not send job '%1'"_s, name});
        }
        sendAll();
        for (auto &[id, job] : m_jobs)
            if (!job.result)
                job.result = stay(job);
        // Its script then does all of this once more.
        const bool isRepeated =
            m_arrived && m_arrived->result != JobResult::Finalize && !(waits(*m_arrived) && m_arrived->result == JobResult::Hold);
        // Whoever has given up the run has settled its job, and put back all files.
        const ZECore::Lease open = m_environment.keepRunOpen();
        if (open)
            settleFiles(isRepeated);
        for (auto &[id, job] : m_jobs) {
            // What the script has fetched for it may exist nowhere else.
            if (!isRepeated && job.result != JobResult::Finalize && (job.isNew() || job.hasFailed()))
                m_environment.keepTemporaryFiles(job.reason);
            if (job.origin == CallJob::Origin::Held)
                closeHeldJob(job);
        }
        return m_arrived ? *m_arrived->result : JobResult::Finalize;
    }

    // False when one of the jobs fails now, because something is missing that it sends.
    bool findOutputs()
    {
        bool areThere = true;
        for (auto &[id, job] : m_jobs) {
            for (JobOutput &output : job.outputs) {
                output.path = m_files.placeOf(output.sent, output.changesBefore);
                if (job.hasFailed() || !isMissing(output.path))
                    continue;
                job.setFailure(CallJob::Outcome::Fail,
                               {LogType::Error, u"The script sent '%1', which does not exist"_s, output.sent});
                areThere = false;
            }
        }
        return areThere;
    }

    // A folder is also missing when something has come back out of it, or when the script has emptied and removed it.
    bool isMissing(const QString &path) const
    {
        return FileHandler::presenceOf(path) == Presence::Gone || m_files.hasLeft(path) ||
               (m_files.leavings().contains(path) && FileHandler::getFileCount(path) == 0);
    }

    // A job that was waiting may also have been removed or archived instead of being sent to null. But a new name in its folder
    // or a temporary one ends nothing.
    void endJobsTakenAlong()
    {
        for (auto &[id, job] : m_jobs) {
            const QString own = job.file();
            if (!waits(job) || FileHandler::presenceOf(own) != Presence::Gone)
                continue;
            const QString place = m_files.placeOf(own);
            const auto takes = [&](const JobOutput &output) { return holds(output.path, place) && !holds(output.sent, own); };
            const bool isTakenAlong = std::ranges::any_of(m_jobs, [&](const auto &entry) {
                return &entry.second != &job && std::ranges::any_of(entry.second.outputs, takes);
            });
            const bool isElsewhere = ZECore::folderOf(place) != ZECore::folderOf(own) && !m_environment.isTemporary(place);
            const bool isRemoved = isElsewhere || m_files.leavings().contains(place);
            if (isTakenAlong || (isRemoved && !job.hasArrived()))
                job.outcome = CallJob::Outcome::End;
        }
    }

    // A job that waits needs its file. When the job that has arrived is tried again, its script needs all once more.
    void putBackFailed()
    {
        m_unchanged.clear();
        QStringList jobIds;
        for (auto &[id, job] : m_jobs) {
            const bool isRepeated = m_arrived && m_arrived->hasFailed();
            const bool isNeeded = waits(job) && (isRepeated || FileHandler::presenceOf(job.file()) == Presence::Gone);
            if (!job.hasFailed() && !isNeeded)
                continue;
            m_unchanged << &job;
            jobIds << id;
        }
        if (const ZECore::Lease open = m_environment.keepRunOpen())
            m_files.putBack(jobIds);
    }

    // Sending

    void sendAll()
    {
        // What comes back for one job may be missing in what another one sends.
        do
            putBackFailed();
        while (!findOutputs());
        Jobs jobs;
        Jobs ending;
        const CallJob *failed = nullptr;
        for (auto &[id, job] : m_jobs) {
            if (job.result)
                continue;
            // A waiting job that sends nothing may fail alone.
            if (job.hasFailed() && (job.origin != CallJob::Origin::Held || goesOn(&job)))
                failed = &job;
            else if (goesOn(&job))
                jobs.push_back(&job);
            else if (job.outcome == CallJob::Outcome::End && !job.isNew())
                ending.push_back(&job);
        }
        // The script may have put the content of those that end into any other job, also into the failed one.
        jobs += ending;
        // A new job that sends nothing does not come into being. What it has sent to null leaves with the others.
        const bool mayRemove = !jobs.empty() && !(m_arrived && m_arrived->hasFailed());
        for (auto &[id, job] : m_jobs)
            if (mayRemove && job.isNew() && job.outputs.isEmpty() && !job.discarded.isEmpty() && !job.hasFailed())
                jobs << &job;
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
            // The next tick makes none of these again, so those go on that can. What the script has changed comes back instead.
            if (!m_arrived && m_files.jobs().isEmpty() && std::ranges::all_of(step, &CallJob::isNew))
                for (CallJob *job : step)
                    (void)send({job});
            m_environment.log().log(LogType::Error, u"The results of the script can't be delivered; the job is tried again"_s);
            return holdBack(jobs);
        }
    }

    // New jobs come into being all at once. What the script has changed stays with one step, and what several jobs send has to be
    // copied before it leaves.
    bool goOnTogether(const Jobs &jobs) const
    {
        const auto isShared = [&](const CallJob *job) {
            const auto isOfOthers = [&](const auto &file) { return belongsToOthers(*job, file.path); };
            return std::ranges::any_of(job->outputs, isOfOthers) || std::ranges::any_of(job->discarded, isOfOthers);
        };
        return std::ranges::any_of(jobs, &CallJob::isNew) || !m_files.jobs().isEmpty() || std::ranges::any_of(jobs, isShared);
    }

    bool belongsToOthers(const CallJob &job, const QString &path) const
    {
        return std::ranges::any_of(m_jobs, [&](const auto &entry) {
            return &entry.second != &job && (entry.second.sends(path) || overlap(entry.second.file(), path));
        });
    }

    // Those that have not gone on stay for the next try. When one fails each time, the job that has arrived fails with it; in a
    // timer those fail that were to end. Otherwise it would hold up all others for ever.
    void holdBack(const Jobs &jobs, const CallJob *failed = nullptr)
    {
        m_isHeldBack = true;
        if (!failed && m_arrived && waits(*m_arrived))
            m_arrived->result = JobResult::Suspend;
        for (CallJob *job : jobs) {
            const bool fails = failed && (m_arrived ? job->hasArrived() : !job->isNew() && !goesOn(job));
            if (!job->result)
                job->result = fails ? fail(*job, failed->reason) : JobResult::Suspend;
        }
    }

    // What can't reach its destination now waits at home.
    bool send(const Jobs &jobs)
    {
        // The next element gets its own retry.
        for (CallJob *job : jobs)
            job->ticket->setFailedOnce(false);
        return flushChanges() && (commit(jobs, FirstStop::Destination) || commit(jobs, FirstStop::Home));
    }

    // A step continues one job. Of further ones that are not new the results go on as new jobs with the same history, while they
    // themselves end.
    bool commit(const Jobs &jobs, FirstStop firstStop)
    {
        const auto known = std::ranges::find_if_not(jobs, &CallJob::isNew);
        CallJob *const continued = known == jobs.end() ? jobs.front() : *known;
        JobStep step = stepOf(*continued);
        IFrameworkEntriesManager &manager = *IFrameworkEntriesManager::instance();
        QString waitingFolder;
        m_attached.clear();
        Jobs ending;
        for (CallJob *job : jobs) {
            // Results that can't go on wait in the folder of the job's file.
            if (job->isNew()) {
                waitingFolder = manager.getWaitingFolder(*m_environment.element().getFlow());
                job->ticket->setActiveFileName(waitingFolder + u'/');
            }
            step.setTicket(*job->ticket);
            addOutputs(step, *job, firstStop);
            if (job == continued || job->isNew())
                continue;
            // Otherwise a server that is killed before this job has ended would send its content once more.
            step.removeWithStep(job->file());
            ending.push_back(job);
        }
        // It may end here, and be known by this ticket only.
        step.setTicket(*continued->ticket);
        for (const QString &path : m_files.leavings() + discardedBy(jobs))
            step.removeWithStep(path);
        const bool lacksReport = std::ranges::any_of(jobs, &CallJob::hasFailed);
        if (lacksReport || !step.commit(m_environment.log())) {
            for (const QString &dataset : std::as_const(m_attached))
                QFile::remove(dataset);
            if (step.failure() == JobStep::Failure::Other)
                std::ranges::for_each(jobs, failIfUnreadable);
            return false;
        }
        m_files.accept();
        for (CallJob *job : jobs) {
            job->outputs.clear();
            job->discarded.clear();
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

    // What the script has sent to null for these jobs, unless another one needs it. A folder may hold what nobody wants to lose,
    // so it has to be sent as well.
    QStringList discardedBy(const Jobs &jobs) const
    {
        Jobs others;
        for (auto &[id, job] : m_jobs)
            if (!jobs.contains(&job))
                others << &job;
        QStringList paths;
        for (const CallJob *job : jobs) {
            for (const DiscardedFile &file : job->discarded) {
                const auto sends = [&](const CallJob *other) { return other->sends(file.path); };
                const auto keeps = [&](const CallJob *other) { return overlap(other->file(), file.path); };
                if (platform::identityOf(file.path) != file.identity || std::ranges::any_of(others, sends) ||
                    std::ranges::any_of(m_unchanged, keeps))
                    continue;
                if (!QFileInfo(file.path).isDir() || std::ranges::any_of(jobs, sends))
                    paths << file.path;
                else
                    m_environment.log().log(LogType::Warning, u"Folder '%1' stays, because the script has not sent it"_s,
                                            file.path);
            }
        }
        return paths;
    }

    void addOutputs(JobStep &step, CallJob &job, FirstStop firstStop)
    {
        for (const JobOutput &output : job.outputs) {
            // The script would find it again as a new job.
            if (liesBesideJob(output.path))
                step.removeWithStep(output.path);
            // A dataset is a copy.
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

    // Results are moved. What is needed once more, or belongs to somebody else, goes as a copy. Of a file that a job sends
    // several times, the first output takes the file itself.
    JobStep::Take takeOf(const CallJob &job, const JobOutput &output) const
    {
        const QString path = output.path;
        const bool isOurs = path == job.file() || m_environment.isTemporary(path) || liesBesideJob(path);
        const bool isNeededAgain = std::ranges::any_of(job.outputs, [&](const JobOutput &other) {
            return other.path == path ? &other < &output : platform::isWithin(path, other.path);
        });
        return isOurs && !isNeededAgain && !belongsToOthers(job, path) ? JobStep::Take::Move : JobStep::Take::Copy;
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

    JobStep stepOf(CallJob &job) const
    {
        const auto &run = m_environment.call().run;
        if (job.hasArrived())
            return run->step();
        // When the run is given up, all files come back, and nothing may go on with them.
        JobStep step = job.isNew() ? JobStep(job.ticket->getFlowId(), job.ticket->getFlowName()) : JobStep(job.claim);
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
        case CallJob::Outcome::Forgotten:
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
        return job.outcome == CallJob::Outcome::Forgotten ? fail(job, job.reason) : kept;
    }

    // The job stays where it is, with what the script has changed in its ticket and with the logs it has sent.
    JobResult keep(CallJob &job, JobResult result)
    {
        const bool isChanged = job.ticket->toXml() != job.before.toXml();
        const bool keepsFiles = job.hasArrived() && waits(job) && !m_isHeldBack && flushChanges();
        const QStringList leavings = keepsFiles ? m_files.leavings() : QStringList();
        if (job.isNew() || (job.outputs.isEmpty() && !isChanged && leavings.isEmpty()))
            return result;
        const bool sendsReports = job.outcome == CallJob::Outcome::None || job.outcome == CallJob::Outcome::Forgotten;
        for (const FirstStop firstStop : {FirstStop::Destination, FirstStop::Home}) {
            JobStep step = stepOf(job);
            step.setTicket(*job.ticket);
            step.keepJob();
            for (const QString &path : leavings)
                step.removeWithStep(path);
            if (sendsReports)
                addOutputs(step, job, firstStop);
            if (!step.commit(m_environment.log())) {
                if (step.failure() == JobStep::Failure::Other)
                    failIfUnreadable(&job);
                continue;
            }
            if (keepsFiles)
                m_files.accept();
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

    void settleFiles(bool isRepeated)
    {
        if (m_isHeldBack || isRepeated || !flushChanges())
            m_files.putBack(m_files.jobs());
        else
            removeDiscarded();
        m_files.accept();
    }

    // What was sent to null, and no step has taken along.
    void removeDiscarded() const
    {
        Jobs jobs;
        for (auto &[id, job] : m_jobs)
            if (!job.hasFailed())
                jobs << &job;
        for (const QString &path : discardedBy(jobs))
            if (!FileHandler::remove(path))
                m_environment.log().log(LogType::Warning, u"Can't remove file '%1'"_s, path);
    }

    // What the script has written into jobs that wait must have reached the disk before the originals go.
    bool flushChanges() const
    {
        const QStringList changed = m_files.jobs();
        return std::ranges::all_of(m_jobs, [&](const auto &entry) {
            return !waits(entry.second) || !changed.contains(entry.first) || FileHandler::flush(entry.second.file());
        });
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
