#include "supportkit/environment/call_end.h"

#include "corekit/element/delivery.h"
#include "corekit/element/held_job.h"
#include "corekit/files/apple_double.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/path_text.h"
#include "corekit/flow/flow.h"
#include "corekit/log/message_text.h"
#include "corekit/metadata/metadata_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/files.h"
#include "supportkit/environment/entries_manager.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/environment/left_files.h"

#include <QFileInfo>

#include <algorithm>
#include <ranges>

using namespace Qt::StringLiterals;

using ZECore::AppleDouble;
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
using Outcome = CallJob::Outcome;

bool becomesDataset(const JobOutput &output)
{
    return output.isLog && output.connection.getFieldAsString(ZECore::XMLKey::TRAFFICTYPE) == ZECore::XMLValues::DATAWITHLOG;
}

struct CallEnd
{
    BaseFrameworkEnvironment &m_environment;
    std::map<QString, CallJob> &m_jobs;
    MovedFiles &m_files;
    CallJob *const m_arrived;

    // What the script of a timer has reported about its element.
    const std::optional<LogMessage> m_problem = m_environment.tickProblem();

    // What lies in the temporary folders may exist nowhere else.
    bool m_mayHoldOriginals = false;

    // Of the latest step.
    JobStep::Failure m_failure = JobStep::Failure::None;

    auto allJobs() const { return std::as_const(m_jobs) | std::views::values; }

    // What the script has sent, for whichever job.
    auto outputs() const { return allJobs() | std::views::transform(&CallJob::outputs) | std::views::join; }

    // First what the script wants for each job, then what can be done. Each job is closed once.
    JobResult carryOut()
    {
        Jobs jobs;
        for (auto &[id, job] : m_jobs) {
            job.outcome = outcomeOf(job);
            jobs << &job;
        }
        discardFiles();
        goOn(jobs);
        // Those that were rejected are closed already.
        for (CallJob *job : std::as_const(jobs))
            if (job->result != JobResult::Discard)
                close(*job);
        // They are left when there was no step, as in a timer that only sends files to null.
        if (const ZECore::Lease open = m_environment.keepRunOpen())
            std::ranges::for_each(m_files.leavings(), AppleDouble::removeBoth);
        keepOriginals();
        return m_arrived ? resultOfArrived() : JobResult::Finalize;
    }

    // Each try does the work of the script again, with its mails and requests. So the dashboard has to tell what it waits for.
    JobResult resultOfArrived() const
    {
        if (m_arrived->result != JobResult::Suspend)
            return *m_arrived->result;
        ZECore::JobRun &run = *m_environment.call().run;
        if (m_arrived->outcome == Outcome::AwaitShare)
            return ZECore::holdForRetry(run, ZECore::fillMessage(m_arrived->reason));
        return ZECore::holdAfterFailure(run, m_failure).value_or(JobResult::Suspend);
    }

    // What the script wants

    // The script has …                                         The job …
    //
    // failed it                                                fails, is tried again, or waits for its process
    // sent what is missing, or a folder that it then emptied   fails
    // sent it, or made it                                      goes on as what was sent
    // sent it to null, or put it into what another one sends   ends
    // removed or archived it while it was waiting              ends
    // done nothing of this                                     stays when it was waiting or may wait, and fails otherwise
    Outcome outcomeOf(CallJob &job) const
    {
        if (job.hasFailed())
            return job.outcome;
        for (const JobOutput &output : std::as_const(job.outputs)) {
            if (FileHandler::presenceOf(output.path) == Presence::Gone)
                return fail(job, u"The script sent '%1', which does not exist"_s, output.path);
            if (output.hasLostFiles && FileHandler::getFileCount(output.path) == 0)
                return fail(job, u"The script sent folder '%1', and then emptied it"_s, output.path);
        }
        // A report does not take its job along, but a new job may be nothing else.
        if (job.isNew() || !std::ranges::all_of(job.outputs, &JobOutput::isLog))
            return Outcome::Send;
        if (job.isEnded)
            return Outcome::End;
        const auto takesAlong = [&](const JobOutput &output) { return !output.isLog && holds(output.path, job.place); };
        const bool isGone = FileHandler::presenceOf(job.file()) == Presence::Gone;
        const bool endsWhenGone = !job.hasArrived() && !m_environment.isTemporary(job.place);
        if (isGone && (endsWhenGone || std::ranges::any_of(outputs(), takesAlong)))
            return Outcome::End;
        if (!job.hasArrived() || (job.mayWait && !isGone))
            return Outcome::Stay;
        // The script may have given it up because another one has failed.
        for (const CallJob &other : allJobs())
            if (other.hasFailed()) {
                job.setFailure(other.outcome, other.reason);
                return job.outcome;
            }
        return failUnsent(job, Outcome::Fail);
    }

