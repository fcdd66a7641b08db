#pragma once

#include "designer/flows/flow_activation.h"
#include "designer/flows/flow_exchange.h"

namespace Pictora {

// After a change of version, exports all flows into a backup folder, and replaces each by its own import where that loses no job.
// What is left to do is remembered, so that a designer that was killed in the middle goes on with it at its next start.
class FlowRenewal : public QObject
{
    Q_OBJECT

public:
    FlowRenewal(FlowManager &flows, FlowExchange &exchange, FlowActivation &activation, OstrelConnection &connection,
                ServerOperationDialog &dialog);

    // Does nothing unless the version has changed. False when the user chooses to end the program instead.
    QFuture<bool> backupFlowsAfterVersionChange();

private:
    // Only those flows whose version here may replace the server's are renewed.
    QFuture<void> renewAll(QString folder, QStringList settled);
    QFuture<bool> exportOne(QString id, QString path);
    QFuture<bool> replaceOne(QString id, QString path);
    QFuture<bool> bringBack(QString id, QString path);
    QFuture<void> finishRenewal();
    QFuture<bool> removeFromServer(QString id);
    QFuture<void> moveRights(QString fromId, QString toId);

    FlowManager &m_flows;
    FlowExchange &m_exchange;
    FlowActivation &m_activation;
    OstrelConnection &m_connection;
    ServerOperationDialog &m_dialog;
};

} // namespace Pictora
