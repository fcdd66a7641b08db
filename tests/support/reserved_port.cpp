#include "support/reserved_port.h"

#include <netinet/in.h>
#include <stdexcept>
#include <sys/socket.h>

// The socket stays bound, without listening. Only whoever names this port, as a server does, can bind it too.
quint16 reservePort()
{
    const int holder = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{.sin_family = AF_INET};
    socklen_t size = sizeof address;
    const int on = 1;
    if (::bind(holder, reinterpret_cast<sockaddr *>(&address), size) != 0 ||
        ::getsockname(holder, reinterpret_cast<sockaddr *>(&address), &size) != 0 ||
        ::setsockopt(holder, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0)
        throw std::runtime_error("no free port");
    return ntohs(address.sin_port);
}
