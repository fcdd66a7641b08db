#pragma once

#include "corekit/jobs/job_step.h"
#include "corekit/tickets/ijt.h"

namespace ZECore {

// Carries out what a step has decided: for JobStep at once, and at a start for a server that ended in the middle of it.
struct StepWork
{
    enum class Flush { Nothing, Targets };

    // The rule for a taken name under which a rename replaces what is there.
    static constexpr QLatin1StringView overwrite{"Overwrite"};

    // The one under which the newcomer gets a number.
    static constexpr QLatin1StringView addVersion{"Add version number"};

    // The one for a folder out of which another flow takes the jobs. What lies there has still to go on, so nothing is replaced.
    // But its last folder may do so, and has to know the jobs; see DeliveredJob.
    static constexpr QLatin1StringView forNextFlow{"For the next flow"};

    // What OpenStep::Put::duplicates holds for a destination's "DuplicateLogic".
    static QString duplicateRule(const QString &logic, const QString &jobId);

    // Tells this server from others that share a folder with it. Each counts its jobs and their arrivals from 1.
    static const QString &markOfServer();

    // The hidden name under which a job is copied into a folder. No other server uses it.
    static QString stagedPath(const QString &folder, const QString &jobId);

    // The job that a file of such a name belongs to; empty for other names.
    static QString jobOfStaged(const QString &fileName);

    // Removes a staged copy and its companion.
    static void removeStaged(const QString &path);

    // Does the renames in order; when one fails, those before it are undone. Empty when a step can be neither carried out nor
    // undone, because a share has broken off: it is completed when that is back. Where a name was taken and another was chosen,
    // the entry's `to` holds the new one afterwards.
    static std::optional<JobStep::Failure> rename(OpenStep &, Flush, ILogInterface &);

    // Removes the drops and flushes their folders. It returns those that are left; they are logged, passed over by their folders,
    // and tried again every minute.
    static OpenStep remove(const OpenStep &, ILogInterface &);

    static bool isLeftover(const QString &path);

    // What a step was to remove and could not, and is still to be removed. Its renames have been done.
    static OpenStep leftoversOf(const OpenStep &);

    // A ticket may still list what its job's last step has done. Call this before it is written again outside of a step, or a
    // start would repeat that, and could bring the job back to where it was.
    static void forgetWhatIsDone(IJT &);

    // Completes the step of a ticket that was found at a start, and takes it out of the ticket. Repeating it is safe. False: a
    // folder can't be reached, so the step stays open and nothing was removed.
    static bool complete(IJT &);
};

} // namespace ZECore
