#pragma once

#include "designer/canvas/flow_view.h"
#include "designer/canvas/shown_flows.h"
#include "designer/connection/request_collector.h"
#include "designer/flows/flow_store.h"

class ServerOperationDialog;

namespace Pictora {

struct QuillonPoint;

// All flows: states, start, stop.
class FlowManager : public QObject
{
public:
    FlowManager(FlowStore &store, OstrelConnection &connection, RequestCollector &requests, ServerOperationDialog &dialog,
                ShownFlows &shown);
    QFuture<bool> loadFlows(QStringList fromServer);
    QList<FlowView *> flows() const; // by id
    FlowView *flow(const QString &id) const;
    QString flowNameById(const QString &id) const, elementName(const QString &flowId, const QString &elementId) const,
        uniqueFlowName(const QString &) const;
    bool isAnyFlowRunning() const, isAnyFlowStopping() const; // by stored state
    QList<QuillonPoint> collectSubmitPoints() const;
    QFuture<void> startFlows(QStringList ids), stopFlows(QStringList ids, bool submitAfterwards), startProcessing(),
        stopProcessing(bool submit);
    QFuture<FlowView *> addFlow(std::shared_ptr<ZECore::Flow> flow); // new id from the server, submitted, saved, shown
    QFuture<bool> synchronizeFlow(QString id), renameFlow(QString id, QString name);
    void watchStates(const QStringList &ids); // polls until they settle
    void forget(const QString &id);           // the server has removed it
public slots:
    void showFlowElement(const QString &flowId, const QString &elementId);
signals:
    void flowsChanged();
    void pointsChanged(); // submit points or checkpoints: the users pane reloads
};

} // namespace Pictora
