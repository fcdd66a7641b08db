#pragma once

#include "corekit/jobs/job_run.h"
#include "corekit/jobs/job_step.h"

#include <optional>

// Registers the element as a problem process; the job waits where it is until the element is tried again.
ZECore::JobResult holdForRetry(ZECore::JobRun &, const QString &message);

// What the machine lacks of file handles, memory or processes, as a sentence. Empty when it has enough of them.
QString findShortage();

// The same for whoever can't write a file: what else is lacking then is disk space.
QString describeShortage();

// As holdForRetry(), for an element that could not write its result because of such a lack.
ZECore::JobResult holdForShortage(ZECore::JobRun &);

// The same while a file that the element needs for the job lies on a share that is not mounted or does not answer. Nothing is
// returned when the share answers, whether it has the file or not.
std::optional<ZECore::JobResult> holdWhileAway(ZECore::JobRun &, const QString &file);

// Logs why the step into this folder failed and says what becomes of the job. Where the reason may pass, the job waits.
ZECore::JobResult explainFailedMove(ZECore::JobRun &, const ZECore::JobStep &, const QString &folder);
