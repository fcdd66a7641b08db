// The operations that list flows, submit points and checkpoints. What the caller may not use looks as if it did not exist.
#include "corekit/log/localize_manager.h"
#include "server/flows/flow_registry.h"
#include "server/points/submit_point.h"
#include "server/remote_service/remote_call.h"
#include "server/remote_service/wire_records.h"
#include "server/settings/settings_values.h"

#include <set>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace quillon {

namespace {

// Asking for one flow again and again would make a small request cost any amount of memory.
constexpr size_t mostRepeatedFlowIds = 4;

// Repeats are counted over the whole request, not for each flow: the ids in excess of the distinct
// ones may number up to mostRepeatedFlowIds. One flow named five times passes, since 5 is not more
// than 1 + 4, while six times is refused. Ten different flows with four repeats among them pass as
// well, since 14 is not more than 10 + 4.
bool repeatsTooOften(const std::vector<std::string> &flowIds)
{
    return flowIds.size() > std::set(flowIds.begin(), flowIds.end()).size() + mostRepeatedFlowIds;
}

// An empty name from the registry becomes a fixed text, so both callers still answer with SOAP_OK
// and the client has to recognise the text itself.
std::string nameOfFlow(const RemoteCall &call, const QString &flowId)
{
    const QString name = call.parts().server.flows.getFlowName(flowId);
    return name.isEmpty() ? "<invalid flow>" : toWire(name);
}

// This text goes into the name field of an answer that otherwise succeeds. It is the same whether
// the flow or the point was not found, so a client can't tell the two cases apart.
std::string nameOfMissingPoint()
{
    return toWire(LocalizeManager::instance().translate(u"Error: see log messages for details"_s, u"Logging"_s));
}

// Point is SubmitPoint or Checkpoint.
template<typename Point>
std::vector<std::string> allowedIds(const RemoteCall &call, const std::string &flowId)
{
    std::vector<std::string> ids;
    // Without a flow the list stays empty, which looks just like a flow where the user is allowed
    // nothing.
    if (const FlowPtr flow = call.flow(flowId))
        for (const FlowObject &element : Point::allowedTo(call.user(), *flow))
            ids.push_back(toWire(element.getId()));
    return ids;
}

SubmitPointData describeSubmitPoint(const RemoteCall &call, const std::string &flowId, const std::string &pointId)
{
    const FlowPtr flow = call.flow(flowId);
    // The flow is tested before it is dereferenced, and a null flow ends in the same empty
    // optional as an unknown point. The user is part of the search, so a client can't get at a
    // point by sending an id that was not in its list.
    const std::optional<SubmitPoint> point = flow ? SubmitPoint::find(*flow, fromWire(pointId), call.user()) : std::nullopt;
    SubmitPointData data;
    data.name = point ? toWire(point->getName()) : nameOfMissingPoint();
    // For a missing point only the name is filled in; the display name and the metadata keep the
    // defaults of SubmitPointData.
    if (point) {
        data.displayName = toWire(point->getDisplayName(call.settings()->serverName));
        data.metadata = toWire(point->getMetadataToFill());
    }
    return data;
}

CheckPointInfo07 describeCheckpoint(const RemoteCall &call, const std::string &flowId, const std::string &pointId, bool withJobs)
{
    const std::optional<Checkpoint> checkpoint = call.checkpoint(flowId, pointId);
    CheckPointInfo07 info;
    // The id is echoed as the client sent it, even when no checkpoint is found, so the entry can
    // still be matched to the question.
    info.cpId = pointId;
    info.cpName = checkpoint ? toWire(checkpoint->getName()) : nameOfMissingPoint();
    if (!checkpoint)
        return info;
    // One scan serves both the count and the descriptions, so the two agree even if jobs arrive or
    // leave meanwhile. It runs with withJobs off too, because the count is wanted in either case.
    const QList<IJT> jobs = checkpoint->scanForJobs();
    info.cpJobsCount = int(jobs.size());
    if (withJobs)
        info.cpJobs = describeJobs(*checkpoint, jobs);
    return info;
}

} // namespace

int quillon__GetFlowList(soap *context, quillon__GetFlowListResponse &response)
{
    return authenticated(context, [&](RemoteCall &call) {
        for (const QString &id : call.parts().server.flows.getFlowIdList())
            response.flowList.push_back(toWire(id));
        return SOAP_OK;
    });
}

int quillon__GetFlowList07(soap *context, quillon__GetFlowList07Response &response)
{
    return authenticated(context, [&](RemoteCall &call) {
        for (const QString &id : call.parts().server.flows.getFlowIdList()) {
            // The reference is valid only until the next emplace_back on the list, which may move
            // the elements, so an entry is filled before the next one is added.
            FlowInfo07 &flow = response.flowList.emplace_back();
            flow.flowId = toWire(id);
            flow.flowName = nameOfFlow(call, id);
        }
        return SOAP_OK;
    });
}

