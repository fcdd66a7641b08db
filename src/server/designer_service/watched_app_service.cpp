#include "server/designer_service/watched_app_service.h"

#include "corekit/log/log_interface.h"
#include "env/xml_values.h"
#include "platform/local_peer.h"
#include "server/requests/server_parts.h"
#include "services/krpH.h"
#include "services/namespaces.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

static constexpr int longestWatchdogRequest = 64 << 10;
static constexpr int mostWatchdogConnections = 10;
static constexpr int watchdogSilenceSeconds = 10;

namespace krp {

// The answer is 0 unless the server is about to end.
int KRP__Ping(soap *context, int &outNoReturnValue)
{
    const auto *server = static_cast<const ServerParts *>(context->user);
    outNoReturnValue = server->getServerStatus() == XMLValues::SERVERRUNNING ? 0 : 1;
    return SOAP_OK;
}

int KRP__Quit(soap *context, int &outNoReturnValue)
{
    static_cast<const ServerParts *>(context->user)->shutdownServer();
    outNoReturnValue = 1;
    return SOAP_OK;
}

} // namespace krp

WatchedAppService::WatchedAppService(ServerParts &server) : m_server(server) {}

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
                            context->user = &m_server;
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
