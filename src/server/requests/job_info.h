// Read-only answers for the designer about flows and jobs.
#pragma once

#include "corekit/flow/flow.h"
#include "corekit/requests/job_info_record.h"

struct SettingsValues;

// An element that holds jobs in a folder.
struct FlowElementInfo
{
    QString name;
    QString folder;

    // The number of connections that end here.
    int incoming = 1;
};

// The first is "Problems", the flow's folder for problem jobs.
QList<FlowElementInfo> getFlowElements(const ZECore::Flow &flow, const SettingsValues &settings);

// The row of the files pane for the job at this path, with the values of the custom columns.
ZECore::JobInfoRecord getJobInfo(const QString &path, const QList<ZECore::JobInfoPair> &columns);

// Evaluates texts with variables for a job. The list is empty when flow, element or job is missing.
QStringList getVariableValue(const QStringList &texts, const QString &flowId, const QString &elementId, const QString &property,
                             const QString &jobId, bool lastIsCondition);
