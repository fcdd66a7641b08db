#pragma once

#include "corekit/element/held_job.h"
#include "corekit/jobs/job_step.h"

// What the machine lacks of file handles, memory or processes, as a sentence. Empty when it has enough of them.
QString findShortage();

// The same for whoever can't write a file: what else is lacking then is disk space.
QString describeShortage();

// As holdForRetry(), for an element that could not write its result because of such a lack.
ZECore::JobResult holdForShortage(ZECore::JobRun &);

// Logs why the step into this folder failed and says what becomes of the job. Where the reason may pass, the job waits.
ZECore::JobResult explainFailedMove(ZECore::JobRun &, const ZECore::JobStep &, const QString &folder);
