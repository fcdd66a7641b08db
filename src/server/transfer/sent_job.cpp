/*
 * Ends the run of an element that sends jobs away, and keeps in the job's ticket what has been
 * sent so far. The memory is a note in a property of the ticket's active action, headed by the id
 * from sendingIdOf(); a note under another id counts as none. finishSending() writes its note
 * before it hands the job on, so that a run which is repeated after that finds it through
 * earlierSending(). failSending() and refuseJob() both depend on leavesWhenItFails(): without a
 * connection for errors, the first holds the job and the second discards it.
 */
#include "server/transfer/sent_job.h"

#include "corekit/base/time_text.h"
#include "corekit/element/delivery.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/log/message_text.h"
#include "corekit/problems/element_problems.h"
#include "corekit/values/value_document.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/paths.h"

#include <QCryptographicHash>
#include <QFileInfo>
#include <QSysInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// In the stored ticket, the action of the element that has sent the job. The next action knows nothing of it, so a job that comes
// round is sent again.
const QString sentProperty = u"Sent"_s;
// A property of its own, so the list of reached addresses and the note of a finished sending can
// stand side by side.
const QString reachedProperty = u"Reached"_s;

// The first line of a note is the sending id, and each value follows on a line of its own.
// readNote() splits at the line breaks, so a value must not contain one.
void writeNote(JobRun &run, const QString &property, const QStringList &lines)
{
    JobStep step = run.step();
    IJT &ticket = step.keepJob();
    // The property is changed on a local action, which has to be set back into the ticket before
    // the commit.
    IJTAction action = ticket.getActiveAction();
    action.setProperty(property, QString::fromLatin1(sendingIdOf(run)) + u'\n' + lines.join(u'\n'));
    ticket.setActiveAction(action);
    // A commit that fails is only logged. The caller isn't told and goes on.
    if (!step.commit(run.log()))
        log_assert("Job ticket can't be saved: "_L1 + ticket.getJobId(), "writeNote");
}

// A job that its user retries or moves back has another id.
QStringList readNote(const JobRun &run, const QString &property)
{
    // Splitting an empty property still gives one empty line, so first() is valid without a note.
    // That line never equals the id, which is 40 characters long, and the result is an empty list.
    const QStringList lines = run.presentTicket().getActiveAction().getProperty(property).split(u'\n');
    return lines.first().toLatin1() == sendingIdOf(run) ? lines.sliced(1) : QStringList();
}

// earlierSending() reads these values by position, from 0 for the kind to 6 for the end time. A
// new value belongs at the end, or notes in stored tickets are misread.
void noteSending(JobRun &run, const SentTo &sent)
{
    writeNote(run, sentProperty,
              {sent.kind, sent.server, sent.user, sent.target, QString::number(sent.port),
               sent.started.toString(Qt::ISODateWithMs), sent.finished.toString(Qt::ISODateWithMs)});
}

// Has no data or log paths yet. finishSending() adds them, while failSending() delivers the result
// as it is.
CustomPartData resultOf(const JobRun &run, ResultLevel level)
{
    return {.workFolder = run.workFolder(), .inputPath = run.jobPath(), .element = run.element(), .level = level};
}

// One and the same connection has to match both the traffic and the level. Without outgoing
// connections the answer is false.
bool hasConnection(const JobRun &run, const QStringList &traffic, ResultLevel level)
{
    return std::ranges::any_of(run.flow().getOutgoingConnections(run.elementId()), [&](const FlowObject &connection) {
        return traffic.contains(connection.getFieldAsString(XMLKey::TRAFFICTYPE)) && takesLevel(connection, level);
    });
}

QString lastStepOf(const IJT &ticket)
{
    const QList<OccurrenceFullInfo> steps = ticket.getOccurrences();
    return steps.isEmpty() ? QString() : steps.last().type + u' ' + steps.last().time;
}

