/*
 * Sets the next action and the hold of a job's ticket from the flow, and hands tickets to the
 * queue. sendOver() only writes the ticket. resumeWaiting() compares an earlier decision with the
 * flow as it is now, keeps, redirects or withdraws it, and ends in enqueue(), which looks at the
 * hold of a held job once more.
 */
#include "server/tools/next_hop.h"

#include "corekit/base/time_text.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/log/log_manager.h"
#include "env/xml_key.h"

using namespace Qt::StringLiterals;

using namespace ZECore;

IJT &sendOver(IJT &ticket, const Flow &flow, const FlowObject &connection, const QString &jobPath)
{
    const FlowObject destination = flow.getFlowObject(connection.destinationId());
    const QString type = destination.getType();
    ticket.setState(IJTState::Waiting);
    ticket.setCopiedForConnection(connection.getId());
    ticket.setRetryConnection({});
    ticket.setHiddenMark(u"No"_s);
    ticket.setNextAction(connection.sourceId(), destination.getId(), type,
                         destination.is(ElementType::Folder) ? u"Normal"_s : u"Low"_s);
    // Only after setNextAction(), so that the path goes into the new action and not into the one
    // before.
    IJTAction action = ticket.getActiveAction();
    action.setProperty(XMLKey::SOURCEFILENAME, jobPath);
    ticket.setActiveAction(action);
    ticket.setHold(!connection.acceptFile() || !destination.acceptFile());
    return ticket;
}

static void renewHold(IJT &waiting, const Flow &flow)
{
    const FlowObject connection = flow.getFlowObject(waiting.getCopiedForConnection());
    const FlowObject destination = flow.getFlowObject(waiting.getActiveAction().elementId());
    waiting.setHold(!connection.acceptFile() || !destination.acceptFile());
}

// The job arrives anew at the folder in which it lies. A result of an element waits in that folder too, but it has come from the
// element.
static void arriveAgain(IJT &waiting, const Flow &flow)
{
    const QString folderId = flow.findFolderObjectId(waiting.getActiveFileName());
    // Read before setNextAction() overwrites the source. The arrival stays unmarked only for a job
    // that came from this folder and has no siblings.
    const bool isResult = waiting.getActiveAction().sourceId() != folderId;
    waiting.setNextAction(folderId, folderId, IJTAction::arrivalType);
    if (!isResult && !waiting.hasSiblings())
        return;
    IJTAction action = waiting.getActiveAction();
    action.setProperty(XMLKey::INFO, removedConnectionInfo);
    waiting.setActiveAction(action);
}

FlowObject connectionBetween(const Flow &flow, const QString &sourceId, const QString &destinationId)
{
    const QList<FlowObject> connections = flow.getOutgoingConnections(sourceId);
    const auto found = std::ranges::find(connections, destinationId, &FlowObject::destinationId);
    return found == connections.end() ? FlowObject() : *found;
}

void resumeWaiting(IJTQueue &queue, IJT waiting, const Flow &flow)
{
    const IJTAction way = waiting.getActiveAction();
    FlowObject connection = flow.getFlowObject(waiting.getCopiedForConnection());
    // A connection that still exists but now starts at another element is of no use to a job from
    // the old one, so a connection between the same two ends is sought instead.
    if (connection.isNull() || connection.sourceId() != way.sourceId())
        connection = connectionBetween(flow, way.sourceId(), way.elementId());
    const FlowObject destination = flow.getFlowObject(connection.destinationId());
    if (connection.isNull()) {
        log_debug("Connection no longer starts here: "_L1 + waiting.getCopiedForConnection(), "resumeWaiting");
        arriveAgain(waiting, flow);
    } else if (destination.isNull()) {
        log_debug("Object has been removed: "_L1 + way.elementId(), "resumeWaiting");
        arriveAgain(waiting, flow);
    } else if (destination.getId() != way.elementId() || connection.getId() != waiting.getCopiedForConnection()) {
        // Example: the ticket names connection 7 from element 1 to 2. If 7 now leads to 3, the
        // destination differs; if 7 was replaced by 8 from 1 to 2, the connection differs. Either
        // way the job is sent over anew.
        sendOver(waiting, flow, connection, waiting.getActiveFileName());
    } else {
        renewHold(waiting, flow);
    }
    enqueue(queue, waiting);
}

void noteStayInFolder(const IJT &leaving)
{
    const auto [stamp, folder] = leaving.getTimeStamp();
    if (!stamp.isEmpty() && !folder.isEmpty())
        LogManager::instance().addFolderStatItem(folder, fromStampTime(stamp));
}

void enqueue(IJTQueue &queue, const IJT &committed)
{
    if (!committed.isHeld())
        return queue.addIJT(committed);
    // The job joins the held ones before the flow is read. The other way round, a hold lifted
    // between the two steps could be missed, and the job would stay held.
    queue.addHeldIJT(committed);
    // Its way may have been freed just now.
    const FlowPtr flow = IFlowManager::instance()->getFlow(committed.getFlowId());
    IJT now = committed;
    if (flow)
        renewHold(now, *flow);
    if (!now.isHeld())
        queue.releaseIJTs(now.getFlowId(), [&](const HeldJob &job) { return job.jobId == now.getJobId(); });
}
