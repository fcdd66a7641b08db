#include "server/watch/silent_sites.h"

using namespace std::chrono_literals;

namespace ZECore {

static constexpr auto pauseBetweenTries = 2min;

// Less than the shortest time limit for a connection.
static constexpr auto waitInVain = 20s;

static QString keyOfSite(const QString &server, int port)
{
    return server.trimmed().toLower() + u':' + QString::number(port);
}

bool SilentSites::isWorthATry(const QString &server, int port, Clock::time_point when)
{
    const std::lock_guard lock(m_mutex);
    const auto site = m_nextTry.constFind(keyOfSite(server, port));
    return site == m_nextTry.cend() || when >= *site;
}

void SilentSites::noteTry(const QString &server, int port, Clock::time_point began, bool isConnected)
{
    const std::lock_guard lock(m_mutex);
    const QString site = keyOfSite(server, port);
    const bool wasShort = began < m_nextTry.value(site);
    if (!isConnected && wasShort)
        return;
    if (isConnected || Clock::now() - began < waitInVain)
        m_nextTry.remove(site);
    else
        m_nextTry.insert(site, Clock::now() + pauseBetweenTries);
}

} // namespace ZECore
