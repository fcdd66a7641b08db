/*
 * Runs queued SOAP calls one by one on a thread of its own, over a local socket. That thread takes
 * a call from the queue, makes it in a fresh context and then completes the caller's future. One
 * mutex guards the queue, the flags and the socket number, which lets another thread cut off a
 * call by shutting its socket down.
 */
#include "designer/connection/soap_caller.h"

#include "platform/installation.h"
#include "services/local_socket.h"
#include "services/soap_context.h"

#include <sys/socket.h>

// gSOAP opens and closes the socket itself. These keep its number while it is open, and only then: after that the number may
// belong to a file.
struct SocketHooks
{
    static SOAP_SOCKET open(soap *context, const char *, const char *, int)
    {
        SoapCaller &caller = of(context);
        const SOAP_SOCKET socket = localSocket::connect(context, platform::serviceSocket(caller.m_peer.service));
        const std::lock_guard lock(caller.m_mutex);
        caller.m_socket = socket;
        // An abort during connecting found no socket number to shut down, so it is made good here.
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
        // Call contexts have their close function replaced, so the original one is taken from an
        // untouched context.
        static const SoapContext context(soap_new());
        return context.get();
    }

    static SoapCaller &of(soap *context) { return *static_cast<SoapCaller *>(context->user); }
};

SoapCaller::SoapCaller(Peer peer) : m_peer(peer), m_thread([this](const std::stop_token &stop) { work(stop); }) {}

SoapCaller::~SoapCaller()
{
    // Comes before the abort, or the thread could take up the next call in the queue.
    m_thread.request_stop();
    abort();
    m_thread.join();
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
    // Only work is dropped; polls and questions keep their place and order.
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
        {
            std::unique_lock lock(m_mutex);
            // The second check covers a stop that arrives while calls are still waiting.
            if (!m_changed.wait(lock, stop, [this] { return !m_waiting.empty(); }) || stop.stop_requested())
                return;
            call = std::move(m_waiting.front());
            m_waiting.pop_front();
            m_running = true;
            m_aborted = false;
        }
        // Made without the lock, so that others can enqueue or abort meanwhile.
        const Delivery deliver = make(call);
        {
            const std::lock_guard lock(m_mutex);
            m_running = false;
        }
        // Delivered after the flag is cleared, so that code woken by the answer no longer sees
        // this call as pending.
        deliver();
    }
}

SoapCaller::Delivery SoapCaller::make(const Call &call)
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
    // The open hook ignores the address and connects to the service's socket.
    return call.operation(context.get(), "http://localhost");
}
