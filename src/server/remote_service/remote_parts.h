#pragma once

#include "server/points/job_locks.h"
#include "server/remote_service/client_requests.h"
#include "server/remote_service/download.h"
#include "server/remote_service/job_db_manager.h"
#include "server/remote_service/job_info_manager.h"
#include "server/remote_service/progress_info_manager.h"
#include "server/requests/server_parts.h"

// What the operations of remote clients work with. OstrelServer owns it.
struct RemoteParts
{
    RemoteParts(ServerParts &server, ZECore::IJTQueue &queue) : server(server), queue(queue) {}

    // Drops what is known about jobs whose tickets have been removed.
    void forgetJobs(const QStringList &jobIds);

    // Drops what is cached about the jobs of a flow, whose definition may have changed.
    void invalidateFlow(const QString &flowId);

    ServerParts &server;
    ZECore::IJTQueue &queue;
    JobDBManager jobDb;
    JobInfoManager jobInfo{jobDb};
    ProgressInfoManager progress{jobDb};
    JobLocks locks;
    ClientRequests requests{server};
};
