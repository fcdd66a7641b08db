#pragma once

#include "corekit/jobs/job_run.h"
#include "corekit/jobs/job_step.h"

#include <optional>

namespace ZECore {

// Registers the element as a problem process; the job waits where it is until the element is tried again.
JobResult holdForRetry(JobRun &, const QString &message);

// The same, and the log tells it, too. The argument takes the place of "%1".
JobResult logAndHold(JobRun &, const QString &text, const QString &argument = {});

// The same while a file that the element needs for the job lies on a share that is not mounted or does not answer. Nothing is
// returned when the share answers, whether it has the file or not.
std::optional<JobResult> holdWhileAway(JobRun &, const QString &file);

// The same when lostAnswers() has grown since it told this number: what was worked out for the job may lack a value.
std::optional<JobResult> holdWithoutAnswer(JobRun &, int lostBefore);

// The same after a step that could not put its files into their folder. Nothing is returned when the reason can't pass by itself.
std::optional<JobResult> holdAfterFailure(JobRun &, JobStep::Failure);

// Why a job waits after such a failure, as a sentence. Empty when that can't pass by itself.
QString reasonToWait(JobStep::Failure, const QString &job);

// What the machine lacks of file handles, memory or processes, as a sentence. Empty when it has enough of them.
QString findShortage();

// The same for whoever can't write a file: what else is lacking then is disk space.
QString describeShortage();

} // namespace ZECore
