// Which jobs a remote user may know about.
#pragma once

#include "corekit/flow/flow.h"
#include "corekit/log/log_message.h"
#include "corekit/tickets/ijt.h"
#include "corekit/users/user_db.h"
#include "server/remote_service/job_db_manager.h"

#include <QHash>
#include <QStringList>

class FlowRegistry;

// Null when no flow of this id is loaded.
ZECore::FlowPtr loadedFlow(const QString &flowId);

// Which jobs a remote user may see: those that he or one of the users he watches has submitted, and those at a checkpoint that he
// may use. It remembers his rights, as there may be thousands of jobs; so each call makes a new one.
class JobAccess
{
public:
    JobAccess(const JobDBManager &submittedJobs, const QString &user);

    const ZECore::Permission &seenUsers() const { return m_seenUsers; }
    bool maySee(const QString &jobId);

private:
    bool standsAtHisCheckpoint(const ZECore::IJT &ticket);

    const JobDBManager &m_submittedJobs;
    const QString m_user;
    const ZECore::Permission m_seenUsers;
    QHash<QString, bool> m_jobs;

    // A flow that is changed meanwhile has other elements.
    QHash<ZECore::FlowPtr, QList<ZECore::FlowObject>> m_checkpoints;
};

bool maySeeJob(const JobDBManager &submittedJobs, const QString &user, const QString &jobId);

// Which records of the log a remote user may read: those of the jobs that he sees, those about transfers of the users whose
// jobs he sees, and the others of the points that he may use and of their flows. Who sees all jobs reads everything. What the
// server itself and other elements tell may name somebody else's mails and files. It remembers its answers, so each call makes a
// new one.
class LogAccess
{
public:
    LogAccess(const JobDBManager &submittedJobs, const FlowRegistry &flows, const QString &user);

    bool maySeeJob(const QString &jobId);
    bool mayRead(const ZECore::LogRecord &);

private:
    // The names that only those have which the user may use.
    QStringList pointsIn(const QString &flowName);

    const FlowRegistry &m_flows;
    const QString m_user;
    JobAccess m_jobs;
    QHash<QString, QStringList> m_points;
};

// The jobs that the user and the users he watches have submitted.
QList<JobDBInfo> getSubmittedJobs(const JobDBManager &submittedJobs, const QString &user);

// The ids of the jobs that wait at the checkpoints that the user may use.
QStringList getUserCheckpointJobs(const FlowRegistry &flows, const QString &user);

// True while the job is still in its flow. The lists of remote users show such a job however old it is.
bool isOnItsWay(const ZECore::IJT &ticket);

// The path of the job's file or folder. Empty when its share does not answer, and when the job has lost its prefix in an end
// folder and the file of that name is not the one that was put there: it may be another customer's job by now.
QString ownFileOf(const ZECore::IJT &ticket);
