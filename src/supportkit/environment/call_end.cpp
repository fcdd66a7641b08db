#include "supportkit/environment/call_end.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/path_text.h"
#include "corekit/flow/flow.h"
#include "corekit/metadata/metadata_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/files.h"
#include "supportkit/environment/entries_manager.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/environment/left_files.h"

#include <QFileInfo>

#include <algorithm>
#include <cerrno>
#include <ranges>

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

// The script has not sent it, but perhaps reports of it. A new job may be nothing but a report.
bool isUnsent(const CallJob &job)
{
    return !job.isNew() && std::ranges::all_of(job.outputs, &JobOutput::isLog);
}

bool ends(const CallJob &job)
{
    return isUnsent(job) && job.outcome == CallJob::Outcome::End;
}

bool stays(const CallJob &job)
{
    return isUnsent(job) && job.outcome != CallJob::Outcome::End;
}

struct CallEnd
{
    BaseFrameworkEnvironment &m_environment;
    std::map<QString, CallJob> &m_jobs;
    MovedFiles &m_files;
    CallJob *const m_arrived;

    // Also when they have come back since.
    const bool m_hasMovedFiles = m_files.areChanged();

    // What the script has sent to null and has not left yet.
    QList<DiscardedFile> m_discarded;

    auto allJobs() const { return std::as_const(m_jobs) | std::views::values; }

    // What the script has sent, for whichever job.
    auto outputs() const { return allJobs() | std::views::transform(&CallJob::outputs) | std::views::join; }

    JobResult carryOut()
    {
        for (auto &[id, job] : m_jobs)
            findOutcome(job);
        sendAll();
        // They are left when there was no step, as in a timer that only sends files to null.
        if (const ZECore::Lease open = m_environment.keepRunOpen())
            for (const QString &path : leavings())
                (void)FileHandler::remove(path);
        // Its script then does all of this once more.
        const bool isRepeated = m_arrived && (m_arrived->hasFailed() || m_arrived->result == JobResult::Suspend);
        const bool areHeldBack =
            std::ranges::any_of(allJobs(), [](const CallJob &job) { return !job.isNew() && job.result == JobResult::Suspend; });
        for (auto &[id, job] : m_jobs) {
            // It also makes again what it has made of jobs that stay. But nobody tries a failed one again by himself, and what a
            // timer has fetched may exist nowhere else.
            const bool isMadeAgain = isRepeated || (job.outcome != CallJob::Outcome::Fail && !m_environment.hasFetched() &&
                                                    (areHeldBack || !job.isNew()));
            if (!isMadeAgain && (job.hasFailed() || job.result == JobResult::Suspend))
                m_environment.keepTemporaryFiles(job.reason);
            close(job);
        }
        return m_arrived ? m_arrived->result.value_or(JobResult::Hold) : JobResult::Finalize;
    }

    void findOutcome(CallJob &job)
    {
        if (job.hasFailed())
            return;
        for (const JobOutput &output : std::as_const(job.outputs)) {
            if (FileHandler::presenceOf(output.path) == Presence::Gone)
                return job.setFailure(CallJob::Outcome::Fail,
                                      {LogType::Error, u"The script sent '%1', which does not exist"_s, output.path});
            if (output.hasLostFiles && FileHandler::getFileCount(output.path) == 0)
                return job.setFailure(CallJob::Outcome::Fail,
                                      {LogType::Error, u"The script sent folder '%1', and then emptied it"_s, output.path});
        }
        if (!stays(job))
            return;
        const bool isGone = FileHandler::presenceOf(job.file()) == Presence::Gone;
        // A report does not take its job along.
        const auto takesAlong = [&](const JobOutput &output) { return !output.isLog && holds(output.path, job.place); };
        const bool isTakenAlong = isGone && std::ranges::any_of(outputs(), takesAlong);
        // A job that was waiting may also have been removed or archived instead of being sent to null.
        const bool isRemoved = isGone && !job.hasArrived() && !m_environment.isTemporary(job.place);
        if (isTakenAlong || isRemoved)
            job.outcome = CallJob::Outcome::End;
        else if (isGone && !job.hasArrived())
            putBack(m_files.placeOf(job.file()));
        else if (isGone || (job.hasArrived() && !job.mayWait))
            job.setFailure(CallJob::Outcome::Fail, {LogType::Error, u"Script did not send job '%1'"_s,
                                                    ZECore::JobName::fileNameWithoutPrefix(ZECore::fileNameOf(job.file()))});
    }

