#pragma once

#include "server/designer_service/designer_call.h"
#include "server/requests/request_manager.h"
#include "services/soap_listener.h"

#include <memory>

// Answers the designer's calls, each in a thread of its own. Only a designer that knows the configured login gets answers.
class DesignerService
{
public:
    explicit DesignerService(ServerParts &);
    [[nodiscard]] bool start(int port);

    // The port in use.
    int port() const;

    void stop();

    // What the handlers work with.
    DesignerCall call() { return {m_server, m_requests}; }

private:
    ServerParts &m_server;
    RequestManager m_requests;
    std::unique_ptr<SoapListener> m_listener;
};
