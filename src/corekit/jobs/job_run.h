#pragma once

#include "corekit/base/lease.h"
#include "corekit/flow/flow.h"
#include "corekit/flow/flow_object.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_step.h"
#include "corekit/log/log_interface.h"
#include "corekit/tickets/ijt.h"

#include <QString>

#include <chrono>
#include <functional>
#include <memory>
#include <stop_token>

namespace ZECore {

enum class JobResult { Finalize = 0, Suspend = 1, Discard = 2, Hold = 3 };
class JobRun : public std::enable_shared_from_this<JobRun> {  // one run of one job; shared by its thread and the time check
public:
    const IJT &ticket() const;  // as it was when the run began
    void setTicket(const IJT &);  // dispatcher only, before the run starts; the next step builds on it
    void prepare(FlowPtr, std::shared_ptr<ILogInterface>, std::chrono::seconds timeOut, const QString &tempServerFolder);  // dispatcher
    QString jobPath() const, elementId() const;
    const Flow &flow() const;
    FlowObject element() const;
    ILogInterface &log() const;
    QString workFolder() const;  // made when first asked for, gone when the run closes
    void keep(Lease);  // given back when the run closes, last taken first
    JobStep step();  // cannot commit once the run is closed
    std::stop_token stopToken() const;  // every blocking call of an element watches it
    void abort();
    int secondsLeft() const;
    bool isTimeOver() const;
    bool close(JobResult, const std::function<void(JobClaim &)> &last = {});  // the first caller wins; an unclosed run suspends
};

} // namespace ZECore
