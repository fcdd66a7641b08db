#include "server/processing/job_files.h"

#include "corekit/files/folder_listing.h"
#include "corekit/files/path_text.h"
#include "server/processing/own_folders.h"
#include "server/tools/move_failure.h"

#include <QFile>

#include <sys/stat.h>
#include <unistd.h>

using namespace Qt::StringLiterals;
using namespace ZECore;
using platform::Renaming;

namespace {

// In a folder where others can't rename what is ours, the job need not leave its disk.
constexpr QLatin1StringView placeInFolder{"/.taken"};

} // namespace

JobFiles::JobFiles(JobRun &run, const QString &takenFolder) : m_run(run), m_takenFolder(takenFolder) {}

std::optional<JobResult> JobFiles::takeIn()
{
    const IJT job = m_run.ticket();
    // The file may still lie on an FTP server.
    if (m_run.presentTicket().isNull())
        return std::nullopt;
    const QString folder = folderOf(job.getActiveFileName());
    if (!job.isTakenIn()) {
        const Renaming renaming = platform::whatOthersRenameIn(folder);
        const FolderRights rights = FolderRights::of(job.getActiveFileName());
        if ((renaming == Renaming::Nothing && rights.isOwn) || platform::followsNoLinks(folder))
            return std::nullopt;
        const QString place = makePlace(renaming);
        if (place.isEmpty()) {
            // Where the server's own data are open to others, no place is safer than this one.
            const bool lacksSafePlace = platform::whatOthersRenameIn(m_takenFolder) != Renaming::Nothing;
            return lacksSafePlace ? std::nullopt : std::optional(holdForShortage(m_run));
        }
        if (const auto failure = moveInto(place, rights.isClosed ? JobStep::Take::Copy : JobStep::Take::Move))
            return failure;
    }
    const QString problem = takeOverFolders(m_run.jobPath());
    if (problem.isEmpty())
        return std::nullopt;
    m_run.log().log(LogType::Error, u"The job can't be read safely: %1"_s, problem, LogWeight::Decisive);
    return JobResult::Discard;
}

QString JobFiles::makePlace(Renaming inItsFolder) const
{
    QStringList parents{m_takenFolder};
    if (inItsFolder != Renaming::Everything)
        parents.prepend(folderOf(m_run.jobPath()) + placeInFolder);
    for (const QString &parent : std::as_const(parents)) {
        const QString place = parent + u'/' + m_run.ticket().getJobId();
        ::mkdir(QFile::encodeName(parent), S_IRWXU);
        ::mkdir(QFile::encodeName(place), S_IRWXU);
        // Somebody else may have made one of the two.
        if (platform::whatOthersRenameIn(place) == Renaming::Nothing)
            return place;
    }
    return {};
}

std::optional<JobResult> JobFiles::moveInto(const QString &place, JobStep::Take take)
{
    JobStep step = m_run.step();
    step.putJob(m_run.jobPath(), place, {}, {}, take).keepHomeOf(m_run.ticket());
    if (!step.commit(m_run.log()))
        return explainFailedMove(m_run, step, place);
    m_run.setTicket(step.tickets().first());
    return std::nullopt;
}

void JobFiles::putBack()
{
    const IJT began = m_run.ticket();
    if (!began.isTakenIn())
        return;
    if (const IJT now = m_run.presentTicket(); now.isTakenIn())
        sendHome(now);
    clearPlace(folderOf(began.getActiveFileName()), folderOf(began.getHomePath()));
}

// If that fails, the job waits where it is. Its ticket tells that, and the next run takes it from there.
void JobFiles::sendHome(const IJT &job)
{
    JobStep step = m_run.step();
    step.setTicket(job);
    step.putJob(job.getActiveFileName(), folderOf(job.getHomePath())).keepHomeOf(job);
    if (step.commit(m_run.log()))
        m_run.setTicket(step.tickets().first());
}

void JobFiles::clearPlace(const QString &place, const QString &home) const
{
    const QString job = fileNameOf(m_run.jobPath());
    for (const FolderEntry &entry : listFolder(diskPath(place)).value_or(std::vector<FolderEntry>())) {
        if (entry.name == job || entry.name.startsWith(u'.'))
            continue;
        const QString path = place + u'/' + entry.name;
        if (!FileHandler::rename(path, home + u'/' + entry.name) &&
            !FileHandler::rename(path, FileHandler::getTempFilePath(entry.name, home)))
            m_run.log().log(LogType::Error, u"'%1' can't be moved to the folder from which the job came"_s, path);
    }
    // Both stay while they hold something.
    ::rmdir(QFile::encodeName(place));
    if (folderOf(place) != m_takenFolder)
        ::rmdir(QFile::encodeName(folderOf(place)));
}