// What a connection for logs gets. The path is empty when it can't be written.
QString writeSummary(const JobRun &run, const SentTo &sent)
{
    const IJT &ticket = run.ticket();
    const QFileInfo job(run.jobPath());
    const QString name = JobName::fileNameWithoutPrefix(job.fileName());
    const IJFSubmitInfo submitted = ticket.getSubmitInfo().value_or(IJFSubmitInfo());
    // Decides two things below: who counts as the submitter, and whether the target is written as
    // a remote path or as recipients.
    const bool isByFtp = sent.kind == u"FtpSend";
    XmlNode summary{.name = sent.kind};
    for (const auto &[attribute, value] : {std::pair(u"FileName"_s, name),
                                           {u"Prefix"_s, JobName::getPrefix(job.fileName())},
                                           {u"Flow"_s, run.flow().getFlowName()},
                                           {u"Element"_s, run.element().getName()},
                                           {u"User"_s, sent.user},
                                           {u"Submitter"_s, isByFtp ? submitted.userName : submitted.submitPoint},
                                           {u"Server"_s, sent.server},
                                           {u"Port"_s, QString::number(sent.port)},
                                           {u"Started"_s, stampTime(sent.started)},
                                           {u"Finished"_s, stampTime(sent.finished)},
                                           {u"Bytes"_s, QString::number(FileHandler::getByteCount(run.jobPath()))},
                                           {u"Files"_s, QString::number(FileHandler::getFileCount(run.jobPath()))},
                                           {u"IsFile"_s, job.isFile() ? XMLValues::YES : XMLValues::NO},
                                           {u"Priority"_s, QString::number(ticket.getPriority())},
                                           {u"ArrivalStamp"_s, QString::number(ticket.getArrivalStamp())},
                                           {u"LastStep"_s, lastStepOf(ticket)}}) {
        // A job without a prefix gets no Prefix attribute at all. Numbers are never empty, so a
        // port that was not set still appears as "0".
        if (!value.isEmpty())
            summary.setAttribute(attribute, value);
    }
    summary.add(isByFtp ? u"RemotePath"_s : u"Recipients"_s, sent.target);
    for (const QString &file : FileHandler::getFileList(run.jobPath()))
        summary.add(u"File"_s, file);
    // Only the last suffix is replaced: "cover.v2.pdf" asks for "cover.v2.xml".
    const QString path = FileHandler::getTempFilePath(QFileInfo(name).completeBaseName() + u".xml"_s, run.workFolder());
    return summary.save(path) ? path : QString();
}

} // namespace

// A failed expression gives no text at all, not even an empty one.
bool hasFailedExpression(const JobRun &run, const QString &property, const QString &value)
{
    // Built from the property's raw text, because the type of the value can't be told from the
    // evaluated result.
    const XMLValueProcessor document(run.element().getFieldAsString(property));
    if (!value.isNull() || document.valueType() != XMLValues::EDITOR_SCRIPTEXP)
        return false;
    run.log().log(LogType::Error, u"The script expression of property '%1' cannot be evaluated"_s, property, LogWeight::Decisive);
    return true;
}

// An expression that gives an empty text is a valid answer and comes back as an empty string, not
// as nullopt.
std::optional<QString> workOut(const JobRun &run, const QString &property)
{
    const QString value = run.element().getFieldAsString(property, &run.ticket(), &run.log());
    return hasFailedExpression(run, property, value) ? std::nullopt : std::optional(value);
}

// Tickets keep this id. So a later version of this program has to work out the same one, and so has a server whose machine has
// got another name. That is why it doesn't begin with StepWork::markOfServer().
QByteArray sendingIdOf(const JobRun &run)
{
    const IJT &ticket = run.ticket();
    // Two installations on one machine count their jobs alike, and may get two in the same millisecond.
    const QStringList attempt{QSysInfo::machineUniqueId(), platform::machineFolder(),     ticket.getFlowId(), run.elementId(),
                              ticket.getJobId(),           ticket.getActiveFileNameTime()};
    // Any change to the parts, their order or the separator gives other ids. Notes in stored
    // tickets would then no longer match, and jobs already sent would go out again.
    // TargetNames::partPath() also takes the first eight characters for the partial name.
    return QCryptographicHash::hash(attempt.join(u'/').toUtf8(), QCryptographicHash::Sha1).toHex();
}

