#include "corekit/element/delivery.h"

#include "corekit/element/held_job.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/leftovers.h"
#include "corekit/files/path_text.h"
#include "corekit/flow/flow.h"
#include "corekit/jobs/next_hop.h"
#include "corekit/log/log_interface.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/text/name_text.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

using namespace Qt::StringLiterals;

namespace ZECore {

// Over one connection

QString connectionKind(const FlowObject &connection)
{
    if (!connection.is(ElementType::TrafficLight))
        return connection.getType();
    const QString traffic = connection.getFieldAsString(XMLKey::TRAFFICTYPE);
    if (traffic == XMLValues::DATA)
        return XMLKey::TRAFFICDATA;
    if (traffic == XMLValues::LOG)
        return XMLKey::TRAFFICLOG;
    return traffic == XMLValues::DATAWITHLOG ? XMLKey::TRAFFICDATAWITHLOG : QString();
}

namespace {

// Notes in the element's entry of the job's history where the file went. The entry is added if the element has made none: one
// that says so already is of an earlier lap in a ring, and laps are counted.
void noteDestination(IJT &ticket, const FlowObject &element, const FlowObject &connection, const FlowObject &destination)
{
    OccurrenceFullInfo entry = ticket.takeLastOccurrence();
    if (entry.elementId != element.getId() || !entry.outElement.isEmpty()) {
        if (!entry.type.isEmpty())
            ticket.addOccurrence(entry);
        entry = {.type = XMLKey::OCCURRENCEPROCESSED,
                 .module = element.getType(),
                 .flow = ticket.getFlowName(),
                 .element = element.getName(),
                 .elementId = element.getId()};
    }
    entry.outElement = destination.getName();
    entry.connectionType = connectionKind(connection);
    ticket.addOccurrence(entry);
}

// The first file that is no log continues the job.
IJT &place(JobStep &step, const QString &path, const QString &folder, const QString &name, const FlowObject &reached, bool isLog,
           JobStep::Take take)
{
    if (isLog || step.jobGoesOn())
        return step.putNewJob(path, folder, name, reached, take);
    IJT &ticket = step.putJob(path, folder, name, reached, take);
    // One that waits in its place does so since it came there.
    const QString present = step.ticket().getActiveFileName();
    if (path == present && ticket.getActiveFileName() == present)
        ticket.keepHomeOf(step.ticket());
    return ticket;
}

// Archive hierarchies, recycle bins and tools have work to do on a job that comes to them.
bool onlyKeepsJobs(const FlowObject &destination)
{
    return destination.is(ElementType::Folder) || destination.is(ElementType::Checkpoint);
}

} // namespace

IJT &addResult(JobStep &step, const FlowObject &connection, const QString &path, const QString &name, bool isLog,
               JobStep::Take take, FirstStop firstStop)
{
    const FlowPtr flow = connection.getFlow();
    const FlowObject destination = flow->getFlowObject(connection.destinationId());
    const bool waits = firstStop == FirstStop::Home || isOnHold(connection) || !onlyKeepsJobs(destination);
    const QString folder = waits ? folderOf(step.ticket().getHomePath()) : destination.getFolderPath();
    IJT &ticket = place(step, path, folder, name, waits ? FlowObject() : destination, isLog, take);
    sendOver(ticket, connection);
    if (!waits)
        ticket.setState(IJTState::New);
    noteDestination(ticket, flow->getFlowObject(connection.sourceId()), connection, destination);
    return ticket;
}

// Over all that take them

static QString lightOf(ResultLevel level)
{
    if (level == ResultLevel::Success)
        return XMLKey::SUCCESS;
    return level == ResultLevel::Warning ? XMLKey::WARNING : XMLKey::ERROR_;
}

bool takesLevel(const FlowObject &connection, ResultLevel level)
{
    if (!connection.is(ElementType::TrafficLight))
        return true;
    const FlowObjectField light = connection.getField(lightOf(level));
    const QString onlyFor = light.getProperty(XMLKey::AVAILABLEFOR);
    return light.getValue() == XMLValues::YES &&
           (onlyFor.isEmpty() || onlyFor == connection.getFieldAsString(XMLKey::TRAFFICTYPE));
}

namespace {

struct Result
{
    QString path;
    QString name;
};

QList<Result> filesOf(const QStringList &paths, const QStringList &names)
{
    QList<Result> files;
    for (qsizetype i = 0; i < paths.size(); ++i) {
        // What only can't be seen now is a result, too, and so is a link that leads nowhere.
        if (presenceOfDrop(paths[i]) != Presence::Gone)
            files.append({paths[i], names.value(i)});
    }
    return files;
}

// Adds the results and logs of one element to a job step.
class Results
{
public:
    Results(JobStep &step, const CustomPartData &data, FirstStop firstStop)
        : m_step(step), m_firstStop(firstStop), m_occurrence(data.occurrence), m_level(data.level),
          m_files(filesOf(data.dataPaths, data.dataNames)), m_logs(filesOf(data.logPaths, data.logNames))
    {
        if (m_files.isEmpty()) {
            m_level = ResultLevel::Error;
            m_files = filesOf({data.inputPath}, {});
        }
        if (m_logs.isEmpty() && !data.logText.isEmpty())
            writeLogFile(data);
        m_attached = data.logPath;
        if (m_attached.isEmpty() && !m_logs.isEmpty())
            m_attached = m_logs.first().path;
    }

