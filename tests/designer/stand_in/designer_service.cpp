/*
 * Answers the calls of the ostrelservice SOAP interface from a StandIn object instead of doing the
 * work behind them. The listener's prepare step puts the StandIn into the soap context, soap_serve
 * dispatches to a handler, and the handler reaches the same object again through that context.
 * Handlers go through a few shared helpers that first put the call to StandIn::admit under its
 * operation name. The helpers differ in what a refusal looks like to the client: a SOAP fault, a
 * plain false, or, for submitted flows, whatever the StandIn itself answers.
 */
#include "designer/stand_in/example_data.h"
#include "designer/stand_in/services.h"
#include "designer/stand_in/stand_in.h"
#include "env/env_manager.h"
#include "platform/installation.h"
#include "platform/settings_store.h"
#include "services/namespaces.h"
#include "services/ostrelserviceH.h"
#include "services/soap_listener.h"

#include <QDir>

using namespace Qt::StringLiterals;

using std::string;
using Texts = std::vector<string>;

namespace {

// The cast from the untyped user pointer holds only because designerService stores a StandIn
// pointer there before a request is served. Store another type, or leave the pointer null, and
// every handler here breaks without a compile error.
StandIn &serverOf(soap *context)
{
    return *static_cast<StandIn *>(context->user);
}

// Decodes the bytes as UTF-8; toStdString on the way out encodes as UTF-8 again, so text outside
// ASCII survives the round trip.
QString text(const string &wire)
{
    return QString::fromStdString(wire);
}

// One call: recorded, perhaps in trouble, else answered by `act`.
template<class Act>
int serve(soap *context, const char *operation, const QStringList &arguments, Act act)
{
    StandIn &server = serverOf(context);
    // Asking admit comes before `act`, so a refused call changes nothing through `act` and leaves
    // the answer unfilled. The fault code returned here makes gSOAP send a fault to the client in
    // place of the response.
    if (!server.admit(QLatin1String(operation), arguments))
        return soap_receiver_fault(context, "Refused", nullptr);
    act(server);
    return SOAP_OK;
}

// One call that answers a text kept by its name.
int serveText(soap *context, const char *operation, string &answer, const QStringList &arguments = {})
{
    // The operation name serves twice: as the name given to admit and as the key of the stored
    // answer. It therefore has to match the key used in defaultAnswers or setAnswer letter for
    // letter. The arguments go to admit only and play no part in the lookup.
    return serve(context, operation, arguments,
                 [&](StandIn &server) { answer = server.answer(QLatin1String(operation)).toStdString(); });
}

// One call that answers whether it was done: a refused one says no.
int serveOrder(soap *context, const char *operation, bool &done, const QStringList &arguments = {})
{
    // The refusal travels in `done` while the return value is SOAP_OK either way. Handlers with
    // more work to do must therefore test `done`, not the return value, before they go on.
    done = serverOf(context).admit(QLatin1String(operation), arguments);
    return SOAP_OK;
}

// One call that sends a flow: a refused one goes back with the reasons.
int serveFlow(soap *context, const char *operation, ostrelservice::SubmitResult &answer,
              const std::function<StandInAnswer(StandIn &)> &act)
{
    // The verdict of admit is not used here: `act` runs in either case, and its remarks are what
    // tells the client about a refusal. The empty argument list means the flow's XML is not handed
    // to admit.
    serverOf(context).admit(QLatin1String(operation), {});
    const StandInAnswer given = act(serverOf(context));
    answer.outputFlowXml = given.flowXml.toStdString();
    answer.resultXml = given.remarks.toStdString();
    return SOAP_OK;
}

} // namespace

std::unique_ptr<SoapListener> designerService(StandIn &server)
{
    // The lambda keeps a reference to `server`, so the StandIn must outlive the returned listener.
    // Setting the user pointer here is what serverOf relies on.
    return std::make_unique<SoapListener>(SoapService{.socket = platform::serviceSocket("ostrelservice"),
                                                      .namespaces = ostrelservice::namespaces,
                                                      .serve = ostrelservice::soap_serve,
                                                      .prepare = [&server](soap *context) {
                                                          context->user = &server;
                                                          return true;
                                                      }});
}

