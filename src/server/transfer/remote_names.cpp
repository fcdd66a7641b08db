#include "server/transfer/remote_names.h"

#include "corekit/base/capacity.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

// An account that may not rename writes under the real name for as long as its upload lasts. Its namesakes go back to the queue.
static constexpr std::chrono::seconds longestWaitForName(10);

static constexpr qsizetype mostLatestJobs = 10'000;

Lease RemoteNames::take(const QString &place, std::stop_token stop)
{
    return Capacity::instance().waitFor({{.name = u"upload/"_s + place}}, stop, Capacity::Clock::now() + longestWaitForName);
}

void RemoteNames::noteJob(const QString &place, const NamedJob &job)
{
    const std::lock_guard lock(m_mutex);
    if (m_latestJobs.size() >= mostLatestJobs)
        m_earlierJobs = std::exchange(m_latestJobs, {});
    m_latestJobs.insert(place, job);
}

std::optional<NamedJob> RemoteNames::lastJobAt(const QString &place) const
{
    const std::lock_guard lock(m_mutex);
    for (const auto *jobs : {&m_latestJobs, &m_earlierJobs}) {
        if (const auto job = jobs->constFind(place); job != jobs->cend())
            return *job;
    }
    return std::nullopt;
}

void RemoteNames::noteLastingFolders(const QString &account)
{
    const std::lock_guard lock(m_mutex);
    m_accountsWithLastingFolders.insert(account);
}

bool RemoteNames::hasLastingFolders(const QString &account) const
{
    const std::lock_guard lock(m_mutex);
    return m_accountsWithLastingFolders.contains(account);
}
