#pragma once

#include "server/designer_service/designer_call.h"
#include "server/requests/dashboard.h"
#include "server/requests/request_manager.h"
#include "services/soap_listener.h"

#include <memory>

// Answers the designer's calls, each in a thread of its own. Designers use the socket. Programs of others may use the port
// instead, where they need the configured login, and have places of their own.
class DesignerService
{
public:
    explicit DesignerService(ServerParts &);

    // False while the port can't be opened. The socket and the port are opened as soon as they can be.
    bool start(int port);

    // The port in use. 0 while there is none.
    int port() const;

    void stop();

    // What the handlers work with.
    DesignerCall call() { return {m_server, m_requests, m_dashboard}; }

private:
    std::unique_ptr<SoapListener> listen(SoapService service);

    ServerParts &m_server;
    RequestManager m_requests;
    Dashboard m_dashboard;
    std::unique_ptr<SoapListener> m_socketListener;
    std::unique_ptr<SoapListener> m_portListener;
};
