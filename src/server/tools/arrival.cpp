#include "server/tools/arrival.h"

#include "corekit/base/time_text.h"
#include "corekit/files/path_text.h"
#include "corekit/jobs/next_hop.h"
#include "corekit/log/log_manager.h"
#include "env/xml_key.h"
#include "platform/helper_process.h"
#include "server/tools/move.h"
#include "server/tools/move_failure.h"

#include <QFileInfo>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

const QString duplicatedType = u"Duplicated"_s;

// True for a job that had chosen a connection here, so that it has the folder's location and mails. The connection has been
// removed since, or the job has failed on its way and was put back by hand: until it goes on, its ticket tells of the failure.
bool hasBeenHere(const IJT &ticket)
{
    const ProblemJobInfo problem = ticket.getProblem();
    const bool isPutBack = !problem.connectionId.isEmpty() && folderOf(problem.jobPath) == folderOf(ticket.getHomePath());
    return isPutBack || ticket.getState() == IJTState::Waiting;
}

void attachLocation(IJT &ticket, const FlowObject &folder)
{
    if (!folder.getFieldAsBool(XMLKey::ATTACHHIERARCHYINFO))
        return;
    QString name = folder.getName();
    if (name.isEmpty()) {
        log_debug(u"Folder object name is empty. Using folder name for location path"_s, "ActionArrival::executeJobImpl");
        name = QFileInfo(folder.getFolderPath()).fileName();
    }
    const QString location = ticket.getLocationPath();
    const bool atTop = folder.getFieldAsBool(XMLKey::INCLUDEFOLDERNAME);
    ticket.setLocationPath(atTop ? u'/' + name + u'/' + location : location + u'/' + name);
}

void attachFolderInfo(IJT &ticket, const FlowObject &folder, ILogInterface &log)
{
    const QString priority = folder.getFieldAsString(XMLKey::SETJOBPRIORITY, &ticket, &log);
    bool isNumber = false;
    if (const double value = priority.toDouble(&isNumber); isNumber)
        ticket.setPriority(value);
    if (folder.getFieldAsBool(XMLKey::MINISTAT))
        ticket.setTimeStamp(stampTime(), folder.getName());
    else
        ticket.setTimeStamp({}, {});
    if (hasBeenHere(ticket))
        return;
    attachLocation(ticket, folder);
    const QString addresses = folder.getFieldAsString(XMLKey::ATTACHEMAILADDRESSES, &ticket, &log);
    const QString bodyText = folder.getFieldAsString(XMLKey::ATTACHEMAILBODYTEXT, &ticket, &log);
    ticket.addEmailInfo(FlowObject::createEmailInfoList(addresses, bodyText));
}

// The entries for all jobs, then those for each folder above the job, from the innermost one up to the hierarchy's own.
void attachHierarchyMails(IJT &ticket, const FlowObject &hierarchy, ILogInterface &log)
{
    QStringList keys = ticket.getOriginalPath().split(u'/', Qt::SkipEmptyParts);
    keys.prepend(fileNameOf(hierarchy.getFolderPath()));
    keys.last() = u"<all>"_s; // This takes the place of the job's own name.
    std::ranges::reverse(keys);
    for (const QString &key : std::as_const(keys))
        ticket.addEmailInfo(hierarchy.getEmailInfoFromMap(key, &ticket, &log));
}

bool takesTheRest(const FlowObject &connection)
{
    return connection.getFieldAsString(XMLKey::INCLUDEMASK).compare(u"All Other Files", Qt::CaseInsensitive) == 0;
}

struct Takers
{
    QList<FlowObject> specific;
    QList<FlowObject> rest;
};

// Specific connections are asked in reverse order, those for all other files in order.
Takers connectionsOf(const Flow &flow, const QString &elementId)
{
    Takers connections;
    for (const FlowObject &connection : flow.getOutgoingConnections(elementId)) {
        if (takesTheRest(connection))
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
    const auto whoTakes = [&](QList<FlowObject> asked, const QList<FlowObject> &siblings) {
        asked.removeIf(
            [&](const FlowObject &connection) { return !connection.canTransmitFile(job, ticket, siblings, &run.log()); });
        return asked;
    };
    const QList<FlowObject> takers = whoTakes(connections.specific, all);
    // The specific ones have refused the job. To ask them again, as siblings, would evaluate their scripts once more.
    return takers.isEmpty() ? whoTakes(connections.rest, {}) : takers;
}

// Each lap of such a ring doubles the jobs in it, until the disk is full.
void warnOfRing(const JobRun &run)
{
    constexpr int suspiciousNumber = 3;
    const QList<OccurrenceFullInfo> history = run.ticket().getOccurrences();
    const auto isHere = [&](const OccurrenceFullInfo &entry) {
        return entry.type == duplicatedType && entry.elementId == run.elementId() && entry.flow == run.flow().getFlowName();
    };
    if (std::ranges::count_if(history, isHere) == suspiciousNumber)
        run.log().log(LogType::Warning,
                      u"The flow leads copies of jobs back to '%1', where each is copied again: they become more "
                      "and more"_s,
                      run.element().getName());
}

void noteDuplicate(IJT &copy, const JobRun &run)
{
    copy.setTimeStamp({}, {}); // The folder's statistics count the job once.
    const FlowObject element = run.element();
    if (!element.isWatchedFolder())
        return;
    OccurrenceFullInfo duplicated;
    duplicated.type = duplicatedType;
    duplicated.module = u"Arrival"_s;
    duplicated.flow = run.flow().getFlowName();
    duplicated.element = element.getName();
    duplicated.elementId = element.getId();
    copy.addOccurrence(duplicated);
}

} // namespace

