#pragma once

#include "corekit/element/held_job.h"
#include "corekit/jobs/job_step.h"

// As holdForRetry(), for an element that could not write its result because the machine lacks something.
ZECore::JobResult holdForShortage(ZECore::JobRun &);

// True when that may be why the step has failed. Disks that encrypt names often take no more than 143 bytes.
bool hasTooLongName(const ZECore::JobStep &);

// Logs why the step into this folder failed and says what becomes of the job. Where the reason may pass, the job waits.
ZECore::JobResult explainFailedMove(ZECore::JobRun &, const ZECore::JobStep &, const QString &folder);
