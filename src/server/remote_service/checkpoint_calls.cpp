// The operations that list, lock and push the jobs at a checkpoint.
#include "server/remote_service/remote_call.h"
#include "server/remote_service/wire_records.h"

using namespace ZECore;

namespace quillon {

namespace {

// Clients know these numbers.
enum PushResult { JobSent = 0, NoSuchCheckpoint = 1, PushRefused = 2 };
enum LockRequest { Unlock = 0, Lock = 1, CancelReservation = 2, ReserveForReplacement = 3 };

bool changeLock(const RemoteCall &call, const Checkpoint &checkpoint, const QString &jobId, int request)
{
    JobLocks &locks = call.parts().locks;
    switch (request) {
    case Unlock:
        return locks.setLock(checkpoint, jobId, {});
    case Lock:
        return locks.setLock(checkpoint, jobId, call.lockText());
    case CancelReservation:
        return checkpoint.waitingJob(jobId) && locks.endReservation(jobId);
    case ReserveForReplacement:
        return locks.reserve(checkpoint, jobId, call.lockText());
    default:
        return false;
    }
}

PushResult pushJob(const RemoteCall &call, const Checkpoint &checkpoint, const QString &jobId, const CheckpointDecision &decision)
{
    JobClaim claim = call.parts().locks.claimJob(checkpoint, jobId, decision.jobName);
    return checkpoint.fireJob(std::move(claim), decision, call.parts().queue) ? JobSent : PushRefused;
}

} // namespace

int quillon__GetCheckpointJobs(soap *context, std::string flowId, std::string checkPointId,
                               quillon__GetCheckpointJobsResponse &response)
{
    return authenticated(context, [&](RemoteCall &call) {
        if (const std::optional<Checkpoint> checkpoint = call.checkpoint(flowId, checkPointId))
            for (const IJT &ticket : checkpoint->scanForJobs())
                response.jobIds.push_back(toWire(ticket.getJobId()));
        return SOAP_OK;
    });
}

int quillon__GetCheckpointJobInfo(soap *context, std::string flowId, std::string checkPointId, std::string jobId,
                                  quillon__GetCheckpointJobInfoResponse &response)
{
    return authenticated(context, [&](RemoteCall &call) {
        const std::optional<Checkpoint> checkpoint = call.checkpoint(flowId, checkPointId);
        const std::optional<IJT> ticket = checkpoint ? checkpoint->waitingJob(fromWire(jobId)) : std::nullopt;
        response.jobInfo = {toWire(ticket ? checkpoint->getJobInfo(*ticket) : CheckpointJobInfo())};
        return SOAP_OK;
    });
}

int quillon__GetCheckpointJobsInfo(soap *context, std::string flowId, std::string checkPointId,
                                   quillon__GetCheckpointJobsInfoResponse &response)
{
    return authenticated(context, [&](RemoteCall &call) {
        if (const std::optional<Checkpoint> checkpoint = call.checkpoint(flowId, checkPointId))
            response.jobInfos = describeJobs(*checkpoint, checkpoint->scanForJobs());
        return SOAP_OK;
    });
}

int quillon__PushCheckpointJob(soap *context, std::string flowId, std::string checkPointId, std::string jobId,
                               PushJobStatus decision, int &result)
{
    return authenticated(context, [&](RemoteCall &call) {
        const std::optional<Checkpoint> checkpoint = call.checkpoint(flowId, checkPointId);
        result = checkpoint ? pushJob(call, *checkpoint, fromWire(jobId), fromWire(decision)) : NoSuchCheckpoint;
        return SOAP_OK;
    });
}

int quillon__GetJobLockStatus(soap *context, std::string flowId, std::string checkPointId, std::string jobId,
                              std::string &lockText)
{
    return authenticated(context, [&](RemoteCall &call) -> int {
        const std::optional<Checkpoint> checkpoint = call.checkpoint(flowId, checkPointId);
        const std::optional<IJT> ticket = checkpoint ? checkpoint->waitingJob(fromWire(jobId)) : std::nullopt;
        if (!ticket)
            return Refused;
        lockText = toWire(ticket->getCheckpointLock());
        return SOAP_OK;
    });
}

int quillon__SetJobLockStatus(soap *context, std::string flowId, std::string checkPointId, std::string jobId, int lockStatus,
                              int &isSet)
{
    return authenticated(context, [&](RemoteCall &call) -> int {
        const std::optional<Checkpoint> checkpoint = call.checkpoint(flowId, checkPointId);
        if (!checkpoint || !changeLock(call, *checkpoint, fromWire(jobId), lockStatus))
            return Refused;
        isSet = 1;
        return SOAP_OK;
    });
}

} // namespace quillon
