#pragma once

#include "server/remote_service/tls_set_up.h"
#include "services/soap_listener.h"

#include <atomic>
#include <memory>
#include <shared_mutex>

struct RemoteParts;

// Answers remote clients on every address of the machine, each call on a thread of its own. This is the only port that is open
// to the network. The protocol is described in docs/remote-service.md.
class RemoteService
{
public:
    explicit RemoteService(RemoteParts &parts);

    // With `secure` only TLS clients with a certificate of our authority are served, without it only plain HTTP. When TLS can't
    // be set up, an error is logged and nobody is served.
    [[nodiscard]] bool start(int port, bool secure);

    // Tells the administrator of one that has expired or will soon.
    void checkCertificates() const;

    // Gives running calls a few seconds, and waits for the uploads that are being placed however long that takes.
    void stop();

    RemoteParts &parts() const { return m_parts; }

    // A call holds this lock while it places an upload. The lock is not taken once the service is stopping.
    std::shared_lock<std::shared_mutex> beginPlacing();

private:
    bool prepare(soap *context);
    void waitForUploads();

    RemoteParts &m_parts;
    std::unique_ptr<TlsSetUp> m_tls;
    std::shared_mutex m_placing;
    std::atomic<bool> m_isStopping = false;
    std::unique_ptr<SoapListener> m_listener;
};
