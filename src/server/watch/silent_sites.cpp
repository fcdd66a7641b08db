#include "server/watch/silent_sites.h"

#include "corekit/base/time_text.h"
#include "corekit/tickets/ijt.h"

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

bool SilentSites::isWorthSending(const IJT &job, const QString &account, int port)
{
    const std::lock_guard lock(m_mutex);
    const JobsInVain inVain = m_jobsInVain.value(keyOfSite(account, port));
    const auto since = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - inVain.latest);
    if (inVain.ids.size() < 2 || since >= pauseBetweenTries)
        return true;
    return fromTicketTime(job.getActiveFileNameTime()) > QDateTime::currentDateTime().addDuration(-since);
}

// Each job counts once. Otherwise two that are to blame themselves would keep the others waiting at each retry. Nor do two count
// that were under way together: they may have had all connections, so that no other job could get an answer.
void SilentSites::noteSending(const IJT &job, const QString &account, int port, Clock::time_point began, bool isAnswered)
{
    const std::lock_guard lock(m_mutex);
    JobsInVain &inVain = m_jobsInVain[keyOfSite(account, port)];
    if (isAnswered) {
        inVain = {.latest = Clock::now()};
        return;
    }
    if (began < inVain.latest || inVain.ids.contains(job.getJobId()))
        return;
    inVain.ids.insert(job.getJobId());
    inVain.latest = Clock::now();
}

} // namespace ZECore
