#pragma once

#include "corekit/flow/flow.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/ijt_queue.h"
#include "corekit/log/log_interface.h"
#include "corekit/log/log_message.h"
#include "corekit/tickets/ijt.h"

#include <QDateTime>
#include <QList>
#include <QString>

namespace ZECore {

class IFtpMailManager {  // the server's flow processor
public:
    virtual ~IFtpMailManager() = default;
    virtual bool checkFtpNow(const QString &flowId, const QString &elementId) = 0, checkMailNow(const QString &flowId, const QString &elementId) = 0;
};
struct ProblemJobDetails { QString jobId, flowId, elementId, timeStamp, module, jobPath, message, pathInProblemFolder; int status = 2; LogMessage logMessage; };  // 1 queued for retry, 2 problem
// No list of its own: problem jobs are tickets in state EndedBadly
class ProblemJobManager {
public:
    static ProblemJobManager &instance();  // never dies
    static void finalize();  // closes it; every later call is harmless and answers empty
    void setProblemFilesFolder(const QString &), startScanning();
    bool moveProblemFile(JobClaim &, const ProblemJobInfo &, const Flow &, ILogInterface &);  // to <folder>/<flow folder name>
    void queueJobForRetry(const QString &id);  // job id, "Job_<id>" or the job's path
    void forceProcessingQueuedJobs();  // back into the folder they came from, as newly arrived
    QList<ProblemJobDetails> getDisplayData() const;
};
struct ProblemProcessInfo { QString flowId, elementId; QDateTime time; QString module, jobPath, message; LogMessage logMessage; int kind = 1; };  // 0 folder, 1 process, 2 transfer
// Elements whose held problem jobs are tried again at intervals
class ProblemProcessManager {
public:
    static ProblemProcessManager &instance();  // never dies
    static void finalize();  // closes it; every later call is harmless and answers empty
    void setQueue(IJTQueue *), setRetryIntervals(int folder, int process, int ftp, int mail);  // minutes, 0: never
    void addProblemObject(const ProblemProcessInfo &), resetFlow(const QString &flowId);
    bool retryProcess(const QString &id);  // "Process_<flow>_<element>" or "Transfer_..."; known?
    QList<ProblemProcessInfo> getProblemObjects() const;
};
struct ProblemTransferJobInfo { QString jobPath, message; LogMessage logMessage; };
struct ProblemTransferInfo { QString flowId, elementType, elementId; QDateTime time; QString module; QList<ProblemTransferJobInfo> jobs; };
// Receiving elements, checked again at intervals
class ProblemTransferManager {
public:
    static ProblemTransferManager &instance();  // never dies
    static void finalize();  // closes it; every later call is harmless and answers empty
    void setFtpMailManager(IFtpMailManager *), setRetryIntervals(int ftp, int mail);
    void addProblemObject(const QString &flowId, const QString &elementType, const QString &elementId, const QString &module, const ProblemTransferJobInfo &);
    void resetFlow(const QString &flowId);
    bool retryTransferOnDemand(const QString &id);
    QList<ProblemTransferInfo> getProblemObjects() const;
};

} // namespace ZECore

using ZECore::ProblemJobManager;
using ZECore::ProblemProcessManager;
using ZECore::ProblemTransferManager;