    // What was sent to null leaves with the jobs, also when the one that said so fails but another one takes it along. What a
    // failed job has sent stays: its next try needs that.
    QList<DiscardedFile> discardedFiles() const
    {
        QList<DiscardedFile> files;
        for (const auto &[id, job] : m_jobs)
            for (const DiscardedFile &file : job.discarded) {
                const bool isSent =
                    std::ranges::any_of(outputs(), [&](const JobOutput &output) { return holds(output.path, file.path); });
                if (!isSent && QFileInfo(file.path).isDir())
                    files << sentFilesIn(file.path);
                else if (isSent || !job.hasFailed())
                    files << file;
            }
        for (const auto &[id, job] : m_jobs)
            for (const JobOutput &output : job.outputs)
                if (job.hasFailed())
                    files.removeIf([&](const DiscardedFile &file) { return overlap(file.path, output.path); });
        return files;
    }

    // The folder itself may hold what nobody wants to lose.
    QList<DiscardedFile> sentFilesIn(const QString &folder) const
    {
        m_environment.log().log(LogType::Warning, u"Folder '%1' stays, because the script has not sent it"_s, folder);
        QList<DiscardedFile> files;
        for (const JobOutput &output : outputs())
            if (holds(folder, output.path) && !isPartOfJob(output.path))
                files << DiscardedFile{output.path, platform::identityOf(output.path)};
        return files;
    }

    QStringList leavings() const
    {
        QStringList leavings = m_files.leavings();
        for (const DiscardedFile &file : m_discarded)
            if (file.isStillThere())
                leavings << file.path;
        return leavings;
    }

    bool areFilesChanged() const { return m_files.areChanged() || !m_discarded.isEmpty(); }

    bool isSentByAny(const QString &file) const
    {
        return std::ranges::any_of(outputs(), [&](const JobOutput &output) { return overlap(output.path, file); });
    }

    // True when the job goes on, but its file only with another one.
    bool isLeftToOther(const CallJob &job) const
    {
        const auto takesFile = [&](const JobOutput &output) { return overlap(output.path, job.file()); };
        return !stays(job) && std::ranges::none_of(job.outputs, takesFile) && isSentByAny(job.file());
    }

    // True when something of the job has been moved or removed, or moved into it.
    bool hasChanged(const CallJob &job) const
    {
        return m_files.concern(job.file()) ||
               std::ranges::any_of(m_discarded, [&](const DiscardedFile &file) { return overlap(file.path, job.file()); });
    }

    // The script may have put the content of a job that it has ended or changed into any other one. And the next try of the one
    // that has arrived needs all that the script has moved.
    bool isUsedByOthers(const CallJob &job) const
    {
        return ends(job) || isLeftToOther(job) || (job.hasArrived() ? m_hasMovedFiles || areFilesChanged() : hasChanged(job));
    }

    // New jobs come into being all at once, and what belongs to others has to be copied before they leave.
    bool sendsNewOrForeignFiles(const CallJob &job) const
    {
        return std::ranges::any_of(job.outputs, [&](const JobOutput &output) {
            return job.isNew() || !(output.path.startsWith(job.file()) || m_environment.isTemporary(output.path));
        });
    }

    // A report alone becomes no dataset of a new job.
    static bool sendsAnything(const CallJob &job)
    {
        return job.isNew() ? !std::ranges::all_of(job.outputs, becomesDataset) : !job.outputs.isEmpty();
    }

    static bool hasNewTicket(const CallJob &job) { return !job.isNew() && job.ticket->toXml() != job.before.toXml(); }

    // Sending

    void sendAll()
    {
        m_discarded = discardedFiles();
        Jobs jobs;
        Jobs rejected;
        // A new one, if there is any: their ids are the highest.
        const CallJob *failed = nullptr;
        bool isWhole = false;
        bool isOneStep = areFilesChanged();
        for (auto &[id, job] : m_jobs) {
            if (job.result)
                continue;
            const bool isUsed = isUsedByOthers(job);
            isWhole = isWhole || isUsed;
            isOneStep = isOneStep || isUsed || sendsNewOrForeignFiles(job);
            if (!job.hasFailed()) {
                if (isUsed || sendsAnything(job) || hasNewTicket(job))
                    jobs << &job;
            } else if (isUsed || job.hasArrived() || !stays(job)) {
                failed = &job;
            } else if (job.outcome == CallJob::Outcome::Fail && !isSentByAny(job.file())) {
                // A waiting job that sends nothing may fail alone.
                rejected << &job;
            }
        }
        if (failed && isWhole)
            return holdBack(jobs, failed);
        // What a failed job sends comes back, and the others still go on.
        for (const CallJob &job : allJobs())
            for (const JobOutput &output : job.outputs)
                if (job.hasFailed())
                    putBack(output.path);
        // A server that is killed when the job has gone on that rejects them would not fail them any more.
        for (CallJob *job : rejected) {
            close(*job);
            job->claim = {};
        }
        // The next try can mark a waiting job again, but one that has gone on can't.
        std::ranges::stable_partition(jobs, [](const CallJob *job) { return stays(*job); });
        Jobs step;
        for (qsizetype i = 0; i < jobs.size(); i += step.size()) {
            step = jobs.mid(i, isOneStep ? -1 : 1);
            if (send(step))
                continue;
            // One of them has sent what can't be read, and the others need not wait for it.
            if (std::ranges::any_of(step, &CallJob::hasFailed))
                return sendAll();
            // The next tick makes no new job again, so those go on that can.
            if (!m_arrived && !areFilesChanged() && std::ranges::all_of(step, &CallJob::isNew))
                step.removeIf([this](CallJob *job) { return send({job}); });
            if (step.isEmpty())
                return;
            m_environment.log().log(LogType::Error, u"The results of the script can't be delivered; the job is tried again"_s);
            return holdBack(jobs);
        }
    }

