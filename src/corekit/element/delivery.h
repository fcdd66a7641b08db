#pragma once

#include "corekit/flow/flow_object.h"
#include "corekit/jobs/job_run.h"
#include "corekit/jobs/job_step.h"
#include "corekit/tickets/ijt.h"

#include <QByteArray>
#include <QString>
#include <QStringList>

namespace ZECore {

// The one way in which results leave an element: configurators, built-in tools, transfers and scripts.

struct CustomPartData
{
    QString workFolder, inputPath;
    FlowObject element;
    int level = 0; // 0 success, 1 warning, 2 error, 3 leave the job where it is
    QStringList dataPaths, dataNames;
    QByteArray logText; // becomes a log file when logPaths is empty
    QStringList logPaths, logNames;
    QString logPath;               // the log that travels with data; the first of logPaths when empty
    OccurrenceFullInfo occurrence; // entered in the history of every result
};

// Sends a file over one connection: into the folder behind it or, while the connection is on hold, to where the job stands now.
// The first file that is no log continues the job, every other one is a new job of the same family. With Take::Copy the file
// stays as well, as it must when it goes over a further connection or isn't the step's own.
IJT &addResult(JobStep &, const FlowObject &connection, const QString &path, const QString &name, bool isLog = false,
               JobStep::Take = JobStep::Take::Move);

// Sends results over all connections that take them. False: none takes the data.
bool addResults(JobStep &, const CustomPartData &);

JobResult deliver(JobRun &, const CustomPartData &); // as last step of a run

// Whether a connection is for results of this level: the light of a traffic-light connection; others are for all.
bool takesLevel(const FlowObject &connection, int level);

} // namespace ZECore
