// The calls of services/ostrelservice.h. Each checks the caller, asks the owner, and converts.
#include "corekit/base/time_text.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/leave_originals_list.h"
#include "corekit/log/localize_manager.h"
#include "corekit/log/log_interface.h"
#include "corekit/log/log_manager.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/problems/problem_jobs.h"
#include "corekit/users/user_db.h"
#include "server/designer_service/designer_call.h"
#include "server/elements/element_questions.h"
#include "server/exchange/flow_export.h"
#include "server/exchange/flow_import.h"
#include "server/flows/hidden_fields.h"
#include "server/processing/flow_processor.h"
#include "server/processing/flow_schedule.h"
#include "server/requests/dashboard.h"
#include "server/requests/job_info.h"
#include "server/requests/request_manager.h"
#include "server/settings/ostrel_settings.h"
#include "services/ostrelserviceH.h"

using namespace ZECore;

namespace ostrelservice {

namespace {

using Texts = std::vector<std::string>;

// Each takes about 1.7 KB of memory, and a log may hold millions. Clients made with gSOAP read 100,000 at most.
constexpr int logRecordsPerAnswer = 50'000;

// Keeps the order and the number of the texts, so that clients can match answers to questions by
// position. An empty list stays empty.
Texts toWire(const QStringList &texts)
{
    Texts result;
    for (const QString &text : texts)
        result.push_back(::toWire(text));
    return result;
}

// The global fromWire() converts a single text. It needs its :: here, because inside this
// namespace the plain name finds this function first, and the using declarations come only further
// down.
QStringList fromWire(const Texts &texts)
{
    QStringList result;
    for (const std::string &text : texts)
        result.append(::fromWire(text));
    return result;
}

using ::fromWire;
using ::toWire;

// JobInfoPair is filled by position: the editor type first, then the expression. Both are texts,
// so the compiler would not notice if they were swapped.
QList<JobInfoPair> columnsOf(const std::vector<CustomColumn> &columns)
{
    QList<JobInfoPair> result;
    for (const CustomColumn &column : columns)
        result.append({fromWire(column.editorType), fromWire(column.expression)});
    return result;
}

FilesPaneJobInfo toWire(const JobInfoRecord &record)
{
    FilesPaneJobInfo info;
    info.jobPath = toWire(record.jobPath);
    info.jobPrefix = toWire(record.jobPrefix);
    info.jobTicketIsValid = record.jobTicketIsValid;
    info.waitingSince = toWire(record.waitingSince);
    info.jobState = toWire(record.jobState);
    info.enteredState = toWire(record.enteredState);
    info.submitPoint = toWire(record.submitPoint);
    info.submitted = toWire(record.submitted);
    info.userName = toWire(record.userName);
    // The wire has five separate fields and no list. The pointers let the loop pair them by
    // position: record.custom[0] goes to custom1, record.custom[4] to custom5. Another column
    // needs a new field in FilesPaneJobInfo and a new pointer here.
    std::string *const custom[] = {&info.custom1, &info.custom2, &info.custom3, &info.custom4, &info.custom5};
    for (size_t i = 0; i < record.custom.size(); ++i)
        *custom[i] = toWire(record.custom[i]);
    return info;
}

// The cast matters where char is signed: the byte 0xE9 would be -23 there, which is less than
// 0x80, and would pass for ASCII. As uchar it is 233 and fails.
bool isAscii(const QByteArray &bytes)
{
    return std::all_of(bytes.begin(), bytes.end(), [](char byte) { return uchar(byte) < 0x80; });
}

// One character per byte, as far as XML can hold them and gives them back unchanged.
DatasetInfo toWire(const JobDataset &dataset)
{
    // The body goes either into body or into bodyBase64, and the other one stays empty. An empty
    // dataset counts as text, because all_of() is true for no bytes, and is sent as an empty body.
    DatasetInfo info;
    info.name = toWire(dataset.name);
    info.model = toWire(dataset.model);
    info.error = toWire(dataset.error);
    // XML 1.0 has no place for control characters below the space, except tab, line feed and
    // carriage return. A single zero byte therefore sends the whole body as Base64. A byte such as
    // 0xE9 passes: it is read as Latin-1, becomes the character U+00E9, and travels as the two
    // UTF-8 bytes C3 A9. The client gets the original byte back by writing the text as Latin-1.
    const bool isText = std::all_of(dataset.body.begin(), dataset.body.end(),
                                    [](char byte) { return uchar(byte) >= ' ' || QByteArrayView("\t\n\r").contains(byte); });
    // Datasets may be large, and most are plain ASCII, which needs no conversion.
    if (isText && isAscii(dataset.body))
        info.body = dataset.body.toStdString();
    else if (isText)
        info.body = QString::fromLatin1(dataset.body).toStdString();
    else
        info.bodyBase64 = dataset.body.toBase64().toStdString();
    return info;
}

// The names of modules and the messages are made into text here, by the server's LocalizeManager,
// so a client needs no message tables of its own. The other fields go out as the record has them.
RattlowLoggedRecord toWire(const LogRecord &record)
{
    const LocalizeManager &texts = LocalizeManager::instance();
    RattlowLoggedRecord logged;
    logged.recId = int(record.id);
    logged.timeStamp = toWire(record.itemtime);
    logged.module = toWire(texts.getModuleText(record.module));
    logged.flowName = toWire(record.flow);
    logged.jobName = toWire(record.file);
    logged.message = toWire(texts.getMessage(record));
    logged.type = toWire(record.type);
    return logged;
}

// Shared by the calls that submit, rename and import a flow. It fills the result in place, because
// gSOAP hands the answer to a call as a reference.
void setAnswer(SubmitResult &result, const SubmitAnswer &answer)
{
    result.outputFlowXml = toWire(answer.outputFlowXml);
    result.resultXml = toWire(answer.resultXml);
}

// Reduces what the client sent to the ids, which are all that the request manager is asked with.
// Order and duplicates are kept.
QList<int> idsOf(const std::vector<RequestInfo> &requests)
{
    QList<int> ids;
    for (const RequestInfo &request : requests)
        ids.append(request.requestId);
    return ids;
}

// The elements of a type in a flow: the one with this id, or all.
void forElements(const FlowRegistry &flows, const std::string &flowId, ElementType type, const std::string &objectId,
                 const std::function<void(const FlowObject &)> &visit)
{
    // An unknown flow visits nothing and reports nothing, so callers can't tell it from a flow
    // without such elements. An empty objectId matches each element of the type, and the calls for
    // a whole flow depend on that.
    if (const FlowPtr flow = flows.getFlow(fromWire(flowId)))
        for (const FlowObject &element : flow->getFlowObjects(type))
            if (objectId.empty() || element.getId() == fromWire(objectId))
                visit(element);
}

} // namespace

// Flows

int ostrelservice__GetFlowList(soap *s, ostrelservice__GetFlowListResponse &r)
{
    // The pattern of the calls below: designerCall() refuses a caller who is not logged in before
    // the lambda runs, and makes a SOAP fault of an exception. It runs the lambda before it
    // returns, so capturing the arguments and the answer by reference is enough. SOAP_OK says that
    // the lambda came to its end, not that the server did what was asked; that stands in the
    // answer.
    return designerCall(s, [&](DesignerCall &c) { r.flowList = toWire(c.server.flows.getFlowIdList()); });
}

int ostrelservice__GetAllFlows07(soap *s, ostrelservice__GetAllFlows07Response &r)
{
    return designerCall(s, [&](DesignerCall &c) {
        // Uses the same list of ids as GetFlowList, but sends the complete XML of the flows, so
        // the answer grows with the size of all of them together.
        for (const QString &id : c.server.flows.getFlowIdList())
            r.flowList.push_back(toWire(c.server.flows.getFlowXml(id)));
    });
}

int ostrelservice__GetFlowById(soap *s, std::string id, std::string &flowXml)
{
    return designerCall(s, [&](DesignerCall &c) { flowXml = toWire(c.server.flows.getFlowXml(fromWire(id))); });
}

int ostrelservice__GetFlowVersions(soap *s, Texts ids, ostrelservice__GetFlowVersionsResponse &r)
{
    return designerCall(s, [&](DesignerCall &c) {
        for (const std::string &id : ids) {
            const FlowPtr flow = c.server.flows.getFlow(fromWire(id));
            // An unknown flow gets an empty text and is not left out, since the client matches
            // versions to ids by position. For the ids A, X and B, where X does not exist, the
            // answer has three values, and the second is empty.
            r.values.push_back(flow ? flow->version().toStdString() : std::string());
        }
    });
}

int ostrelservice__GetUniqueId(soap *s, std::string &uniqueId)
{
    return designerCall(s, [&](DesignerCall &c) { uniqueId = std::to_string(c.server.submission.getUniqueId()); });
}

int ostrelservice__SubmitFlow(soap *s, std::string flowXml, bool validate, SubmitResult &r)
{
    // Whether the flow was accepted is to be read from the XML in the answer. The return value
    // tells nothing about it.
    return designerCall(s, [&](DesignerCall &c) { setAnswer(r, c.server.submission.submitFlow(fromWire(flowXml), validate)); });
}

// Despite its name and that of its parameter, this takes the XML that renameFlow() reads, and
// answers in the same form as SubmitFlow.
int ostrelservice__SubmitFlowName(soap *s, std::string flowXml, SubmitResult &r)
{
    return designerCall(s, [&](DesignerCall &c) { setAnswer(r, c.server.submission.renameFlow(fromWire(flowXml))); });
}

int ostrelservice__RemoveFlow(soap *s, std::string id, bool &result)
{
    return designerCall(s, [&](DesignerCall &c) { result = c.server.submission.removeFlow(fromWire(id)); });
}

int ostrelservice__RemoveFlowWithoutFiles(soap *s, std::string id, bool &result)
{
    return designerCall(s, [&](DesignerCall &c) { result = c.server.submission.removeFlowWithoutFiles(fromWire(id)); });
}

// The import runs in the server, so the path must be valid on the server's machine and for the
// server's account, not for those of the designer.
int ostrelservice__ImportFlow(soap *s, std::string filePath, SubmitResult &r)
{
    return designerCall(s, [&](DesignerCall &c) { setAnswer(r, c.server.importer.importFlow(fromWire(filePath))); });
}

int ostrelservice__ExportFlow(soap *s, std::string id, std::string filePath, std::string &result)
{
    return designerCall(s, [&](DesignerCall &c) {
        const FlowPtr flow = c.server.flows.getFlow(fromWire(id));
        // Only a failure writes to the result; after a successful export it stays as gSOAP passed
        // it in. An unknown flow and a failed export give the same answer. The test for the flow
        // must come first, because exportFlow() is then not called without one.
        if (!flow || !FlowExport::exportFlow(flow, fromWire(filePath), c.server.tools, *c.server.settings.values()))
            result = "<Data><Abort/></Data>";
    });
}

int ostrelservice__GetFlowElements(soap *s, std::string id, ostrelservice__GetFlowElementsResponse &r)
{
    return designerCall(s, [&](DesignerCall &c) {
        const FlowPtr flow = c.server.flows.getFlow(fromWire(id));
        // An unknown flow is answered with an empty list, and not with an error.
        if (!flow)
            return;
        for (const FlowElementInfo &element : getFlowElements(*flow, *c.server.settings.values())) {
            // The reference is good only until the next emplace_back(), which may move the
            // elements. That is why each one is filled completely before the loop goes on.
            FlowElement &info = r.elements.emplace_back();
            info.elementName = toWire(element.name);
            info.elementBackingPath = toWire(element.folder);
            info.elementInConnection = element.incoming;
        }
    });
}

// What flows do

int ostrelservice__StartFlow(soap *s, std::string id, bool &result)
{
    return designerCall(s, [&](DesignerCall &c) {
        c.server.schedule.startFlowById(fromWire(id)); // A failure is reported in the log.
        result = true;
    });
}

int ostrelservice__StopFlow(soap *s, std::string id, bool &result)
{
    // As with StartFlow, true means that the schedule was told, and not that the flow has stopped.
    // GetFlowStatus gives the actual state.
    return designerCall(s, [&](DesignerCall &c) {
        c.server.schedule.stopFlowById(fromWire(id));
        result = true;
    });
}

int ostrelservice__GetFlowStatus(soap *s, std::string id, std::string &status)
{
    return designerCall(s, [&](DesignerCall &c) { status = toWire(flowStateText(c.server.schedule.stateOf(fromWire(id)))); });
}

int ostrelservice__GetFlowsStatus(soap *s, Texts ids, ostrelservice__GetFlowsStatusResponse &r)
{
    // One text for each id, in the order of the ids, and in the same words as GetFlowStatus uses.
    // The states are asked one after the other, so together they are no picture of a single
    // moment.
    return designerCall(s, [&](DesignerCall &c) {
        for (const std::string &id : ids)
            r.values.push_back(toWire(flowStateText(c.server.schedule.stateOf(fromWire(id)))));
    });
}

int ostrelservice__SetHoldProperty(soap *s, std::string holdXml, bool &result)
{
    return designerCall(s, [&](DesignerCall &c) { result = c.server.submission.setHoldProperty(fromWire(holdXml)); });
}

int ostrelservice__ScanFoldersNow(soap *s, std::string flowId, bool &result)
{
    // Hands an empty object id to the processor in place of a folder's. The caller is checked in
    // ScanNow, so nothing that needs a login may be added before this line.
    return ostrelservice__ScanNow(s, flowId, {}, result);
}

int ostrelservice__ScanNow(soap *s, std::string flowId, std::string objectId, bool &result)
{
    // The ids go to the processor unchecked by this call, and the result is true whether or not
    // they name a folder.
    return designerCall(s, [&](DesignerCall &c) {
        c.server.processor.scanFoldersNow(fromWire(flowId), fromWire(objectId));
        result = true;
    });
}

int ostrelservice__CheckAllFTPsNow(soap *s, std::string flowId, bool &result)
{
    // The empty object id makes forElements() take all FTPReceive elements of the flow.
    return ostrelservice__CheckFTPNow(s, flowId, {}, result);
}

int ostrelservice__CheckFTPNow(soap *s, std::string flowId, std::string objectId, bool &result)
{
    return designerCall(s, [&](DesignerCall &c) {
        // checkFtpNow() takes one element at a time, so the elements are looked up here. The
        // lambda passes the id of the element it was given, and not objectId, which is empty when
        // the whole flow is meant. The result is true even if no element was found.
        forElements(c.server.flows, flowId, ElementType::FTPReceive, objectId,
                    [&](const FlowObject &element) { c.server.processor.checkFtpNow(fromWire(flowId), element.getId()); });
        result = true;
    });
}

int ostrelservice__CheckAllMailsNow(soap *s, std::string flowId, bool &result)
{
    return ostrelservice__CheckMailNow(s, flowId, {}, result);
}

int ostrelservice__CheckMailNow(soap *s, std::string flowId, std::string objectId, bool &result)
{
    return designerCall(s, [&](DesignerCall &c) {
        // Works like CheckFTPNow, for the MailReceive elements: an unknown flow or id leads to no
        // check, and still to true.
        forElements(c.server.flows, flowId, ElementType::MailReceive, objectId,
                    [&](const FlowObject &element) { c.server.processor.checkMailNow(fromWire(flowId), element.getId()); });
        result = true;
    });
}

int ostrelservice__ClearLeaveOriginalsList(soap *s, std::string flowId, std::string objectId, bool &result)
{
    return designerCall(s, [&](DesignerCall &c) {
        const FlowPtr flow = c.server.flows.getFlow(fromWire(flowId));
        // Without the flow there is no element to look up, and an empty FlowObject takes its
        // place. The lines below can then go on without a case of their own for it.
        const FlowObject element = flow ? flow->getFlowObject(fromWire(objectId)) : FlowObject();
        const QString file = originalsListOf(element, *c.server.settings.values());
        // An opened list is emptied through its object. If none could be opened, the file is
        // deleted instead, and a file that does not exist counts as cleared. The result is
        // therefore false only when clear() or the deletion fails. An empty path opens no list and
        // names no existing file, which gives true.
        const auto list = file.isEmpty() ? nullptr : LeaveOriginalsList::open(file);
        // A running folder shares this list. One that can't be read is begun anew when the flow starts.
        result = list ? list->clear() : !QFile::exists(file) || QFile::remove(file);
        // The order of these tests picks the message that names the cause: without a flow the
        // element is empty too, and the folder would be blamed. The messages go to the log and
        // leave the result as it is.
        if (!flow)
            Logging::instance().log(LogType::Error, "Flow with internal ID = %1 does not exist", fromWire(flowId));
        else if (element.isNull())
            Logging::instance().log(LogType::Error, "Folder with internal ID = %1 does not exist", fromWire(objectId));
        else if (!result)
            Logging::instance().log(LogType::Error, "Failed save file: %1", file);
    });
}

// Elements and their properties

int ostrelservice__GetUIXml(soap *s, std::string &xmlString)
{
    return designerCall(s, [&](DesignerCall &c) { xmlString = toWire(c.server.questions.getUIXml()); });
}

int ostrelservice__GetPluginData(soap *s, std::string objType, std::string flowXml, std::string objectId, std::string propName,
                                 std::string objectInfo, ostrelservice__GetPluginDataResponse &r)
{
    return designerCall(s, [&](DesignerCall &c) {
        // The flow is read from the XML that the designer sends, and not taken from the registry,
        // so the answer fits the flow as it looks in the designer, submitted or not. The object
        // lives until the lambda ends, and getPluginData() gets a plain pointer to it, which is
        // null if the XML could not be read.
        const auto flow = Flow::openFromString(fromWire(flowXml));
        // The order of the arguments differs from that of the SOAP call: property and object info
        // come before the flow and the element's id. Most are texts, so a mix-up would compile.
        r.values = toWire(c.server.questions.getPluginData(fromWire(objType), fromWire(propName), fromWire(objectInfo),
                                                           flow.get(), fromWire(objectId)));
    });
}

int ostrelservice__GetConnectionData(soap *s, std::string objType, std::string flowXml, std::string objectId, std::string connId,
                                     std::string propName, std::string objectInfo, ostrelservice__GetConnectionDataResponse &r)
{
    return designerCall(s, [&](DesignerCall &c) {
        const auto flow = Flow::openFromString(fromWire(flowXml));
        // The same question as in GetPluginData, with the id of a connection as one more argument
        // at the end.
        r.values = toWire(c.server.questions.getPluginData(fromWire(objType), fromWire(propName), fromWire(objectInfo),
                                                           flow.get(), fromWire(objectId), fromWire(connId)));
    });
}

int ostrelservice__IsPropertyValid(soap *s, std::string flowXml, std::string objectId, std::string tag, std::string value,
                                   bool &values)
{
    // An empty connection id stands for a property of the element itself. The output is a single
    // bool, whatever its name suggests.
    return ostrelservice__IsConnectionPropertyValid(s, flowXml, objectId, {}, tag, value, values);
}

int ostrelservice__IsConnectionPropertyValid(soap *s, std::string flowXml, std::string objectId, std::string connId,
                                             std::string tag, std::string value, bool &values)
{
    return designerCall(s, [&](DesignerCall &c) {
        const auto flow = Flow::openFromString(fromWire(flowXml)); // A flow that cannot be read is refused at its submission.
        // An unreadable flow counts as valid, so the designer does not blame the property for it.
        // The test must stay in front, because isPropertyValid() takes the flow by reference, and
        // a null pointer can't be followed.
        values = !flow ||
                 c.server.questions.isPropertyValid(*flow, fromWire(objectId), fromWire(tag), fromWire(value), fromWire(connId));
    });
}

int ostrelservice__GetVariableValue(soap *s, Texts varList, VariableInfo varInfo, ostrelservice__GetVariableValueResponse &r)
{
    // Nothing of the DesignerCall is used here, so it has no name. The call still goes through
    // designerCall(), for the login and for exceptions.
    return designerCall(s, [&](DesignerCall &) {
        // No variables, no work: the list in the answer then stays empty.
        if (!varList.empty())
            r.values = toWire(getVariableValue(fromWire(varList), fromWire(varInfo.flowId), fromWire(varInfo.objectId),
                                               fromWire(varInfo.propName), fromWire(varInfo.jobPrefix), varInfo.isCondition));
    });
}

int ostrelservice__SetApplicationPath(soap *s, std::string pluginName, std::string applicationPath, bool &result)
{
    return designerCall(s, [&](DesignerCall &c) {
        result = c.server.questions.setApplicationPath(fromWire(pluginName), fromWire(applicationPath));
    });
}

int ostrelservice__SearchForApplication(soap *s, std::string pluginName, std::string &applicationPath)
{
    return designerCall(
        s, [&](DesignerCall &c) { applicationPath = toWire(c.server.questions.searchForApplication(fromWire(pluginName))); });
}

// Jobs and problems

int ostrelservice__GetJobInfo(soap *s, std::string jobPath, std::vector<CustomColumn> customCols, FilesPaneJobInfo &r)
{
    return designerCall(s, [&](DesignerCall &) { r = toWire(getJobInfo(fromWire(jobPath), columnsOf(customCols))); });
}

int ostrelservice__GetJobsInfo(soap *s, Texts jobsPath, std::vector<CustomColumn> customCols,
                               ostrelservice__GetJobsInfoResponse &r)
{
    return designerCall(s, [&](DesignerCall &) {
        // The columns are the same for all jobs, so they are converted once, before the loop. The
        // answer has one entry for each path, in the order of the paths.
        const QList<JobInfoPair> columns = columnsOf(customCols);
        for (const std::string &path : jobsPath)
            r.jobsInfo.push_back(toWire(getJobInfo(fromWire(path), columns)));
    });
}

int ostrelservice__GetJobDatasets(soap *s, std::string jobId, ostrelservice__GetJobDatasetsResponse &r)
{
    return designerCall(s, [&](DesignerCall &) {
        // The job is found by its prefix, and not by its path as in GetJobInfo. An unknown job
        // gives an empty list, just like a job without datasets.
        if (const auto ticket = FileManager::instance().getFileIJTByPrefix(fromWire(jobId)))
            for (const JobDataset &dataset : MetadataManager::instance().getJobDatasets(*ticket))
                r.datasets.push_back(toWire(dataset));
    });
}

int ostrelservice__GetProgressInfo(soap *s, std::string &xmlProgress)
{
    return designerCall(s, [&](DesignerCall &) { xmlProgress = toWire(LogManager::instance().getProgressInfo()); });
}

int ostrelservice__GetDashboardData(soap *s, std::string &dataXml)
{
    // The dashboard's data can be assigned to a std::string as it is, and so needs no toWire().
    return designerCall(s, [&](DesignerCall &c) { dataXml = c.dashboard.data(); });
}

int ostrelservice__RetryDashboardItems(soap *s, Texts itemIds, bool &result)
{
    return designerCall(s, [&](DesignerCall &c) {
        // Some may be over already. The others are retried all the same.
        const auto count = std::ranges::count_if(itemIds, [&](const std::string &id) { return c.dashboard.retry(fromWire(id)); });
        // True only if all items could be retried. With three ids of which one is over already,
        // count is 2, and the result is false although two were retried. An empty list gives true.
        // Counting matters: all_of() would stop at the first item that fails and leave the rest
        // alone.
        result = size_t(count) == itemIds.size();
    });
}

int ostrelservice__RetryJob(soap *s, std::string jobPath, bool &result)
{
    return ostrelservice__RetryJobs(s, {jobPath}, result);
}

int ostrelservice__RetryJobs(soap *s, Texts jobsPath, bool &result)
{
    return designerCall(s, [&](DesignerCall &) {
        // The jobs are only queued here. True says that the list was worked through, and not that
        // a retry has succeeded.
        for (const std::string &path : jobsPath)
            ProblemJobManager::instance().queueJobForRetry(fromWire(path));
        result = true;
    });
}

// Long work

int ostrelservice__SendDesignerRequest(soap *s, std::string requestStr, std::string &resultStr)
{
    // Hands the requests to the request manager and returns its answer. The next two calls refer
    // to requests by their ids, to ask how far they are or to abort them.
    return designerCall(s, [&](DesignerCall &c) { resultStr = toWire(c.requests.parseRequestList(fromWire(requestStr))); });
}

int ostrelservice__CheckRequestStatus(soap *s, std::vector<RequestInfo> inRequestInfoList, std::string &resultStr)
{
    return designerCall(s, [&](DesignerCall &c) { resultStr = toWire(c.requests.getStatusList(idsOf(inRequestInfoList))); });
}

int ostrelservice__AbortDesignerRequest(soap *s, std::vector<RequestInfo> inRequestInfoList, std::string &)
{
    // The output has no name because nothing is written to it; the client gets it as gSOAP made
    // it.
    return designerCall(s, [&](DesignerCall &c) { c.requests.abortRequests(idsOf(inRequestInfoList)); });
}

// Logs, users, settings

int ostrelservice__GetDatabase(soap *s, std::string &database)
{
    return designerCall(s, [&](DesignerCall &) { database = toWire(LogManager::instance().getDatabaseFile()); });
}

int ostrelservice__GetUserDatabase(soap *s, std::string &database)
{
    return designerCall(s, [&](DesignerCall &) { database = toWire(UserDBManager::instance().getDatabaseFile()); });
}

int ostrelservice__GetRattlowLogs(soap *s, std::string lastDateTime, ostrelservice__GetRattlowLogsResponse &r)
{
    return designerCall(s, [&](DesignerCall &) {
        const QDateTime since = fromStampTime(fromWire(lastDateTime));
        // The limit also means that one answer may not be the whole log. A client that gets as
        // many records as the limit allows has to reckon with more, and asks again with a later
        // time.
        for (const LogRecord &record : LogManager::instance().getLogRecords(since, allRecords, logRecordsPerAnswer))
            r.rattlowLogs.push_back(toWire(record));
    });
}

int ostrelservice__ClearLogs(soap *s, bool &result)
{
    return designerCall(s, [&](DesignerCall &) { result = LogManager::instance().deleteAllLogItems(); });
}

int ostrelservice__ResetStatistics(soap *s, bool &result)
{
    return designerCall(s, [&](DesignerCall &) { result = LogManager::instance().deleteStatisticsItems(); });
}

int ostrelservice__GetServerSettings(soap *s, std::string &xmlString)
{
    return designerCall(s, [&](DesignerCall &c) { xmlString = toWire(c.server.settings.getXml()); });
}

int ostrelservice__SubmitSettings(soap *s, std::string settingsXml, bool &result)
{
    return designerCall(s, [&](DesignerCall &c) { result = c.server.settings.submit(fromWire(settingsXml)); });
}

int ostrelservice__NoteFlowsRenewed(soap *s, bool &result)
{
    return designerCall(s, [&](DesignerCall &c) {
        c.server.settings.noteFlowsRenewed();
        result = true;
    });
}

// The server itself

int ostrelservice__GetServerStatus(soap *s, std::string &result)
{
    // This must come before designerCall(), which would refuse such a caller with an error code
    // and no text. Only the application's name counts here; our own designer with a wrong password
    // passes this test and is refused below.
    if (!isOurDesigner(s)) { // Another product's designer learns why its own server cannot be reached.
        result = "Incorrect Server. Another Tidewell server is Running on the same port.";
        // Not an error code, because gSOAP would then send a fault in place of the result, and the
        // text would be lost.
        return SOAP_OK;
    }
    return designerCall(s, [&](DesignerCall &c) { result = toWire(c.server.getServerStatus()); });
}

int ostrelservice__IsNoActivity(soap *s, bool &result)
{
    return designerCall(s, [&](DesignerCall &c) { result = c.server.isNoActivity(); });
}

int ostrelservice__CleanUpNow(soap *s, bool &result)
{
    return designerCall(s, [&](DesignerCall &c) {
        // The result does not depend on how the clean-up goes; it says that the request was passed
        // on.
        c.server.requestCleanUp();
        result = true;
    });
}

int ostrelservice__GetActiveVolumes(soap *s, std::string &)
{
    // The empty handler keeps the login check, so a stranger is refused here as elsewhere. Others
    // get the output as gSOAP made it.
    return designerCall(s, [](DesignerCall &) {});
}

int ostrelservice__ShutdownServer(soap *s, bool &result)
{
    return designerCall(s, [&](DesignerCall &c) {
        // gSOAP sends the answer after this function has returned. So shutdownServer() must come
        // back without waiting for this call to end, or the client would never see the result.
        c.server.shutdownServer();
        result = true;
    });
}

} // namespace ostrelservice