    static Outcome failUnsent(CallJob &job, Outcome failure)
    {
        return fail(job, u"Script did not send job '%1'"_s,
                    ZECore::JobName::fileNameWithoutPrefix(ZECore::fileNameOf(job.file())), failure);
    }

    static Outcome fail(CallJob &job, const QString &text, const QString &argument, Outcome failure = Outcome::Fail)
    {
        job.setFailure(failure, {LogType::Error, text, argument});
        return job.outcome;
    }

    // A folder that was sent to null may hold what nobody wants to lose. Unless it was sent itself, only what was sent from it
    // goes.
    void discardFiles()
    {
        for (const CallJob &job : allJobs()) {
            for (const auto &[path, identity] : job.discarded.asKeyValueRange()) {
                const auto holdsIt = [&](const JobOutput &output) { return holds(output.path, path); };
                if (!QFileInfo(path).isDir() || std::ranges::any_of(outputs(), holdsIt)) {
                    m_files.discard(path, identity);
                    continue;
                }
                m_environment.log().log(LogType::Warning, u"Folder '%1' stays, because the script has not sent it"_s, path);
                for (const JobOutput &output : outputs())
                    if (holds(path, output.path))
                        m_files.discard(output.path, platform::identityOf(output.path));
            }
        }
    }

    // Which jobs belong together

    bool isSentByOther(const QString &path, const CallJob &job) const
    {
        const auto sends = [&](const JobOutput &output) { return overlap(output.path, path); };
        return std::ranges::any_of(
            allJobs(), [&](const CallJob &other) { return &other != &job && std::ranges::any_of(other.outputs, sends); });
    }

    // Also true when the script has failed it as well.
    static bool hasEnded(const CallJob &job) { return job.outcome == Outcome::End || (job.isEnded && job.hasFailed()); }

    // The script may have put the content of a job that it has ended, or of which it has moved or removed something, into any
    // other one. It may also have sent something else for a job, and the job's own file for another, which its next try would
    // send once more. And the next try of the one that has arrived needs all that the script has moved.
    bool isTiedToOthers(const CallJob &job) const
    {
        // It has no file yet, and when it fails, what it has sent to null stays.
        if (job.isNew())
            return false;
        const bool goesOn = job.outcome == Outcome::Send || job.isTriedAgain();
        return hasEnded(job) || m_files.concern(job.file()) || (goesOn && isSentByOther(job.file(), job)) ||
               (job.hasArrived() && m_files.areChanged());
    }

    // True for a waiting job of which the script has sent, moved and removed nothing.
    static bool isLeftAlone(const CallJob &job)
    {
        return job.origin == CallJob::Origin::Held && job.outputs.isEmpty() && !job.lacksOutput && !job.isTied;
    }

    // False for a job that just stays, and for a new one that has sent nothing. A report alone becomes no dataset of a new job.
    static bool hasWork(const CallJob &job)
    {
        if (job.isNew())
            return job.hasFailed() || !std::ranges::all_of(job.outputs, becomesDataset);
        return !isLeftAlone(job) || hasNewTicket(job);
    }

    static bool hasNewTicket(const CallJob &job) { return !job.isNew() && job.ticket->toXml() != job.before.toXml(); }

    // Going on

