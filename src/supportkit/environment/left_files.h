#pragma once

#include "corekit/flow/flow_object.h"
#include "corekit/log/log_interface.h"

namespace ZECore {
class JobClaim;
}

// Makes a problem job of each file and folder that a script of the element has left in one of its temporary folders, because
// it may exist nowhere else. False when some of it is still in that folder, which must not be removed then.
[[nodiscard]] bool keepLeftFiles(const QString &folder, const ZECore::FlowObject &element, const ZECore::LogMessage &reason,
                                 const QString &module, ZECore::ILogInterface &log);

// Removes from such a folder what only repeats files of jobs that still wait at the element: its script will use them again.
void removeCopiesOfWaitingJobs(const QString &folder, const ZECore::FlowObject &element);

// Makes a problem job of a claimed one. False when its ticket can't be changed.
[[nodiscard]] bool makeProblemJob(ZECore::JobClaim &claim, const ZECore::FlowObject &element, const ZECore::LogMessage &reason,
                                  const QString &module, ZECore::ILogInterface &log);
