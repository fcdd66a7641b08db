#include "corekit/jobs/job_run.h"

#include "corekit/files/file_handler.h"
#include "corekit/jobs/step_gate.h"

namespace ZECore {

JobRun::JobRun(JobClaim claim, const IJT &ticket, Ended ended)
    : claim_(std::move(claim)), ticket_(ticket), ended_(std::move(ended)), gate_(std::make_shared<StepGate>())
{
}

JobRun::~JobRun()
{
    (void)close(JobResult::Suspend);
}

void JobRun::setTicket(const IJT &ticket)
{
    ticket_ = ticket;
}

void JobRun::prepare(FlowPtr flow, std::shared_ptr<ILogInterface> log, std::chrono::seconds timeOut,
                     const QString &tempServerFolder)
{
    flow_ = std::move(flow);
    log_ = std::move(log);
    deadline_ = std::chrono::steady_clock::now() + timeOut;
    tempFolder_ = tempServerFolder;
}

QString JobRun::jobPath() const
{
    return ticket_.getActiveAction().getProperty(QStringLiteral("SourceFileName"));
}
QString JobRun::elementId() const
{
    return ticket_.getActiveAction().getProperty(QStringLiteral("ObjectId"));
}
const Flow &JobRun::flow() const
{
    return *flow_;
}
FlowObject JobRun::element() const
{
    return flow_ ? flow_->getFlowObject(elementId()) : FlowObject();
}
ILogInterface &JobRun::log() const
{
    return log_ ? *log_ : Logging::instance();
}

QString JobRun::workFolder() const
{
    const std::lock_guard lock(mutex_);
    if (workFolder_.isEmpty())
        workFolder_ = FileHandler::createTempFolderForFile(ticket_.getJobId(), tempFolder_);
    return workFolder_;
}

void JobRun::keep(Lease lease)
{
    const std::lock_guard lock(mutex_);
    leases_.push_back(std::move(lease));
}

JobStep JobRun::step()
{
    return JobStep(claim_, ticket_, gate_);
}

void JobRun::abort()
{
    stop_.request_stop();
}

int JobRun::secondsLeft() const
{
    using namespace std::chrono;
    const auto left = deadline_ - steady_clock::now();
    return deadline_ == steady_clock::time_point::max() ? 86400
                                                        : int(std::max<long long>(0, duration_cast<seconds>(left).count()));
}

bool JobRun::isTimeOver() const
{
    return std::chrono::steady_clock::now() >= deadline_;
}

bool JobRun::close(JobResult result, const std::function<bool(JobClaim &)> &last)
{
    if (!gate_->close())
        return false;
    if (last && !last(claim_))
        result = JobResult::Suspend;
    QString workFolder;
    std::vector<Lease> leases;
    {
        const std::lock_guard lock(mutex_);
        workFolder = std::exchange(workFolder_, {});
        leases = std::exchange(leases_, {});
    }
    if (!workFolder.isEmpty())
        (void)FileHandler::remove(workFolder);
    const IJT now = claim_.ticket();
    claim_.release();
    if (ended_)
        ended_({ticket_, now, result, flow_ != nullptr, isProblem_});
    while (!leases.empty())
        leases.pop_back();
    return true;
}

} // namespace ZECore
