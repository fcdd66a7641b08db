#include "watchdog/program_call.h"

#include "env/env_manager.h"
#include "foundation/text/date_time.h"
#include "platform/paths.h"
#include "platform/single_instance.h"
#include "services/krpH.h"
#include "services/namespaces.h"
#include "services/soap_context.h"
#include "watchdog/dump.h"
#include "watchdog/preferences.h"

using namespace Qt::StringLiterals;

namespace {

std::string addressOf(std::uint16_t port)
{
    return "http://127.0.0.1:" + std::to_string(port);
}

void traceFailure(soap *context, const char *description)
{
    // A failed connection has no fault text until this is called.
    soap_set_fault(context);
    KRDDump::write(u"Failed \" %1 \":%2"_s.arg(description, soap_fault_string(context)));
    if (const char *detail = soap_fault_detail(context))
        KRDDump::write(QString::fromUtf8(detail));
}

std::optional<int> call(SoapOperation operation, const char *description, const Namespace *namespaces, const std::string &address,
                        std::chrono::seconds timeout)
{
    KRDDump::write(u"KRDSoapCalls - "_s + QString::fromStdString(GDateTime().ToPDFString() + description));
    const SoapContext context = newSoapClient(namespaces, int(timeout.count()));
    context->transfer_timeout = int(timeout.count());
    int result = 0;
    const bool isAnswered = operation(context.get(), address.c_str(), nullptr, result) == SOAP_OK;
    if (!isAnswered)
        traceFailure(context.get(), description);
    KRDDump::write({});
    return isAnswered ? std::optional(result) : std::nullopt;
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
    return isStopping(port, timeout).has_value();
}

std::optional<bool> isStopping(std::uint16_t port, std::chrono::seconds timeout)
{
    const std::optional<int> answer =
        call(krp::soap_call_KRP__Ping, "Sending ping to watched application", krp::namespaces, addressOf(port), timeout);
    return answer ? std::optional(*answer != 0) : std::nullopt;
}

bool askToQuit(std::uint16_t port, std::chrono::seconds timeout)
{
    return call(krp::soap_call_KRP__Quit, "Sending quit to watched application", krp::namespaces, addressOf(port), timeout)
        .has_value();
}

bool callWatchdog(SoapOperation operation, const char *description, std::chrono::seconds timeout)
{
    const std::string address = addressOf(KRDPreferences::getWatchdogPort()) + platform::installationUrlPath();
    return call(operation, description, krd::namespaces, address, timeout).has_value();
}
