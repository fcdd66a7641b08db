#include "supportkit/environment/call_jobs.h"

#include "corekit/base/capacity.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/path_text.h"
#include "platform/files.h"
#include "supportkit/environment/call_end.h"
#include "supportkit/environment/entries_manager.h"
#include "supportkit/environment/framework_environment.h"

#include <QDir>
#include <QFileInfo>

#include <algorithm>

using namespace Qt::StringLiterals;

using ZECore::FileHandler;
using ZECore::IJT;
using ZECore::JobResult;
using ZECore::LogMessage;
using ZECore::LogType;
using ZECore::Presence;

namespace {

QString arrivedId(const FrameworkCall &call)
{
    return call.run ? call.run->ticket().getJobId() : QString();
}

// Variables are worked out also while there is no manager.
QString folderOfLists()
{
    const IFrameworkEntriesManager *manager = IFrameworkEntriesManager::instance();
    return manager ? manager->getMovedFilesFolder() : QString();
}

} // namespace

bool CallJob::sends(const QString &path) const
{
    return std::ranges::any_of(outputs, [&](const JobOutput &output) { return overlap(output.path, path); });
}

void CallJob::setFailure(Outcome failure, const LogMessage &why)
{
    if (outcome == Outcome::Fail)
        return;
    outcome = failure;
    reason = why;
}

CallJobs::CallJobs(BaseFrameworkEnvironment &environment)
    : m_environment(environment), m_files(folderOfLists(), arrivedId(environment.call()))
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

void CallJobs::discard(CallJob &job, const QString &path)
{
    const auto owner = std::ranges::find_if(m_jobs, [&](const auto &entry) { return entry.second.file() == path; });
    if (owner == m_jobs.end())
        job.discarded.append({path, platform::identityOf(path)});
    else if (owner->second.outcome == CallJob::Outcome::None)
        owner->second.outcome = CallJob::Outcome::End;
}

void CallJobs::addOutput(const QString &jobId, JobOutput output)
{
    if (output.name.isEmpty())
        output.name = ZECore::fileNameOf(output.path);
    output.sent = output.path;
    output.changesBefore = m_files.changes().size();
    CallJob *job = find(jobId);
    if (!job)
        return;
    const ZECore::Lease open = m_environment.keepRunOpen();
    if (open && !takeHiddenOutOf(output.path))
        job->setFailure(
            CallJob::Outcome::Fail,
            {LogType::Error, u"Can't send '%1' without the files that the script has removed from it"_s, output.path});
    job->outputs.append(output);
}

CallJob *CallJobs::arrivedJob()
{
    return find(arrivedId(m_environment.call()));
}

// What the script does to files

// The job whose file this is, or lies there or around it. Null when there is none.
CallJob *CallJobs::jobAt(const QString &path)
{
    const auto job = std::ranges::find_if(m_jobs, [&](const auto &entry) { return overlap(path, entry.second.file()); });
    return job == m_jobs.end() ? nullptr : &job->second;
}

// The job that needs the file again when it fails: it is its own, or the script has moved it for that job before, or has sent it,
// also to null. A script may also copy a file before it removes the original. Null for other files, and for those in temporary
// folders: the script makes them again.
CallJob *CallJobs::ownerOf(const QString &path)
{
    if (m_environment.isTemporary(path))
        return nullptr;
    if (CallJob *job = jobAt(path))
        return job;
    if (CallJob *job = find(m_files.jobOf(path)))
        return job;
    const auto isHere = [&](const DiscardedFile &file) { return overlap(path, file.path); };
    for (auto &[id, job] : m_jobs)
        if (job.sends(path) || std::ranges::any_of(job.discarded, isHere))
            return &job;
    return std::ranges::any_of(m_copied, [&](const QString &copied) { return overlap(path, copied); }) ? arrivedJob() : nullptr;
}

// Where a file can wait. In a job, or in a folder that was sent, it would go along, also when the script has moved that.
QString CallJobs::folderToHide(const QString &path) const
{
    QString outermost = path;
    const auto lookAt = [&](const QString &folder) {
        if (holds(folder, outermost))
            outermost = folder;
    };
    for (const auto &[id, job] : m_jobs) {
        lookAt(job.file());
        for (const JobOutput &output : job.outputs)
            lookAt(output.path);
    }
    for (const FileChange &change : m_files.changes())
        lookAt(change.to);
    return ZECore::folderOf(outermost);
}

