#include "server/transfer/sent_job.h"

#include "corekit/element/delivery.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/log/message_text.h"
#include "corekit/problems/element_problems.h"
#include "corekit/values/value_document.h"
#include "env/xml_values.h"
#include "platform/paths.h"

#include <QCryptographicHash>
#include <QFileInfo>
#include <QSysInfo>

using namespace Qt::StringLiterals;
using namespace ZECore;
using Connections = NetworkToolsTrafficLightHelper;

namespace {

// In the stored ticket, the action of the element that has sent the job. The next action knows nothing of it, so a job that comes
// round is sent again.
const QString sentProperty = u"Sent"_s;

void noteSending(JobRun &run, const SentTo &sent)
{
    const QStringList note{QString::fromLatin1(sendingIdOf(run)),
                           sent.kind,
                           sent.server,
                           sent.user,
                           sent.target,
                           QString::number(sent.port),
                           sent.started.toString(Qt::ISODateWithMs),
                           sent.finished.toString(Qt::ISODateWithMs)};
    JobStep step = run.step();
    IJT &ticket = step.keepJob();
    IJTAction action = ticket.getActiveAction();
    action.setProperty(sentProperty, note.join(u'\n'));
    ticket.setActiveAction(action);
    if (!step.commit(run.log()))
        log_assert("Job ticket can't be saved: "_L1 + ticket.getJobId(), "noteSending");
}

CustomPartData resultOf(const JobRun &run, ResultLevel level)
{
    return {.workFolder = run.workFolder(), .inputPath = run.jobPath(), .element = run.element(), .level = level};
}

NetworkToolsTrafficLightLogInfo summaryOf(const JobRun &run, const SentTo &sent)
{
    const IJT &ticket = run.ticket();
    const QFileInfo job(run.jobPath());
    const QString name = JobName::fileNameWithoutPrefix(job.fileName());
    const IJFSubmitInfo submitted = ticket.getSubmitInfo().value_or(IJFSubmitInfo());
    return {.kind = sent.kind,
            .fileName = name,
            .baseName = QFileInfo(name).completeBaseName(),
            .prefix = JobName::getPrefix(job.fileName()),
            .activeFileName = ticket.getHomePath(),
            .occurrence = Connections::getMostRecentOccurrence(ticket),
            .bytes = FileHandler::getByteCount(run.jobPath()),
            .files = FileHandler::getFileCount(run.jobPath()),
            .suffix = job.suffix(),
            .isFile = job.isFile(),
            .priority = ticket.getPriority(),
            .arrivalStamp = ticket.getArrivalStamp(),
            .flow = run.flow().getFlowName(),
            .element = run.element().getName(),
            .user = sent.user,
            .server = sent.server,
            .port = sent.port,
            .started = sent.started,
            .finished = sent.finished,
            .target = sent.target,
            .submitter = sent.kind == u"FtpSend" ? submitted.userName : submitted.submitPoint,
            .fileList = FileHandler::getFileList(run.jobPath())};
}

} // namespace

// A failed expression gives no text at all, not even an empty one.
bool hasFailedExpression(const JobRun &run, const QString &property, const QString &value)
{
    const XMLValueProcessor document(run.element().getFieldAsString(property));
    if (!value.isNull() || document.valueType() != XMLValues::EDITOR_SCRIPTEXP)
        return false;
    run.log().log(LogType::Error, u"The script expression of property '%1' cannot be evaluated"_s, property, LogWeight::Decisive);
    return true;
}

std::optional<QString> workOut(const JobRun &run, const QString &property)
{
    const QString value = run.element().getFieldAsString(property, &run.ticket(), &run.log());
    return hasFailedExpression(run, property, value) ? std::nullopt : std::optional(value);
}

QByteArray sendingIdOf(const JobRun &run)
{
    const IJT &ticket = run.ticket();
    // Two installations on one machine count their jobs alike, and may get two in the same millisecond.
    const QStringList attempt{QSysInfo::machineUniqueId(), platform::machineFolder(),     ticket.getFlowId(), run.elementId(),
                              ticket.getJobId(),           ticket.getActiveFileNameTime()};
    return QCryptographicHash::hash(attempt.join(u'/').toUtf8(), QCryptographicHash::Sha1).toHex();
}

// A job that its user retries or moves back has another id.
std::optional<SentTo> earlierSending(const JobRun &run)
{
    const QStringList note = run.presentTicket().getActiveAction().getProperty(sentProperty).split(u'\n');
    if (note.first().toLatin1() != sendingIdOf(run))
        return std::nullopt;
    return SentTo{.kind = note.value(1),
                  .server = note.value(2),
                  .user = note.value(3),
                  .target = note.value(4),
                  .port = note.value(5).toUInt(),
                  .started = QDateTime::fromString(note.value(6), Qt::ISODateWithMs),
                  .finished = QDateTime::fromString(note.value(7), Qt::ISODateWithMs)};
}

JobResult finishSending(JobRun &run, const SentTo &sent)
{
    noteSending(run, sent);
    CustomPartData result = resultOf(run, ResultLevel::Success);
    result.dataPaths << run.jobPath();
    if (Connections::hasLogSuccessConnection(run.flow(), run.elementId()) ||
        Connections::hasDataWithLogSuccessConnection(run.flow(), run.elementId())) {
        const QString summary = Connections::generateXmlResult(summaryOf(run, sent), run.workFolder());
        if (summary.isEmpty()) {
            run.log().log(LogType::Error, u"Can't save the XML summary file '%1'"_s, run.workFolder());
        } else {
            result.logPaths << summary;
            result.logNames << QFileInfo(run.jobPath()).completeBaseName() + u".xml"_s;
            result.logPath = summary;
        }
    }
    return deliver(run, result);
}

JobResult failSending(JobRun &run)
{
    if (Connections::hasDataErrorConnection(run.flow(), run.elementId()))
        return deliver(run, resultOf(run, ResultLevel::Error));
    const LogMessage reason = run.log().lastRecord();
    ElementProblem problem;
    problem.flowId = run.flow().getId();
    problem.elementId = run.elementId();
    problem.module = run.log().moduleName();
    problem.jobPath = QFileInfo(run.jobPath()).fileName();
    problem.message = fillMessage(reason);
    problem.logMessage = reason;
    problem.kind = run.element().is(ElementType::MailSend) ? ProblemKind::MailSend : ProblemKind::FtpSend;
    run.setProblem([problem] { ElementProblems::instance().add(problem); });
    return JobResult::Hold;
}

std::optional<JobResult> refuseIncompleteJob(JobRun &run)
{
    const QString fault = findUnreadableEntry(run.jobPath());
    if (fault.isEmpty())
        return std::nullopt;
    return refuseJob(run, fault);
}

JobResult refuseJob(JobRun &run, const QString &reason)
{
    run.log().log(LogType::Error, u"Job can't be sent: %1"_s, reason, LogWeight::Decisive);
    if (Connections::hasDataErrorConnection(run.flow(), run.elementId()))
        return failSending(run);
    return JobResult::Discard;
}
