#include "designer/connection/soap_caller.h"

#include "services/soap_context.h"

#include <sys/socket.h>

// gSOAP opens and closes the socket itself. These keep its number while it is open, and only then: after that the number may
// belong to a file.
struct SocketHooks
{
    static SOAP_SOCKET open(soap *context, const char *address, const char *host, int port)
    {
        const SOAP_SOCKET socket = defaults()->fopen(context, address, host, port);
        SoapCaller &caller = of(context);
        const std::lock_guard lock(caller.m_mutex);
        caller.m_socket = socket;
        if (caller.m_aborted && soap_valid_socket(socket))
            ::shutdown(socket, SHUT_RDWR);
        return socket;
    }

    static int close(soap *context, SOAP_SOCKET socket)
    {
        SoapCaller &caller = of(context);
        const std::lock_guard lock(caller.m_mutex);
        caller.m_socket = -1;
        return defaults()->fclosesocket(context, socket);
    }

    static soap *defaults()
    {
        static const SoapContext context(soap_new());
        return context.get();
    }

    static SoapCaller &of(soap *context) { return *static_cast<SoapCaller *>(context->user); }
};

SoapCaller::SoapCaller(Peer peer, quint16 port)
    : m_peer(std::move(peer)), m_port(port), m_thread([this](const std::stop_token &stop) { work(stop); })
{
}

SoapCaller::~SoapCaller()
{
    m_thread.request_stop();
    abort();
    m_thread.join();
}

void SoapCaller::setPort(quint16 port)
{
    const std::lock_guard lock(m_mutex);
    m_port = port;
}

quint16 SoapCaller::port() const
{
    const std::lock_guard lock(m_mutex);
    return m_port;
}

bool SoapCaller::isPending() const
{
    const std::lock_guard lock(m_mutex);
    return m_running || !m_waiting.empty();
}

void SoapCaller::abort()
{
    // They are destroyed after the lock is released, since that cancels their futures.
    std::deque<Call> dropped;
    const std::lock_guard lock(m_mutex);
    m_aborted = m_running;
    if (m_socket >= 0)
        ::shutdown(m_socket, SHUT_RDWR);
    std::deque<Call> kept;
    for (Call &call : m_waiting)
        (call.patience == Patience::Work ? dropped : kept).push_back(std::move(call));
    m_waiting.swap(kept);
}

void SoapCaller::enqueue(Patience patience, Operation operation)
{
    const std::lock_guard lock(m_mutex);
    m_waiting.push_back({patience, std::move(operation)});
    m_changed.notify_one();
}

void SoapCaller::work(const std::stop_token &stop)
{
    while (!stop.stop_requested()) {
        Call call;
        quint16 port;
        {
            std::unique_lock lock(m_mutex);
            if (!m_changed.wait(lock, stop, [this] { return !m_waiting.empty(); }) || stop.stop_requested())
                return;
            call = std::move(m_waiting.front());
            m_waiting.pop_front();
            m_running = true;
            m_aborted = false;
            port = m_port;
        }
        const Delivery deliver = make(call, port);
        {
            const std::lock_guard lock(m_mutex);
            m_running = false;
        }
        deliver();
    }
}

SoapCaller::Delivery SoapCaller::make(const Call &call, quint16 port)
{
    const SoapContext context = newSoapClient(m_peer.namespaces, int(call.patience));
    constexpr int connectSeconds = 3;
    context->connect_timeout = connectSeconds;
    if (!m_peer.unicode) {
        soap_clr_imode(context.get(), SOAP_C_UTFSTRING);
        soap_clr_omode(context.get(), SOAP_C_UTFSTRING);
    }
    context->user = this;
    context->fopen = SocketHooks::open;
    context->fclosesocket = SocketHooks::close;
    if (!m_peer.user.empty()) {
        context->userid = m_peer.user.c_str();
        context->passwd = m_peer.password.c_str();
    }
    return call.operation(context.get(), ("http://127.0.0.1:" + std::to_string(port)).c_str());
}