    // All stay for the next try, and their files come back. But a new job may fail each time: the one that has arrived then fails
    // with it, and in a timer those that it has ended or changed. Otherwise it would hold up all others for ever.
    void holdBack(Jobs jobs, const CallJob *failed = nullptr)
    {
        if (m_arrived)
            jobs << m_arrived;
        for (CallJob *job : std::as_const(jobs)) {
            if (job->result)
                continue;
            const bool hasMadeOthers = m_arrived ? job->hasArrived() : isUsedByOthers(*job);
            if (hasMadeOthers && failed && failed->isNew())
                job->setFailure(CallJob::Outcome::Fail, failed->reason);
            else
                job->result = JobResult::Suspend;
        }
        m_discarded.clear();
        putBack();
    }

    // Whoever has given up the run has put back all files.
    void putBack(const QString &file = {})
    {
        if (const ZECore::Lease open = m_environment.keepRunOpen())
            m_files.putBack(file);
    }

    // What can't reach its destination now waits at home.
    bool send(const Jobs &jobs) { return commit(jobs, FirstStop::Destination) || commit(jobs, FirstStop::Home); }

    // A step continues one job, or keeps it. Of further ones that are not new the results go on as new jobs with the same
    // history, while they themselves end.
    bool commit(const Jobs &jobs, FirstStop firstStop)
    {
        // One that is sent comes before one that ends, a new one, and one that stays.
        const auto rank = [](const CallJob *job) { return std::tuple(stays(*job), job->isNew(), ends(*job)); };
        CallJob *const continued = *std::ranges::min_element(jobs, {}, rank);
        JobStep step = stepOf(*continued);
        IFrameworkEntriesManager &manager = *IFrameworkEntriesManager::instance();
        QString waitingFolder;
        // Those whose tickets this step can't write.
        Jobs later;
        for (CallJob *job : jobs) {
            // Results that can't go on wait in the folder of the job's file.
            if (job->isNew()) {
                waitingFolder = manager.getWaitingFolder(*m_environment.element().getFlow());
                job->ticket->setActiveFileName(waitingFolder + u'/');
            }
            // The next element gets its own retry.
            if (!stays(*job))
                job->ticket->setFailedOnce(false);
            step.setTicket(*job->ticket);
            if (job == continued && stays(*job))
                step.keepJob();
            else if (stays(*job) && job->hasArrived())
                m_environment.call().run->keepWith(step, *job->ticket);
            else if (stays(*job))
                step.keepOther(job->claim, *job->ticket);
            else if (job != continued && !job->isNew())
                later << job;
            addOutputs(step, *job, firstStop);
            // What the script has written into a job that waits must have reached the disk before the originals go.
            if (stays(*job) && (areFilesChanged() || jobs.size() > 1) && !FileHandler::flush(job->file())) {
                if (!platform::meansNoSpace(errno) && !platform::meansNoAnswer(errno))
                    job->setFailure(CallJob::Outcome::Fail, {LogType::Error, u"'%1' can't be read"_s, job->file()});
                return false;
            }
            // Otherwise a server that is killed before this job has ended would send its content once more. The step itself
            // removes the file of the one that it continues.
            if (job != continued && !stays(*job))
                step.removeWithStep(job->file());
        }
        // It may end here, and be known by this ticket only.
        step.setTicket(*continued->ticket);
        for (const QString &path : leavings())
            step.removeWithStep(path);
        const bool lacksReport = std::ranges::any_of(jobs, &CallJob::hasFailed);
        if (lacksReport || !step.commit(m_environment.log())) {
            // What can't be read would be tried again for ever. But a destination may have refused what can wait at home.
            for (CallJob *job : jobs)
                for (const JobOutput &output : std::as_const(job->outputs))
                    if (firstStop == FirstStop::Home && output.path == step.failedSource())
                        job->setFailure(CallJob::Outcome::Fail,
                                        {LogType::Error, u"The script sent '%1', which can't be read"_s, output.path});
            return false;
        }
        m_files.accept();
        // Of the job that it keeps a step removes nothing.
        m_discarded.removeIf(
            [&](const DiscardedFile &file) { return !stays(*continued) || !holds(continued->file(), file.path); });
        for (CallJob *job : jobs) {
            job->result = stays(*job) ? JobResult::Hold : JobResult::Finalize;
            if (!stays(*job))
                job->outcome = CallJob::Outcome::End;
            job->outputs.clear();
        }
        for (CallJob *job : later)
            if (!commit({job}, firstStop))
                job->result = JobResult::Suspend;
        // Nobody scans the waiting folder.
        for (const IJT &ticket : step.tickets())
            if (ZECore::folderOf(ticket.getActiveFileName()) == waitingFolder)
                manager.jobWaits(ticket);
        return true;
    }

