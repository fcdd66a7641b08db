#pragma once

#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_run.h"

#include <QString>

#include <vector>

class BaseFrameworkEnvironment;
class UserGlobalData;

// What script objects need of the server. There is one, made by the server at start-up; any thread.
class IFrameworkEntriesManager
{
public:
    static IFrameworkEntriesManager *instance(); // the one alive, or null
    IFrameworkEntriesManager();
    virtual ~IFrameworkEntriesManager();
    Q_DISABLE_COPY(IFrameworkEntriesManager)

    virtual int getTimerInterval(const QString &flowId, const QString &elementId) = 0; // seconds
    virtual void setTimerInterval(const QString &flowId, const QString &elementId, int seconds) = 0;
    virtual UserGlobalData &getUserGlobalData() = 0;
    // New each time, and gone after the call; empty when it can't be made.
    virtual QString getTempFolderForJob(const ZECore::IJT *ticket, const QString &name,
                                        BaseFrameworkEnvironment &environment) = 0;
    virtual ZECore::JobResult finishEntryPoint(BaseFrameworkEnvironment &environment) = 0;
    virtual std::vector<ZECore::JobClaim> takeHeldJobs(const QString &flowId,
                                                       const QString &elementId) = 0; // held at the element
    virtual QString getWaitingFolder(const ZECore::Flow &flow) = 0; // for new jobs whose way is barred by a hold
    virtual void jobWaits(const ZECore::IJT &ticket) = 0;           // there, until the way is free
    virtual void heldJobMovedOn(const QString &jobId) = 0;          // off the held list
};
