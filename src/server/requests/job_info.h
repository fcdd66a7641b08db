#pragma once

#include "corekit/flow/flow.h"
#include "corekit/log/log_message.h"
#include "corekit/requests/job_info_record.h"

#include <QDateTime>

class JobDBManager;
struct SettingsValues;

// Read-only answers about flows, jobs and the log.

struct FlowElementInfo
{
    QString name, folder;
    int incoming = 1; // connections that end here
};
QList<FlowElementInfo> getFlowElements(const ZECore::Flow &, const SettingsValues &); // "Problems" first

ZECore::JobInfoRecord getJobInfo(const QString &path, const QList<ZECore::JobInfoPair> &columns);

// Texts with variables, worked out for a job; an empty list when flow, element or job is missing.
QStringList getVariableValue(const QStringList &texts, const QString &flowId, const QString &elementId, const QString &property,
                             const QString &jobId, bool lastIsCondition);

struct ClientLogEntry
{
    int id = 0;
    QString time, module, serverName, flow, file, message, type;
};
// At most 10,000, the oldest; the next call goes on behind them.
QList<ClientLogEntry> getClientLog(const QDateTime &since, bool asXml, const QString &serverName);
QList<ClientLogEntry> getClientJobLog(const QString &jobId, const QString &serverName);

bool maySeeJob(const JobDBManager &submittedJobs, const QString &user, const QString &jobId);
