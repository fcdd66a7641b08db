#pragma once

#include "corekit/requests/basic_request_collector.h"
#include "corekit/requests/job_info_record.h"
#include "designer/connection/ostrel_connection.h"

class ServerOperationDialog;

struct FlowText
{
    QString id;
    QString name;

    // As CDATAFixer encodes it.
    QString xml;
};

struct StartAnswer
{
    // True when the start request itself has succeeded.
    bool started = false;

    SubmitAnswer submitted;
};

// Work that takes the server longer: sent as a list of requests, then polled, with progress and Cancel in the dialog. A
// request that ended without an answer gives a cancelled future.
class RequestCollector : public ZECore::BasicRequestCollector
{
    Q_OBJECT

public:
    RequestCollector(OstrelConnection &connection, ServerOperationDialog &dialog);
    ~RequestCollector() override;

    // Sends one list of requests. Each flow has its own answer.
    QList<QFuture<StartAnswer>> startFlows(const QList<FlowText> &flows);

    QList<QFuture<SubmitAnswer>> importFlows(const QStringList &paths);
    QFuture<QList<ZECore::JobInfoRecord>> jobsInfo(const QStringList &jobPaths, const QList<ZECore::JobInfoPair> &customColumns);

    // Writes a message into the server's log.
    void saveMessage(const QString &text, const QStringList &arguments);

protected:
    bool sendRequestXml(const QString &xml, QString &answer) override;
    bool checkRequestsStatus(const QList<int> &ids, QString &answer) override;
    bool abortRequests(const QList<int> &ids, QString &answer) override;
    void showProgress() override;
    void showRequestProgress(const ZECore::BasicRequest &request, const QString &status, bool hide) override;
    void showProgressMessage(const QString &action, const QString &status, bool hide) override;
    void hideProgress() override;

private:
    OstrelConnection &m_connection;
    ServerOperationDialog &m_dialog;
};
