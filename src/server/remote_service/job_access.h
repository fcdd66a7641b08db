// Which jobs a remote user may know about.
#pragma once

#include "corekit/flow/flow.h"
#include "corekit/tickets/ijt.h"
#include "server/remote_service/job_db_manager.h"

#include <QStringList>

class FlowRegistry;

// Null when no flow of this id is loaded.
ZECore::FlowPtr loadedFlow(const QString &flowId);

// True for a job that the user or one of the users he watches has submitted, and for one at a checkpoint that he may use.
bool maySeeJob(const JobDBManager &submittedJobs, const QString &user, const QString &jobId);

// The jobs that the user and the users he watches have submitted.
QList<JobDBInfo> getSubmittedJobs(const JobDBManager &submittedJobs, const QString &user);

// The ids of the jobs that wait at the checkpoints that the user may use.
QStringList getUserCheckpointJobs(const FlowRegistry &flows, const QString &user);

// The path of the job's file or folder. Empty when the job has lost its prefix in an end folder and the file of that name is not
// the one that was put there: it may be another customer's job by now.
QString ownFileOf(const ZECore::IJT &ticket);
