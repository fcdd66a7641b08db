#include "server/designer_service/watched_app_service.h"

#include "corekit/log/log_interface.h"
#include "platform/local_peer.h"
#include "services/krpH.h"
#include "services/namespaces.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

static constexpr int longestWatchdogRequest = 64 << 10;
static constexpr int mostWatchdogConnections = 10;
static constexpr int watchdogSilenceSeconds = 10;

namespace krp {

int KRP__Ping(soap *, int &outNoReturnValue)
{
    outNoReturnValue = 0;
    return SOAP_OK;
}

int KRP__Quit(soap *context, int &outNoReturnValue)
{
    (*static_cast<const std::function<void()> *>(context->user))();
    outNoReturnValue = 1;
    return SOAP_OK;
}

} // namespace krp

WatchedAppService::WatchedAppService(std::function<void()> shutdownServer) : m_shutdownServer(std::move(shutdownServer)) {}

bool WatchedAppService::start(int wantedPort)
{
    m_listener = std::make_unique<SoapListener>(
        SoapService{.address = "127.0.0.1",
                    .port = wantedPort,
                    .namespaces = krp::namespaces,
                    .serve = krp::soap_serve,
                    .connections = mostWatchdogConnections,
                    .seconds = watchdogSilenceSeconds,
                    .prepare =
                        [this](soap *context) {
                            context->user = const_cast<std::function<void()> *>(&m_shutdownServer);
                            context->recv_maxlength = longestWatchdogRequest;
                            return platform::isOurPeer(context->socket);
                        },
                    .report = [](const std::string &text) { log_debug(QString::fromStdString(text), "WatchedAppService"); }});
    if (!m_listener->start())
        return false;
    log_debug(u"Started listening port %1 for Watchdog requests"_s.arg(port()), "WatchedAppService::start");
    return true;
}

int WatchedAppService::port() const
{
    return m_listener ? m_listener->port() : 0;
}

void WatchedAppService::stop()
{
    m_listener.reset();
}
