/*
 * Tells which ports can be had and which are in force. A trial bind answers the first; the second
 * lies in the machine-wide settings under the designer's id, where publish writes it and inForce
 * reads it.
 */
#include "env/ports.h"

#include "env/env_manager.h"
#include "env/xml_values.h"
#include "platform/settings_store.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace ZECore::ports {

namespace {

constexpr unsigned firstPrivatePort = 49152;
constexpr unsigned lastPrivatePort = 65535;

std::unique_ptr<QSettings> publishedPorts()
{
    return platform::openSettings(platform::SettingsScope::Machine, EnvManager::designerId());
}

} // namespace

QStringList keys()
{
    return {XMLValues::UP_IC_PICTORAPORT, XMLValues::UP_IC_QUILLONPORT, XMLValues::UP_IC_WATCHDOGPORT,
            XMLValues::UP_IC_WATCHDOGSERVERPORT};
}

bool isPrivate(unsigned port)
{
    return port >= firstPrivatePort && port <= lastPrivatePort;
}

// The socket is bound but never listens. Like our listeners, it ignores connections that linger after a close.
bool isFree(quint16 port)
{
    const int probe = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    // Without a socket there is no test, so the port counts as taken.
    if (probe < 0)
        return false;
    const int reuse = 1;
    ::setsockopt(probe, SOL_SOCKET, SO_REUSEADDR, &reuse, sizeof reuse);
    // Binding to all addresses also fails when a listener holds just one of them.
    const sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_ANY)}};
    const bool isBound = ::bind(probe, reinterpret_cast<const sockaddr *>(&address), sizeof address) == 0;
    ::close(probe);
    return isBound;
}

quint16 inForce(const QString &key)
{
    // A missing value, or one beyond 65535, reads as 0.
    return publishedPorts()->value(key).toString().toUShort();
}

void publish(const QString &key, quint16 port)
{
    publishedPorts()->setValue(key, int(port));
}

} // namespace ZECore::ports