bool CallJobs::takeHiddenOutOf(const QString &folder)
{
    // Looking for a place takes long when a timer sends thousands of files.
    const auto isInside = [&](const FileChange &change) { return holds(folder, change.original); };
    return std::ranges::none_of(m_files.changes(), isInside) || m_files.takeHiddenOutOf(folder, folderToHide(folder));
}

bool CallJobs::moveFile(const QString &from, const QString &to)
{
    const QString source = QDir::cleanPath(from);
    const QString target = QDir::cleanPath(to);
    const bool isFetched = m_environment.isTemporary(target) && !m_environment.isTemporary(source);
    CallJob *owner = ownerOf(source);
    // What was fetched, also for a new job, comes back with the job that has arrived. Where none has, as in a timer, it becomes a
    // problem job instead.
    if (isFetched && (!owner || owner->isNew()))
        owner = arrivedJob();
    // What was fetched may get another temporary name.
    if (!owner && m_environment.isTemporary(target))
        owner = find(m_files.jobOf(source));
    // In the place of a job it would give way to that when it comes back. What the script has made itself may.
    if (!owner && !m_environment.isTemporary(source))
        owner = jobAt(target);
    const MovedFiles::Job job = owner ? owner->asOwner() : MovedFiles::Job();
    const ZECore::Lease open = m_environment.keepRunOpen();
    if (!open || !takeHiddenOutOf(source))
        return false;
    // A flow would take the file as soon as it has the name.
    ZECore::Lease newName = ZECore::Capacity::instance().take({{target}});
    bool isMoved = false;
    if (owner && isFetched) {
        // The script may change the file there, and temporary folders are removed.
        if (FileHandler::copy(source, target)) {
            isMoved = m_files.hide(job, source, folderToHide(source), target);
            if (!isMoved)
                (void)FileHandler::remove(target);
        }
    } else {
        // An original has reached the disk. What the script has made of it may be all that is left when that goes.
        isMoved = (owner || FileHandler::flush(source)) && m_files.rename(job, source, target);
    }
    if (!isMoved) {
        m_environment.log().log(LogType::Warning, u"Failed to move %1"_s, u"'%1' to '%2'"_s.arg(from, to));
        return false;
    }
    if (owner)
        owner->newNames.push_back(std::move(newName));
    return true;
}

bool CallJobs::copyFile(const QString &from, const QString &to)
{
    const ZECore::Lease open = m_environment.keepRunOpen();
    const QString source = QDir::cleanPath(from);
    if (!open || !takeHiddenOutOf(source) || !FileHandler::copy(from, to, &m_environment.log()))
        return false;
    m_copied.insert(source);
    return true;
}

std::optional<bool> CallJobs::removeFile(const QString &path)
{
    const QString file = QDir::cleanPath(path);
    const CallJob *owner = ownerOf(file);
    if (!owner)
        return std::nullopt;
    const ZECore::Lease open = m_environment.keepRunOpen();
    return open && m_files.hide(owner->asOwner(), file, folderToHide(file));
}

// When the whole call fails

void CallJobs::abandon(const LogMessage &reason)
{
    const CallJob *arrived = arrivedJob();
    // Otherwise the error is logged with the job that it fails.
    if (!arrived || arrived->outcome == CallJob::Outcome::Fail)
        m_environment.log().log(reason);
    failAll(reason);
}

void CallJobs::failAll(const LogMessage &reason)
{
    for (auto &[id, job] : m_jobs) {
        if (job.hasArrived()) {
            job.setFailure(CallJob::Outcome::Fail, reason);
            continue;
        }
        job.outcome = CallJob::Outcome::Undo;
        job.reason = reason;
    }
    if (m_environment.isTick())
        m_environment.keepTemporaryFiles(reason);
}

JobResult CallJobs::carryOut()
{
    if (m_environment.isAborting())
        failAll({LogType::Error, u"Job execution was aborted"_s});
    const JobResult result = endCall(m_environment, m_jobs, m_files);
    m_jobs.clear();
    return result;
}
