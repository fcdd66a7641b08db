#include "supportkit/objects/traffic_light.h"

#include "corekit/element/delivery.h"

using namespace Qt::StringLiterals;
using ZECore::FlowObject;

namespace {

const QString trafficType = u"TrafficType"_s;

template<class Carries>
QList<FlowObject> chosen(const QList<FlowObject> &outgoing, int level, Carries carries)
{
    QList<FlowObject> connections;
    for (const FlowObject &connection : outgoing)
        if (connection.hasField(trafficType) && carries(connection) && TrafficLight::allows(connection, level))
            connections.append(connection);
    return connections;
}

} // namespace

bool TrafficLight::allows(const FlowObject &connection, int level)
{
    return ZECore::takesLevel(connection, ZECore::ResultLevel(level - 1));
}

bool TrafficLight::carriesData(const FlowObject &connection)
{
    return connection.getFieldAsString(trafficType) != "Log"_L1;
}

bool TrafficLight::carriesLogs(const FlowObject &connection)
{
    return connection.hasField(trafficType) && connection.getFieldAsString(trafficType) != "Data"_L1;
}

// Where there are no lights, the first connection carries the data.
QList<FlowObject> TrafficLight::connectionsForData(const QList<FlowObject> &outgoing, int level)
{
    const bool hasLights = std::any_of(outgoing.begin(), outgoing.end(),
                                       [](const FlowObject &connection) { return connection.hasField(trafficType); });
    return hasLights ? chosen(outgoing, level, carriesData) : outgoing.first(qMin(outgoing.size(), 1));
}

QList<FlowObject> TrafficLight::connectionsForLogs(const QList<FlowObject> &outgoing, int level)
{
    return chosen(outgoing, level, carriesLogs);
}
