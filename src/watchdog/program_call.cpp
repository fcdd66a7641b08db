/*
 * Calls the server and a running watchdog through their local sockets, and finds the processes
 * that hold their locks. The requests go through call(), which blocks the calling thread until
 * there is an answer or a failure, and returns no value on failure. The functions built on it
 * differ in what they make of the number that came back.
 */
#include "watchdog/program_call.h"

#include "env/env_manager.h"
#include "foundation/text/date_time.h"
#include "platform/installation.h"
#include "platform/single_instance.h"
#include "services/krpH.h"
#include "services/local_socket.h"
#include "services/namespaces.h"
#include "services/soap_context.h"
#include "watchdog/dump.h"
#include "watchdog/preferences.h"

using namespace Qt::StringLiterals;
using ZECore::EnvManager;

namespace {

// Watchdog and server hold their locks beside the settings.
QString lockFolder()
{
    return platform::machineFolder() + '/' + EnvManager::storageCompany();
}

// The context's user pointer leads to the path of the socket.
SOAP_SOCKET openSocket(soap *context, const char *, const char *, int)
{
    return localSocket::connect(context, *static_cast<const std::string *>(context->user));
}

void traceFailure(soap *context, const char *description)
{
    // A failed connection has no fault text until this is called.
    soap_set_fault(context);
    KRDDump::write(u"Failed \" %1 \":%2"_s.arg(description, soap_fault_string(context)));
    if (const char *detail = soap_fault_detail(context))
        KRDDump::write(QString::fromUtf8(detail));
}

std::optional<int> call(SoapOperation operation, const char *description, const Namespace *namespaces, const char *service,
                        std::chrono::seconds timeout)
{
    KRDDump::write(u"KRDSoapCalls - "_s + QString::fromStdString(GDateTime().ToPDFString() + description));
    const SoapContext context = newSoapClient(namespaces, int(timeout.count()));
    // Limits the message as a whole. gSOAP's send and receive timeouts apply to each single wait,
    // so a slow trickle of data could outlast them.
    context->transfer_timeout = int(timeout.count());
    std::string path = platform::serviceSocket(service);
    // The context keeps only a pointer, so the path has to live until the operation has returned.
    context->user = &path;
    context->fopen = openSocket;
    int result = 0;
    // The address is a formality: openSocket ignores host and port.
    const bool isAnswered = operation(context.get(), "http://localhost", nullptr, result) == SOAP_OK;
    if (!isAnswered)
        traceFailure(context.get(), description);
    KRDDump::write({});
    return isAnswered ? std::optional(result) : std::nullopt;
}

} // namespace

ProcessRef runningServer()
{
    return platform::SingleInstance::owner(EnvManager::getServiceName(), lockFolder());
}

ProcessRef runningWatchdog()
{
    // Name and folder have to match those in becomeTheWatchdog, or the owner of the lock is not
    // found.
    return platform::SingleInstance::owner(KRDPreferences::serviceName(), lockFolder());
}

std::optional<bool> isStopping(std::chrono::seconds timeout)
{
    const std::optional<int> answer =
        call(krp::soap_call_KRP__Ping, "Sending ping to watched application", krp::namespaces, "krp", timeout);
    // A failed call stays distinct from the answer 0, which gives false.
    return answer ? std::optional(*answer != 0) : std::nullopt;
}

bool askToQuit(std::chrono::seconds timeout)
{
    return call(krp::soap_call_KRP__Quit, "Sending quit to watched application", krp::namespaces, "krp", timeout).has_value();
}

bool callWatchdog(SoapOperation operation, const char *description, std::chrono::seconds timeout)
{
    // True says that the request was accepted; the watchdog's service answers before the work is
    // done.
    return call(operation, description, krd::namespaces, "krd", timeout).has_value();
}