    // False when no connection takes the data.
    bool send(const QList<FlowObject> &connections)
    {
        bool dataTaken = false;
        for (const FlowObject &connection : connections) {
            const bool isLight = connection.is(ElementType::TrafficLight);
            if (!takesLevel(connection, m_level))
                continue;
            const QString traffic = isLight ? connection.getFieldAsString(XMLKey::TRAFFICTYPE) : XMLValues::DATA;
            if (traffic == XMLValues::LOG) {
                sendAll(connection, m_logs, true);
                continue;
            }
            // Only lights send one result over several connections.
            if (!isLight && dataTaken)
                continue;
            const QString dataset =
                traffic == XMLValues::DATAWITHLOG ? connection.getFieldAsString(XMLKey::DATASETNAME) : QString();
            sendAll(connection, m_files, false, dataset);
            dataTaken = true;
        }
        return dataTaken;
    }

    // The name of a log that could not be written or attached. Empty when there is none.
    const QString &lostLog() const { return m_lostLog; }

private:
    void writeLogFile(const CustomPartData &data)
    {
        const QLatin1StringView suffix = data.logText.startsWith('<') ? ".xml"_L1 : ".log"_L1;
        const QString name = sanitizeNameKeepTail(QFileInfo(data.inputPath).completeBaseName() + suffix);
        QFile file(FileHandler::getTempFilePath(name, data.workFolder));
        if (file.open(QIODevice::WriteOnly) && file.write(data.logText) == data.logText.size() && file.flush())
            m_logs = {{file.fileName(), name}};
        else
            m_lostLog = name;
    }

    void sendAll(const FlowObject &connection, const QList<Result> &results, bool isLog, const QString &dataset = {})
    {
        for (const Result &result : results) {
            const auto take = m_sent.contains(result.path) ? JobStep::Take::Copy : JobStep::Take::Move;
            m_sent.append(result.path);
            IJT &ticket = addResult(m_step, connection, result.path, result.name, isLog, take, m_firstStop);
            const bool isNamedAfterJob = !JobName::getPrefix(result.name).isEmpty();
            // "Ads.xml" tells of the folder "Ads.1230", and replaces the one that told of "Ads.1229".
            if (!isLog && isNamedAfterJob)
                m_step.keepWholeName(ticket);
            addOccurrence(ticket);
            if (!dataset.isEmpty() && QFileInfo::exists(m_attached))
                attach(ticket, dataset);
        }
    }

    void addOccurrence(IJT &ticket) const
    {
        if (m_occurrence.type.isEmpty())
            return;
        const OccurrenceFullInfo way = ticket.takeLastOccurrence();
        OccurrenceFullInfo entry = m_occurrence;
        entry.outElement = way.outElement;
        entry.connectionType = way.connectionType;
        ticket.addOccurrence(entry);
    }