    void addOutputs(JobStep &step, CallJob &job, FirstStop firstStop)
    {
        for (const JobOutput &output : std::as_const(job.outputs)) {
            // The script would find it again as a new job.
            if (liesBesideJob(output.path))
                step.removeWithStep(output.path);
            // A dataset is a copy.
            if (becomesDataset(output))
                continue;
            const bool isNewJob = output.isLog || job.isNew();
            IJT &ticket = addResult(step, output.connection, output.path, output.name, isNewJob, takeOf(job, output), firstStop);
            for (const JobOutput &log : std::as_const(job.outputs)) {
                const QString name = log.connection.getFieldAsString(ZECore::XMLKey::DATASETNAME);
                if (becomesDataset(log) && log.connection == output.connection &&
                    !ZECore::MetadataManager::instance().createDataset(ticket, name, log.model, log.path))
                    job.setFailure(CallJob::Outcome::Retry, {LogType::Error, u"Can't attach the report as dataset '%1'"_s, name});
            }
        }
    }

    // Results are moved. What belongs to somebody else, or is sent by several jobs, goes as a copy. Of a file that one job sends
    // several times, the first output takes the file itself.
    JobStep::Take takeOf(const CallJob &job, const JobOutput &output) const
    {
        const QString path = output.path;
        const bool isOurs = (path == job.file() && !stays(job)) || m_environment.isTemporary(path) || liesBesideJob(path);
        const bool isNeededAgain = std::ranges::any_of(allJobs(), [&](const CallJob &sender) {
            return std::ranges::any_of(sender.outputs, [&](const JobOutput &other) {
                return overlap(other.path, path) && (&sender != &job || &other < &output);
            });
        });
        return isOurs && !isNeededAgain ? JobStep::Take::Move : JobStep::Take::Copy;
    }

    // Scripts write results beside the job, such as "<path of the job>.pdf". Left there, they would come in as new jobs.
    bool liesBesideJob(const QString &path) const
    {
        const auto isBeside = [&](const CallJob &job) { return ZECore::folderOf(path) == ZECore::folderOf(job.file()); };
        return std::ranges::any_of(allJobs(), isBeside) && !ZECore::FileManager::instance().getFileIJT(path);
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

    void close(CallJob &job)
    {
        // It was rejected before the others went on.
        if (job.origin == CallJob::Origin::Held && !job.claim)
            return;
        if (job.hasFailed())
            job.result = settleFailed(job);
        if (job.origin == CallJob::Origin::Held)
            closeHeldJob(job);
    }

    JobResult settleFailed(CallJob &job)
    {
        const bool isRetry = job.outcome == CallJob::Outcome::Retry;
        if (m_environment.endsWithServer())
            return JobResult::Suspend;
        if (job.outcome == CallJob::Outcome::Fail || (isRetry && job.before.failedOnce())) {
            job.reason.ticket = job.ticket->getJobId();
            // The dashboard shows the decisive one for the job that has arrived. Others have their own reasons.
            m_environment.log().log(job.reason, job.hasArrived() ? ZECore::LogWeight::Decisive : ZECore::LogWeight::Note);
            return JobResult::Discard;
        }
        if (isRetry) {
            job.reason.type = LogType::Warning;
            m_environment.log().log(job.reason);
            m_environment.setRetried();
            job.ticket->setFailedOnce(true);
        } else {
            m_environment.reportProblemProcess(job.reason, job.file());
        }
        // What the script has changed in its ticket stays.
        job.outputs.clear();
        job.outcome = CallJob::Outcome::None;
        if (hasNewTicket(job) && !commit({&job}, FirstStop::Home))
            return JobResult::Suspend;
        return isRetry ? JobResult::Suspend : JobResult::Hold;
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

JobResult endCall(BaseFrameworkEnvironment &environment, std::map<QString, CallJob> &jobs, MovedFiles &files, CallJob *arrived)
{
    return CallEnd{environment, jobs, files, arrived}.carryOut();
}
