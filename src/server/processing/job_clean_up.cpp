#include "server/processing/job_clean_up.h"

#include "corekit/jobs/file_manager.h"
#include "corekit/metadata/metadata_manager.h"
#include "server/settings/settings_values.h"

#include <QDateTime>
#include <QDirIterator>

using namespace Qt::StringLiterals;

using namespace ZECore;

namespace {

bool isOver(const IJT &ticket)
{
    const FileManager &jobs = FileManager::instance();
    return !jobs.hasLeftovers(ticket) && (ticket.hasLeftFlow() || jobs.hasVanished(ticket));
}

bool removeTicketOf(const QString &jobId)
{
    const auto ticket = FileManager::instance().getFileIJTByPrefix(jobId);
    if (!ticket || !isOver(*ticket))
        return false;
    // The job may have come back meanwhile, so it is checked again under the claim.
    JobClaim claim = FileManager::instance().claim(jobId);
    return claim && isOver(claim.ticket()) && claim.removeTicket();
}

} // namespace

QStringList cleanUpJobs(const SettingsValues &settings, std::stop_token stop)
{
    const QDateTime oldest = QDateTime::currentDateTime().addSecs(-3600 * qint64(settings.keepTicketsHours));
    QStringList removed;
    QDirIterator tickets(settings.tickets, {u"*.xml"_s}, QDir::Files, QDirIterator::Subdirectories);
    while (tickets.hasNext() && !stop.stop_requested()) {
        tickets.next();
        const QString jobId = tickets.fileInfo().completeBaseName();
        if (tickets.fileInfo().lastModified() <= oldest && removeTicketOf(jobId))
            removed << jobId;
    }
    MetadataManager::instance().removeUnreferenced();
    return removed;
}
