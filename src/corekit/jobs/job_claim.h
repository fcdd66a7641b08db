#pragma once

#include "corekit/jobs/file_manager.h"

namespace ZECore {

struct JobClaim::Held
{
    QString jobId;
    IJT ticket;
    QStringList reached; // paths under which jobs have come to rest in folders
};

} // namespace ZECore
