#pragma once

#include "corekit/base/timer_thread.h"
#include "corekit/flow/flow.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/log/log_interface.h"
#include "corekit/log/log_message.h"
#include "corekit/tickets/ijt.h"

#include <QList>
#include <QSet>
#include <QString>

#include <mutex>

namespace ZECore {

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

    // Moves the job into its flow's subfolder of the problem files folder. The caller tells the message, the log record, the
    // module and the element, and where the job lay when it failed.
    bool moveProblemFile(JobClaim &, const ProblemJobInfo &, const Flow &, ILogInterface &);

    // The id is a job id, "Job_<id>" or the job's path.
    void queueJobForRetry(const QString &id);

    // Moves the queued jobs back into the folders that they came from, and on over the connection on which they failed.
    void forceProcessingQueuedJobs();

    QList<ProblemJobDetails> getDisplayData() const;

private:
    ProblemJobManager();
    bool sendBack(const QString &jobId);

    mutable std::mutex m_mutex;
    QString m_folder;
    QSet<QString> m_queued;
    TimerThread m_retry;
};

} // namespace ZECore

using ZECore::ProblemJobManager;
