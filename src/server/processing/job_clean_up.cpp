#include "server/processing/job_clean_up.h"

#include "corekit/base/time_text.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/path_text.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/metadata/metadata_manager.h"
#include "platform/folder_handle.h"
#include "server/flows/flow_registry.h"
#include "server/processing/job_files.h"
#include "server/settings/settings_values.h"

#include <QDateTime>
#include <QDirIterator>

using namespace Qt::StringLiterals;

using namespace ZECore;

namespace {

bool isMarked(const IJT &ticket)
{
    return !ticket.getDeletionCheckTime().isEmpty();
}

bool markIsOutdated(const IJT &ticket)
{
    return !ticket.isNull() && !ticket.hasLeftFlow() && isMarked(ticket) != FileManager::instance().hasVanished(ticket);
}

// A job that somebody has taken away may come back, however old its ticket is. The mark renews the ticket's file, so the keeping
// time counts from the clean-up that first missed the job.
void updateMarkOf(const QString &jobId)
{
    if (!markIsOutdated(FileManager::instance().getFileIJTByPrefix(jobId).value_or(IJT())))
        return;
    JobClaim claim = FileManager::instance().claim(jobId);
    IJT ticket = claim.ticket();
    if (!markIsOutdated(ticket))
        return;
    ticket.setDeletionCheckTime(isMarked(ticket) ? QString() : ticketTime());
    if (!claim.save(ticket))
        log_assert("Job ticket can't be saved: "_L1 + jobId, "cleanUpJobs");
}

bool isTakenForNobody(const IJT &ticket)
{
    return ticket.isTakenIn() && !ticket.hasLeftFlow() && !IFlowManager::instance()->getFlow(ticket.getFlowId());
}

// While the job was elsewhere, its subfolder may have been cleaned up. The folder that the removed flow had watched is unknown,
// so only the last one on the way is made again.
void bringBackSubfolder(const QString &folder)
{
    if (FileHandler::exists(folder) != false)
        return;
    const platform::FolderHandle above(QFile::encodeName(folderOf(folder)));
    (void)above.makeInner(QFile::encodeName(fileNameOf(folder)), above.rights());
}

bool isOver(const IJT &ticket, const FlowRegistry &flows)
{
    const FileManager &jobs = FileManager::instance();
    if (jobs.hasLeftovers(ticket))
        return false;
    const bool hasLeft = ticket.hasLeftFlow();
    const bool isTakenFromThere = flows.takesJobsFrom(folderOf(ticket.getActiveFileName()));
    return (hasLeft && !isTakenFromThere) || ((hasLeft || isMarked(ticket)) && jobs.hasVanished(ticket));
}

bool removeTicketOf(const QString &jobId, const FlowRegistry &flows)
{
    const auto ticket = FileManager::instance().getFileIJTByPrefix(jobId);
    if (!ticket || !isOver(*ticket, flows))
        return false;
    // The job may have come back meanwhile, so it is checked again under the claim.
    JobClaim claim = FileManager::instance().claim(jobId);
    return claim && isOver(claim.ticket(), flows) && claim.removeTicket();
}

} // namespace

void returnJobsOfRemovedFlows(std::stop_token stop)
{
    for (const QString &jobId : FileManager::instance().getJobIds()) {
        if (stop.stop_requested())
            return;
        if (!isTakenForNobody(FileManager::instance().getFileIJTByPrefix(jobId).value_or(IJT())))
            continue;
        JobClaim claim = FileManager::instance().claim(jobId);
        const IJT job = claim.ticket();
        if (!isTakenForNobody(job))
            continue;
        bringBackSubfolder(folderOf(job.getHomePath()));
        if (JobFiles::sendHome(JobStep(claim), job, Logging::instance()))
            JobFiles::clearPlaceOf(job, Logging::instance());
    }
}

QStringList cleanUpJobs(const SettingsValues &settings, const FlowRegistry &flows, std::stop_token stop)
{
    for (const QString &jobId : FileManager::instance().getJobIds()) {
        if (stop.stop_requested())
            break;
        updateMarkOf(jobId);
    }
    const QDateTime oldest = QDateTime::currentDateTime().addDuration(-std::chrono::hours(settings.keepTicketsHours));
    QStringList removed;
    QDirIterator tickets(settings.tickets, {u"*.xml"_s}, QDir::Files, QDirIterator::Subdirectories);
    while (tickets.hasNext() && !stop.stop_requested()) {
        tickets.next();
        const QString jobId = tickets.fileInfo().completeBaseName();
        if (tickets.fileInfo().lastModified() <= oldest && removeTicketOf(jobId, flows))
            removed << jobId;
    }
    MetadataManager::instance().removeUnreferenced();
    return removed;
}
