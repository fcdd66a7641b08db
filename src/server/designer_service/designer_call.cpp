#include "server/designer_service/designer_call.h"

#include "corekit/log/log_message.h"
#include "env/env_manager.h"
#include "server/designer_service/designer_service.h"
#include "server/settings/ostrel_settings.h"
#include "services/local_socket.h"

#include <openssl/crypto.h>
#include <stdsoap2.h>

using namespace ZECore;

namespace {

constexpr int refused = SOAP_PROHIBITED; // 43, which designers know

// The user is "RootDesigner;Nevaro": a name, and the application that calls.
QStringList userParts(const soap *context)
{
    return QString::fromUtf8(context->userid).split(';');
}

// Takes as long for a nearly right password as for a wrong one.
bool isSame(const QByteArray &one, const QByteArray &other)
{
    return one.size() == other.size() && CRYPTO_memcmp(one.data(), other.data(), one.size()) == 0;
}

bool knowsLogin(const soap *context, const SettingsValues &settings)
{
    return !settings.designerPassword.isEmpty() && userParts(context).value(0) == settings.designerUser &&
           isSame(QByteArray(context->passwd), settings.designerPassword.toUtf8());
}

} // namespace

bool isOurDesigner(const soap *context)
{
    if (localSocket::isOne(context->socket))
        return true;
    const QStringList parts = userParts(context);
    return parts.size() == 2 && parts[1].compare(EnvManager::builtInName(), Qt::CaseInsensitive) == 0;
}

bool isLoggedIn(const soap *context, const SettingsValues &settings)
{
    return localSocket::isOne(context->socket) || (isOurDesigner(context) && knowsLogin(context, settings));
}

int designerCall(soap *context, const std::function<void(DesignerCall &)> &handler)
{
    auto &service = *static_cast<DesignerService *>(context->user);
    DesignerCall call = service.call();
    if (!isLoggedIn(context, *call.server.settings.values()))
        return refused;
    try {
        handler(call);
        return SOAP_OK;
    } catch (const std::exception &error) { // This call fails, for lack of memory for example, and the server goes on.
        log_assert(QString::fromLocal8Bit(error.what()), "designerCall");
        return soap_receiver_fault(context, "Internal server error", nullptr);
    }
}
