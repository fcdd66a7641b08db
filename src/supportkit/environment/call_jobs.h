#pragma once

#include "corekit/base/lease.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_run.h"
#include "corekit/log/log_message.h"
#include "corekit/tickets/ijt.h"
#include "supportkit/environment/moved_files.h"

#include <QList>
#include <QMap>
#include <QStringList>

#include <map>
#include <memory>
#include <optional>
#include <vector>

class BaseFrameworkEnvironment;

struct JobOutput
{
    // Where it lies now.
    QString path;
    QString name;
    ZECore::FlowObject connection;
    bool isLog = false;

    // The model of a log that becomes a dataset.
    QString model;

    // The script has taken something out of this folder since.
    bool hasLostFiles = false;
};

// What one call wants for one job.
struct CallJob
{
    // The job has arrived for this call, was held at the element before, or is new and has no file yet.
    enum class Origin { Arrived, Held, New };

    // A job that waits for a share is tried again until that answers, and one with a problem of the element once that is solved.
    enum class Outcome { Send, End, Stay, Fail, Retry, AwaitShare, ProblemProcess };

    bool isNew() const { return origin == Origin::New; }
    bool hasArrived() const { return origin == Origin::Arrived; }
    bool hasFailed() const { return outcome >= Outcome::Fail; }
    bool isTriedAgain() const { return outcome > Outcome::Fail; }

    // Where its file lay before the call; empty for a new job.
    QString file() const { return before.getActiveFileName(); }

    // For one of the outcomes that are failures. The first one that is final stands. A second retry in one place is final, too.
    void setFailure(Outcome, const ZECore::LogMessage &);

    // The call's own copy of the ticket, with all that the script has changed.
    std::shared_ptr<ZECore::IJT> ticket;

    // The ticket as it was before the call.
    ZECore::IJT before;

    // Where the script has moved its file.
    QString place;

    Origin origin = Origin::Arrived;

    // The claim on a held job. An arriving job is claimed by its run.
    ZECore::JobClaim claim;

    // What the script has sent.
    QList<JobOutput> outputs;

    // It has also sent what does not exist. That may have been meant to hold what it has put together from other jobs, so these
    // must not end without it.
    bool lacksOutput = false;

    // What it has sent to null, but for the files of jobs, and what platform::identityOf() said of that.
    QMap<QString, QString> discarded;

    Outcome outcome = Outcome::Stay;

    // Why the job has failed, or why others find its files among the problem jobs.
    ZECore::LogMessage reason{.type = ZECore::LogType::Error, .text = QStringLiteral("The script has not delivered this file")};

    // When true, a job that is neither sent nor failed stays at the element.
    bool mayWait = false;

    // The script has sent it to null, whatever it has said since.
    bool isEnded = false;

    // After the call: it can't fail alone, since what others send may hold its content, or its next try needs what the script has
    // moved.
    bool isTied = false;

    // What has become of the job. Empty until that is decided, after the call.
    std::optional<ZECore::JobResult> result;
};

// The jobs of one call. Scripts and C++ elements say what is to happen; nothing moves before carryOut, and then all that was
// said about one job counts together or not at all. What becomes of the files that the script moves itself stands at MovedFiles.
// Whoever touches files first asks keepRunOpen(): when somebody has given up the run, all files are back, and stay there.
class CallJobs
{
public:
    explicit CallJobs(BaseFrameworkEnvironment &environment);

    // A job that is there already stays as it is: each object that a script gets for a job asks for it once more.
    CallJob &add(std::shared_ptr<ZECore::IJT> ticket, CallJob::Origin origin, ZECore::JobClaim claim = {});

    // The tickets of the held jobs, in the order of their arrival.
    QList<std::shared_ptr<ZECore::IJT>> heldTickets() const;

    void addOutput(CallJob &job, JobOutput output);

    // Removes a file once the job has gone on; when it is the file of a job, that one ends. A folder stays unless the script has
    // sent it: it may hold what nobody wants to lose.
    void discard(CallJob &job, const QString &path);

    // Null in a timer.
    CallJob *arrivedJob();

    // For a problem of the element itself: the job that has arrived waits for it, and with it all that others send. False when
    // none has arrived.
    bool failProcess(const ZECore::LogMessage &reason);

    // Moves a file for the script.
    bool moveFile(const QString &from, const QString &to);

    bool copyFile(const QString &from, const QString &to);

    // What the script has copied.
    const QStringList &copied() const { return m_copied; }

    // True when a timer has moved something to a temporary folder, where it stays.
    bool hasFetched() const { return m_hasFetched; }

    // Removes a file or folder. Returns nothing, and does nothing, for files that no job needs.
    std::optional<bool> removeFile(const QString &path);

    // Discards all that the script has asked for, because it ended with an error.
    void abandon(const ZECore::LogMessage &reason);

    // Does what was asked for each job, and returns the result for the job that arrived. See endCall().
    ZECore::JobResult carryOut();

private:
    bool takeHiddenOutOf(const QString &folder);
    bool move(const QString &from, const QString &to);
    bool rename(const QString &from, const QString &to, const QString &copy = {});
    bool hide(const QString &path, const QString &copy = {});
    void followFile(const QString &from, const QString &to);

    BaseFrameworkEnvironment &m_environment;

    // The key is the job id.
    std::map<QString, CallJob> m_jobs;

    MovedFiles m_files;

    // The files of jobs, and what the script has sent or moved, wherever it has been. They come back when the call fails.
    QStringList m_protected;

    // They come back, too, when the script then removes them.
    QStringList m_copied;

    bool m_hasFetched = false;

    // On the names that the script has given to files. Until the call has ended, no newcomer is made of them.
    std::vector<ZECore::Lease> m_newNames;
};