    void attach(IJT &ticket, const QString &dataset)
    {
        const QString suffix = QFileInfo(m_attached).suffix().toUpper();
        const QString model = suffix == "XML"_L1 || suffix == "XMP"_L1 || suffix == "JDF"_L1 ? suffix : u"Opaque"_s;
        if (!MetadataManager::instance().createDataset(ticket, dataset, model, m_attached))
            m_lostLog = dataset;
    }

    JobStep &m_step;
    const FirstStop m_firstStop;
    const OccurrenceFullInfo m_occurrence;
    ResultLevel m_level;
    QList<Result> m_files;
    QList<Result> m_logs;
    QString m_attached;
    QStringList m_sent;
    QString m_lostLog;
};

QList<FlowObject> connectionsOf(const FlowObject &element)
{
    const FlowPtr flow = element.getFlow();
    return flow ? flow->getOutgoingConnections(element.getId()) : QList<FlowObject>();
}

// An element that needs no outgoing connection, such as one that sends jobs away, may end a job that has no error.
bool mayEndHere(const FlowObject &element, ResultLevel level)
{
    return level < ResultLevel::Error &&
           element.getField(XMLKey::OUTGOINGCONNECTIONS).getProperty(XMLKey::REQUIREATLEASTONE) != XMLValues::YES;
}

void logMoves(ILogInterface &log, const QList<IJT> &tickets)
{
    for (const IJT &ticket : tickets) {
        const QFileInfo file(ticket.getActiveFileName());
        if (ticket.getState() == IJTState::New)
            log.log({.type = LogType::Info,
                     .text = u"Moved job to folder '%1'"_s,
                     .argument = file.dir().dirName(),
                     .folder = file.path(),
                     .file = file.fileName()});
    }
}

} // namespace

LogMessage describeRefusal(const ILogInterface &log, ResultLevel level)
{
    LogMessage reason = level == ResultLevel::Error ? log.lastRecord() : LogMessage();
    if (reason.type != LogType::Error)
        return {.type = LogType::Error, .text = u"No outgoing connection accepts this job"_s};
    reason.text += u"; no outgoing connection accepts failed jobs"_s;
    return reason;
}

JobResult deliver(JobRun &run, const CustomPartData &data)
{
    if (data.level == ResultLevel::Retry)
        return run.hasProblem() ? JobResult::Hold : JobResult::Suspend;
    JobStep::Failure failure = JobStep::Failure::None;
    // A folder that cannot be reached now must not cost the work that is done: the second attempt lets the results wait.
    for (const FirstStop firstStop : {FirstStop::Destination, FirstStop::Home}) {
        // The job itself may have to go on, and may have failed only because its share is away.
        if (run.presence() == Presence::Unknown)
            return JobResult::Suspend;
        JobStep step = run.step();
        Results results(step, data, firstStop);
        const bool taken = results.send(connectionsOf(data.element));
        if (!results.lostLog().isEmpty()) {
            run.log().log(LogType::Error, u"Can't create log file '%1'"_s, results.lostLog(), LogWeight::Decisive);
            return JobResult::Discard;
        }
        const bool fails = !taken && !mayEndHere(data.element, data.level);
        // The logs leave, and the job stays so that it can be made a problem job.
        if (fails)
            step.keepJob();
        if (!step.commit(run.log())) {
            failure = step.failure();
            // The work would be done again for ever. But a destination may have refused what can wait at home.
            if (firstStop == FirstStop::Home && !step.failedSource().isEmpty()) {
                run.log().log(LogType::Error, u"'%1' can't be read"_s, step.failedSource(), LogWeight::Decisive);
                return JobResult::Discard;
            }
            if (firstStop == FirstStop::Home && failure != JobStep::Failure::RunClosed)
                run.log().log(LogType::Error, u"Failed to move job to folder '%1'"_s, QFileInfo(run.jobPath()).path());
            continue;
        }
        logMoves(run.log(), step.tickets());
        if (!fails)
            return JobResult::Finalize;
        run.log().log(describeRefusal(run.log(), data.level), LogWeight::Decisive);
        return JobResult::Discard;
    }
    // Each try does the work again, so the dashboard has to tell why.
    return holdAfterFailure(run, failure).value_or(JobResult::Suspend);
}

} // namespace ZECore
