#include "designer/stand_in/services.h"
#include "designer/stand_in/stand_in.h"
#include "platform/installation.h"
#include "services/krdH.h"
#include "services/namespaces.h"
#include "services/soap_listener.h"

std::unique_ptr<SoapListener> watchdogService(StandIn &server)
{
    return std::make_unique<SoapListener>(SoapService{.socket = platform::serviceSocket("krd"),
                                                      .namespaces = krd::namespaces,
                                                      .serve = krd::soap_serve,
                                                      .prepare = [&server](soap *context) {
                                                          // The service functions get nothing but the context,
                                                          // so the server travels in its user pointer. It is
                                                          // captured by reference and has to outlive the
                                                          // listener.
                                                          context->user = &server;
                                                          return true;
                                                      }});
}

namespace krd {

namespace {

int obey(soap *context, const char *order, int &answer)
{
    // Set before admit(), so that a refused call leaves a defined value too.
    answer = 0;
    const bool admitted = static_cast<StandIn *>(context->user)->admit(QLatin1String(order), {});
    return admitted ? SOAP_OK : soap_receiver_fault(context, "Refused", nullptr);
}

} // namespace

int KRD__Ping(soap *context, int &answer)
{
    return obey(context, "Ping", answer);
}

int KRD__Quit(soap *context, int &answer)
{
    return obey(context, "Quit", answer);
}

int KRD__ResetRestartCounts(soap *context, int &answer)
{
    return obey(context, "ResetRestartCounts", answer);
}

int KRD__RestartWatchedProcesses(soap *context, int &answer)
{
    return obey(context, "RestartWatchedProcesses", answer);
}

int KRD__TerminateWatchedProcesses(soap *context, int &answer)
{
    return obey(context, "TerminateWatchedProcesses", answer);
}

int KRD__StopMonitoringProcess(soap *context, std::string, std::string, int &answer)
{
    return obey(context, "StopMonitoringProcess", answer);
}

} // namespace krd
