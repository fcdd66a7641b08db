#include "server/transfer/remote_names.h"

#include "corekit/base/capacity.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

// An account that may not rename writes under the real name for as long as its upload lasts. Its namesakes go back to the queue.
static constexpr std::chrono::seconds longestWaitForName(10);

Lease RemoteNames::take(const QString &place, std::stop_token stop)
{
    return Capacity::instance().waitFor({{.name = u"upload/"_s + place}}, stop, Capacity::Clock::now() + longestWaitForName);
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
