#include "supportkit/environment/call_jobs.h"

#include "corekit/base/capacity.h"
#include "corekit/files/apple_double.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/path_text.h"
#include "platform/files.h"
#include "supportkit/environment/call_end.h"
#include "supportkit/environment/entries_manager.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/environment/left_files.h"

#include <QDir>

#include <algorithm>

using namespace Qt::StringLiterals;

using ZECore::AppleDouble;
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

// Variables can be worked out without a manager.
QString folderOfNotes()
{
    const IFrameworkEntriesManager *manager = IFrameworkEntriesManager::instance();
    return manager ? manager->getMovedFilesFolder() : QString();
}

// Notes may be read by another process. An empty path, such as that of an empty property, must not become the working folder.
QString wholePath(const QString &path)
{
    return path.isEmpty() ? path : QDir::cleanPath(QDir().absoluteFilePath(path));
}

} // namespace

void CallJob::setFailure(Outcome failure, const LogMessage &why)
{
    if (outcome == Outcome::Fail)
        return;
    outcome = failure == Outcome::Retry && before.failedOnce() ? Outcome::Fail : failure;
    reason = why;
}

CallJobs::CallJobs(BaseFrameworkEnvironment &environment)
    : m_environment(environment), m_files(folderOfNotes(), arrivedId(environment.call()))
{
}

CallJob &CallJobs::add(std::shared_ptr<IJT> ticket, CallJob::Origin origin, ZECore::JobClaim claim)
{
    CallJob &job = m_jobs[ticket->getJobId()];
    if (!job.ticket) {
        job.origin = origin;
        job.before = *ticket;
        job.place = job.file();
        m_protected << job.place;
        job.ticket = std::move(ticket);
        job.claim = std::move(claim);
    }
    return job;
}

QList<std::shared_ptr<IJT>> CallJobs::heldTickets() const
{
    QList<std::shared_ptr<IJT>> tickets;
    for (const auto &[id, job] : m_jobs)
        if (job.origin == CallJob::Origin::Held)
            tickets.append(job.ticket);
    // The new jobs of one call have arrived together, such as the pages of a book. They come in the order in which they were
    // made, and so do copies of them, which are of the same family.
    std::ranges::stable_sort(tickets, {},
                             [](const auto &ticket) { return std::pair(ticket->getArrivalStamp(), ticket->getFamilyID()); });
    return tickets;
}

void CallJobs::discard(CallJob &job, const QString &path)
{
    const auto owner = std::ranges::find_if(m_jobs, [&](const auto &entry) { return entry.second.file() == path; });
    if (owner == m_jobs.end())
        job.discarded.insert(path, platform::identityOf(path));
    else
        owner->second.isEnded = true;
}

void CallJobs::addOutput(CallJob &job, JobOutput output)
{
    if (output.name.isEmpty())
        output.name = ZECore::fileNameOf(output.path);
    const ZECore::Lease open = m_environment.keepRunOpen();
    if (open && !takeHiddenOutOf(output.path))
        job.setFailure(CallJob::Outcome::Fail,
                       {LogType::Error, u"Can't send '%1' without the files that the script has removed from it"_s, output.path});
    m_protected << output.path;
    job.outputs.append(output);
}

bool CallJobs::failProcess(const LogMessage &reason)
{
    CallJob *const arrived = arrivedJob();
    if (arrived)
        arrived->setFailure(CallJob::Outcome::ProblemProcess, reason);
    return arrived;
}

CallJob *CallJobs::arrivedJob()
{
    const auto found = m_jobs.find(arrivedId(m_environment.call()));
    return found == m_jobs.end() ? nullptr : &found->second;
}

// What the script does to files

bool CallJobs::rename(const QString &from, const QString &to, const QString &copy)
{
    if (!m_files.rename(from, to, copy))
        return false;
    // It comes back to its folder.
    m_protected << from << to;
    followFile(from, copy.isEmpty() ? to : copy);
    return true;
}

// The file waits beside the job that holds it, or beside the folder that was sent with it.
bool CallJobs::hide(const QString &path, const QString &copy)
{
    QString outermost = path;
    for (const QString &folder : std::as_const(m_protected))
        if (holds(folder, outermost))
            outermost = folder;
    return rename(path, MovedFiles::hiddenIn(ZECore::folderOf(outermost)), copy);
}

// What the script has taken out of a folder does not go along when that is moved, copied or sent.
bool CallJobs::takeHiddenOutOf(const QString &folder)
{
    for (const QString &file : m_files.leavings()) {
        if (!holds(folder, file) || FileHandler::presenceOf(file) == Presence::Gone)
            continue;
        // So that the file waits beside the folder, and no more in it.
        m_protected << folder;
        if (!hide(file))
            return false;
    }
    return true;
}