ActionArrival::ActionArrival(IJTQueue &queue) : BuiltInTool("Arrival", "Folder", TaskCategory::ShortProcess), m_queue(queue) {}

bool ActionArrival::readsJob(const FlowObject &element) const
{
    const auto isWorkedOut = [](const FlowObject &object, const std::initializer_list<QString> &fields) {
        return std::ranges::any_of(fields, [&](const QString &field) { return object.getField(field).isDynamic(); });
    };
    if (isWorkedOut(element,
                    {XMLKey::JOBSTATE, XMLKey::SETJOBPRIORITY, XMLKey::ATTACHEMAILADDRESSES, XMLKey::ATTACHEMAILBODYTEXT}))
        return true;
    if (element.is(ElementType::SubmitHierarchy) && element.getFieldAsString(XMLKey::EMAILINFO).contains(u'['))
        return true;
    const FlowPtr flow = element.getFlow();
    const QList<FlowObject> connections = flow ? flow->getOutgoingConnections(element.getId()) : QList<FlowObject>();
    return std::ranges::any_of(connections, [&](const FlowObject &connection) {
        return isWorkedOut(connection,
                           {XMLKey::INCLUDEMASK, XMLKey::EXCLUDEMASK, XMLKey::INCLUDEFOLDERMASK, XMLKey::EXCLUDEFOLDERMASK});
    });
}

JobResult ActionArrival::executeJobImpl(JobRun &run)
{
    run.log().log(LogType::Progress, u"Job arrived; performing filtering tasks..."_s);
    const QString info = run.ticket().getActiveAction().getProperty(XMLKey::INFO);
    if (info == removedConnectionInfo) {
        run.log().log(
            LogType::Error,
            u"The connection on which this job waited has been removed; move the job by hand to the folder in which it is "
            "to go on"_s,
            LogWeight::Decisive);
        return JobResult::Discard;
    }
    const int lostAnswers = platform::lostAnswers();
    IJT ticket = run.ticket();
    const FlowObject element = run.element();
    std::pair<QString, QDateTime> endedState;
    if (element.is(ElementType::Folder)) {
        endedState = ticket.enterJobState(element.getFieldAsString(XMLKey::JOBSTATE, &ticket, &run.log()));
        attachFolderInfo(ticket, element, run.log());
    } else if (element.is(ElementType::SubmitHierarchy) && !hasBeenHere(ticket)) {
        attachHierarchyMails(ticket, element, run.log());
    }

    const QList<FlowObject> takers = takersOf(run, ticket);
    // A filter that lacks the job's file or an answer refuses the job, or fails to exclude it, and the job would go a wrong way.
    if (run.presence() == Presence::Unknown)
        return JobResult::Suspend;
    if (const auto held = holdWithoutAnswer(run, lostAnswers))
        return *held;
    ticket.setHasSiblings(takers.size() > 1);
    if (takers.isEmpty()) {
        // What no connection takes on from there stays a problem job.
        if (info == elementTypeText(ElementType::ProblemFilesFolder))
            return JobResult::Finalize;
        run.log().log(LogType::Error,
                      element.isNull()
                          ? u"The element in whose folder this job lay has been removed; move the job by hand to the "
                            "folder in which it is to go on"_s
                          : u"No outgoing connection accepts this job"_s,
                      LogWeight::Decisive);
        return JobResult::Discard;
    }

    if (takers.size() > 1)
        warnOfRing(run);
    IJT waiting = ticket;
    sendOver(waiting, takers.first());
    const bool hasMoved = takers.size() == 1 && ActionMove::moveAtOnce(run, waiting);
    const JobResult result = hasMoved ? JobResult::Finalize : queueForTakers(run, ticket, takers);
    // An arrival that fails is tried again.
    if (result == JobResult::Finalize)
        LogManager::instance().addJobStateItem(endedState.first, endedState.second);
    return result;
}

// The first connection takes the job itself, each further one a copy.
JobResult ActionArrival::queueForTakers(JobRun &run, const IJT &ticket, const QList<FlowObject> &takers)
{
    JobStep step = run.step();
    step.setTicket(ticket);
    const QString folder = folderOf(ticket.getHomePath());
    sendOver(step.keepJob(), takers.first());
    for (const FlowObject &connection : takers.mid(1)) {
        IJT &copy = step.putNewJob(run.jobPath(), folder, {}, {}, JobStep::Take::Copy);
        noteDuplicate(copy, run);
        sendOver(copy, connection);
    }
    if (takers.size() > 1)
        run.log().log(LogType::Progress, u"Copying job for the connection..."_s);
    if (!step.commit(run.log()))
        return explainFailedMove(run, step, folder);
    for (const IJT &committed : step.tickets()) {
        if (committed.getJobId() != ticket.getJobId()) {
            run.log().log({.type = LogType::Info,
                           .text = u"Duplicated job with new unique name prefix, new name is '%4'"_s,
                           .folder = folder,
                           .file = fileNameOf(committed.getActiveFileName())});
        }
        m_queue.addNext(committed);
    }
    return JobResult::Finalize;
}
