#pragma once

#include "services/soap_listener.h"

struct ServerParts;

// What the watchdog asks of the server, on 127.0.0.1: whether it is alive, and to leave. Threads of its own, so that a busy or
// ending server doesn't look like a hanging one.
class WatchedAppService
{
public:
    explicit WatchedAppService(ServerParts &);
    [[nodiscard]] bool start(int port);

    // The port in use.
    int port() const;

    void stop();

private:
    ServerParts &m_server;
    std::unique_ptr<SoapListener> m_listener;
};
