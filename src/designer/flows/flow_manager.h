#pragma once

#include "designer/canvas/flow_view.h"
#include "designer/canvas/shown_flows.h"
#include "designer/connection/request_collector.h"
#include "designer/flows/flow_store.h"

#include <map>

class QTimer;
class ServerOperationDialog;

namespace Pictora {

struct QuillonPoint // where remote users meet a flow
{
    QString flowId, elementId, flowName, elementName;
    bool isCheckpoint = false;
};

// All flows: their states, start and stop, and what is stored of them.
class FlowManager : public QObject
{
    Q_OBJECT

public:
    FlowManager(FlowStore &store, OstrelConnection &connection, RequestCollector &requests, ServerOperationDialog &dialog,
                ShownFlows &shown);
    ~FlowManager() override;

    QFuture<bool> loadFlows(QStringList fromServer);
    QList<FlowView *> flows() const; // by id
    FlowView *flow(const QString &id) const;
    QString flowNameById(const QString &id) const;
    QString elementName(const QString &flowId, const QString &elementId) const;
    QString uniqueFlowName(const QString &name, const QString &exceptId = {}) const; // as it is, or with a number
    bool isAnyFlowRunning() const;                                                   // by stored state, as below
    bool isAnyFlowStopping() const;
    QList<QuillonPoint> collectSubmitPoints() const;

    QFuture<void> startFlows(QStringList ids);
    QFuture<void> stopFlows(QStringList ids, bool submitAfterwards);
    QFuture<void> startProcessing();
    QFuture<void> stopProcessing(bool submit);
    static bool isProcessing();
    static void setProcessing(bool processing); // and starts or stops nothing

    QFuture<FlowView *> addFlow(std::shared_ptr<ZECore::Flow> flow); // new id from the server, submitted, saved, shown
    FlowView *takeOver(std::shared_ptr<ZECore::Flow> flow);          // one that the server has already
    QStringList unsavedFlows() const;                                // names: the disk does not take what was changed
    QFuture<bool> synchronizeFlow(QString id);
    QFuture<bool> renameFlow(QString id, QString name);
    void watchStates(const QStringList &ids); // polls until they settle
    QFuture<void> meetServerAgain();
    void forget(const QString &id); // the server has removed it

    void showFlows(const QStringList &ids);

public slots:
    void showFlowElement(const QString &flowId, const QString &elementId);

signals:
    void flowsChanged();
    void flowAdded(Pictora::FlowView *flow);
    void flowRemoved(const QString &id);
    void pointsChanged(); // submit points or checkpoints: the users pane reloads

private:
    FlowView &add(const StoredFlow &stored);
    QFuture<void> save(QPointer<FlowView> view, ZECore::FlowPtr flow, bool renewTimeStamp);
    void saveAgain();
    FlowView *giveUp(const ZECore::Flow &flow, const QString &title, const QString &why);
    QFuture<void> askStates();
    void watchAllStates();
    QFuture<void> agreeOnName(QString id, QString before);
    QFuture<void> submitWhenReady(QString id);

    FlowStore &m_store;
    OstrelConnection &m_connection;
    RequestCollector &m_requests;
    ServerOperationDialog &m_dialog;
    ShownFlows &m_shown;
    std::map<QString, std::unique_ptr<FlowView>> m_flows;
    QStringList m_unsettled, m_unsaved;
    QTimer *m_statePoll;
    bool m_isAsking = false;
};

} // namespace Pictora
