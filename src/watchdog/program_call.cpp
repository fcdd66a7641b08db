#include "watchdog/program_call.h"

#include "env/env_manager.h"
#include "platform/single_instance.h"
#include "services/krpH.h"
#include "services/namespaces.h"
#include "services/soap_context.h"
#include "watchdog/dump.h"

#include <QDateTime>

namespace {

using Operation = int (*)(soap *, const char *address, const char *action, int &result);

bool call(Operation operation, const char *description, std::uint16_t port, std::chrono::seconds timeout)
{
    KRDDump::write("KRDSoapCalls - " + QDateTime::currentDateTime().toString(Qt::ISODate) + ' ' + description);
    const SoapContext context = newSoapClient(krp::namespaces, int(timeout.count()));
    context->transfer_timeout = int(timeout.count());
    const std::string address = "http://127.0.0.1:" + std::to_string(port);
    int result = 0;
    if (operation(context.get(), address.c_str(), nullptr, result) == SOAP_OK)
        return true;
    // A failed connection has no fault text until this is called.
    soap_set_fault(context.get());
    const char *const *const fault = soap_faultstring(context.get());
    KRDDump::write(QString("Failed \" %1 \":%2").arg(description, fault && *fault ? *fault : ""));
    return false;
}

} // namespace

// The server holds this lock beside its settings.
ProcessRef runningServer()
{
    using ZECore::EnvManager;
    const QString folder = platform::specialFolderPath(platform::SpecialFolder::MachineData) + '/' + EnvManager::storageCompany();
    return platform::SingleInstance::owner(EnvManager::getServiceName(), folder);
}

bool ping(std::uint16_t port, std::chrono::seconds timeout)
{
    return call(krp::soap_call_KRP__Ping, "Sending ping to watched application", port, timeout);
}

bool askToQuit(std::uint16_t port, std::chrono::seconds timeout)
{
    return call(krp::soap_call_KRP__Quit, "Sending quit to watched application", port, timeout);
}
