#pragma once

#include "designer/connection/request_collector.h"
#include "designer/flows/flow_manager.h"

namespace Pictora {

// Flows come and go: import, export, copies, removal and locks.
class FlowExchange : public QObject
{
    Q_OBJECT

public:
    FlowExchange(FlowManager &flows, OstrelConnection &connection, RequestCollector &requests, ServerOperationDialog &dialog);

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

    struct Exported
    {
        bool isAnswered = false;

        // Empty unless the export failed.
        QString reason;

        // How the package differs from the flow as it is shown here.
        QString remark;
    };
    // Hands over what was edited here first, then lets the server write the package.
    QFuture<Exported> exportOne(QString id, QString path);

signals:
    void deletionBegins();

    // Groups that have become empty can be removed now.
    void flowsDeleted();

private:
    QFuture<void> exportInto(QString folder, QStringList ids);
    void explainSilence(const QString &title, const QStringList &leftIds) const;
    QFuture<void> whenLockable(QString id);

    FlowManager &m_flows;
    OstrelConnection &m_connection;
    RequestCollector &m_requests;
    ServerOperationDialog &m_dialog;
};

} // namespace Pictora
