/*
 * Decides from the fields, types and distance of elements whether a connection may be drawn or one
 * of its ends moved, without changing the flow. The public methods look up the objects and refuse
 * missing ones, then canEnter judges the pair and says whether a folder is needed between them.
 * How many connections may leave an element is a separate question, answered by
 * acceptsOutgoingConnection.
 */
#include "designer/canvas/connection_rules.h"

#include "designer/elements/new_objects.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QLineF>

using ZECore::Flow;
using ZECore::FlowObject;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

namespace {

// Shortest distance between the places of two elements that leaves room for a folder.
constexpr double roomForFolder = 64;

bool isField(const FlowObject &element, const QString &field, const QString &value)
{
    return element.getFieldAsString(field).compare(value, Qt::CaseInsensitive) == 0;
}

QPointF placeOf(const FlowObject &element)
{
    return {element.getFieldAsDouble(XMLKey::XPOS), element.getFieldAsDouble(XMLKey::YPOS)};
}

bool areConnected(const Flow &flow, const QString &one, const QString &other)
{
    // Looks in both directions, so a connection back to the source is refused as well as a second
    // one beside the first.
    const auto leadsTo = [&](const QString &from, const QString &to) {
        const QList<FlowObject> leaving = flow.getOutgoingConnections(from);
        return std::any_of(leaving.begin(), leaving.end(),
                           [&](const FlowObject &connection) { return connection.destinationId() == to; });
    };
    return leadsTo(one, other) || leadsTo(other, one);
}

// An application works between two folders of its own.
bool servesApplication(const Flow &flow, const FlowObject &folder)
{
    const QList<FlowObject> leaving = flow.getOutgoingConnections(folder.getId());
    return std::any_of(leaving.begin(), leaving.end(), [&](const FlowObject &connection) {
        return connection.is(ZECore::ElementType::NoOp) ||
               flow.getFlowObject(connection.destinationId()).is(ZECore::ElementType::Application);
    });
}

Allowed canEnter(const Flow &flow, const FlowObject &source, const FlowObject &target, int otherConnections)
{
    // These refusals hold at any distance and come before the question of a folder.
    if (isField(target, XMLKey::INCOMINGCONNECTIONS, XMLValues::NO) ||
        isField(target, XMLKey::CATEGORY, XMLValues::CATEGORY_PRODUCER) ||
        isField(source, XMLKey::CATEGORY, XMLValues::CATEGORY_CONSUMER) || areConnected(flow, source.getId(), target.getId()))
        return Allowed::No;
    // otherConnections counts what leaves the source beside the connection in question. A source
    // that leads to an application may lead nowhere else.
    if (target.is(ZECore::ElementType::Application) && otherConnections)
        return Allowed::No;
    if (source.is(ZECore::ElementType::Folder) || target.is(ZECore::ElementType::Folder))
        return Allowed::Yes;
    // Two elements that are no folders need one in between. Closer than 64 they are refused, since
    // it would not fit.
    return QLineF(placeOf(source), placeOf(target)).length() >= roomForFolder ? Allowed::WithFolder : Allowed::No;
}

} // namespace

bool ConnectionRules::acceptsOutgoingConnection(const Flow &flow, const QString &from)
{
    const FlowObject source = flow.getFlowObject(from);
    if (source.isNull() || isField(source, XMLKey::CATEGORY, XMLValues::CATEGORY_CONSUMER))
        return false;
    if (source.is(ZECore::ElementType::Folder))
        return !servesApplication(flow, source);
    // An element without the field for the connection type has no limit here.
    if (!source.hasField(XMLKey::CONNECTIONTYPE) || isField(source, XMLKey::OUTGOINGCONNECTIONS, XMLValues::UNLIMITED))
        return true;
    // ONE and YES both stand for a single connection. Any other value that gets this far refuses.
    const bool takesOne = isField(source, XMLKey::OUTGOINGCONNECTIONS, XMLValues::ONE) ||
                          isField(source, XMLKey::OUTGOINGCONNECTIONS, XMLValues::YES);
    return takesOne && flow.getOutgoingConnections(from).isEmpty();
}

Allowed ConnectionRules::canConnect(const Flow &flow, const QString &from, const QString &to)
{
    const FlowObject source = flow.getFlowObject(from);
    const FlowObject target = flow.getFlowObject(to);
    if (source.isNull() || target.isNull() || from == to)
        return Allowed::No;
    // Does not ask whether the source has a connection left to give; that takes
    // acceptsOutgoingConnection.
    return canEnter(flow, source, target, int(flow.getOutgoingConnections(from).size()));
}

Allowed ConnectionRules::canRelocate(const Flow &flow, const QString &connection, bool destinationEnd, const QString &to,
                                     bool copies)
{
    const FlowObject moved = flow.getFlowObject(connection);
    const FlowObject target = flow.getFlowObject(to);
    const QString sourceId = moved.sourceId();
    const QString destinationId = moved.destinationId();
    // Refuses both present ends: one would change nothing, the other would make a loop.
    if (target.isNull() || to == sourceId || to == destinationId)
        return Allowed::No;
    const FlowObject source = flow.getFlowObject(sourceId);
    const FlowObject destination = flow.getFlowObject(destinationId);
    // Many elements send their jobs over one connection only, and nothing would ever come over a second one.
    if (destinationEnd && copies && !acceptsOutgoingConnection(flow, sourceId))
        return Allowed::No;
    // A moved connection does not count against itself. If it is the only one of its source, 1 - 1
    // = 0 lets it go to an application, while a copy makes 1 - 0 = 1 and is refused.
    if (destinationEnd)
        return canEnter(flow, source, target, int(flow.getOutgoingConnections(sourceId).size()) - (copies ? 0 : 1));
    const bool isOfSameKind = target.getType() == source.getType() &&
                              target.getFieldAsString(XMLKey::SCRIPTPACKAGE) == source.getFieldAsString(XMLKey::SCRIPTPACKAGE);
    if (!isOfSameKind || !acceptsOutgoingConnection(flow, to))
        return Allowed::No;
    // The connection still belongs to its old source, so it is not in this count and nothing is
    // subtracted.
    return canEnter(flow, target, destination, int(flow.getOutgoingConnections(to).size()));
}

} // namespace Pictora
