#pragma once

#include "services/soap_listener.h"

struct ServerParts;

// What the watchdog asks of the server: whether it is alive, and to leave. Threads of its own, so that a busy or ending server
// doesn't look like a hanging one. The watchdog uses the socket; others of the same user, its group and root use the port, and
// have places of their own there.
class WatchedAppService
{
public:
    explicit WatchedAppService(ServerParts &);

    // False while the port can't be opened. The socket and the port are opened as soon as they can be.
    bool start(int port);

    void stop();

private:
    std::unique_ptr<SoapListener> listen(SoapService service);

    ServerParts &m_server;
    std::unique_ptr<SoapListener> m_socketListener;
    std::unique_ptr<SoapListener> m_portListener;
};
