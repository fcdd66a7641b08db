#pragma once

#include "corekit/flow/flow_object.h"

#include <QList>

// Connections that carry a result by its level, as scripts count them: 1 success, 2 warning, 3 error.
struct TrafficLight
{
    static bool allows(const ZECore::FlowObject &connection, int level); // true for a connection without lights
    static bool carriesData(const ZECore::FlowObject &connection);
    static bool carriesLogs(const ZECore::FlowObject &connection); // alone, or with data as a dataset
    static QList<ZECore::FlowObject> connectionsForData(const QList<ZECore::FlowObject> &outgoing, int level);
    static QList<ZECore::FlowObject> connectionsForLogs(const QList<ZECore::FlowObject> &outgoing, int level);
};