std::optional<SentTo> earlierSending(const JobRun &run)
{
    const QStringList note = readNote(run, sentProperty);
    if (note.isEmpty())
        return std::nullopt;
    // value() gives an empty string for a line that is missing, so a short note leaves fields
    // empty and the port 0.
    return SentTo{.kind = note.value(0),
                  .server = note.value(1),
                  .user = note.value(2),
                  .target = note.value(3),
                  .port = note.value(4).toUInt(),
                  .started = QDateTime::fromString(note.value(5), Qt::ISODateWithMs),
                  .finished = QDateTime::fromString(note.value(6), Qt::ISODateWithMs)};
}

// The list is written as it comes and is not merged with reachedEarlier().
void noteReached(JobRun &run, const QStringList &addresses)
{
    writeNote(run, reachedProperty, addresses);
}

QStringList reachedEarlier(const JobRun &run)
{
    return readNote(run, reachedProperty);
}

bool leavesWhenItFails(const JobRun &run)
{
    // A connection that takes only logs doesn't count, since the job itself would not leave over
    // it.
    return hasConnection(run, {XMLValues::DATA, XMLValues::DATAWITHLOG}, ResultLevel::Error);
}

JobResult finishSending(JobRun &run, const SentTo &sent)
{
    // Has to come before deliver(). If the job can't go on then, the note is what keeps the next
    // run from sending it twice.
    noteSending(run, sent);
    CustomPartData result = resultOf(run, ResultLevel::Success);
    result.dataPaths << run.jobPath();
    if (hasConnection(run, {XMLValues::LOG, XMLValues::DATAWITHLOG}, ResultLevel::Success)) {
        const QString summary = writeSummary(run, sent);
        if (summary.isEmpty()) {
            // The job has arrived by now, so a missing summary is only logged and the job goes on
            // without it.
            run.log().log(LogType::Error, u"Can't save the XML summary file '%1'"_s, run.workFolder());
        } else {
            result.logPaths << summary;
            // Unlike the name of the file itself, this one keeps the job's prefix.
            result.logNames << QFileInfo(run.jobPath()).completeBaseName() + u".xml"_s;
            result.logPath = summary;
        }
    }
    return deliver(run, result);
}

// The caller has to log the reason last, just before this call.
JobResult failSending(JobRun &run)
{
    if (leavesWhenItFails(run))
        return deliver(run, resultOf(run, ResultLevel::Error));
    // Whatever was logged last becomes the message of the problem, so nothing may be logged
    // between the failure and this line.
    const LogMessage reason = run.log().lastRecord();
    const ElementProblem problem{.flowId = run.flow().getId(),
                                 .elementId = run.elementId(),
                                 .kind = run.element().is(ElementType::MailSend) ? ProblemKind::MailSend : ProblemKind::FtpSend,
                                 .module = run.log().moduleName(),
                                 .jobPath = QFileInfo(run.jobPath()).fileName(),
                                 .message = fillMessage(reason),
                                 .logMessage = reason};
    // Captured by value, because the local problem is gone once this function returns.
    run.setProblem([problem] { ElementProblems::instance().add(problem); });
    return JobResult::Hold;
}

std::optional<JobResult> refuseIncompleteJob(JobRun &run)
{
    // An empty text means that each entry can be read, and the caller may start to send.
    const QString fault = findUnreadableEntry(run.jobPath());
    if (fault.isEmpty())
        return std::nullopt;
    return refuseJob(run, fault);
}

JobResult refuseJob(JobRun &run, const QString &reason)
{
    run.log().log(LogType::Error, u"Job can't be sent: %1"_s, reason, LogWeight::Decisive);
    // Asked here first, because failSending() would hold a job without such a connection, and the
    // same fault would come up at each new try.
    if (leavesWhenItFails(run))
        return failSending(run);
    return JobResult::Discard;
}
