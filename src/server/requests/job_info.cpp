#include "server/requests/job_info.h"

#include "corekit/base/time_text.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/log/localize_manager.h"
#include "corekit/log/log_fields.h"
#include "corekit/log/log_interface.h"
#include "corekit/log/log_manager.h"
#include "corekit/users/user_db.h"
#include "corekit/variables/evaluators.h"
#include "server/remote_service/job_db_manager.h"
#include "server/settings/settings_values.h"

using namespace ZECore;

namespace {

FlowPtr findFlow(const QString &id)
{
    const IFlowManager *flows = IFlowManager::instance();
    return flows ? flows->getFlow(id) : nullptr;
}

QString evaluate(const JobInfoPair &column, const Flow *flow, const QString &elementId, const IJT &ticket)
{
    const auto &[editor, expression] = column;
    ILogInterface *log = &Logging::instance();
    IVariableEvaluator *variables = IVariableEvaluator::instance();
    IScriptExpressionEvaluator *scripts = IScriptExpressionEvaluator::instance();
    if (editor == "scriptexp")
        return scripts ? scripts->evaluate(expression, flow, elementId, &ticket, {}, log).toString() : QString();
    if (variables && (editor == "mltextwithvar" || editor == "sltextwithvar"))
        return variables->evaluateText(expression, {}, flow, elementId, &ticket, log);
    if (variables && editor == "conditionwithvar")
        return variables->evaluateCondition(expression, {}, flow, elementId, &ticket, log);
    return {};
}

ClientLogEntry clientEntry(const LogRecord &record, bool asXml, const QString &serverName)
{
    const LocalizeManager &texts = LocalizeManager::instance();
    ClientLogEntry entry{.id = record.id,
                         .time = record.itemtime,
                         .module = asXml ? record.module : texts.getModuleText(record.module),
                         .serverName = serverName,
                         .flow = record.flow,
                         .file = record.file,
                         .type = record.type};
    XmlNode node{.name = "Record"};
    writeAttributes(record, node);
    entry.message = asXml ? QString::fromUtf8(node.toXml()) : texts.getMessage(record);
    return entry;
}

bool standsAtCheckpointOf(const IJT &ticket, const QString &user)
{
    const FlowPtr flow = findFlow(ticket.getFlowId());
    const FlowObject element = flow ? flow->getFlowObject(flow->findFolderObjectId(ticket.getActiveFileName())) : FlowObject();
    if (element.getType() != "Checkpoint")
        return false;
    const Permission checkpoints = UserDBManager::instance().selectUserCheckpoints(user, flow->getId());
    return checkpoints.all || checkpoints.ids.contains(element.getId());
}

} // namespace

QList<FlowElementInfo> getFlowElements(const Flow &flow, const SettingsValues &settings)
{
    QList<FlowElementInfo> elements{{"Problems", settings.problemFiles + '/' + flow.getFolderName()}};
    for (const char *type : {"Folder", "SubmitPoint", "Checkpoint", "RecycleBin", "SubmitHierarchy", "ArchiveHierarchy"})
        for (const FlowObject &element : flow.getFlowObjects(type))
            if (const QString folder = element.getFolderPath(); !folder.isEmpty())
                elements.append({element.getName(), folder, int(flow.getIncomingConnections(element.getId()).size())});
    return elements;
}

JobInfoRecord getJobInfo(const QString &path, const QList<JobInfoPair> &columns)
{
    const FileManager &files = FileManager::instance();
    JobInfoRecord record{.jobPath = path, .jobPrefix = JobName::getPrefix(QFileInfo(path).fileName())};
    const auto ticket = record.jobPrefix.isEmpty() || files.isIgnoredFile(path) ? std::nullopt : files.getFileIJT(path);
    if (!ticket || QFileInfo(ticket->getActiveFileName()) != QFileInfo(path))
        return record;
    record.jobTicketIsValid = true;
    record.waitingSince = ticket->getActiveFileNameTime();
    if (const auto submit = ticket->getSubmitInfo()) {
        record.submitPoint = submit->submitPoint;
        record.submitted = submit->submitTime;
        record.userName = submit->userName;
    }
    if (record.jobState = ticket->getJobState(); !record.jobState.isEmpty())
        record.enteredState = ticketTime(ticket->getJobStateTime());
    const FlowPtr flow = findFlow(ticket->getFlowId());
    const QString elementId = flow ? flow->findFolderObjectId(path) : QString();
    for (size_t i = 0; i < record.custom.size() && qsizetype(i) < columns.size(); ++i)
        record.custom[i] = evaluate(columns[i], flow.get(), elementId, *ticket);
    return record;
}

QStringList getVariableValue(const QStringList &texts, const QString &flowId, const QString &elementId, const QString &property,
                             const QString &jobId, bool lastIsCondition)
{
    const FlowPtr flow = findFlow(flowId);
    const auto ticket = FileManager::instance().getFileIJTByPrefix(jobId);
    IVariableEvaluator *variables = IVariableEvaluator::instance();
    if (!flow || !ticket || !variables || elementId.isEmpty() || property.isEmpty()) {
        log_assert("Empty variable data", "getVariableValue");
        return {};
    }
    ILogInterface *log = &Logging::instance();
    QStringList values;
    for (qsizetype i = 0; i < texts.size(); ++i) {
        const bool isCondition = lastIsCondition && i == texts.size() - 1;
        values << (isCondition ? variables->evaluateCondition(texts[i], property, flow.get(), elementId, &*ticket, log)
                               : variables->evaluateText(texts[i], property, flow.get(), elementId, &*ticket, log));
    }
    return values;
}

QList<ClientLogEntry> getClientLog(const QDateTime &since, bool asXml, const QString &serverName)
{
    QList<ClientLogEntry> entries;
    for (const LogRecord &record : LogManager::instance().getLogRecords(since, RecInfo | RecWarning | RecError, 10'000))
        entries.append(clientEntry(record, asXml, serverName));
    return entries;
}

QList<ClientLogEntry> getClientJobLog(const QString &jobId, const QString &serverName)
{
    QList<ClientLogEntry> entries;
    for (const LogRecord &record : LogManager::instance().getLogRecords(jobId))
        entries.append(clientEntry(record, true, serverName));
    return entries;
}

bool maySeeJob(const JobDBManager &submittedJobs, const QString &user, const QString &jobId)
{
    const QString owner = submittedJobs.getJobUser(jobId);
    const Permission users = UserDBManager::instance().selectUserJobUsers(user);
    if (!owner.isEmpty() && (owner == user || users.all || users.ids.contains(owner)))
        return true;
    const auto ticket = FileManager::instance().getFileIJTByPrefix(jobId);
    return ticket && standsAtCheckpointOf(*ticket, user);
}
