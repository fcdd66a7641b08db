#include "server/processing/job_files.h"

#include "corekit/files/folder_listing.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/leftovers.h"
#include "corekit/files/path_text.h"
#include "platform/files.h"
#include "server/processing/own_folders.h"
#include "server/tools/move_failure.h"

#include <QFileInfo>

#include <sys/stat.h>
#include <unistd.h>

using namespace Qt::StringLiterals;
using namespace ZECore;
using platform::Renaming;

namespace {

// On another disk than the server's, and where others can't rename what is ours, the job need not be copied. But it leaves with
// its folder when somebody renames that.
constexpr QLatin1StringView placeInFolder{"/.taken-"};

// True when a job can be renamed from one to the other. What a disk has mounted in two places counts as two disks.
bool lieOnOneVolume(const QString &folder, const QString &other)
{
    struct stat first;
    struct stat second;
    return ::stat(QFile::encodeName(folder), &first) == 0 && ::stat(QFile::encodeName(other), &second) == 0 &&
           first.st_dev == second.st_dev && KnownMounts::mountOf(folder).id == KnownMounts::mountOf(other).id;
}

} // namespace

JobFiles::JobFiles(JobRun &run, const QString &takenFolder) : m_run(run), m_takenFolder(takenFolder)
{
    if (run.ticket().isTakenIn())
        joinFolders(run.jobPath());
}

std::optional<JobResult> JobFiles::takeIn(const std::function<void()> &tellOfCopy)
{
    if (const auto result = takeToSafePlace(tellOfCopy))
        return result;
    if (m_strangersFiles.open(m_run.jobPath()))
        return std::nullopt;
    m_run.log().log(LogType::Info, u"The job waits, because another program keeps its files to itself"_s);
    return JobResult::Suspend;
}

std::optional<JobResult> JobFiles::takeToSafePlace(const std::function<void()> &tellOfCopy)
{
    const IJT job = m_run.ticket();
    const QString folder = folderOf(job.getActiveFileName());
    if (!job.isTakenIn()) {
        const Renaming renaming = platform::whatOthersRenameIn(folder);
        const FolderRights rights = FolderRights::of(job.getActiveFileName());
        if (renaming == Renaming::Nothing && rights.isOwn)
            return std::nullopt;
        // Others may make one right afterwards. But without it, this is why the job can't be taken to another disk.
        const UnsafeEntry unsafe = findUnsafeEntry(job.getActiveFileName());
        if (platform::meansNoAnswer(unsafe.error) && !KnownMounts::mountOf(folder).isLocal)
            return logAndHold(m_run, u"The job waits for its share: %1"_s, unsafe.problem);
        if (!unsafe.problem.isEmpty())
            return refuse(unsafe.problem);
        const QString place = makePlace(renaming);
        if (place.isEmpty()) {
            // Where the server's own data are open to others, no place is safer than this one.
            const bool lacksSafePlace = platform::whatOthersRenameIn(m_takenFolder) != Renaming::Nothing;
            return lacksSafePlace ? std::nullopt : std::optional(holdForShortage(m_run));
        }
        if (rights.isClosed || !lieOnOneVolume(place, folder))
            tellOfCopy();
        if (const auto failure = moveInto(place, rights.isClosed ? JobStep::Take::Copy : JobStep::Take::Move)) {
            ::rmdir(QFile::encodeName(place));
            return failure;
        }
    }
    // Whoever closed the run now would find only a part of the job.
    const Lease open = m_run.keepOpen();
    if (!open)
        return JobResult::Suspend;
    const QString problem = takeOverFolders(m_run.jobPath());
    return problem.isEmpty() ? std::nullopt : std::optional(refuse(problem));
}

JobResult JobFiles::refuse(const QString &problem) const
{
    m_run.log().log(LogType::Error, u"The job can't be read safely: %1"_s, problem, LogWeight::Decisive);
    return JobResult::Discard;
}

