/*
 * Describes a connection to a server as a Need, with the limit set at that moment.
 */
#include "corekit/ftp/ftp_connections.h"

#include <atomic>

using namespace Qt::StringLiterals;

namespace ZECore {

static std::atomic<int> mostConnections = Need::all;

Need ftpConnectionTo(const QString &server)
{
    // " Host" and "host" give the same name.
    return {.name = "connection to "_L1 + server.trimmed().toLower(), .places = mostConnections, .scope = Need::Scope::Job};
}

void setMostFtpConnections(int limit)
{
    // Negative limits also mean none.
    mostConnections = limit > 0 ? limit : Need::all;
}

} // namespace ZECore
