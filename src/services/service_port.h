#pragma once

#include <string>

struct soap;

// A TCP port for gSOAP. Clients try the IPv6 address of a name first, so it belongs to us with both kinds of addresses, or not at
// all: another account of the machine could otherwise answer there, and would get their passwords.
class ServicePort
{
public:
    ServicePort() = default;
    ~ServicePort();
    ServicePort(const ServicePort &) = delete;
    ServicePort &operator=(const ServicePort &) = delete;

    // Lets the context listen on the port, 0 for any free one. With the address 127.0.0.1 it serves this machine alone, without
    // an address everybody. Returns 0 or the system's error.
    [[nodiscard]] int open(soap *context, const std::string &address, int port);

private:
    // On ::1, where nobody answers. Clients then try 127.0.0.1.
    int m_held = -1;
};

// By what a caller is counted. Whoever has an IPv6 address mostly has all that begin like it, so these are one.
std::string networkOf(const std::string &address);
