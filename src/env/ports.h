#pragma once

#include <QStringList>

// The four TCP ports of an installation, by their settings keys (XMLValues::UP_IC_...PORT). EnvManager::port() gives the port
// that the user wants; it differs from the one in force until the server has started again and could open it.
namespace ZECore::ports {

[[nodiscard]] QStringList keys();

// The UDP port on which remote clients look for servers. They know no other.
constexpr quint16 discovery = 50380;

// True from 49152 to 65535, the range that users may choose from.
[[nodiscard]] bool isPrivate(unsigned port);

// True when nobody listens on the port, at any address of this machine.
[[nodiscard]] bool isFree(quint16 port);

// The port that the server published when it last started. 0 before its first start.
[[nodiscard]] quint16 inForce(const QString &key);
void publish(const QString &key, quint16 port);

} // namespace ZECore::ports
