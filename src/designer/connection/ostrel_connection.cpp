/*
 * Turns each operation of the server into a method that returns a QFuture. A method names the
 * generated function, a Patience and its arguments; ask hands them to askThrough, which queues a
 * call on a SoapCaller. Within that call toWire converts the arguments and fromWire the answer,
 * each chosen by overload from the types alone. Status queries go through a caller of their own,
 * so they do not count as pending requests. A new operation needs only a method, as long as its
 * types have conversions.
 */
#include "designer/connection/ostrel_connection.h"

#include "corekit/text/name_text.h"
#include "services/namespaces.h"
#include "services/ostrelserviceH.h"
#include "services/wire_text.h"

using namespace ostrelservice;

namespace {

// Converts the arguments of a call.
std::string toWire(const QString &text)
{
    return ZECore::toSanitizedUtf8(text).toStdString();
}
// A large flow needs a second. This runs on the thread of the calls.
std::string toWire(const ZECore::FlowPtr &flow)
{
    return toWire(flow->toXmlString());
}
// A bare string literal would land here, because C++ prefers pointer to bool over a conversion to
// QString. Texts must therefore reach ask as QString.
bool toWire(bool value)
{
    return value;
}
std::vector<std::string> toWire(const QStringList &texts)
{
    std::vector<std::string> list;
    for (const QString &text : texts)
        list.push_back(toWire(text));
    return list;
}
// Each id gets a record of its own, so the ids 7 and 9 become two records in that order. An empty
// list becomes an empty vector.
std::vector<RequestInfo> toWire(const QList<int> &ids)
{
    std::vector<RequestInfo> list(ids.size());
    for (size_t i = 0; i < list.size(); ++i)
        list[i].requestId = ids[qsizetype(i)];
    return list;
}
// query.texts is not part of this record; getVariableValue passes it as a separate argument.
VariableInfo toWire(const VariableQuery &query)
{
    VariableInfo info;
    info.jobPrefix = toWire(query.jobPrefix);
    info.flowId = toWire(query.flowId);
    info.propName = toWire(query.propertyName);
    info.objectId = toWire(query.elementId);
    info.isCondition = query.lastIsCondition;
    return info;
}

// For each result type: the record that the operation fills, and its conversion.
bool fromWire(bool value)
{
    return value;
}
QString fromWire(const std::string &text)
{
    // fromStdString decodes UTF-8, so the surrogates have to be joined in the raw text before it.
    return QString::fromStdString(joinSurrogates(text));
}
QStringList fromWire(const std::vector<std::string> &texts)
{
    QStringList list;
    for (const std::string &text : texts)
        list << fromWire(text);
    return list;
}
// The flow's XML is decoded once and used twice, as text and as a parsed flow. The parsing happens
// within the call, too, so the receiver of the future does not have to do it.
SubmitAnswer fromWire(const SubmitResult &answer)
{
    const QString flow = fromWire(answer.outputFlowXml);
    return {flow, fromWire(answer.resultXml), ZECore::Flow::openFromString(flow)};
}
// Fits any response record with a flowList member, so such operations need no conversion of their
// own. A record that had both flowList and values would fit two templates and not compile.
template<class Response>
    requires requires(const Response &answer) { answer.flowList; }
QStringList fromWire(const Response &answer)
{
    return fromWire(answer.flowList);
}

// Each character of a text stands for a byte. Plain ASCII, as most datasets are, needs no conversion.
QByteArray bodyOf(const DatasetInfo &dataset)
{
    // The base64 form counts only when the plain body is empty. If both are empty, so is the
    // result.
    if (dataset.body.empty())
        return QByteArray::fromBase64(QByteArray::fromStdString(dataset.bodyBase64));
    // The cast is needed where char is signed: the byte 0xC3 would be negative there and pass as
    // less than 0x80.
    const bool isAscii = std::all_of(dataset.body.begin(), dataset.body.end(), [](char letter) { return uchar(letter) < 0x80; });
    // A byte 0xE9 arrives as the UTF-8 pair C3 A9; fromWire makes it the character U+00E9, and
    // toLatin1 makes it the single byte E9 again.
    return isAscii ? QByteArray::fromStdString(dataset.body) : fromWire(dataset.body).toLatin1();
}

QList<ZECore::JobDataset> fromWire(const ostrelservice__GetJobDatasetsResponse &answer)
{
    QList<ZECore::JobDataset> datasets;
    for (const DatasetInfo &info : answer.datasets) {
        // The values follow the order of JobDataset's members. A dataset with an error stays in
        // the list and carries its error text.
        datasets << ZECore::JobDataset{fromWire(info.name), fromWire(info.model), bodyOf(info), fromWire(info.error)};
    }
    return datasets;
}
template<class Response>
    requires requires(const Response &answer) { answer.values; }
QStringList fromWire(const Response &answer)
{
    return fromWire(answer.values);
}

// The record is the last parameter of the generated function.
template<class Function>
struct AnswerOf;
// For int (*)(soap *, const char *, const char *, std::string, bool &) the last parameter is bool
// &, so Type is bool. The reference is removed so that askThrough can declare a variable of this
// type.
template<class... Parameters>
struct AnswerOf<int (*)(Parameters...)>
{
    using Type = std::remove_reference_t<std::tuple_element_t<sizeof...(Parameters) - 1, std::tuple<Parameters...>>>;
};

// The arguments are taken by value and copied into the lambda, because the call runs later on
// another thread, when the variables of the method that asked are gone.
template<class Result, class Operation, class... Arguments>
QFuture<Result> askThrough(SoapCaller &caller, Patience patience, Operation operation, Arguments... arguments)
{
    return caller.call<Result>(patience, [=](soap *context, const char *address) -> std::optional<Result> {
        // The braces give the record a defined start value, such as false for a bool.
        typename AnswerOf<Operation>::Type answer{};
        // The order is that of the generated functions: context, address, SOAP action, the
        // operation's own arguments, then the record. toWire runs here and not in the calling
        // method, which keeps slow conversions off the caller's thread.
        if (operation(context, address, nullptr, toWire(arguments)..., answer) != SOAP_OK)
            return {};
        return fromWire(answer);
    });
}

constexpr int whileBusyMilliseconds = 100;

constexpr SoapCaller::Peer server{.namespaces = ostrelservice::namespaces, .service = "ostrelservice"};

} // namespace

