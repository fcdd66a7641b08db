#pragma once

#include "corekit/base/lease.h"
#include "corekit/element/delivery.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_run.h"
#include "corekit/log/log_message.h"
#include "corekit/tickets/ijt.h"
#include "supportkit/environment/moved_files.h"

#include <QList>
#include <QSet>
#include <QStringList>

#include <map>
#include <memory>
#include <optional>
#include <vector>

class BaseFrameworkEnvironment;

struct JobOutput
{
    QString path;
    QString name;
    ZECore::FlowObject connection;
    bool isLog = false;

    // The model of a log that becomes a dataset.
    QString model;

    // How many changes the script had made to files when it sent this one.
    qsizetype changesBefore = 0;
};

// What one call wants for one job.
struct CallJob
{
    // The job has arrived for this call, was held at the element before, or is new and has no file yet.
    enum class Origin { Arrived, Held, New };

    enum class Outcome { None, End, Fail, Retry, ProblemProcess };

    // The call's own copy of the ticket, with all that the script has changed.
    std::shared_ptr<ZECore::IJT> ticket;

    Origin origin = Origin::Arrived;

    // The claim on a held job. An arriving job is claimed by its run.
    ZECore::JobClaim claim;

    QList<JobOutput> outputs;
    Outcome outcome = Outcome::None;

    // Other files and folders that the script has sent to null. They are removed only once the job has gone on.
    QStringList discarded;

    // The reason for a failure.
    ZECore::LogMessage reason;

    // When true, a job that is neither sent nor failed stays at the element.
    bool mayWait = false;

    // True when the script has changed the ticket.
    bool isChanged() const;

    // The ticket as it was before the call.
    ZECore::IJT before;

    // On the names that the script has given to files of the job. Until the call has ended, no newcomer is made of them.
    std::vector<ZECore::Lease> newNames;

    // What has become of the job. Empty until carryOut has decided it.
    std::optional<ZECore::JobResult> result;
};

// The jobs of one call. Scripts and C++ elements say what is to happen; nothing moves before carryOut, and then all that was
// said about one job counts together or not at all. What becomes of the files that the script moves itself stands at MovedFiles.
class CallJobs
{
public:
    explicit CallJobs(BaseFrameworkEnvironment &environment);
    CallJob &add(std::shared_ptr<ZECore::IJT> ticket, CallJob::Origin origin, ZECore::JobClaim claim = {});
    CallJob *find(const QString &jobId);

    // The tickets of the held jobs, in the order of their arrival.
    QList<std::shared_ptr<ZECore::IJT>> heldTickets() const;

    void addOutput(const QString &jobId, JobOutput output);

    // Removes another file once the job has gone on. A folder stays unless the script has sent it: it may hold what nobody wants
    // to lose.
    void discard(CallJob &job, const QString &path);

    // Moves a file for the script.
    bool moveFile(const QString &from, const QString &to);

    bool copyFile(const QString &from, const QString &to);

    // Removes a file or folder. Returns nothing, and does nothing, for files that no job needs.
    std::optional<bool> removeFile(const QString &path);

    // Discards all that the script has asked for, because it ended with an error.
    void abandon(const ZECore::LogMessage &reason);

    // Does what was asked for each job, and returns the result for the job that arrived.
    ZECore::JobResult carryOut();

    // Why the call may have left files in its temporary folders that exist nowhere else; nothing when it has not. That is so
    // when a timer has failed, or a job that is new or whose own file has been moved away.
    const std::optional<ZECore::LogMessage> &reasonToKeepFiles() const { return m_reasonToKeepFiles; }

    QStringList retriedFiles() const { return m_retried; }

private:
    using Jobs = QList<CallJob *>;

    CallJob *arrivedJob();
    CallJob *ownerOf(const QString &path);
    QString folderToHide(const QString &path) const;
    void failAll(const ZECore::LogMessage &reason);
    void findOutputs();
    bool isWrittenAnew(const QString &path) const;
    bool isMissing(const QString &path) const;
    void endJobsWithoutFile();
    void sendAll();
    bool send(const Jobs &jobs);
    void holdBack(const Jobs &jobs, const CallJob *failed = nullptr);
    bool commit(const Jobs &jobs, ZECore::FirstStop firstStop);
    QStringList hiddenFilesOf(const Jobs &jobs);
    void addOutputs(ZECore::JobStep &step, CallJob &job, ZECore::FirstStop firstStop);
    void attachLog(ZECore::IJT &ticket, const JobOutput &log);
    ZECore::JobStep::Take takeOf(CallJob &job, const JobOutput &output) const;
    bool liesBesideJob(const QString &path) const;
    bool isSentByOthers(const Jobs &jobs, const QString &path) const;
    ZECore::JobStep stepOf(CallJob &job);
    ZECore::JobResult stay(CallJob &job);
    ZECore::JobResult keep(CallJob &job, ZECore::JobResult result);
    ZECore::JobResult fail(CallJob &job, const ZECore::LogMessage &reason);
    void settle(CallJob &job, ZECore::JobResult ofArrived);
    bool keepsChanges(const CallJob &job) const;
    void noteLeftFiles(const CallJob &job, ZECore::JobResult ofArrived);
    void closeHeldJob(CallJob &job);

    BaseFrameworkEnvironment &m_environment;

    // The key is the job id.
    std::map<QString, CallJob> m_jobs;

    MovedFiles m_files;

    // What the script has copied.
    QSet<QString> m_copied;

    // The files of the datasets that the present step has made. Nobody needs them when it fails.
    QStringList m_attached;

    // The hidden files that go with the present step.
    QStringList m_leaving;

    QStringList m_retried;
    std::optional<ZECore::LogMessage> m_reasonToKeepFiles;
};
