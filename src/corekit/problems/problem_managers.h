#pragma once

#include "corekit/base/timer_thread.h"
#include "corekit/flow/flow.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/ijt_queue.h"
#include "corekit/log/log_interface.h"
#include "corekit/log/log_message.h"
#include "corekit/tickets/ijt.h"

#include <QDateTime>
#include <QList>
#include <QSet>
#include <QString>

#include <mutex>

namespace ZECore {

class IFtpMailManager
{ // the server's flow processor
public:
    virtual ~IFtpMailManager() = default;
    virtual bool checkFtpNow(const QString &flowId, const QString &elementId) = 0, checkMailNow(const QString &flowId,
                                                                                                const QString &elementId) = 0;
};

struct ProblemJobDetails
{
    QString jobId, flowId, elementId, timeStamp, module, jobPath, message, pathInProblemFolder;
    int status = 2; // 1 queued for retry, 2 problem
    LogMessage logMessage;
};

// Jobs that ended badly. No list of its own: they are tickets in state EndedBadly, and survive every restart.
class ProblemJobManager
{
public:
    static ProblemJobManager &instance(); // never dies
    static void finalize();

    void setProblemFilesFolder(const QString &), startScanning();
    bool moveProblemFile(JobClaim &, const ProblemJobInfo &, const Flow &, ILogInterface &); // to <folder>/<flow folder name>
    void queueJobForRetry(const QString &id); // job id, "Job_<id>" or the job's path
    void forceProcessingQueuedJobs();         // back into the folder they came from, as newly arrived
    QList<ProblemJobDetails> getDisplayData() const;

private:
    ProblemJobManager();
    bool sendBack(const QString &jobId);

    mutable std::mutex mutex_;
    QString folder_;
    QSet<QString> queued_;
    TimerThread retry_;
};

struct ProblemProcessInfo
{
    QString flowId, elementId;
    QDateTime time;
    QString module, jobPath, message;
    LogMessage logMessage;
    int kind = 1; // 0 folder, 1 process, 2 transfer
};

// Elements whose held problem jobs are tried again at intervals.
class ProblemProcessManager
{
public:
    static ProblemProcessManager &instance(); // never dies
    static void finalize();

    void setQueue(IJTQueue *), setRetryIntervals(int folder, int process, int ftp, int mail); // minutes, 0: never
    void addProblemObject(const ProblemProcessInfo &), resetFlow(const QString &flowId);
    bool retryProcess(const QString &id); // "Process_<flow>_<element>" or "Transfer_..."; known?
    QList<ProblemProcessInfo> getProblemObjects() const;

private:
    ProblemProcessManager();
    void retryDue();
    void release(const ProblemProcessInfo &);
    int intervalFor(const ProblemProcessInfo &) const;

    mutable std::mutex mutex_;
    IJTQueue *queue_ = nullptr;
    int folderMinutes_ = 0, processMinutes_ = 0, ftpMinutes_ = 0, mailMinutes_ = 0;
    QList<ProblemProcessInfo> objects_;
    TimerThread retry_;
};

struct ProblemTransferJobInfo
{
    QString jobPath, message;
    LogMessage logMessage;
};

struct ProblemTransferInfo
{
    QString flowId, elementType, elementId;
    QDateTime time;
    QString module;
    QList<ProblemTransferJobInfo> jobs;
};

// Receiving elements that had trouble, checked again at intervals.
class ProblemTransferManager
{
public:
    static ProblemTransferManager &instance(); // never dies
    static void finalize();

    void setFtpMailManager(IFtpMailManager *), setRetryIntervals(int ftp, int mail);
    void addProblemObject(const QString &flowId, const QString &elementType, const QString &elementId, const QString &module,
                          const ProblemTransferJobInfo &);
    void resetFlow(const QString &flowId);
    bool retryTransferOnDemand(const QString &id); // "Transfer_<flow>_<element>"
    QList<ProblemTransferInfo> getProblemObjects() const;

private:
    ProblemTransferManager();
    void retryDue();
    void check(const ProblemTransferInfo &);

    mutable std::mutex mutex_;
    IFtpMailManager *manager_ = nullptr;
    int ftpMinutes_ = 0, mailMinutes_ = 0;
    QList<ProblemTransferInfo> objects_;
    TimerThread retry_;
};

} // namespace ZECore

using ZECore::ProblemJobManager;
using ZECore::ProblemProcessManager;
using ZECore::ProblemTransferManager;
