/*
 * Picks the outgoing connections that take a result of a given level, separately for data and for
 * logs. Both questions go through chosen, which keeps the order of the flow and differs only in
 * the test it is handed.
 */
#include "supportkit/objects/traffic_light.h"

#include "corekit/element/delivery.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

using ZECore::FlowObject;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace {

template<class Carries>
QList<FlowObject> chosen(const QList<FlowObject> &outgoing, int level, Carries carries)
{
    // Scripts count the levels from 1.
    const auto light = ZECore::ResultLevel(level - 1);
    QList<FlowObject> connections;
    for (const FlowObject &connection : outgoing)
        if (connection.hasField(XMLKey::TRAFFICTYPE) && carries(connection) && ZECore::takesLevel(connection, light))
            connections.append(connection);
    return connections;
}

} // namespace

bool TrafficLight::carriesData(const FlowObject &connection)
{
    return connection.getFieldAsString(XMLKey::TRAFFICTYPE) != XMLValues::LOG;
}

bool TrafficLight::carriesLogs(const FlowObject &connection)
{
    // A type that is neither LOG nor DATA passes this test and carriesData, so such a connection
    // is chosen for both.
    return connection.hasField(XMLKey::TRAFFICTYPE) && connection.getFieldAsString(XMLKey::TRAFFICTYPE) != XMLValues::DATA;
}

// Where there are no lights, the first connection carries the data.
QList<FlowObject> TrafficLight::connectionsForData(const QList<FlowObject> &outgoing, int level)
{
    // One connection with a traffic type is enough to switch the fallback off; connections without
    // a type then get nothing.
    const bool hasLights = std::any_of(outgoing.begin(), outgoing.end(),
                                       [](const FlowObject &connection) { return connection.hasField(XMLKey::TRAFFICTYPE); });
    // The qMin keeps first within an empty list.
    return hasLights ? chosen(outgoing, level, carriesData) : outgoing.first(qMin(outgoing.size(), 1));
}

QList<FlowObject> TrafficLight::connectionsForLogs(const QList<FlowObject> &outgoing, int level)
{
    return chosen(outgoing, level, carriesLogs);
}
