/*
 * Drops jobs from the database before the progress and info managers built on it; a flow change
 * leaves records and locks alone.
 */
#include "server/remote_service/remote_parts.h"

void RemoteParts::forgetJobs(const QStringList &jobIds)
{
    jobDb.removeJobs(jobIds);
    progress.removeItems(jobIds);
    jobInfo.invalidateCachedInfo(jobIds);
    for (const QString &jobId : jobIds)
        locks.endReservation(jobId);
}

void RemoteParts::invalidateFlow(const QString &flowId)
{
    progress.invalidateItemsForFlow(flowId);
    jobInfo.invalidateCachedInfoForFlow(flowId);
}