    // All go on in one step but those that fail alone. All are held back when one fails that others may need, and when a timer
    // that has ended or changed waiting jobs reports a problem of its element.
    void goOn(Jobs jobs)
    {
        // A new job has no next try of its own.
        const auto isNotMadeAgain = [](const CallJob &job) { return hasEnded(job) || (job.isNew() && job.hasFailed()); };
        m_mayHoldOriginals =
            m_environment.jobs().hasFetched() || m_files.areChanged() || std::ranges::any_of(allJobs(), isNotMadeAgain);
        for (CallJob *job : std::as_const(jobs))
            job->isTied = isTiedToOthers(*job);
        // The next try sends all of it once more.
        const bool isWhole = (m_arrived && m_arrived->isTriedAgain()) || std::ranges::any_of(jobs, &CallJob::isTied);
        const auto failsAlone = [&](const CallJob *job) { return job->hasFailed() && (!isWhole || isLeftAlone(*job)); };
        for (auto next = std::ranges::find_if(jobs, failsAlone); next != jobs.end();
             next = std::ranges::find_if(jobs, failsAlone)) {
            CallJob &job = **next;
            jobs.erase(next);
            // What it has sent comes back.
            for (const JobOutput &output : std::as_const(job.outputs))
                putBackFor(job, output.path);
            for (const QString &path : job.discarded.keys())
                putBackFor(job, path);
            // Before the others go on, or a server that is killed in between would forget that the script has rejected it. But
            // what others send of it has to be copied first.
            if (job.outcome == Outcome::Fail && !isSentByOther(job.file(), job))
                close(job);
        }
        jobs.removeIf([](const CallJob *job) { return !hasWork(*job); });
        if (std::ranges::any_of(jobs, &CallJob::hasFailed) || (m_problem && isWhole))
            return holdBack(jobs);
        // A waiting job that the script has fetched and not sent comes back with all else. The next try may send it; if not, the
        // job fails, or it would hold up all others for ever.
        const auto isForgotten = [](const CallJob *job) {
            return job->outcome == Outcome::Stay && FileHandler::presenceOf(job->file()) == Presence::Gone;
        };
        if (const auto forgotten = std::ranges::find_if(jobs, isForgotten); forgotten != jobs.end()) {
            // The script may have given this one up because another one has failed.
            if (std::ranges::none_of(allJobs(), &CallJob::hasFailed))
                failUnsent(**forgotten, Outcome::Retry);
            return holdBack(jobs);
        }
        // What can't reach its destination now waits at home.
        if (!jobs.isEmpty() && !commit(jobs, FirstStop::Destination) && !commit(jobs, FirstStop::Home)) {
            // One of them has sent what can't be read, and the others need not wait for it.
            if (std::ranges::any_of(jobs, &CallJob::hasFailed))
                return goOn(jobs);
            const LogMessage reason{LogType::Error, u"The results of the script can't be delivered; the job is tried again"_s};
            if (m_arrived)
                m_environment.log().log(reason);
            else
                m_environment.reportProblemProcess(reason, {});
            return holdBack(jobs);
        }
    }

    // All stay for the next try, and their files come back. But a new job may fail each time: the one that has arrived then fails
    // with it, and in a timer those that it has ended or changed. Otherwise it would hold up all others for ever.
    void holdBack(const Jobs &jobs)
    {
        const auto failed = std::ranges::find_if(jobs, [](const CallJob *job) { return job->isNew() && job->hasFailed(); });
        for (CallJob *job : jobs) {
            const bool hasMadeOthers = m_arrived ? job->hasArrived() : job->isTied;
            if (hasMadeOthers && failed != jobs.end())
                job->setFailure((*failed)->outcome, (*failed)->reason);
            job->result = JobResult::Suspend;
        }
        // Whoever has given up the run has put back all files.
        if (const ZECore::Lease open = m_environment.keepRunOpen())
            m_files.putBack();
        // The script makes the new ones again from those that were waiting.
        m_mayHoldOriginals = m_environment.jobs().hasFetched() || std::ranges::all_of(jobs, &CallJob::isNew);
    }

