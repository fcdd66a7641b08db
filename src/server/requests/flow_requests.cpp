/*
 * Carries out the designer's requests that submit, start or import a flow, or write a message to
 * the log. Each function takes its arguments as texts from the request's "Data" and returns an
 * Outcome, from which ServerRequest::work derives the end state. Submit and import also leave two
 * XML texts in the result, under the names that ServerRequest::kindOf lists for them.
 */
#include "server/requests/flow_requests.h"

#include "corekit/log/log_interface.h"
#include "corekit/text/cdata_fixer.h"
#include "server/exchange/flow_import.h"
#include "server/processing/flow_schedule.h"
#include "server/requests/request.h"
#include "server/requests/server_parts.h"

using namespace ZECore;

namespace {

void addXml(ServerRequest &request, const char *name, const QString &xml)
{
    request.result().add(name, CDATAFixer::encodeCDATASection(xml)).cdata = true;
}

} // namespace

Outcome flowRequests::validate(ServerRequest &, ServerParts &)
{
    return Outcome::Done;
}

Outcome flowRequests::submit(ServerRequest &request, ServerParts &server)
{
    const QString flowXml = CDATAFixer::decodeCDATASection(request.data("FlowXml"));
    const SubmitAnswer answer =
        server.submission.submitFlow(flowXml, request.hasMembers(), [&](const QString &text) { request.setStatus(text); });
    addXml(request, "OutputFlowXml", answer.outputFlowXml);
    addXml(request, "SubmitResultXml", answer.resultXml);
    // Refused still ends this request as Finished, but makes its execute return false, so a start
    // request around it fails without activating the flow.
    return answer.done ? Outcome::Done : Outcome::Refused;
}

Outcome flowRequests::start(ServerRequest &request, ServerParts &server)
{
    server.schedule.startFlowById(request.data("FlowId"));
    return Outcome::Done;
}

Outcome flowRequests::import(ServerRequest &request, ServerParts &server)
{
    const SubmitAnswer answer = server.importer.importFlow(request.data("FlowPath"));
    addXml(request, "ImportedFlowXml", answer.outputFlowXml);
    addXml(request, "ImportResultXml", answer.resultXml);
    return Outcome::Done;
}

Outcome flowRequests::saveMessage(ServerRequest &request, ServerParts &)
{
    // Both elements are optional: when either is missing, the message is logged with an empty
    // argument.
    const XmlNode *arguments = request.data().child("ArgumentList");
    const XmlNode *argument = arguments ? arguments->child("ArgumentStr") : nullptr;
    Logging::instance().log(LogType::Warning, request.data("MessageStr"), argument ? argument->text : QString());
    return Outcome::Done;
}
