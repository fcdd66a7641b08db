#include "server/designer_service/watched_app_service.h"

#include "corekit/log/log_interface.h"
#include "env/xml_values.h"
#include "platform/installation.h"
#include "platform/local_peer.h"
#include "server/requests/server_parts.h"
#include "services/krpH.h"
#include "services/local_socket.h"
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

bool WatchedAppService::start(int port)
{
    m_socketListener = listen({.socket = platform::serviceSocket("krp")});
    m_portListener = listen({.address = "127.0.0.1", .port = port});
    if (m_portListener->port() == 0)
        return false;
    log_debug(u"Started listening port %1 for Watchdog requests"_s.arg(port), "WatchedAppService::start");
    return true;
}

std::unique_ptr<SoapListener> WatchedAppService::listen(SoapService service)
{
    service.namespaces = krp::namespaces;
    service.serve = krp::soap_serve;
    service.connections = mostWatchdogConnections;
    service.seconds = watchdogSilenceSeconds;
    service.prepare = [this](soap *context) {
        context->user = &m_server;
        context->recv_maxlength = longestWatchdogRequest;
        return localSocket::isOne(context->socket) || platform::isOurPeer(context->socket);
    };
    service.report = [](const std::string &text) { log_debug(QString::fromStdString(text), "WatchedAppService"); };
    auto listener = std::make_unique<SoapListener>(std::move(service));
    listener->start();
    return listener;
}

void WatchedAppService::stop()
{
    m_socketListener.reset();
    m_portListener.reset();
}
