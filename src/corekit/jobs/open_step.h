#pragma once

#include "corekit/jobs/job_step.h"
#include "corekit/tickets/ijt.h"

namespace ZECore {

// Carries out what a ticket has decided. Repeating is safe: an entry whose source is gone is done.
struct StepWork
{
    // The renames, in order; on failure those before it are undone.
    // Where a name had to be changed because it was taken, the entry's `to` says the real one afterwards.
    static JobStep::Failure rename(OpenStep &, ILogInterface * = nullptr);
    static void enterOriginals(const OpenStep &);
    static QStringList remove(const QStringList &drops,
                              ILogInterface *); // what cannot be removed: it is logged and tried again every minute
    static bool isLeftover(const QString &path);

    // For tickets found at start. False: a folder does not answer, try again later.
    static bool complete(IJT &);
};

} // namespace ZECore