QString JobFiles::makePlace(Renaming inItsFolder) const
{
    const QString jobId = m_run.ticket().getJobId();
    const QString folder = folderOf(m_run.jobPath());
    ::mkdir(QFile::encodeName(m_takenFolder), S_IRWXU);
    QStringList places{m_takenFolder + u'/' + jobId};
    // On the server's own disk it is left for when that folder is open to others.
    if (inItsFolder != Renaming::Everything)
        places.insert(lieOnOneVolume(m_takenFolder, folder) ? 1 : 0, folder + placeInFolder + jobId);
    for (const QString &place : std::as_const(places)) {
        ::mkdir(QFile::encodeName(place), S_IRWXU);
        // Somebody else may have made it.
        if (platform::whatOthersRenameIn(place) == Renaming::Nothing)
            return place;
        ::rmdir(QFile::encodeName(place));
    }
    return {};
}

std::optional<JobResult> JobFiles::moveInto(const QString &place, JobStep::Take take)
{
    JobStep step = m_run.step();
    step.putJob(m_run.jobPath(), place, {}, {}, take).keepHomeOf(m_run.ticket());
    if (!step.commit(m_run.log())) {
        // The name of the place would tell nobody anything.
        const std::optional<JobResult> held = holdAfterFailure(m_run, step.failure());
        return held ? held : explainFailedMove(m_run, step, place);
    }
    m_run.setTicket(step.tickets().first());
    return std::nullopt;
}

void JobFiles::putBack(JobResult result)
{
    const IJT began = m_run.ticket();
    if (!began.isTakenIn())
        return;
    const QString home = folderOf(began.getHomePath());
    const IJT now = m_run.presentTicket();
    // A job that was taken apart has ended here, and may have left nothing, or a file that can't be removed yet. One that
    // somebody has changed meanwhile is not removed, but processed again.
    const QString file = now.getActiveFileName();
    const bool isHere =
        now.isTakenIn() && !Leftovers::instance().contains(file) && FileHandler::presenceOf(file) != Presence::Gone;
    const bool isKeptByScript = result == JobResult::Hold && !m_run.hasProblem();
    const auto isNear = [&] { return FileHandler::answers(home) && lieOnOneVolume(folderOf(began.getActiveFileName()), home); };
    const bool mayReturn = isHere && !isKeptByScript && (result == JobResult::Finalize || isNear());
    // A step that fails leaves the job where it is. Its ticket tells that, and the next run takes it from there.
    if (mayReturn && sendHome(m_run.step(), now, m_run.log()))
        m_run.setTicket(m_run.presentTicket());
    // What has failed goes on to the problem files from here; what waits here keeps its things for the next run.
    const bool waitsHere = isHere && !mayReturn && result != JobResult::Discard;
    if (!waitsHere)
        clearPlaceOf(began, m_run.log());
}

bool JobFiles::sendHome(JobStep step, const IJT &job, ILogInterface &log)
{
    joinFolders(job.getActiveFileName());
    step.setTicket(job);
    step.putJob(job.getActiveFileName(), folderOf(job.getHomePath())).keepHomeOf(job);
    return step.commit(log);
}

void JobFiles::removeEmptyPlaces(const QString &takenFolder)
{
    for (const FolderEntry &place : listFolder(diskPath(takenFolder)).value_or(std::vector<FolderEntry>()))
        ::rmdir(place.path.c_str());
}

void JobFiles::clearPlaceOf(const IJT &job, ILogInterface &log)
{
    if (!job.isTakenIn())
        return;
    const QString place = folderOf(job.getActiveFileName());
    const QString home = folderOf(job.getHomePath());
    std::vector<FolderEntry> left = listFolder(diskPath(place)).value_or(std::vector<FolderEntry>());
    std::erase_if(left, [&](const FolderEntry &entry) {
        return entry.name == fileNameOf(job.getActiveFileName()) || entry.name.startsWith(u'.');
    });
    // At home, a result that has been sent would become a new job. Most scripts leave nothing, and there may be many tickets.
    const QSet<QString> sent = left.empty() ? QSet<QString>() : FileManager::instance().filesInOpenSteps();
    for (const FolderEntry &entry : left) {
        const QString path = place + u'/' + entry.name;
        if (sent.contains(path))
            continue;
        // The folder may have been removed since, or its share unmounted.
        const bool isMoved =
            FileHandler::isReachable(home) && (FileHandler::rename(path, home + u'/' + entry.name) ||
                                               FileHandler::rename(path, FileHandler::getTempFilePath(entry.name, home)));
        if (!isMoved)
            log.log(LogType::Error, u"'%1' can't be moved to the folder from which the job came"_s, path);
    }
    ::rmdir(QFile::encodeName(place));
}
