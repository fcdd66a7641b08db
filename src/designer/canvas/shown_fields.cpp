/*
 * Works out which fields of a flow object have no effect as it is connected now. hiddenFields
 * picks the rule by element type: a folder is judged by the connections that enter and leave it, a
 * traffic light by its outcomes and the type it carries. Nothing is cached, so an answer is out of
 * date once the connections or the traffic type change.
 */
#include "designer/canvas/shown_fields.h"

#include "corekit/flow/flow.h"
#include "designer/canvas/traffic_lights.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

using ZECore::Flow;
using ZECore::FlowObject;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

namespace {

// What counts for a folder depends on what comes in and what goes out.
QStringList hiddenInFolder(const Flow &flow, const FlowObject &folder)
{
    static const QStringList forEntrances{XMLKey::LEAVEORIGINALS, XMLKey::SCANEVERY, XMLKey::TIMEOFDAYWINDOW,
                                          XMLKey::DAYOFWEEKWINDOW, XMLKey::DAYOFMONTHWINDOW};
    static const QStringList forPassages{XMLKey::ATTACHHIERARCHYINFO, XMLKey::ATTACHEMAILADDRESSES,
                                         XMLKey::ATTACHEMAILBODYTEXT, XMLKey::JOBSTATE,
                                         XMLKey::SETJOBPRIORITY,      XMLKey::MINISTAT};
    const QList<FlowObject> leaving = flow.getOutgoingConnections(folder.getId());
    // A NoOp connection counts as feeding an application whatever its destination; for other
    // connections the element at the far end decides.
    const auto feedsApplication = [&flow](const FlowObject &connection) {
        return connection.is(ZECore::ElementType::NoOp) ||
               flow.getFlowObject(connection.destinationId()).is(ZECore::ElementType::Application);
    };
    QStringList hidden;
    if (!flow.getIncomingConnections(folder.getId()).isEmpty())
        hidden << forEntrances;
    if (!leaving.isEmpty())
        hidden << XMLKey::STRIPUNIKNAME;
    // Without outgoing connections both all_of and none_of are true, so the passage fields go here
    // and SKIPTHESEFOLDERS goes below. With one application and one other destination both tests
    // fail and all of these fields stay.
    if (std::ranges::all_of(leaving, feedsApplication))
        hidden << forPassages;
    if (std::ranges::none_of(leaving, feedsApplication))
        hidden << XMLKey::SKIPTHESEFOLDERS;
    return hidden;
}

// What counts for a traffic light depends on what it carries.
QStringList hiddenInTrafficLight(const FlowObject &connection)
{
    const TrafficLights lights(connection);
    QStringList hidden;
    // The type is a real choice only when some light offers data and some light, perhaps another,
    // offers log.
    if (!lights.offersTraffic(XMLValues::DATA) || !lights.offersTraffic(XMLValues::LOG))
        hidden << XMLKey::TRAFFICTYPE;
    for (const QString &outcome : TrafficLights::outcomes) {
        const QString types = connection.getField(outcome).getProperty(XMLKey::AVAILABLEFOR);
        // The whole text must match: an outcome available for "Data" is hidden while the type is
        // "Log". An empty text suits every type.
        if (!types.isEmpty() && types != connection.getFieldAsString(XMLKey::TRAFFICTYPE))
            hidden << outcome;
    }
    return hidden;
}

} // namespace

QStringList hiddenFields(const FlowObject &object)
{
    const ZECore::FlowPtr flow = object.getFlow();
    // A folder without a flow hides nothing, as its connections cannot be looked up.
    if (flow && object.is(ZECore::ElementType::Folder))
        return hiddenInFolder(*flow, object);
    if (object.is(ZECore::ElementType::TrafficLight))
        return hiddenInTrafficLight(object);
    return {};
}

} // namespace Pictora
