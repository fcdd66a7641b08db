#include "server/processing/job_clean_up.h"

#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/metadata_manager.h"
#include "corekit/users/job_db_manager.h"
#include "server/settings/settings_values.h"

#include <QDateTime>
#include <QDirIterator>

using namespace ZECore;

void cleanUpJobs(const SettingsValues &settings, std::stop_token stop)
{
    const QDateTime oldest = QDateTime::currentDateTime().addSecs(-3600 * qint64(settings.keepTicketsHours));
    QStringList removed;
    QDirIterator finished(settings.tickets + QStringLiteral("/done"), {QStringLiteral("*.xml")}, QDir::Files,
                          QDirIterator::Subdirectories);
    while (finished.hasNext() && !stop.stop_requested()) {
        finished.next();
        if (finished.fileInfo().lastModified() > oldest)
            continue;
        JobClaim claim = FileManager::instance().claim(finished.fileInfo().completeBaseName());
        if (claim && claim.ticket().hasLeftFlow() && claim.removeTicket())
            removed << finished.fileInfo().completeBaseName();
    }
    MetadataManager::instance().removeUnreferenced();
    JobDBManager::instance().removeJobs(removed);
}
