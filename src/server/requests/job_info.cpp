/*
 * Looks up folders, job tickets and flows to answer the designer's questions, and changes none of
 * them. getJobInfo fills its record in stages and returns early with what it has, so a partly
 * filled record is a normal answer. Only its last stage needs the flow, to evaluate the custom
 * columns. getVariableValue works the other way round: it gives either one value for each text or
 * none.
 */
#include "server/requests/job_info.h"

#include "corekit/base/time_text.h"
#include "corekit/files/file_handler.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/log/silent_log.h"
#include "corekit/variables/evaluators.h"
#include "server/processing/own_folders.h"
#include "server/settings/settings_values.h"

using namespace ZECore;

namespace {

FlowPtr findFlow(const QString &id)
{
    return IFlowManager::instance()->getFlow(id);
}

// The editor's name decides how the expression is evaluated. An unknown editor or a missing
// evaluator gives an empty text, so the other columns of the row are not affected.
QString evaluate(const JobInfoPair &column, const Flow *flow, const QString &elementId, const IJT &ticket)
{
    const auto &[editor, expression] = column;
    SilentLog silent;
    IVariableEvaluator *variables = IVariableEvaluator::instance();
    IScriptExpressionEvaluator *scripts = IScriptExpressionEvaluator::instance();
    if (editor == "scriptexp")
        return scripts ? expressionText(scripts->evaluate(expression, flow, elementId, &ticket, {}, &silent)) : QString();
    if (variables && (editor == "mltextwithvar" || editor == "sltextwithvar"))
        return variables->evaluateText(expression, {}, flow, elementId, &ticket, &silent);
    if (variables && editor == "conditionwithvar")
        return variables->evaluateCondition(expression, {}, flow, elementId, &ticket, &silent);
    return {};
}

} // namespace

QList<FlowElementInfo> getFlowElements(const Flow &flow, const SettingsValues &settings)
{
    // This entry keeps the default of one incoming connection, while the elements below get their
    // real count, which may be 0.
    QList<FlowElementInfo> elements{{"Problems", settings.problemFiles + '/' + flow.getFolderName()}};
    for (const ElementType type : {ElementType::Folder, ElementType::SubmitPoint, ElementType::Checkpoint,
                                   ElementType::RecycleBin, ElementType::SubmitHierarchy, ElementType::ArchiveHierarchy})
        for (const FlowObject &element : flow.getFlowObjects(type))
            if (const QString folder = element.getFolderPath(); !folder.isEmpty())
                elements.append({element.getName(), folder, int(flow.getIncomingConnections(element.getId()).size())});
    return elements;
}

JobInfoRecord getJobInfo(const QString &path, const QList<JobInfoPair> &columns)
{
    const FileManager &files = FileManager::instance();
    JobInfoRecord record{.jobPath = path, .jobPrefix = JobName::getPrefix(QFileInfo(path).fileName())};
    // Here the record holds just the path and the prefix, which is empty if the name has none.
    if (record.jobPrefix.isEmpty() || FileHandler::presenceOf(path) != Presence::There || files.isIgnoredFile(path))
        return record;
    const std::optional<IJT> ticket = files.getFileIJT(path);
    // The ticket must name this very path as its active file. Otherwise it describes the job at
    // another place, and its times and user would be shown for the wrong file.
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
    // Whoever looks at a stranger's link must not take what it leads to for the job.
    if (QFileInfo(path).isSymLink() && !FolderRights::of(path).isOwn)
        return record;
    // The flow may no longer exist. The columns are then evaluated with a null flow and an empty
    // element id.
    const FlowPtr flow = findFlow(ticket->getFlowId());
    const QString elementId = flow ? flow->findFolderObjectId(path) : QString();
    // The shorter of the two lists sets the end: columns beyond the places in the record are
    // dropped, and places without a column stay as they are.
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
    QStringList values;
    for (qsizetype i = 0; i < texts.size(); ++i) {
        // The values keep the order of the texts. With three texts and lastIsCondition set, texts
        // 0 and 1 are evaluated as text and text 2 as a condition.
        if (lastIsCondition && i == texts.size() - 1)
            values << variables->evaluateCondition(texts[i], property, flow.get(), elementId, &*ticket, nullptr);
        else
            values << variables->evaluateText(texts[i], property, flow.get(), elementId, &*ticket, nullptr);
    }
    return values;
}
