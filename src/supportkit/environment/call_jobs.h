#pragma once

#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_run.h"
#include "corekit/log/log_message.h"
#include "corekit/tickets/ijt.h"

#include <QList>
#include <QStringList>

#include <map>
#include <memory>

class BaseFrameworkEnvironment;

struct JobOutput
{
    QString path, name;
    ZECore::FlowObject connection;
    bool isLog = false;
    QString model; // of a log that becomes a dataset
};

// What one call wants for one job.
struct CallJob
{
    enum class Origin { Arrived, Held, New }; // brought by the run | held at the element before | without a file yet
    enum class Wish { None, End, Fail, Retry, ProblemProcess };

    std::shared_ptr<ZECore::IJT> ticket; // the call's own copy, with all that a script has changed
    Origin origin = Origin::Arrived;
    ZECore::JobClaim claim; // of a held job; the run has that of its own
    QList<JobOutput> outputs;
    Wish wish = Wish::None;
    ZECore::LogMessage reason; // of a failure
    bool mayWait = false;      // a job that is neither sent nor failed stays
    bool isChanged() const;    // the ticket

    ZECore::IJT before; // the ticket as it was
};

// The jobs of one call. Scripts and C++ elements say what is to happen; nothing moves before carryOut, and then all that was
// said about one job counts together or not at all.
class CallJobs
{
public:
    explicit CallJobs(BaseFrameworkEnvironment &environment) : m_environment(environment) {}
    CallJob &add(std::shared_ptr<ZECore::IJT> ticket, CallJob::Origin origin, ZECore::JobClaim claim = {});
    CallJob *find(const QString &jobId);
    QList<std::shared_ptr<ZECore::IJT>> heldTickets() const; // the first that arrived first
    void abandon(const ZECore::LogMessage &reason);          // the script ended with an error: nothing that it said counts
    ZECore::JobResult carryOut();                            // of the job that arrived
    QStringList retriedFiles() const { return m_retried; }

private:
    ZECore::JobResult carryOut(CallJob &job);
    ZECore::JobResult send(CallJob &job);
    ZECore::JobResult keep(CallJob &job, ZECore::JobResult result);
    ZECore::JobResult fail(CallJob &job, const ZECore::LogMessage &reason);
    void reportWaiting(const QList<ZECore::IJT> &tickets);
    void addOutputs(ZECore::JobStep &step, const CallJob &job);
    void attachLog(ZECore::IJT &ticket, const JobOutput &log);
    ZECore::JobStep::Take takeOf(const CallJob &job, qsizetype output) const;
    ZECore::JobStep stepOf(CallJob &job);
    void closeHeldJob(CallJob &job, ZECore::JobResult result);

    BaseFrameworkEnvironment &m_environment;
    std::map<QString, CallJob> m_jobs; // by job id
    QStringList m_retried;
};
