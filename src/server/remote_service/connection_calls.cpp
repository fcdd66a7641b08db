// The operations with which a client tests its connection and its login.
#include "corekit/users/user_db.h"
#include "server/remote_service/remote_call.h"
#include "server/settings/settings_values.h"
#include "services/quillonH.h"

namespace quillon {

// Does without authenticated(), so a client with a wrong login still learns that the server can be
// reached.
int quillon__CheckConnect(soap *, int &isReachable)
{
    isReachable = 1;
    return SOAP_OK;
}

int quillon__GetCompressClientJobs(soap *context, bool &compresses)
{
    return authenticated(context, [&](RemoteCall &call) {
        compresses = call.settings()->compressClientJobs;
        return SOAP_OK;
    });
}

int quillon__CheckUserNameAndPass(soap *context, int &role)
{
    return authenticated(context, [&](RemoteCall &call) {
        // The role travels as its bare number, so renumbering the roles would change what clients
        // read.
        role = int(ZECore::UserDBManager::instance().getUserRole(call.user()));
        return SOAP_OK;
    });
}

int quillon__CloseConnection(soap *context, int &)
{
    // The login check alone makes the result. The output number is left as it came.
    return authenticated(context, [](RemoteCall &) { return SOAP_OK; });
}

int quillon__GetStatus(soap *context, quillon__GetStatusResponse &response)
{
    // A wrong login is told inside a normal answer here, not as a fault. So this operation takes
    // the call itself instead of going through authenticated(), and the name and version go out in
    // both cases.
    const RemoteCall &call = RemoteCall::of(context);
    Status &status = response.res.emplace_back();
    status.mServerName = toWire(call.settings()->serverName);
    status.mStatus = call.isLoggedIn() ? "Connected" : "Wrong user or password";
    status.mFlavourName = "Nevaro";
    status.mReleaseVersionNumber = WireVersion::release;
    status.mReleaseTypeNumber = WireVersion::releaseType;
    status.mUpdateVersionNumber = WireVersion::update;
    // Clients expect this word, whatever the server runs on.
    status.mOperatingSystemName = "Windows";
    return SOAP_OK;
}

} // namespace quillon
