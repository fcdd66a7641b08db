#pragma once

#include "designer/flows/flow_manager.h"

namespace Pictora {

// Import, export, duplicate, delete, lock, backup.
class FlowExchange : public QObject
{
public:
    FlowExchange(FlowManager &flows, OstrelConnection &connection, RequestCollector &requests, ServerOperationDialog &dialog);
    QFuture<void> importFlows(QStringList paths), exportFlows(QStringList ids, QString target), duplicateFlows(QStringList ids),
        deleteFlows(QStringList ids), lockFlows(QStringList ids), unlockFlows(QStringList ids), backupFlowsAfterVersionChange();
};

} // namespace Pictora
