#pragma once

#include "corekit/jobs/job_run.h"

#include <QDateTime>
#include <QString>

#include <optional>

// How the run of an element that sends jobs away ends.

struct SentTo
{
    // Either "FtpSend" or "MailSend".
    QString kind;

    QString server;
    QString user;
    QString target;
    uint port = 0;
    QDateTime started;
    QDateTime finished;
};

// True when the property's value for this job is missing because its script expression has failed. Logs that.
bool hasFailedExpression(const ZECore::JobRun &, const QString &property, const QString &value);

// What a property says for this job. None when its script expression has failed.
std::optional<QString> workOut(const ZECore::JobRun &, const QString &property);

// The same at each attempt to send the job, and never that of another job, also when that comes from another server. A job that
// comes to the element once more gets another id: by then it lies in its folder since another time.
QByteArray sendingIdOf(const ZECore::JobRun &);

// Set for a job that has been sent, but could not go on then. It must not be sent again.
std::optional<SentTo> earlierSending(const ZECore::JobRun &);

// Keeps the addresses that have got a job which others still wait for, so that the next try is not for them.
void noteReached(ZECore::JobRun &, const QStringList &addresses);
QStringList reachedEarlier(const ZECore::JobRun &);

// True when a connection takes the job if it can't be sent. Otherwise it stays, and is sent again later.
bool leavesWhenItFails(const ZECore::JobRun &);

// The job goes on, with a summary where a connection asks for one; without any connection it ends here. When it can't go on now,
// its next run finds the earlierSending().
ZECore::JobResult finishSending(ZECore::JobRun &, const SentTo &);

// Over the connection for errors or, when there is none, the job stays and is sent again later. Why has been logged.
ZECore::JobResult failSending(ZECore::JobRun &);

// Fails a job with an entry that cannot be sent, such as a link. A retry would not help, so without a connection for errors it
// becomes a problem job. Nothing is returned for a job that can be sent whole.
std::optional<ZECore::JobResult> refuseIncompleteJob(ZECore::JobRun &);

// Logs the error and fails the job in the same way.
ZECore::JobResult refuseJob(ZECore::JobRun &, const QString &reason);
