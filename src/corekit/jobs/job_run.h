#pragma once

#include "corekit/base/lease.h"
#include "corekit/flow/flow.h"
#include "corekit/flow/flow_object.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_step.h"
#include "corekit/log/log_interface.h"
#include "corekit/tickets/ijt.h"

#include <QString>

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>
#include <vector>

namespace ZECore {

enum class JobResult { Finalize = 0, Suspend = 1, Discard = 2, Hold = 3 };

// One run of one job; shared by its thread and the time check. It holds the job's claim until it is closed; a thread
// that goes on after that can change nothing.
class JobRun : public std::enable_shared_from_this<JobRun>
{
public:
    struct End
    {
        const IJT &began, &now;
        JobResult result;
        bool started, isProblem; // a run that was never prepared was dropped before it started
    };
    using Ended = std::function<void(const End &)>; // called once, when the claim is given back
    JobRun(JobClaim, const IJT &, Ended);           // made by IJTQueue
    ~JobRun();

    const IJT &ticket() const { return ticket_; } // as it was when the run began
    void setTicket(const IJT &);                  // dispatcher only, before the run starts; the next step builds on it
    void prepare(FlowPtr, std::shared_ptr<ILogInterface>, std::chrono::seconds timeOut,
                 const QString &tempServerFolder); // dispatcher
    QString jobPath() const, elementId() const;
    const Flow &flow() const;
    FlowObject element() const;
    ILogInterface &log() const;
    QString workFolder() const;                                     // made when first asked for, gone when the run closes
    void keep(Lease);                                               // given back when the run closes, last taken first
    JobStep step();                                                 // cannot commit once the run is closed
    std::stop_token stopToken() const { return stop_.get_token(); } // every blocking call of an element watches it
    void abort();
    void setProblemRegistered() { isProblem_ = true; } // a held job then waits for the retry of its element
    bool isProblemRegistered() const { return isProblem_; }
    int secondsLeft() const;
    bool isTimeOver() const;
    // The first caller wins; an unclosed run suspends, and so does one whose `last` step could not be done. False also while a
    // step is being committed: then try again.
    bool close(JobResult, const std::function<bool(JobClaim &)> &last = {});

private:
    JobClaim claim_;
    IJT ticket_;
    Ended ended_;
    FlowPtr flow_;
    std::shared_ptr<ILogInterface> log_;
    std::chrono::steady_clock::time_point deadline_ = std::chrono::steady_clock::time_point::max();
    QString tempFolder_;
    std::shared_ptr<StepGate> gate_;
    std::stop_source stop_;
    std::atomic<bool> isProblem_{false};
    mutable std::mutex mutex_; // guards the two below
    mutable QString workFolder_;
    std::vector<Lease> leases_;
};

} // namespace ZECore
