#pragma once

#include "corekit/base/lease.h"
#include "corekit/files/file_handler.h"
#include "corekit/flow/flow.h"
#include "corekit/flow/flow_object.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_step.h"
#include "corekit/log/log_interface.h"
#include "corekit/tickets/ijt.h"

#include <QString>

#include <atomic>
#include <chrono>
#include <forward_list>
#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>
#include <vector>

namespace ZECore {

// The run is done; the job is tried again in a minute; it becomes a problem job; it waits until it is released.
enum class JobResult { Finalize = 0, Suspend = 1, Discard = 2, Hold = 3 };

// One run of one job, shared by its thread and the check for timeouts. It holds the job's claim until it is closed; a thread
// that goes on after that can change nothing.
class JobRun : public std::enable_shared_from_this<JobRun>
{
public:
    struct End
    {
        // The ticket with which the run began.
        const IJT &began;

        // To be given back in the moment in which it is decided how the job goes on.
        JobClaim &claim;
        JobResult result;

        // False for a run that was dropped before it was prepared.
        bool started;
        bool isProblem;
    };

    // Called once, before others learn that the run has ended.
    using Ended = std::function<void(const End &)>;

    // IJTQueue makes the runs.
    JobRun(JobClaim, const IJT &, Ended = [](const End &) {});
    ~JobRun();

    // The ticket as it was when the run began. Stays valid as long as the run, also for whoever gives up on it while its thread
    // sets another.
    const IJT &ticket() const { return *m_ticket; }

    // The next step builds on this ticket. For the dispatcher before the run starts, and for the run's thread when the job's file
    // has another place.
    void setTicket(const IJT &);

    // The ticket as the run's steps have left it; null for a job without one, and when the run is closed.
    IJT presentTicket() const;

    // For the dispatcher, before the run starts. Before that, the run has no flow, element and log.
    void prepare(FlowPtr, std::shared_ptr<ILogInterface>, std::chrono::seconds timeOut, const QString &tempServerFolder);

    // For a run that gets no thread: when it is dropped, its job goes back to its place.
    void takeBackPreparation();

    QString jobPath() const;

    // Asks the job's file system, which may take long. A job that still lies on an FTP server counts as there.
    Presence presence() const;

    const Flow &flow() const;

    // The element that works on the job.
    QString elementId() const;
    FlowObject element() const;

    ILogInterface &log() const;

    // A temporary folder that is made when first asked for, and removed when the run closes.
    QString workFolder() const;

    // Keeps the lease until the run closes; the last one taken is given back first.
    void keep(Lease);

    // From now on the run only copies its job, and others can have the element, whose lease was kept last.
    void leaveElement();
    bool hasLeftElement() const { return m_hasLeftElement; }

    // For a run that is overdue and can't be closed yet, so that others don't have to wait for it.
    void giveBackLeases();

    // For an element that changes files itself: the run isn't closed while the lease lives. Empty when it is closed already. No
    // step can be committed meanwhile.
    Lease keepOpen() const;

    // True while a step moves or copies files, which may take long, and while an element has such a lease.
    bool isChangingFiles() const;

    // The step can't be committed once the run is closed.
    JobStep step();

    // The same for a step of other jobs, which the run's element has made or finishes along with this one.
    JobStep within(JobStep) const;

    // The run's job takes part in a step with others.
    void joinStep(JobStep &, const IJT &);

    // Every blocking call of an element watches this token.
    std::stop_token stopToken() const { return m_stop.get_token(); }
    void abort();

    // From now on the job waits for the retry of its element when it is held. `tell` enters the element on the dashboard. It is
    // called after the job is held, or a retry in between would find nothing to release.
    void setProblem(std::function<void()> tell);
    bool hasProblem() const;

    int secondsLeft() const;
    bool isTimeOver() const;

    // The first caller wins. A run that is never closed suspends its job, and so does one whose `last` step fails. It also
    // answers false while files are being changed; then try again.
    bool close(JobResult, const std::function<bool(JobClaim &)> &last = {});

private:
    JobClaim m_claim;

    // All that it has had, the latest first.
    std::forward_list<IJT> m_tickets;
    std::atomic<const IJT *> m_ticket;

    const bool m_hasFile;
    Ended m_ended;
    FlowPtr m_flow;
    std::shared_ptr<ILogInterface> m_log;
    std::chrono::steady_clock::time_point m_deadline;
    std::atomic<bool> m_hasLeftElement = false;
    QString m_tempFolder;
    std::shared_ptr<StepGate> m_gate;
    std::stop_source m_stop;

    // Guards the members below it.
    mutable std::mutex m_mutex;
    std::function<void()> m_tellProblem;
    mutable QString m_workFolder;
    std::vector<Lease> m_leases;
};

} // namespace ZECore