// Binds askThrough to m_caller, whose calls are the ones that isRequestPending and idle look at.
template<class Result, class Operation, class... Arguments>
QFuture<Result> OstrelConnection::ask(Patience patience, Operation operation, Arguments... arguments)
{
    return askThrough<Result>(m_caller, patience, operation, arguments...);
}

// Both callers talk to the same service; they differ only in which calls they carry.
OstrelConnection::OstrelConnection() : m_caller(server), m_statusCaller(server) {}

OstrelConnection::~OstrelConnection() = default;

bool OstrelConnection::isRequestPending() const
{
    // A running status query is not counted, so regular polling does not make the connection look
    // busy.
    return m_caller.isPending();
}

// Looks again every 100 milliseconds and finishes at once if nothing is pending. A request that
// begins during a pause prolongs the wait. The coroutine uses this object after each pause, so the
// connection must outlive it.
QFuture<void> OstrelConnection::idle()
{
    while (isRequestPending())
        co_await GuiLib::pause(whileBusyMilliseconds);
}

// Both callers have to be told, as neither knows the calls of the other.
void OstrelConnection::abort()
{
    m_caller.abort();
    m_statusCaller.abort();
}

QFuture<QString> OstrelConnection::getServerStatus()
{
    // Calls askThrough directly, because ask would send the query through m_caller and make it a
    // pending request.
    return askThrough<QString>(m_statusCaller, Patience::Poll, soap_call_ostrelservice__GetServerStatus);
}

QFuture<QString> OstrelConnection::getUIXml()
{
    return ask<QString>(Patience::Work, soap_call_ostrelservice__GetUIXml);
}

QFuture<QString> OstrelConnection::getUniqueId()
{
    return ask<QString>(Patience::Work, soap_call_ostrelservice__GetUniqueId);
}

QFuture<QString> OstrelConnection::getServerSettings()
{
    return ask<QString>(Patience::Work, soap_call_ostrelservice__GetServerSettings);
}

QFuture<bool> OstrelConnection::submitSettings(QString xml)
{
    return ask<bool>(Patience::Work, soap_call_ostrelservice__SubmitSettings, xml);
}

QFuture<bool> OstrelConnection::noteFlowsRenewed()
{
    return ask<bool>(Patience::Work, soap_call_ostrelservice__NoteFlowsRenewed);
}

QFuture<QString> OstrelConnection::getDatabase()
{
    return ask<QString>(Patience::Question, soap_call_ostrelservice__GetDatabase);
}

QFuture<QString> OstrelConnection::getUserDatabase()
{
    return ask<QString>(Patience::Question, soap_call_ostrelservice__GetUserDatabase);
}

QFuture<bool> OstrelConnection::cleanUpNow()
{
    return ask<bool>(Patience::Work, soap_call_ostrelservice__CleanUpNow);
}

