#pragma once

#include "designer/flows/flow_manager.h"

#include <QSet>

class OstrelConnection;
class QTimer;
class RequestCollector;
class ServerOperationDialog;

namespace Pictora {

// Stands above the names of the flows for which no answer has come. It may be lost while the server goes on working.
QString silenceText();

// Starts and stops flows on the server, and follows their states until they have settled.
class FlowActivation : public QObject
{
    Q_OBJECT

public:
    FlowActivation(FlowManager &flows, OstrelConnection &connection, RequestCollector &requests, ServerOperationDialog &dialog);

    QFuture<void> startFlows(QStringList ids);

    // With `submitAfterwards`, the user is told that the caller is going to submit what was changed here.
    QFuture<void> stopFlows(QStringList ids, bool submitAfterwards);

    // These two go by the last known states and do not ask the server.
    bool isAnyFlowRunning() const;
    bool isAnyFlowStopping() const;

    // Asks the server too: flows may have started since the last poll, and right after the start no state is known yet.
    QFuture<bool> isAnyFlowActiveNow();

    // Starts the flows that stopProcessing() has stopped.
    QFuture<void> startProcessing();
    QFuture<void> stopProcessing(bool submit);
    static bool isProcessing();

    // Only records and announces the state. It starts and stops nothing.
    void setProcessing(bool processing);

signals:
    // Processing as a whole was started or stopped.
    void processingChanged();

private:
    void watchStates(const QStringList &ids);
    QFuture<void> askStates();
    QFuture<void> showStates(QStringList ids);
    QFuture<void> waitUntilStarted(QString id);

    FlowManager &m_flows;
    OstrelConnection &m_connection;
    RequestCollector &m_requests;
    ServerOperationDialog &m_dialog;

    // The ids of the flows whose states are polled.
    QSet<QString> m_unsettled;

    // Our versions of flows that ran without our changes when stopProcessing() stopped them. Unless we change them further, they
    // start again as they ran.
    QList<ZECore::FlowPtr> m_unfinished;

    QTimer *m_statePoll;
    bool m_isAsking = false;
};

} // namespace Pictora
