#include "corekit/jobs/next_hop.h"

#include "corekit/files/path_text.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <algorithm>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// False for a job that somebody has moved by hand since.
bool hasChosenConnection(const IJT &ticket)
{
    const QString decidedAt = ticket.getActiveAction().getProperty(XMLKey::SOURCEFILENAME);
    return ticket.isWaiting() && folderOf(decidedAt) == folderOf(ticket.getHomePath());
}

// Null when the way is gone. A connection that its user has drawn anew between the same elements takes over the jobs of the one
// before.
FlowObject chosenConnection(const IJT &ticket, const Flow &flow)
{
    const IJTAction way = ticket.getActiveAction();
    const QList<FlowObject> connections = flow.getOutgoingConnections(way.sourceId());
    auto found = std::ranges::find(connections, ticket.getCopiedForConnection(), &FlowObject::getId);
    if (found == connections.end())
        found = std::ranges::find(connections, way.elementId(), &FlowObject::destinationId);
    return found == connections.end() ? FlowObject() : *found;
}

// The action stays the same where it can: elements know by it what they have done already.
void goOnOver(IJT &ticket, const FlowObject &connection)
{
    const bool isSameWay = connection.getId() == ticket.getCopiedForConnection() &&
                           connection.destinationId() == ticket.getActiveAction().elementId();
    if (!isSameWay)
        return sendOver(ticket, connection);
    IJTAction action = ticket.getActiveAction();
    action.setProperty(XMLKey::SOURCEFILENAME, ticket.getHomePath());
    ticket.setActiveAction(action);
    ticket.setHold(isOnHold(connection));
}

void arriveAt(IJT &ticket, const Flow &flow, const QString &elementId, const QString &info = {})
{
    ticket.setFlowInfo(flow.getId(), flow.getFlowName());
    ticket.setNextAction(elementId, elementId, IJTAction::arrivalType);
    IJTAction action = ticket.getActiveAction();
    action.setProperty(XMLKey::INFO, info);
    ticket.setActiveAction(action);
}

// The element whose folder this is. Where several elements of a flow have one folder, a job that was sent to one of them arrives
// there, whichever has found it. Only a last folder has no use for it: what lies there is for the finder.
FlowObject reachedElement(const IJT &ticket, const Flow &flow, const FlowObject &finder)
{
    const FlowObject goal = flow.getFlowObject(ticket.getActiveAction().elementId());
    const bool wasSentThere = ticket.getFlowId() == flow.getId() && ticket.getState() == IJTState::New &&
                              goal.is(ElementType::Folder) && goal.getFolderPath() == finder.getFolderPath();
    return wasSentThere && !goal.isEndFolder() ? goal : finder;
}

// The history names the element that has made the job, if that was sent nowhere yet.
QString lastReachedElement(const IJT &ticket)
{
    const QList<OccurrenceFullInfo> history = ticket.getOccurrences();
    const QString reached = ticket.getActiveAction().elementId();
    return reached.isEmpty() && !history.isEmpty() ? history.last().elementId : reached;
}

// Sends the job over the connection that it has chosen. Where that is gone, the job arrives once more in the folder in which it
// lies. At a checkpoint it waits until people choose another one.
IJT withChosenConnection(IJT ticket, const Flow &flow, const FlowObject &finder)
{
    const bool isOwn = ticket.getFlowId() == flow.getId();
    if (const FlowObject connection = isOwn ? chosenConnection(ticket, flow) : FlowObject(); !connection.isNull()) {
        goOnOver(ticket, connection);
        return ticket;
    }
    const FlowObject holder = flow.getFlowObject(flow.findFolderObjectId(ticket.getHomePath()));
    if (holder.is(ElementType::Checkpoint))
        return {};
    const bool isResult = isOwn && ticket.getActiveAction().sourceId() != holder.getId();
    arriveAt(ticket, flow, finder.isNull() ? holder.getId() : finder.getId(),
             isResult || ticket.hasSiblings() ? removedConnectionInfo : QString());
    return ticket;
}

} // namespace

IJT withNextAction(IJT ticket, const Flow &flow, const FlowObject &finder)
{
    if (ticket.hasLeftFlow() && finder.isNull())
        return {};
    if (hasChosenConnection(ticket))
        return withChosenConnection(ticket, flow, finder);
    if (!finder.isNull()) {
        const FlowObject reached = reachedElement(ticket, flow, finder);
        // What no connection takes on from the problem folder stays a problem job, so the arrival has to know.
        arriveAt(ticket, flow, reached.getId(), reached.is(ElementType::ProblemFilesFolder) ? reached.getType() : QString());
        return ticket;
    }
    const bool isReportedByFolder = !flow.findFolderObjectId(ticket.getHomePath()).isEmpty() && !ticket.isTakenIn();
    if (isReportedByFolder || ticket.getState() != IJTState::New)
        return {};
    arriveAt(ticket, flow, lastReachedElement(ticket));
    return ticket;
}

void sendOver(IJT &ticket, const FlowObject &connection)
{
    const FlowPtr flow = connection.getFlow();
    const FlowObject destination = flow->getFlowObject(connection.destinationId());
    ticket.setFlowInfo(flow->getId(), flow->getFlowName());
    ticket.setState(IJTState::Waiting);
    ticket.setProblem({});
    ticket.setCopiedForConnection(connection.getId());
    ticket.setHiddenMark(XMLValues::NO);
    ticket.setNextAction(connection.sourceId(), destination.getId(), destination.getType());
    ticket.setHold(isOnHold(connection));
}

bool isOnHold(const FlowObject &connection)
{
    return !connection.acceptFile() || !connection.getFlow()->getFlowObject(connection.destinationId()).acceptFile();
}

qsizetype lapsOf(const IJT &ticket)
{
    const QList<OccurrenceFullInfo> history = ticket.getOccurrences();
    // A retry only puts the job back where it failed. Over the problem folder, a failure leads on to an element.
    const bool isRetried =
        !history.isEmpty() && history.last().type == XMLKey::OCCURRENCEFAILED && history.last().outElement.isEmpty();
    if (isRetried)
        return 0;
    const auto isLastHop = [&](const OccurrenceFullInfo &hop) {
        const OccurrenceFullInfo &last = history.last();
        return hop.flow == last.flow && hop.elementId == last.elementId && hop.outElement == last.outElement &&
               hop.type == last.type;
    };
    return std::ranges::count_if(history, isLastHop);
}

} // namespace ZECore
