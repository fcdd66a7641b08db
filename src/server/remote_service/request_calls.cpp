// The operations that send, poll and abort a client's request lists.
#include "corekit/requests/basic_request.h"
#include "server/remote_service/remote_call.h"
#include "services/quillonH.h"

using namespace ZECore;

namespace quillon {

namespace {

QList<int> requestIds(const std::vector<RequestInfo> &requests)
{
    QList<int> ids;
    for (const RequestInfo &request : requests)
        ids << request.requestId;
    return ids;
}

} // namespace

// When no manager can be opened for this user and address, the failure travels in the result text
// as SendResult::Error, while the SOAP call itself succeeds.
int quillon__SendClientRequest(soap *context, std::string requests, std::string &result)
{
    return authenticated(context, [&](RemoteCall &call) {
        const auto manager = call.parts().requests.open(call.user(), call.address());
        result = toWire(manager ? manager->parseRequestList(fromWire(requests)) : formatSendResult(SendResult::Error));
        return SOAP_OK;
    });
}

int quillon__CheckClientRequestStatus(soap *context, std::vector<RequestInfo> requests, std::string &result)
{
    // Polling looks the manager up with find(), where sending uses open(). Without one the result
    // stays as it was passed in, and the call still succeeds.
    return authenticated(context, [&](RemoteCall &call) {
        if (const auto manager = call.parts().requests.find(call.user(), call.address()))
            result = toWire(manager->getStatusList(requestIds(requests)));
        return SOAP_OK;
    });
}

// Aborting without a manager counts as success too. The result parameter is never filled, so the
// answer doesn't say which requests were reached.
int quillon__AbortClientRequest(soap *context, std::vector<RequestInfo> requests, std::string &)
{
    return authenticated(context, [&](RemoteCall &call) {
        if (const auto manager = call.parts().requests.find(call.user(), call.address()))
            manager->abortRequests(requestIds(requests));
        return SOAP_OK;
    });
}

} // namespace quillon
