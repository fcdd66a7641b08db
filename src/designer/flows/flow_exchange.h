#pragma once

#include "designer/connection/request_collector.h"
#include "designer/flows/flow_activation.h"

namespace Pictora {

// Flows come and go: import, export, copies, removal, locks, and the backup after a change of version.
class FlowExchange : public QObject
{
    Q_OBJECT

public:
    FlowExchange(FlowManager &flows, FlowActivation &activation, OstrelConnection &connection, RequestCollector &requests,
                 ServerOperationDialog &dialog);

    QFuture<void> chooseAndImport();
    QFuture<void> importFlows(QStringList paths);
    QFuture<void> chooseAndExport(QStringList ids);
    QFuture<void> chooseAndExportAll();

    // The target is a file for one flow and a folder for several.
    QFuture<void> exportFlows(QStringList ids, QString target);

    QFuture<void> duplicateFlows(QStringList ids);

    // Asks the user first.
    QFuture<void> deleteFlows(QStringList ids);

    QFuture<void> lockFlows(QStringList ids);
    QFuture<void> unlockFlows(QStringList ids);

    // False when the user chooses to end the program instead.
    QFuture<bool> backupFlowsAfterVersionChange();

signals:
    void deletionBegins();

    // Groups that have become empty can be removed now.
    void flowsDeleted();

    // The next flow that is added replaces or copies this one. An empty id withdraws that.
    void successorComes(const QString &id);

private:
    struct Exported
    {
        bool isAnswered = false;

        // Empty unless the export failed.
        QString reason;
    };
    QFuture<Exported> exportOne(QString id, QString path);
    void explainSilence(const QString &title, const QStringList &leftIds) const;
    QFuture<void> renewAll(QString folder);
    QFuture<bool> renewOne(QString id, QString path);
    QFuture<bool> bringBack(QString id, QString path);
    QFuture<void> finishRenewal();
    QFuture<bool> removeFromServer(QString id);
    QFuture<void> moveRights(QString fromId, QString toId);

    FlowManager &m_flows;
    FlowActivation &m_activation;
    OstrelConnection &m_connection;
    RequestCollector &m_requests;
    ServerOperationDialog &m_dialog;
};

} // namespace Pictora
