#pragma once

#include "corekit/flow/flow.h"
#include "corekit/metadata/metadata_manager.h"
#include "designer/connection/soap_caller.h"

#include <QObject>
#include <QStringList>

struct SubmitAnswer
{
    // The flow as the server keeps it, and its remarks. The result is empty when it has none.
    QString outputFlowXml;
    QString resultXml;

    // Read from the first text where that takes nobody's time, since a large flow needs a second. Null when there is none.
    std::shared_ptr<ZECore::Flow> flow = nullptr;
};

// Texts with variables, to be evaluated for a sample job.
struct VariableQuery
{
    QStringList texts;
    QString jobPrefix;
    QString flowId;
    QString propertyName;
    QString elementId;
    bool lastIsCondition = false;
};

// The designer service of the server on this machine. Each call is a future, cancelled when the call failed; one call runs at
// a time, in the order of asking. The server's status alone is asked beside them: it tells a long call from a server that
// hangs. May be asked from any thread. Whoever polls asks only while no request is pending.
class OstrelConnection : public QObject
{
    Q_OBJECT

public:
    OstrelConnection();

    // Cancels the futures that are still open.
    ~OstrelConnection() override;

    bool isRequestPending() const;

    // Finished once no request is pending.
    QFuture<void> idle();

    // Ends the running calls at once.
    void abort();

    QFuture<QString> getServerStatus();
    QFuture<QString> getUIXml();
    QFuture<QString> getUniqueId();
    QFuture<QString> getServerSettings();
    QFuture<bool> submitSettings(QString xml);
    QFuture<bool> noteFlowsRenewed();
    QFuture<QString> getDatabase();
    QFuture<QString> getUserDatabase();
    QFuture<bool> cleanUpNow();
    QFuture<bool> shutdownServer();

    // The ids of all flows.
    QFuture<QStringList> getFlowList();

    QFuture<QStringList> getAllFlows();
    QFuture<QString> getFlowById(QString id);

    // One for each flow, in their order.
    QFuture<QStringList> getFlowVersions(QStringList ids);

    QFuture<QString> getFlowStatus(QString id);

    // One for each flow, in their order.
    QFuture<QStringList> getFlowsStatus(QStringList ids);

    QFuture<bool> startFlow(QString id);
    QFuture<bool> stopFlow(QString id);
    QFuture<bool> removeFlow(QString id);
    QFuture<bool> removeFlowWithoutFiles(QString id);
    QFuture<SubmitAnswer> submitFlow(ZECore::FlowPtr flow, bool validate);
    QFuture<SubmitAnswer> submitFlowName(ZECore::FlowPtr flow);

    // Gives an empty text on success, else the reason of the failure.
    QFuture<QString> exportFlow(QString id, QString path);

    QFuture<bool> scanFoldersNow(QString flowId);
    QFuture<bool> scanNow(QString flowId, QString elementId);
    QFuture<bool> checkAllFTPsNow(QString flowId);
    QFuture<bool> checkFTPNow(QString flowId, QString elementId);
    QFuture<bool> checkAllMailsNow(QString flowId);
    QFuture<bool> checkMailNow(QString flowId, QString elementId);
    QFuture<bool> clearLeaveOriginalsList(QString flowId, QString elementId);
    QFuture<bool> setHoldProperty(QString xml);

    QFuture<bool> isPropertyValid(ZECore::FlowPtr flow, QString objectId, QString tag, QString value);
    QFuture<bool> isConnectionPropertyValid(ZECore::FlowPtr flow, QString objectId, QString connectionId, QString tag,
                                            QString value);
    QFuture<QStringList> getPluginData(QString type, ZECore::FlowPtr flow, QString objectId, QString property, QString info);
    QFuture<QStringList> getConnectionData(QString type, ZECore::FlowPtr flow, QString objectId, QString connectionId,
                                           QString property, QString info);
    QFuture<QStringList> getVariableValue(VariableQuery query);
    QFuture<QString> searchForApplication(QString type);
    QFuture<bool> setApplicationPath(QString type, QString path);

    QFuture<QList<ZECore::JobDataset>> getJobDatasets(QString jobId);
    QFuture<bool> retryJob(QString path);
    QFuture<bool> retryJobs(QStringList paths);
    QFuture<QString> getProgressInfo();
    QFuture<QString> getDashboardData();
    QFuture<bool> retryDashboardItems(QStringList ids);
    QFuture<bool> resetStatistics();
    QFuture<bool> clearLogs();

    QFuture<QString> sendDesignerRequest(QString xml);
    QFuture<QString> checkRequestStatus(QList<int> ids);
    QFuture<QString> abortDesignerRequest(QList<int> ids);

private:
    template<class Result, class Operation, class... Arguments>
    QFuture<Result> ask(Patience patience, Operation operation, Arguments... arguments);

    SoapCaller m_caller;
    SoapCaller m_statusCaller;
};