QFuture<bool> OstrelConnection::shutdownServer()
{
    // The server answers before it begins to shut down.
    return ask<bool>(Patience::Poll, soap_call_ostrelservice__ShutdownServer);
}

QFuture<QStringList> OstrelConnection::getFlowList()
{
    return ask<QStringList>(Patience::Poll, soap_call_ostrelservice__GetFlowList);
}

// The operation's name ends in 07, unlike the method's. The conversion depends only on the members
// of its response record.
QFuture<QStringList> OstrelConnection::getAllFlows()
{
    return ask<QStringList>(Patience::Work, soap_call_ostrelservice__GetAllFlows07);
}

QFuture<QString> OstrelConnection::getFlowById(QString id)
{
    return ask<QString>(Patience::Question, soap_call_ostrelservice__GetFlowById, id);
}

QFuture<QStringList> OstrelConnection::getFlowVersions(QStringList ids)
{
    return ask<QStringList>(Patience::Question, soap_call_ostrelservice__GetFlowVersions, ids);
}

QFuture<QString> OstrelConnection::getFlowStatus(QString id)
{
    return ask<QString>(Patience::Poll, soap_call_ostrelservice__GetFlowStatus, id);
}

// Asks for all the ids in one call, where getFlowStatus needs a call for each flow.
QFuture<QStringList> OstrelConnection::getFlowsStatus(QStringList ids)
{
    return ask<QStringList>(Patience::Poll, soap_call_ostrelservice__GetFlowsStatus, ids);
}

QFuture<bool> OstrelConnection::startFlow(QString id)
{
    return ask<bool>(Patience::Work, soap_call_ostrelservice__StartFlow, id);
}

QFuture<bool> OstrelConnection::stopFlow(QString id)
{
    return ask<bool>(Patience::Work, soap_call_ostrelservice__StopFlow, id);
}

QFuture<bool> OstrelConnection::removeFlow(QString id)
{
    return ask<bool>(Patience::Work, soap_call_ostrelservice__RemoveFlow, id);
}

QFuture<bool> OstrelConnection::removeFlowWithoutFiles(QString id)
{
    return ask<bool>(Patience::Work, soap_call_ostrelservice__RemoveFlowWithoutFiles, id);
}

// The flow is turned into XML only when the call runs on its own thread, so it must not be changed
// until the future is finished. The answer carries the server's flow, both as text and parsed, and
// the result.
QFuture<SubmitAnswer> OstrelConnection::submitFlow(ZECore::FlowPtr flow, bool validate)
{
    return ask<SubmitAnswer>(Patience::Work, soap_call_ostrelservice__SubmitFlow, flow, validate);
}

QFuture<SubmitAnswer> OstrelConnection::submitFlowName(ZECore::FlowPtr flow)
{
    return ask<SubmitAnswer>(Patience::Work, soap_call_ostrelservice__SubmitFlowName, flow);
}

QFuture<QString> OstrelConnection::exportFlow(QString id, QString path)
{
    return ask<QString>(Patience::Work, soap_call_ostrelservice__ExportFlow, id, path);
}

QFuture<bool> OstrelConnection::scanFoldersNow(QString flowId)
{
    return ask<bool>(Patience::Question, soap_call_ostrelservice__ScanFoldersNow, flowId);
}

QFuture<bool> OstrelConnection::scanNow(QString flowId, QString elementId)
{
    return ask<bool>(Patience::Question, soap_call_ostrelservice__ScanNow, flowId, elementId);
}

QFuture<bool> OstrelConnection::checkAllFTPsNow(QString flowId)
{
    return ask<bool>(Patience::Question, soap_call_ostrelservice__CheckAllFTPsNow, flowId);
}

QFuture<bool> OstrelConnection::checkFTPNow(QString flowId, QString elementId)
{
    return ask<bool>(Patience::Question, soap_call_ostrelservice__CheckFTPNow, flowId, elementId);
}

QFuture<bool> OstrelConnection::checkAllMailsNow(QString flowId)
{
    return ask<bool>(Patience::Question, soap_call_ostrelservice__CheckAllMailsNow, flowId);
}

QFuture<bool> OstrelConnection::checkMailNow(QString flowId, QString elementId)
{
    return ask<bool>(Patience::Question, soap_call_ostrelservice__CheckMailNow, flowId, elementId);
}

QFuture<bool> OstrelConnection::clearLeaveOriginalsList(QString flowId, QString elementId)
{
    return ask<bool>(Patience::Question, soap_call_ostrelservice__ClearLeaveOriginalsList, flowId, elementId);
}

QFuture<bool> OstrelConnection::setHoldProperty(QString xml)
{
    return ask<bool>(Patience::Work, soap_call_ostrelservice__SetHoldProperty, xml);
}

