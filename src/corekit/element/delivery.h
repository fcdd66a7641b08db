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

// How the work on a job went. The first three choose among the lights of traffic-light connections.
enum class ResultLevel {
    Success = 0,
    Warning = 1,
    Error = 2,
    // Nothing leaves the element; the job stays where it is and is tried again.
    Retry = 3,
};

// What an element has made of one job.
struct CustomPartData
{
    // The folder in which the element makes its results and logs.
    QString workFolder;
    // The job itself. It travels on at the level Error when there is no result.
    QString inputPath;
    FlowObject element;
    ResultLevel level = ResultLevel::Success;
    // The results, and the names under which they travel. A result without a name keeps its own. A name that is made from the
    // job's begins with the job's prefix, see JobStep::keepWholeName().
    QStringList dataPaths;
    QStringList dataNames;
    // Becomes a log file when there is none in logPaths.
    QByteArray logText;
    // The log files, and the names under which they travel.
    QStringList logPaths;
    QStringList logNames;
    // The log that "Data with log" connections attach to the data. When empty it is the first log file.
    QString logPath;
    // Entered in the history of every result, unless its type is empty.
    OccurrenceFullInfo occurrence;
};

// What a connection is called in the history of the jobs that go over it.
QString connectionKind(const FlowObject &connection);

// Where a result goes first. One that can't reach its destination goes home, to the folder where users see its job, and is moved
// on from there.
enum class FirstStop { Destination, Home };

// Sends a file over one connection. While that is on hold, the file goes home. The first file that is no log continues the job,
// every other one is a new job of the same family. With Take::Copy the file stays as well, as it must when it goes over a further
// connection or isn't the step's own.
IJT &addResult(JobStep &step, const FlowObject &connection, const QString &path, const QString &name, bool isLog = false,
               JobStep::Take take = JobStep::Take::Move, FirstStop firstStop = FirstStop::Destination);

// Sends the results over all connections that take them, as the last step of a run, and tells how the run ends. When a log can't
// be written or attached, nothing is sent and the job fails. While the job's share is away, nothing is sent and the job waits.
JobResult deliver(JobRun &run, const CustomPartData &data);

// Why a job fails for which there is no connection. What has failed says more than that nobody wants the job afterwards.
LogMessage describeRefusal(const ILogInterface &log, ResultLevel level);

// Whether a connection is for results of this level: the light of a traffic-light connection; others are for all.
bool takesLevel(const FlowObject &connection, ResultLevel level);

} // namespace ZECore