// What was sent goes on from where it is now.
void CallJobs::followFile(const QString &from, const QString &to)
{
    for (auto &[id, job] : m_jobs) {
        follow(job.place, from, to);
        for (JobOutput &output : job.outputs) {
            output.hasLostFiles = output.hasLostFiles || holds(output.path, ZECore::folderOf(from));
            // It goes on also when the script then removes it there.
            if (follow(output.path, from, to))
                m_protected << output.path;
        }
    }
}

bool CallJobs::move(const QString &from, const QString &to)
{
    const bool isMade = m_environment.isTemporary(from);
    const bool isFetched = !isMade && m_environment.isTemporary(to);
    // An original has reached the disk. What the script has made of it may be all that is left when that goes.
    if (isMade && !FileHandler::flush(from))
        return false;
    // What the script has made can be made again. What a timer fetches becomes a problem job when it fails, unless something else
    // comes back, of which the next tick makes the same again.
    const bool comesBack = arrivedJob() ? !isMade : !m_environment.isTemporary(to) || m_files.areChanged() || isPartOfJob(from);
    if (comesBack && !isFetched)
        return rename(from, to);
    // The script may change the file there, and temporary folders are removed. It must not take an earlier result for its copy.
    if (comesBack)
        return FileHandler::presenceOf(to) == Presence::Gone && hide(from, to);
    const bool isMoved = isFetched ? m_files.fetch(from, to) : AppleDouble::moveBoth(from, to);
    if (!isMoved)
        return false;
    m_hasFetched = m_hasFetched || isFetched;
    followFile(from, to);
    return true;
}

bool CallJobs::moveFile(const QString &from, const QString &to)
{
    const QString source = wholePath(from);
    const QString target = wholePath(to);
    const ZECore::Lease open = m_environment.keepRunOpen();
    // A flow would take the file as soon as it has the name.
    m_newNames.push_back(ZECore::Capacity::instance().take({{target}}));
    if (open && ZECore::KnownMounts::canReceive(target) && takeHiddenOutOf(source) && move(source, target))
        return true;
    m_environment.log().log(LogType::Warning, u"Failed to move %1"_s, u"'%1' to '%2'"_s.arg(from, to));
    return false;
}

bool CallJobs::copyFile(const QString &from, const QString &to)
{
    const ZECore::Lease open = m_environment.keepRunOpen();
    const QString source = wholePath(from);
    const QString target = wholePath(to);
    // What the script has made it can make again.
    const bool isOriginal = !m_environment.isTemporary(source);
    if (isOriginal && m_environment.isTick())
        noteCopied(m_environment.call().tickFolder, source);
    if (!open || !ZECore::KnownMounts::canReceive(target) || !takeHiddenOutOf(source) ||
        !AppleDouble::copyBoth(source, target, &m_environment.log()))
        return false;
    if (isOriginal)
        m_copied << source;
    if (m_environment.isTemporary(target))
        return true;
    m_files.noteCopy(source, target);
    // The job may end with its copy in an archive.
    return platform::flushFolder(ZECore::folderOf(target));
}

std::optional<bool> CallJobs::removeFile(const QString &path)
{
    const QString file = wholePath(path);
    const auto concernsFile = [&](const QString &needed) { return overlap(needed, file); };
    if (std::ranges::none_of(m_protected + m_copied, concernsFile))
        return std::nullopt;
    const ZECore::Lease open = m_environment.keepRunOpen();
    return open && FileHandler::isRemovable(file) && hide(file);
}

// When the whole call fails

void CallJobs::abandon(const LogMessage &reason)
{
    CallJob *const arrived = arrivedJob();
    // Otherwise the error is logged with the job that it fails.
    if (!arrived || arrived->outcome == CallJob::Outcome::Fail)
        m_environment.log().log(reason);
    if (const ZECore::Lease open = m_environment.keepRunOpen())
        m_files.putBack();
    // The others stay as they were.
    std::erase_if(m_jobs, [](const auto &entry) { return !entry.second.hasArrived(); });
    if (arrived)
        arrived->setFailure(CallJob::Outcome::Fail, reason);
    if (m_environment.isTick())
        m_environment.keepTemporaryFiles(reason);
}

JobResult CallJobs::carryOut()
{
    if (m_environment.isAborting())
        abandon({LogType::Error, u"Job execution was aborted"_s});
    const JobResult result = endCall(m_environment, m_jobs, m_files, arrivedJob());
    m_jobs.clear();
    m_newNames.clear();
    return result;
}
