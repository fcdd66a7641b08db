#include "server/designer_service/designer_service.h"

#include "corekit/log/log_message.h"
#include "platform/installation.h"
#include "server/designer_service/designer_call.h"
#include "server/settings/ostrel_settings.h"
#include "services/namespaces.h"
#include "services/ostrelserviceH.h"
#include "services/wire_text.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

static constexpr int longestDesignerRequest = 256 << 20;

DesignerService::DesignerService(ServerParts &server) : m_server(server), m_requests(server) {}

// Logins and flows with their passwords travel in the clear, so they never leave this machine.
bool DesignerService::start(int port)
{
    m_socketListener = listen({.socket = platform::serviceSocket("ostrelservice")});
    m_portListener = listen({.address = "127.0.0.1", .port = port});
    if (this->port() == 0)
        return false;
    log_debug(u"Started listening port %1 for Designer requests"_s.arg(this->port()), "DesignerService::start");
    return true;
}

std::unique_ptr<SoapListener> DesignerService::listen(SoapService service)
{
    service.namespaces = ostrelservice::namespaces;
    service.serve = ostrelservice::soap_serve;
    service.prepare = [this](soap *context) {
        context->user = this;
        context->recv_maxlength = longestDesignerRequest;
        return true;
    };
    service.checkLogin = [this](soap *context, std::stop_token) {
        return isLoggedIn(context, *m_server.settings.values()) ? std::optional<std::string>("") : std::nullopt;
    };
    service.editXml = [](soap *, std::string &xml) {
        splitLongReferences(xml);
        return SOAP_OK;
    };
    service.report = [](const std::string &text) { log_assert(QString::fromStdString(text), "DesignerService"); };
    auto listener = std::make_unique<SoapListener>(std::move(service));
    listener->start();
    return listener;
}

int DesignerService::port() const
{
    return m_portListener ? m_portListener->port() : 0;
}

void DesignerService::stop()
{
    m_socketListener.reset();
    m_portListener.reset();
}
