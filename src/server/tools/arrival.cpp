#include "server/tools/arrival.h"

#include "corekit/base/time_text.h"
#include "corekit/log/log_manager.h"
#include "server/tools/move_failure.h"
#include "server/tools/next_hop.h"

#include <QFileInfo>

using namespace ZECore;

namespace {

const QString folderType = QStringLiteral("Folder"), hierarchyType = QStringLiteral("SubmitHierarchy");

void attachJobState(IJT &ticket, const FlowObject &folder, ILogInterface &log)
{
    const QString state = folder.getFieldAsString(QStringLiteral("JobState"), &ticket, &log);
    if (state.isEmpty() || state == ticket.getJobState())
        return;
    if (!ticket.getJobState().isEmpty())
        LogManager::instance().addJobStateItem(ticket.getJobState(), ticket.getJobStateTime());
    ticket.setJobState(state);
}

void attachLocation(IJT &ticket, const FlowObject &folder)
{
    if (!folder.getFieldAsBool(QStringLiteral("AttachHierarchyInfo")))
        return;
    const QString name = folder.getName().isEmpty() ? QFileInfo(folder.getFolderPath()).fileName() : folder.getName();
    const QString location = ticket.getLocationPath();
    const bool atTop = folder.getFieldAsBool(QStringLiteral("IncludeFolderName"));
    ticket.setLocationPath(atTop ? u'/' + name + u'/' + location : location + u'/' + name);
}

void attachFolderInfo(IJT &ticket, const FlowObject &folder, ILogInterface &log)
{
    attachJobState(ticket, folder, log);
    const QString priority = folder.getFieldAsString(QStringLiteral("SetJobPriority"), &ticket, &log);
    bool isNumber = false;
    if (const int value = priority.toInt(&isNumber); isNumber)
        ticket.setPriority(value);
    const bool showsStatistics = folder.getFieldAsBool(QStringLiteral("MiniStat"));
    ticket.setTimeStamp(showsStatistics ? stampTime() : QString(), showsStatistics ? folder.getName() : QString());
    attachLocation(ticket, folder);
    const QString addresses = folder.getFieldAsString(QStringLiteral("AttachEmailAddresses"), &ticket, &log);
    const QString bodyText = folder.getFieldAsString(QStringLiteral("AttachEmailBodyText"), &ticket, &log);
    if (!addresses.isEmpty() || !bodyText.isEmpty())
        ticket.addEmailInfo(FlowObject::createEmailInfoList(addresses, bodyText));
}

// The entries for all jobs, then those for each subfolder on the job's way.
void attachHierarchyMails(IJT &ticket, const FlowObject &hierarchy, ILogInterface &log)
{
    QStringList keys = ticket.getOriginalPath().split(u'/', Qt::SkipEmptyParts);
    if (!keys.isEmpty())
        keys.removeLast();
    keys.prepend(QStringLiteral("<all>"));
    for (const QString &key : std::as_const(keys))
        ticket.addEmailInfo(hierarchy.getEmailInfoFromMap(key, &ticket, &log));
}

bool takesTheRest(const FlowObject &connection)
{
    return connection.getFieldAsString(QStringLiteral("IncludeMask")).compare(u"All Other Files", Qt::CaseInsensitive) == 0;
}

struct Takers
{
    QList<FlowObject> specific, rest;
};

// Specific connections are asked in reverse order, those for all other files in order.
Takers connectionsOf(const Flow &flow, const QString &elementId)
{
    Takers connections;
    for (const FlowObject &connection : flow.getOutgoingConnections(elementId)) {
        if (flow.getFlowObject(connection.getFieldAsString(QStringLiteral("Destobject"))).isNull())
            log_assert(QStringLiteral("Invalid pointer to flow object"), "ActionArrival::executeJobImpl");
        else if (takesTheRest(connection))
            connections.rest.append(connection);
        else
            connections.specific.prepend(connection);
    }
    return connections;
}

QList<FlowObject> takersOf(const JobRun &run, const IJT &ticket)
{
    const Takers connections = connectionsOf(run.flow(), run.elementId());
    const QList<FlowObject> all = connections.specific + connections.rest;
    const QFileInfo job(run.jobPath());
    const auto whoTakes = [&](QList<FlowObject> asked) {
        asked.removeIf([&](const FlowObject &connection) { return !connection.canTransmitFile(job, ticket, all, &run.log()); });
        return asked;
    };
    const QList<FlowObject> takers = whoTakes(connections.specific);
    return takers.isEmpty() ? whoTakes(connections.rest) : takers;
}

void noteDuplicate(IJT &copy, const JobRun &run)
{
    const FlowObject element = run.element();
    if (element.getType() != folderType && element.getType() != hierarchyType)
        return;
    OccurrenceFullInfo duplicated;
    duplicated.type = QStringLiteral("Duplicated");
    duplicated.module = QStringLiteral("Arrival");
    duplicated.flow = run.flow().getFlowName();
    duplicated.element = element.getName();
    duplicated.elementId = element.getId();
    copy.addOccurrence(duplicated);
}

} // namespace

ActionArrival::ActionArrival(IJTQueue &queue) : BuiltInTool("Arrival", "Folder", TaskCategory::ShortProcess), queue_(queue) {}

JobResult ActionArrival::executeJobImpl(JobRun &run)
{
    run.log().log(LogType::Progress, QStringLiteral("Job arrived; performing filtering tasks..."));
    IJT ticket = run.ticket();
    const FlowObject element = run.element();
    if (element.getType() == folderType)
        attachFolderInfo(ticket, element, run.log());
    else if (element.getType() == hierarchyType)
        attachHierarchyMails(ticket, element, run.log());

    const QList<FlowObject> takers = takersOf(run, ticket);
    if (takers.isEmpty()) {
        if (ticket.getActiveAction().getProperty(QStringLiteral("Info")) == u"ProblemFilesFolder")
            return JobResult::Finalize; // it stays a problem job
        run.log().log(LogType::Error, QStringLiteral("No outgoing connection accepts this job"), LogWeight::Decisive);
        return JobResult::Discard;
    }

    JobStep step = run.step();
    step.setTicket(ticket);
    const QFileInfo job(run.jobPath());
    sendOver(step.keepJob(), run.flow(), takers.first(), run.jobPath());
    for (const FlowObject &connection : takers.mid(1)) {
        IJT &copy = step.putNewJob(run.jobPath(), job.path(), job.fileName(), JobStep::Take::Copy);
        noteDuplicate(copy, run);
        sendOver(copy, run.flow(), connection, copy.getActiveFileName());
    }
    if (takers.size() > 1)
        run.log().log(LogType::Progress, QStringLiteral("Copying job for the connection..."));
    if (!step.commit(run.log()))
        return explainFailedMove(run, step, job.path());
    for (const IJT &committed : step.tickets()) {
        if (committed.getJobId() != ticket.getJobId()) {
            LogMessage duplicated{LogType::Info, QStringLiteral("Duplicated job with new unique name prefix, new name is '%4'")};
            duplicated.file = QFileInfo(committed.getActiveFileName()).fileName();
            duplicated.folder = job.path();
            run.log().log(duplicated);
        }
        enqueue(queue_, committed);
    }
    return JobResult::Finalize;
}
