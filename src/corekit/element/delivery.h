#pragma once

#include "corekit/flow/flow_object.h"
#include "corekit/jobs/job_run.h"
#include "corekit/jobs/job_step.h"
#include "corekit/tickets/ijt.h"

#include <QByteArray>
#include <QString>
#include <QStringList>

namespace ZECore {

// The one way results leave an element: configurators, built-in tools, transfers and scripts
struct CustomPartData {
    QString workFolder, inputPath;
    FlowObject element;
    int level = 0;  // 0 success, 1 warning, 2 error, 3 leave the job where it is
    QStringList dataPaths, dataNames;
    QByteArray logText;  // becomes a log file when logPaths is empty
    QStringList logPaths, logNames;
    QString logPath;  // the log that travels with data
    OccurrenceFullInfo occurrence;  // entered in the history of every result
};
IJT &addResult(JobStep &, const FlowObject &connection, const QString &path, const QString &name, bool isLog = false);  // over one connection
bool addResults(JobStep &, const CustomPartData &);  // over all that take them; false: none does
JobResult deliver(JobRun &, const CustomPartData &);  // as last step of a run

} // namespace ZECore
