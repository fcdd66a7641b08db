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
    // Null while there is no manager.
    static IFrameworkEntriesManager *instance();

    IFrameworkEntriesManager();
    virtual ~IFrameworkEntriesManager();
    Q_DISABLE_COPY(IFrameworkEntriesManager)

    // Intervals are given in seconds.
    virtual int getTimerInterval(const QString &flowId, const QString &elementId) = 0;

    virtual void setTimerInterval(const QString &flowId, const QString &elementId, int seconds) = 0;
    virtual UserGlobalData &getUserGlobalData() = 0;
    // New each time, and gone after the call; empty when it can't be made.
    virtual QString getTempFolderForJob(const ZECore::IJT *ticket, const QString &name,
                                        BaseFrameworkEnvironment &environment) = 0;
    // Holds the notes of what scripts have moved.
    virtual QString getMovedFilesFolder() const = 0;

    virtual ZECore::JobResult finishEntryPoint(BaseFrameworkEnvironment &environment) = 0;

    // The flow of this name; null when the server has none.
    virtual ZECore::FlowPtr getFlowByName(const QString &name) = 0;

    // The name of the server's program, without its folder.
    virtual QString getApplicationName() = 0;

    // Claims the jobs that are held at the element.
    virtual std::vector<ZECore::JobClaim> takeHeldJobs(const QString &flowId, const QString &elementId) = 0;

    // The folder in which new jobs wait while their connection is on hold.
    virtual QString getWaitingFolder(const ZECore::Flow &flow) = 0;

    // Queues a job that lies in the waiting folder.
    virtual void jobWaits(const ZECore::IJT &ticket) = 0;

    // Takes the job off the list of held jobs.
    virtual void heldJobMovedOn(const ZECore::IJT &before) = 0;
};
