#pragma once

#include "corekit/jobs/job_run.h"
#include "corekit/jobs/job_step.h"

// The job waits where it is until its element is tried again.
ZECore::JobResult holdForRetry(ZECore::JobRun &, const QString &message);

// What becomes of a job whose step into this folder failed: where the reason may pass, it waits.
ZECore::JobResult explainFailedMove(ZECore::JobRun &, const ZECore::JobStep &, const QString &folder);
