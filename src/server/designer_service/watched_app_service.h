#pragma once

#include "services/soap_listener.h"

#include <functional>

// What the watchdog asks of the server, on 127.0.0.1: whether it is alive, and to leave. Threads of its own, so that a busy or
// ending server doesn't look like a hanging one.
class WatchedAppService
{
public:
    explicit WatchedAppService(std::function<void()> shutdownServer);
    [[nodiscard]] bool start(int port);

    // The port in use.
    int port() const;

    void stop();

private:
    const std::function<void()> m_shutdownServer;
    std::unique_ptr<SoapListener> m_listener;
};