int quillon__GetFlowName(soap *context, std::string flowId, std::string &flowName)
{
    return authenticated(context, [&](RemoteCall &call) {
        flowName = nameOfFlow(call, fromWire(flowId));
        return SOAP_OK;
    });
}

int quillon__GetFlowState(soap *context, std::string flowId, int &state)
{
    return authenticated(context, [&](RemoteCall &call) {
        state = int(call.parts().server.flows.getFlowState(shortTextFromWire(flowId)));
        return SOAP_OK;
    });
}

int quillon__GetSubmitPoints(soap *context, std::string flowId, quillon__GetSubmitPointsResponse &response)
{
    return authenticated(context, [&](RemoteCall &call) {
        response.submitPoints = allowedIds<SubmitPoint>(call, flowId);
        return SOAP_OK;
    });
}

int quillon__GetSubmitPoints07(soap *context, std::vector<std::string> flowIds, quillon__GetSubmitPoints07Response &response)
{
    return authenticated(context, [&](RemoteCall &call) -> int {
        // This comes before anything is added to the answer, so a refused request costs no lookup
        // of flows or points.
        if (repeatsTooOften(flowIds))
            return Refused;
        for (const std::string &flowId : flowIds) {
            SubmitPoints07 &flow = response.submitPoints.emplace_back();
            // An entry is made for each id asked for, in the same order and with repeats. An
            // unknown flow gets an entry too, with an empty list of points.
            flow.flowId = toWire(fromWire(flowId));
            for (const std::string &pointId : allowedIds<SubmitPoint>(call, flowId)) {
                SubmitPointInfo07 &point = flow.submitPoints.emplace_back();
                point.spId = pointId;
                // The point is looked up a second time by its id. Should that fail, the entry
                // stays in the list under the text of nameOfMissingPoint.
                point.spData = describeSubmitPoint(call, flowId, pointId);
            }
        }
        return SOAP_OK;
    });
}

int quillon__GetSubmitPointName(soap *context, std::string flowId, std::string submitPointId,
                                quillon__GetSubmitPointNameResponse &response)
{
    return authenticated(context, [&](RemoteCall &call) {
        response.submitPointData = {describeSubmitPoint(call, flowId, submitPointId)};
        return SOAP_OK;
    });
}

int quillon__GetCheckPoints(soap *context, std::string flowId, quillon__GetCheckPointsResponse &response)
{
    return authenticated(context, [&](RemoteCall &call) {
        response.checkPoints = allowedIds<Checkpoint>(call, flowId);
        return SOAP_OK;
    });
}

int quillon__GetCheckPoints07(soap *context, std::vector<std::string> flowIds, int withJobs,
                              quillon__GetCheckPoints07Response &response)
{
    return authenticated(context, [&](RemoteCall &call) -> int {
        if (repeatsTooOften(flowIds))
            return Refused;
        for (const std::string &flowId : flowIds) {
            CheckPoints07 &flow = response.checkPoints.emplace_back();
            flow.flowId = toWire(fromWire(flowId));
            // Any number but 0 asks for the jobs. With 0 each checkpoint is still scanned for its
            // count, so the flag saves the descriptions but not the scan.
            for (const std::string &pointId : allowedIds<Checkpoint>(call, flowId))
                flow.checkPoints.push_back(describeCheckpoint(call, flowId, pointId, withJobs != 0));
        }
        return SOAP_OK;
    });
}

int quillon__GetCheckPointName(soap *context, std::string flowId, std::string checkPointId, std::string &name)
{
    return authenticated(context, [&](RemoteCall &call) {
        // The checkpoint is asked directly, because describeCheckpoint would scan for jobs only to
        // give a name.
        const std::optional<Checkpoint> checkpoint = call.checkpoint(flowId, checkPointId);
        name = checkpoint ? toWire(checkpoint->getName()) : nameOfMissingPoint();
        return SOAP_OK;
    });
}

int quillon__GetCheckpointJobsCount(soap *context, std::string flowId, std::string checkPointId, int &jobs)
{
    return authenticated(context, [&](RemoteCall &call) {
        // The count comes from the same scan that GetCheckPoints07 uses, without describing the
        // jobs. For a missing checkpoint it is the default of CheckPointInfo07.
        jobs = describeCheckpoint(call, flowId, checkPointId, false).cpJobsCount;
        return SOAP_OK;
    });
}

} // namespace quillon
