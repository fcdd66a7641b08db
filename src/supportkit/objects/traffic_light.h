#pragma once

#include "corekit/flow/flow_object.h"

#include <QList>

// Connections that carry a result by its level, as scripts count them: 1 success, 2 warning, 3 error.
struct TrafficLight
{

    static bool carriesData(const ZECore::FlowObject &connection);

    // True when the connection carries logs, either alone or as a dataset of the data.
    static bool carriesLogs(const ZECore::FlowObject &connection);

    static QList<ZECore::FlowObject> connectionsForData(const QList<ZECore::FlowObject> &outgoing, int level);
    static QList<ZECore::FlowObject> connectionsForLogs(const QList<ZECore::FlowObject> &outgoing, int level);
};
