#include "services/service_port.h"

#include <stdsoap2.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include <arpa/inet.h>
#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr int longestPortQueue = 1024;

// Whether the port may be taken although connections of an earlier service have not quite ended. Until we listen, others may then
// take it, too.
enum class Sharing { None, WithOldConnections };

void closeAndKeepError(int socket)
{
    const int error = errno;
    ::close(socket);
    errno = error;
}

// Returns a socket with this address, or -1 and the reason in errno.
int bindTo(const char *address, int port, Sharing sharing)
{
    addrinfo hints{};
    hints.ai_flags = AI_NUMERICHOST;
    hints.ai_socktype = SOCK_STREAM;
    addrinfo *place = nullptr;
    if (::getaddrinfo(address, std::to_string(port).c_str(), &hints, &place) != 0) {
        errno = EADDRNOTAVAIL;
        return -1;
    }
    const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> guard(place, ::freeaddrinfo);
    const int socket = ::socket(place->ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (socket < 0)
        return -1;
    const int isShared = sharing == Sharing::WithOldConnections;
    const int isIpv6Alone = 0;
    ::setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &isShared, sizeof isShared);
    ::setsockopt(socket, IPPROTO_IPV6, IPV6_V6ONLY, &isIpv6Alone, sizeof isIpv6Alone);
    if (::bind(socket, place->ai_addr, place->ai_addrlen) == 0)
        return socket;
    closeAndKeepError(socket);
    return -1;
}

// Of all addresses. A system may have no IPv6.
int bindToAll(int port)
{
    const int socket = bindTo("::", port, Sharing::WithOldConnections);
    return socket >= 0 || errno != EAFNOSUPPORT ? socket : bindTo("0.0.0.0", port, Sharing::WithOldConnections);
}

int portOf(int socket)
{
    sockaddr_in address{};
    socklen_t size = sizeof address;
    ::getsockname(socket, reinterpret_cast<sockaddr *>(&address), &size);
    return ntohs(address.sin_port);
}

} // namespace

ServicePort::~ServicePort()
{
    if (m_held >= 0)
        ::close(m_held);
}

int ServicePort::open(soap *context, const std::string &address, int port)
{
    const int socket = address.empty() ? bindToAll(port) : bindTo(address.c_str(), port, Sharing::WithOldConnections);
    if (socket < 0)
        return errno;
    if (!address.empty())
        m_held = bindTo("::1", portOf(socket), Sharing::None);
    const bool isOthers = !address.empty() && m_held < 0 && errno == EADDRINUSE;
    if (!isOthers && ::listen(socket, longestPortQueue) == 0) {
        context->master = socket;
        return 0;
    }
    closeAndKeepError(socket);
    return errno;
}

std::string networkOf(const std::string &address)
{
    constexpr size_t bytesOfNetwork = 8;
    in6_addr ipv6{};
    const std::string withoutInterface = address.substr(0, address.find('%'));
    if (::inet_pton(AF_INET6, withoutInterface.c_str(), &ipv6) != 1 || IN6_IS_ADDR_V4MAPPED(&ipv6))
        return address;
    std::fill(ipv6.s6_addr + bytesOfNetwork, std::end(ipv6.s6_addr), 0);
    char text[INET6_ADDRSTRLEN];
    return ::inet_ntop(AF_INET6, &ipv6, text, sizeof text);
}
