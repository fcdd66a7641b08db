// gSOAP over Unix sockets. Who may enter the folder of the socket may connect, so such a caller needs no login.
#pragma once

#include <string>

struct soap;

namespace localSocket {

// Makes the socket, and its folder where that is missing, and lets the context listen on it. A socket of that name is replaced,
// so the caller must hold a lock on the service. Returns 0 or the system's error.
[[nodiscard]] int listen(soap *context, const std::string &path);

// Accepts a caller of a listening context. Returns the connection, or -1.
[[nodiscard]] int accept(const soap *listener);

// For the hook with which a client's context opens its connection. Returns the connection, or -1 with the fault in the context.
[[nodiscard]] int connect(soap *context, const std::string &path);

// True for a connection that came in through a folder, and not through a port.
[[nodiscard]] bool isOne(int connection);

} // namespace localSocket