    // What the script has taken away together comes back together: when others have sent something of that, or send a folder into
    // which it comes back, they fail along.
    void putBackFor(const CallJob &failed, const QString &file)
    {
        const ZECore::Lease open = m_environment.keepRunOpen();
        for (const FileChange &change : open ? m_files.putBack(file) : QList<FileChange>())
            for (CallJob &job : m_jobs | std::views::values) {
                // Several jobs may have sent one ticket to null.
                const bool hasLeft = !change.note.isEmpty();
                bool comesBack = hasLeft && std::ranges::any_of(job.discarded.keys(),
                                                                [&](const QString &path) { return holds(change.from, path); });
                for (JobOutput &output : job.outputs)
                    comesBack = follow(output.path, change.to, change.from) || holds(output.path, change.from) || comesBack;
                if (comesBack && !job.hasFailed())
                    job.setFailure(failed.outcome, failed.reason);
            }
    }

    bool commit(Jobs jobs, FirstStop firstStop)
    {
        // What is said after addJob() is about that one.
        std::ranges::stable_partition(jobs, &CallJob::isNew);
        JobStep step = newStep();
        IFrameworkEntriesManager &manager = *IFrameworkEntriesManager::instance();
        QString waitingFolder;
        for (CallJob *job : jobs) {
            // The next element gets its own retry; one that stays has had its own.
            if (job->outcome != Outcome::Stay)
                job->ticket->setFailedOnce(false);
            if (job->isNew()) {
                // Results that can't go on wait in the folder of the job's file.
                waitingFolder = manager.getWaitingFolder(*m_environment.element().getFlow());
                job->ticket->setActiveFileName(waitingFolder + u'/');
                step.setTicket(*job->ticket);
            } else {
                addTo(step, *job);
            }
            addOutputs(step, *job, firstStop);
            if (job->outcome == Outcome::Stay)
                step.keepJob();
        }
        for (const QString &path : m_files.leavings())
            step.removeWithStep(path);
        const bool lacksReport = std::ranges::any_of(jobs, &CallJob::hasFailed);
        const bool isDone = !lacksReport && step.commit(m_environment.log());
        m_failure = step.failure();
        if (!isDone) {
            // What can't be read would be tried again for ever; that may also be the file of a job that stays. But a destination
            // may have refused what can wait at home.
            const QString unreadable = firstStop == FirstStop::Home ? step.failedSource() : QString();
            const auto isUnreadable = [&](const JobOutput &output) { return output.path == unreadable; };
            for (CallJob *job : jobs)
                if (!unreadable.isEmpty() && (job->file() == unreadable || std::ranges::any_of(job->outputs, isUnreadable)))
                    fail(*job, u"'%1' can't be read"_s, unreadable);
            return false;
        }
        m_files.accept();
        // Nobody scans the waiting folder. Other folders are told by the claims of the step, and only new jobs bring none.
        const bool areNew = std::ranges::all_of(jobs, &CallJob::isNew);
        for (const IJT &ticket : step.tickets()) {
            if (ZECore::folderOf(ticket.getActiveFileName()) == waitingFolder)
                manager.jobWaits(ticket);
            else if (areNew)
                ZECore::FileManager::instance().tellArrivals({ticket.getActiveFileName()});
        }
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
                    fail(job, u"Can't attach the report as dataset '%1'"_s, name, Outcome::Retry);
            }
        }
    }

    // Results are moved. What belongs to somebody else, or is sent by several jobs, goes as a copy. Of a file that one job sends
    // several times, the first output takes the file itself.
    JobStep::Take takeOf(const CallJob &job, const JobOutput &output) const
    {
        const QString path = output.path;
        const bool isOurs = path == job.file() || m_environment.isTemporary(path) || liesBesideJob(path);
        const auto isEarlier = [&](const JobOutput &other) { return &other < &output && overlap(other.path, path); };
        const bool isNeededAgain = isSentByOther(path, job) || std::ranges::any_of(job.outputs, isEarlier);
        return isOurs && !isNeededAgain ? JobStep::Take::Move : JobStep::Take::Copy;
    }

    // Scripts write results beside the job, such as "<path of the job>.pdf". Left there, they would come in as new jobs.
    bool liesBesideJob(const QString &path) const
    {
        const auto isBeside = [&](const CallJob &job) { return ZECore::folderOf(path) == ZECore::folderOf(job.file()); };
        return std::ranges::any_of(allJobs(), isBeside) && !ZECore::FileManager::instance().getFileIJT(path);
    }

    void addTo(JobStep &step, CallJob &job) const
    {
        if (job.hasArrived())
            m_environment.call().run->joinStep(step, *job.ticket);
        else
            step.addJob(job.claim, *job.ticket);
    }

    // When the run is given up, all files come back, and nothing may go on with them.
    JobStep newStep() const
    {
        const auto &run = m_environment.call().run;
        return run ? run->within(JobStep({}, {})) : JobStep({}, {});
    }

    // Ending the call

    void close(CallJob &job)
    {
        if (job.hasFailed())
            job.result = settleFailed(job);
        else if (!job.result)
            job.result = job.outcome == Outcome::Stay ? JobResult::Hold : JobResult::Finalize;
        if (job.origin != CallJob::Origin::Held)
            return;
        const bool isProblem =
            job.result == JobResult::Discard &&
            makeProblemJob(job.claim, m_environment.element(), job.reason, m_environment.call().elementName, m_environment.log());
        if (isProblem || job.result == JobResult::Finalize)
            IFrameworkEntriesManager::instance()->heldJobMovedOn(job.before);
    }

    JobResult settleFailed(CallJob &job)
    {
        if (m_environment.endsWithServer())
            return JobResult::Suspend;
        // The log of the call would name the job that has arrived.
        job.reason.ticket = job.ticket->getJobId();
        job.reason.file = ZECore::fileNameOf(job.file());
        if (job.outcome == Outcome::Fail) {
            // The dashboard shows the decisive one for the job that has arrived. Others have their own reasons.
            m_environment.log().log(job.reason, job.hasArrived() ? ZECore::LogWeight::Decisive : ZECore::LogWeight::Note);
            return JobResult::Discard;
        }
        const bool isProblem = job.outcome == Outcome::ProblemProcess;
        if (isProblem) {
            m_environment.reportProblemProcess(job.reason, job.file());
        } else {
            LogMessage warning = job.reason;
            warning.type = LogType::Warning;
            m_environment.log().log(warning);
            m_environment.setRetried();
            if (job.outcome == Outcome::Retry)
                job.ticket->setFailedOnce(true);
        }
        // What the script has changed in its ticket stays, but for location and mail: the next try adds to them again.
        job.ticket->setLocationPath(job.before.getLocationPath());
        job.ticket->setEmailList(job.before.getEmailList());
        if (hasNewTicket(job)) {
            JobStep step = newStep();
            addTo(step, job);
            step.keepJob();
            if (!step.commit(m_environment.log()))
                return JobResult::Suspend;
        }
        return isProblem ? JobResult::Hold : JobResult::Suspend;
    }

    // The next try of the job that has arrived makes all of it again. But a timer has none for what it has fetched or ended.
    void keepOriginals()
    {
        const auto hasStayed = [](const CallJob &job) { return job.hasFailed() || job.result == JobResult::Suspend; };
        if (!m_mayHoldOriginals || (m_arrived && hasStayed(*m_arrived)))
            return;
        if (m_problem)
            m_environment.keepTemporaryFiles(*m_problem);
        for (const CallJob &job : allJobs() | std::views::filter(hasStayed))
            m_environment.keepTemporaryFiles(job.reason);
    }
};

} // namespace

JobResult endCall(BaseFrameworkEnvironment &environment, std::map<QString, CallJob> &jobs, MovedFiles &files, CallJob *arrived)
{
    return CallEnd{environment, jobs, files, arrived}.carryOut();
}
