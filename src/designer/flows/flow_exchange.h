#pragma once

#include "designer/flows/flow_manager.h"

namespace Pictora {

// Flows come and go: import, export, copies, removal, locks, and the backup after a change of version.
class FlowExchange : public QObject
{
    Q_OBJECT

public:
    FlowExchange(FlowManager &flows, OstrelConnection &connection, RequestCollector &requests, ServerOperationDialog &dialog);

    QFuture<void> chooseAndImport();
    QFuture<void> importFlows(QStringList paths);
    QFuture<void> chooseAndExport(QStringList ids);
    QFuture<void> exportFlows(QStringList ids, QString target); // a file for one flow, a folder for several
    QFuture<void> duplicateFlows(QStringList ids);
    QFuture<void> deleteFlows(QStringList ids); // asks first
    QFuture<void> lockFlows(QStringList ids);
    QFuture<void> unlockFlows(QStringList ids);
    QFuture<bool> backupFlowsAfterVersionChange(); // false: the user would rather end the program

signals:
    void deletionBegins();
    void flowsDeleted();                    // groups that ended up empty go, too
    void successorComes(const QString &id); // the next flow that is added comes back as this one, or is its copy; empty: none

private:
    struct Exported
    {
        bool isAnswered = false;
        QString reason; // when it failed
    };
    QFuture<Exported> exportOne(QString id, QString path);
    void explainSilence(const QString &title, const QStringList &leftIds) const;
    QFuture<bool> renewOne(QString id, QString path);
    QFuture<void> moveRights(QString fromId, QString toId);

    FlowManager &m_flows;
    OstrelConnection &m_connection;
    RequestCollector &m_requests;
    ServerOperationDialog &m_dialog;
};

} // namespace Pictora