QMap<QString, QString> defaultAnswers(const QString &root)
{
    // Creates the folder along with missing parents, before the example helpers below are given
    // its path.
    QDir().mkpath(root);
    // Each key is an operation name that serveText looks up. SearchForApplication and
    // GetActiveVolumes also answer through serveText but have no entry here.
    return {
        {u"GetServerStatus"_s, u"Server is Running"_s},    {u"GetUIXml"_s, u"<FlowElements/>"_s},
        {u"GetServerSettings"_s, u"<UserPreferences/>"_s}, {u"GetDatabase"_s, makeExampleLog(root)},
        {u"GetUserDatabase"_s, makeExampleUsers(root)},    {u"GetProgressInfo"_s, u"<ProgressInfo/>"_s},
        {u"GetDashboardData"_s, u"<DashboardData/>"_s},
    };
}

namespace ostrelservice {

int ostrelservice__GetFlowList(soap *context, ostrelservice__GetFlowListResponse &answer)
{
    return serve(context, "GetFlowList", {}, [&](StandIn &server) {
        for (const QString &id : server.flowIds())
            answer.flowList.push_back(id.toStdString());
    });
}

int ostrelservice__GetAllFlows07(soap *context, ostrelservice__GetAllFlows07Response &answer)
{
    return serve(context, "GetAllFlows07", {}, [&](StandIn &server) {
        // Relies on flow() finding a flow for each id that flowIds() lists, since the result is
        // dereferenced straight away. GetFlowById gets its id from the client and so tests first.
        for (const QString &id : server.flowIds())
            answer.flowList.push_back(server.flow(id)->toXmlString().toStdString());
    });
}

int ostrelservice__GetFlowById(soap *context, string id, string &flowXml)
{
    return serve(context, "GetFlowById", {text(id)}, [&](StandIn &server) {
        // An unknown id is not a fault: the call still succeeds and flowXml stays as it came in.
        if (const auto flow = server.flow(text(id)))
            flowXml = flow->toXmlString().toStdString();
    });
}

int ostrelservice__GetUniqueId(soap *context, string &id)
{
    return serve(context, "GetUniqueId", {}, [&](StandIn &server) { id = server.uniqueId().toStdString(); });
}

int ostrelservice__SubmitFlow(soap *context, string flowXml, bool validate, SubmitResult &answer)
{
    // The operation name is passed on to submit as well, because SubmitFlow and SubmitFlowName
    // share that method. Only SubmitFlow lets the client choose validation; the other one passes
    // false.
    return serveFlow(context, "SubmitFlow", answer,
                     [&](StandIn &server) { return server.submit(u"SubmitFlow"_s, text(flowXml), validate); });
}

int ostrelservice__SubmitFlowName(soap *context, string flowXml, SubmitResult &answer)
{
    return serveFlow(context, "SubmitFlowName", answer,
                     [&](StandIn &server) { return server.submit(u"SubmitFlowName"_s, text(flowXml), false); });
}

int ostrelservice__RemoveFlow(soap *context, string id, bool &done)
{
    serveOrder(context, "RemoveFlow", done, {text(id)});
    // The short circuit keeps a refused call from removing anything. The client sees true only if
    // the call was admitted and remove() also succeeded.
    done = done && serverOf(context).remove(text(id));
    return SOAP_OK;
}

int ostrelservice__RemoveFlowWithoutFiles(soap *context, string id, bool &done)
{
    // Runs wholly as RemoveFlow, so admit sees the name RemoveFlow and not this one. A refusal
    // meant for this call has to be set up under that name.
    return ostrelservice__RemoveFlow(context, std::move(id), done);
}

int ostrelservice__ImportFlow(soap *context, string path, SubmitResult &answer)
{
    return serveFlow(context, "ImportFlow", answer, [&](StandIn &server) { return server.import(text(path)); });
}

int ostrelservice__ExportFlow(soap *context, string id, string path, string &problem)
{
    // Two kinds of failure stay apart: a refused call is a SOAP fault, while the text from
    // exportFlow goes back in `problem` on a call that succeeded.
    return serve(context, "ExportFlow", {text(id), text(path)},
                 [&](StandIn &server) { problem = server.exportFlow(text(id), text(path)).toStdString(); });
}

int ostrelservice__GetFlowElements(soap *context, string id, ostrelservice__GetFlowElementsResponse &)
{
    // Once admitted, the call succeeds with the response left as it was, whatever the id.
    return serve(context, "GetFlowElements", {text(id)}, [](StandIn &) {});
}

int ostrelservice__StartFlow(soap *context, string id, bool &done)
{
    serveOrder(context, "StartFlow", done, {text(id)});
    // `done` reports only that the call was admitted; nothing that start() does can change it.
    // StopFlow works the same way.
    if (done)
        serverOf(context).start(text(id));
    return SOAP_OK;
}

int ostrelservice__StopFlow(soap *context, string id, bool &done)
{
    serveOrder(context, "StopFlow", done, {text(id)});
    if (done)
        serverOf(context).stop(text(id));
    return SOAP_OK;
}

int ostrelservice__GetFlowStatus(soap *context, string id, string &status)
{
    return serve(context, "GetFlowStatus", {text(id)}, [&](StandIn &server) { status = server.state(text(id)).toStdString(); });
}

int ostrelservice__GetFlowVersions(soap *context, Texts ids, ostrelservice__GetFlowVersionsResponse &answer)
{
    return serve(context, "GetFlowVersions", {}, [&](StandIn &server) {
        for (const string &id : ids) {
            const ZECore::FlowPtr flow = server.flow(text(id));
            // Pushes one value per requested id, in order, with an empty string for an unknown
            // flow, so the client can match values to ids by position. With three ids of which the
            // second is unknown, the answer still has three values and the middle one is empty.
            answer.values.push_back(flow ? flow->version().toStdString() : string());
        }
    });
}

int ostrelservice__GetFlowsStatus(soap *context, Texts ids, ostrelservice__GetFlowsStatusResponse &answer)
{
    return serve(context, "GetFlowsStatus", {}, [&](StandIn &server) {
        for (const string &id : ids)
            answer.values.push_back(server.state(text(id)).toStdString());
    });
}

int ostrelservice__SetHoldProperty(soap *context, string holdXml, bool &done)
{
    serveOrder(context, "SetHoldProperty", done, {text(holdXml)});
    // As in RemoveFlow, hold() is reached only by an admitted call, and its own result then
    // decides the answer.
    done = done && serverOf(context).hold(text(holdXml));
    return SOAP_OK;
}

int ostrelservice__ScanFoldersNow(soap *context, string flowId, bool &done)
{
    // The answer is the verdict of admit and nothing else happens here. The scan, check and clear
    // calls that follow are built alike and differ only in name and arguments.
    return serveOrder(context, "ScanFoldersNow", done, {text(flowId)});
}

int ostrelservice__ScanNow(soap *context, string flowId, string objectId, bool &done)
{
    return serveOrder(context, "ScanNow", done, {text(flowId), text(objectId)});
}

int ostrelservice__CheckAllFTPsNow(soap *context, string flowId, bool &done)
{
    return serveOrder(context, "CheckAllFTPsNow", done, {text(flowId)});
}

int ostrelservice__CheckFTPNow(soap *context, string flowId, string objectId, bool &done)
{
    return serveOrder(context, "CheckFTPNow", done, {text(flowId), text(objectId)});
}

int ostrelservice__CheckAllMailsNow(soap *context, string flowId, bool &done)
{
    return serveOrder(context, "CheckAllMailsNow", done, {text(flowId)});
}

int ostrelservice__CheckMailNow(soap *context, string flowId, string objectId, bool &done)
{
    return serveOrder(context, "CheckMailNow", done, {text(flowId), text(objectId)});
}

int ostrelservice__ClearLeaveOriginalsList(soap *context, string flowId, string objectId, bool &done)
{
    return serveOrder(context, "ClearLeaveOriginalsList", done, {text(flowId), text(objectId)});
}

int ostrelservice__GetUIXml(soap *context, string &answer)
{
    return serveText(context, "GetUIXml", answer);
}

int ostrelservice__GetPluginData(soap *context, string type, string, string objectId, string property, string,
                                 ostrelservice__GetPluginDataResponse &answer)
{
    // The two choices are fixed, whatever type, object or property is asked for. The unnamed
    // parameters are there to match the service's signature and are not passed to admit.
    return serve(context, "GetPluginData", {text(type), text(objectId), text(property)},
                 [&](StandIn &) { answer.values = {"First choice", "Second choice"}; });
}

int ostrelservice__GetConnectionData(soap *context, string type, string, string, string connection, string property, string,
                                     ostrelservice__GetConnectionDataResponse &answer)
{
    return serve(context, "GetConnectionData", {text(type), text(connection), text(property)},
                 [&](StandIn &) { answer.values = {"First choice", "Second choice"}; });
}

int ostrelservice__IsPropertyValid(soap *context, string, string objectId, string tag, string, bool &valid)
{
    // Validity is simply admission: to make a property count as invalid, the StandIn has to refuse
    // this call. The value of the unnamed parameters has no influence.
    return serveOrder(context, "IsPropertyValid", valid, {text(objectId), text(tag)});
}

int ostrelservice__IsConnectionPropertyValid(soap *context, string, string, string connection, string tag, string, bool &valid)
{
    return serveOrder(context, "IsConnectionPropertyValid", valid, {text(connection), text(tag)});
}

int ostrelservice__GetVariableValue(soap *context, Texts texts, VariableInfo info,
                                    ostrelservice__GetVariableValueResponse &answer)
{
    return serve(context, "GetVariableValue", {text(info.jobPrefix)}, [&](StandIn &) {
        // Gives one value per text, in order, built from the text itself: "abc" comes back as
        // "value of abc". This lets a caller tell a resolved text from the raw one.
        for (const string &one : texts)
            answer.values.push_back("value of " + one);
    });
}

int ostrelservice__SetApplicationPath(soap *context, string plugin, string path, bool &done)
{
    return serveOrder(context, "SetApplicationPath", done, {text(plugin), text(path)});
}

int ostrelservice__SearchForApplication(soap *context, string plugin, string &path)
{
    // The plugin reaches admit but not the lookup, which is by operation name alone.
    return serveText(context, "SearchForApplication", path, {text(plugin)});
}

int ostrelservice__GetJobInfo(soap *context, string path, std::vector<CustomColumn>, FilesPaneJobInfo &answer)
{
    // Only the path is echoed back; the other fields keep the values the answer arrived with.
    return serve(context, "GetJobInfo", {text(path)}, [&](StandIn &) { answer.jobPath = path; });
}

int ostrelservice__GetJobsInfo(soap *context, Texts paths, std::vector<CustomColumn>, ostrelservice__GetJobsInfoResponse &answer)
{
    return serve(context, "GetJobsInfo", {}, [&](StandIn &) {
        // Sizing the list first makes the indexed writes below valid and keeps entry i matched to
        // path i. No paths give an empty list.
        answer.jobsInfo.resize(paths.size());
        for (size_t i = 0; i < paths.size(); ++i)
            answer.jobsInfo[i].jobPath = paths[i];
    });
}

int ostrelservice__GetJobDatasets(soap *context, string jobId, ostrelservice__GetJobDatasetsResponse &answer)
{
    return serve(context, "GetJobDatasets", {text(jobId)}, [&](StandIn &) {
        // Every job id gets this same single dataset.
        DatasetInfo dataset;
        dataset.name = "Submit";
        dataset.model = "XML";
        dataset.body = "<job><client>Acme</client><pages>16</pages></job>";
        answer.datasets.push_back(dataset);
    });
}

int ostrelservice__GetProgressInfo(soap *context, string &answer)
{
    return serveText(context, "GetProgressInfo", answer);
}

int ostrelservice__GetDashboardData(soap *context, string &answer)
{
    return serveText(context, "GetDashboardData", answer);
}

int ostrelservice__RetryDashboardItems(soap *context, Texts ids, bool &done)
{
    // Each id becomes an argument of its own, so admit receives as many arguments as there are
    // ids, and none for an empty request. RetryJobs does the same with paths.
    QStringList list;
    for (const string &id : ids)
        list << text(id);
    return serveOrder(context, "RetryDashboardItems", done, list);
}

int ostrelservice__RetryJob(soap *context, string path, bool &done)
{
    return serveOrder(context, "RetryJob", done, {text(path)});
}

int ostrelservice__RetryJobs(soap *context, Texts paths, bool &done)
{
    QStringList list;
    for (const string &path : paths)
        list << text(path);
    return serveOrder(context, "RetryJobs", done, list);
}

int ostrelservice__SendDesignerRequest(soap *context, string request, string &answer)
{
    // The request text goes to takeRequests only; admit is told the operation name without
    // arguments.
    return serve(context, "SendDesignerRequest", {},
                 [&](StandIn &server) { answer = server.takeRequests(text(request)).toStdString(); });
}

int ostrelservice__CheckRequestStatus(soap *context, std::vector<RequestInfo> requests, string &answer)
{
    return serve(context, "CheckRequestStatus", {}, [&](StandIn &server) {
        QStringList ids;
        // Ids are passed on as decimal text in the order asked, so requests 7 and 12 become "7"
        // and "12".
        for (const RequestInfo &request : requests)
            ids << QString::number(request.requestId);
        answer = server.requestStates(ids).toStdString();
    });
}

int ostrelservice__AbortDesignerRequest(soap *context, std::vector<RequestInfo>, string &)
{
    // Nothing is aborted after admission: the request list is ignored and the answer text stays
    // untouched.
    return serve(context, "AbortDesignerRequest", {}, [](StandIn &) {});
}

int ostrelservice__GetDatabase(soap *context, string &answer)
{
    return serveText(context, "GetDatabase", answer);
}

int ostrelservice__GetUserDatabase(soap *context, string &answer)
{
    return serveText(context, "GetUserDatabase", answer);
}

int ostrelservice__GetRattlowLogs(soap *context, string, ostrelservice__GetRattlowLogsResponse &)
{
    return serve(context, "GetRattlowLogs", {}, [](StandIn &) {});
}

int ostrelservice__ClearLogs(soap *context, bool &done)
{
    return serveOrder(context, "ClearLogs", done);
}

int ostrelservice__ResetStatistics(soap *context, bool &done)
{
    return serveOrder(context, "ResetStatistics", done);
}

int ostrelservice__GetServerSettings(soap *context, string &answer)
{
    return serveText(context, "GetServerSettings", answer);
}

int ostrelservice__SubmitSettings(soap *context, string settingsXml, bool &done)
{
    serveOrder(context, "SubmitSettings", done);
    // Stores the settings under the name that GetServerSettings looks up, not under this call's
    // own name, so that a later read can return what was submitted. A refused call leaves the
    // earlier settings in place.
    if (done)
        serverOf(context).setAnswer(u"GetServerSettings"_s, text(settingsXml));
    return SOAP_OK;
}

int ostrelservice__NoteFlowsRenewed(soap *context, bool &done)
{
    serveOrder(context, "NoteFlowsRenewed", done);
    // Unlike the other handlers, this one writes outside the StandIn, to the machine-wide settings
    // kept under the current server id. Code that calls it should expect that side effect; a
    // refused call writes nothing.
    if (done)
        platform::openSettings(platform::SettingsScope::Machine, ZECore::EnvManager::serverId())
            ->setValue("VersionChanged", "No");
    return SOAP_OK;
}

int ostrelservice__GetServerStatus(soap *context, string &answer)
{
    return serveText(context, "GetServerStatus", answer);
}

int ostrelservice__IsNoActivity(soap *context, bool &idle)
{
    // Idle means admitted here, so refusing this call is the way to make the server look busy.
    return serveOrder(context, "IsNoActivity", idle);
}

int ostrelservice__CleanUpNow(soap *context, bool &done)
{
    return serveOrder(context, "CleanUpNow", done);
}

int ostrelservice__GetActiveVolumes(soap *context, string &answer)
{
    return serveText(context, "GetActiveVolumes", answer);
}

int ostrelservice__ShutdownServer(soap *context, bool &done)
{
    // Only admit hears of the shutdown; nothing here stops the listener.
    return serveOrder(context, "ShutdownServer", done);
}

} // namespace ostrelservice
