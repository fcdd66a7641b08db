#pragma once

#include "corekit/jobs/job_run.h"

#include <optional>

namespace ZECore {

// Registers the element as a problem process; the job waits where it is until the element is tried again.
JobResult holdForRetry(JobRun &, const QString &message);

// The same while a file that the element needs for the job lies on a share that is not mounted or does not answer. Nothing is
// returned when the share answers, whether it has the file or not.
std::optional<JobResult> holdWhileAway(JobRun &, const QString &file);

} // namespace ZECore