// Sends the XML of the whole flow along with the one value to be checked, so the cost grows with
// the flow and not with the value. The flow must stay unchanged while the call runs.
QFuture<bool> OstrelConnection::isPropertyValid(ZECore::FlowPtr flow, QString objectId, QString tag, QString value)
{
    return ask<bool>(Patience::Question, soap_call_ostrelservice__IsPropertyValid, flow, objectId, tag, value);
}

QFuture<bool> OstrelConnection::isConnectionPropertyValid(ZECore::FlowPtr flow, QString objectId, QString connectionId,
                                                          QString tag, QString value)
{
    return ask<bool>(Patience::Question, soap_call_ostrelservice__IsConnectionPropertyValid, flow, objectId, connectionId, tag,
                     value);
}

// Four of the arguments are texts, so the compiler cannot notice two that are swapped. Their order
// must be that of the generated function.
QFuture<QStringList> OstrelConnection::getPluginData(QString type, ZECore::FlowPtr flow, QString objectId, QString property,
                                                     QString info)
{
    return ask<QStringList>(Patience::Work, soap_call_ostrelservice__GetPluginData, type, flow, objectId, property, info);
}

// Differs from getPluginData in the connectionId, which comes directly after the objectId.
QFuture<QStringList> OstrelConnection::getConnectionData(QString type, ZECore::FlowPtr flow, QString objectId,
                                                         QString connectionId, QString property, QString info)
{
    return ask<QStringList>(Patience::Work, soap_call_ostrelservice__GetConnectionData, type, flow, objectId, connectionId,
                            property, info);
}

// The query supplies two arguments: its texts as a list, then its other members as one
// VariableInfo record.
QFuture<QStringList> OstrelConnection::getVariableValue(VariableQuery query)
{
    return ask<QStringList>(Patience::Question, soap_call_ostrelservice__GetVariableValue, query.texts, query);
}

QFuture<QString> OstrelConnection::searchForApplication(QString type)
{
    return ask<QString>(Patience::Work, soap_call_ostrelservice__SearchForApplication, type);
}

QFuture<bool> OstrelConnection::setApplicationPath(QString type, QString path)
{
    return ask<bool>(Patience::Question, soap_call_ostrelservice__SetApplicationPath, type, path);
}

// The bodies arrive as plain bytes, as bodyOf has already undone either form of transport.
QFuture<QList<ZECore::JobDataset>> OstrelConnection::getJobDatasets(QString jobId)
{
    return ask<QList<ZECore::JobDataset>>(Patience::Question, soap_call_ostrelservice__GetJobDatasets, jobId);
}

QFuture<bool> OstrelConnection::retryJob(QString path)
{
    return ask<bool>(Patience::Question, soap_call_ostrelservice__RetryJob, path);
}

// Sends all the paths in one call and gets a single bool for them, so the answer does not tell
// which job it is about.
QFuture<bool> OstrelConnection::retryJobs(QStringList paths)
{
    return ask<bool>(Patience::Work, soap_call_ostrelservice__RetryJobs, paths);
}

QFuture<QString> OstrelConnection::getProgressInfo()
{
    return ask<QString>(Patience::Poll, soap_call_ostrelservice__GetProgressInfo);
}

QFuture<QString> OstrelConnection::getDashboardData()
{
    return ask<QString>(Patience::Poll, soap_call_ostrelservice__GetDashboardData);
}

QFuture<bool> OstrelConnection::retryDashboardItems(QStringList ids)
{
    return ask<bool>(Patience::Question, soap_call_ostrelservice__RetryDashboardItems, ids);
}

QFuture<bool> OstrelConnection::resetStatistics()
{
    return ask<bool>(Patience::Question, soap_call_ostrelservice__ResetStatistics);
}

QFuture<bool> OstrelConnection::clearLogs()
{
    return ask<bool>(Patience::Work, soap_call_ostrelservice__ClearLogs);
}

QFuture<QString> OstrelConnection::sendDesignerRequest(QString xml)
{
    return ask<QString>(Patience::Question, soap_call_ostrelservice__SendDesignerRequest, xml);
}

// The ids travel as RequestInfo records, one for each id, and one text answers for them all.
QFuture<QString> OstrelConnection::checkRequestStatus(QList<int> ids)
{
    return ask<QString>(Patience::Question, soap_call_ostrelservice__CheckRequestStatus, ids);
}

QFuture<QString> OstrelConnection::abortDesignerRequest(QList<int> ids)
{
    return ask<QString>(Patience::Question, soap_call_ostrelservice__AbortDesignerRequest, ids);
}
