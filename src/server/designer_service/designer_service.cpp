#include "server/designer_service/designer_service.h"

#include "corekit/log/log_message.h"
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
    m_listener = std::make_unique<SoapListener>(SoapService{
        .address = "127.0.0.1",
        .port = port,
        .namespaces = ostrelservice::namespaces,
        .serve = ostrelservice::soap_serve,
        .prepare =
            [this](soap *context) {
                context->user = this;
                context->recv_maxlength = longestDesignerRequest;
                return true;
            },
        .checkLogin =
            [this](soap *context, std::stop_token) {
                return isLoggedIn(context, *m_server.settings.values()) ? std::optional<std::string>("") : std::nullopt;
            },
        .editXml =
            [](soap *, std::string &xml) {
                splitLongReferences(xml);
                return SOAP_OK;
            },
        .report = [](const std::string &text) { log_assert(QString::fromStdString(text), "DesignerService"); }});
    if (!m_listener->start())
        return false;
    log_debug(u"Started listening port %1 for Designer requests"_s.arg(m_listener->port()), "DesignerService::start");
    return true;
}

int DesignerService::port() const
{
    return m_listener ? m_listener->port() : 0;
}

void DesignerService::stop()
{
    m_listener.reset();
}
