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

// Makes a receiving element look at its server now. The server's flow processor implements it.
class IFtpMailManager
{
public:
    virtual ~IFtpMailManager() = default;
    virtual bool checkFtpNow(const QString &flowId, const QString &elementId) = 0;
    virtual bool checkMailNow(const QString &flowId, const QString &elementId) = 0;
};

// The dashboard receives the numbers.
enum class ProblemJobStatus { QueuedForRetry = 1, Problem = 2 };

struct ProblemJobDetails
{
    QString jobId;
    QString flowId;
    QString elementId;
    QString timeStamp;
    QString module;
    QString jobPath;
    QString message;
    QString pathInProblemFolder;
    ProblemJobStatus status = ProblemJobStatus::Problem;
    LogMessage logMessage;
};

// Jobs that ended badly. No list of its own: they are tickets in state EndedBadly, and survive every restart.
class ProblemJobManager
{
public:
    static ProblemJobManager &instance();
    static void finalize();

    void setProblemFilesFolder(const QString &folder);
    void startScanning();

    // Moves the job into its flow's subfolder of the problem files folder.
    bool moveProblemFile(JobClaim &, const ProblemJobInfo &, const Flow &, ILogInterface &);

    // The id is a job id, "Job_<id>" or the job's path.
    void queueJobForRetry(const QString &id);

    // Moves the queued jobs back into the folders that they came from, and on over the connection on which they failed.
    void forceProcessingQueuedJobs();

    QList<ProblemJobDetails> getDisplayData() const;

private:
    ProblemJobManager();
    void followRenamedJobs() const;
    bool hasNoWayBack(const IJT &) const;
    bool sendBack(const QString &jobId);

    mutable std::mutex m_mutex;
    QString m_folder;
    QSet<QString> m_queued;
    TimerThread m_retry;
};

// What has failed. Each kind has a retry interval of its own.
enum class ProblemKind { Folder = 0, Process = 1, Transfer = 2 };

struct ProblemProcessInfo
{
    QString flowId;
    QString elementId;
    QDateTime time;
    QString module;
    QString jobPath;
    QString message;
    LogMessage logMessage;
    ProblemKind kind = ProblemKind::Process;
};

// Elements whose held problem jobs are tried again at intervals.
class ProblemProcessManager
{
public:
    static ProblemProcessManager &instance();
    static void finalize();

    void setQueue(IJTQueue *);

    // An interval of 0 means that there is no automatic retry.
    void setRetryIntervals(int folderMinutes, int processMinutes, int ftpMinutes, int mailMinutes);

    void addProblemObject(const ProblemProcessInfo &);
    void resetFlow(const QString &flowId);

    // The id is "Process_<flow>_<element>" or "Transfer_<flow>_<element>". False when there is no such problem.
    bool retryProcess(const QString &id);

    QList<ProblemProcessInfo> getProblemObjects() const;

private:
    ProblemProcessManager();
    void retryDue();
    void release(const ProblemProcessInfo &);
    int intervalFor(const ProblemProcessInfo &) const;

    mutable std::mutex m_mutex;
    IJTQueue *m_queue = nullptr;
    int m_folderMinutes = 0;
    int m_processMinutes = 0;
    int m_ftpMinutes = 0;
    int m_mailMinutes = 0;
    QList<ProblemProcessInfo> m_objects;
    TimerThread m_retry;
};

struct ProblemTransferJobInfo
{
    QString jobPath;
    QString message;
    LogMessage logMessage;
};

struct ProblemTransferInfo
{
    QString flowId;
    QString elementType;
    QString elementId;
    QDateTime time;
    QString module;
    QList<ProblemTransferJobInfo> jobs;
};

// Receiving elements that had trouble, checked again at intervals.
class ProblemTransferManager
{
public:
    static ProblemTransferManager &instance();
    static void finalize();

    void setFtpMailManager(IFtpMailManager *);
    void setRetryIntervals(int ftpMinutes, int mailMinutes);
    void addProblemObject(const QString &flowId, const QString &elementType, const QString &elementId, const QString &module,
                          const ProblemTransferJobInfo &);

    // Takes a problem off the dashboard when a later attempt has succeeded. An empty path stands for the element as a whole.
    void removeProblemObject(const QString &flowId, const QString &elementId, const QString &jobPath);

    void resetFlow(const QString &flowId);

    // The id is "Transfer_<flow>_<element>", which may be followed by "_<job path>". False when there is no such problem.
    bool retryTransferOnDemand(const QString &id);

    QList<ProblemTransferInfo> getProblemObjects() const;

private:
    ProblemTransferManager();
    void retryDue();
    void check(const ProblemTransferInfo &);

    mutable std::mutex m_mutex;
    IFtpMailManager *m_manager = nullptr;
    int m_ftpMinutes = 0;
    int m_mailMinutes = 0;
    QList<ProblemTransferInfo> m_objects;
    TimerThread m_retry;
};

} // namespace ZECore

using ZECore::ProblemJobManager;
using ZECore::ProblemProcessManager;
using ZECore::ProblemTransferManager;
