#include "server/remote_service/client_requests.h"

#include <algorithm>

constexpr int addressesPerUser = 32;

ClientRequests::ClientRequests(ServerParts &server) : m_server(server) {}

std::shared_ptr<RequestManager> ClientRequests::open(const QString &user, const QString &address)
{
    const std::lock_guard lock(m_mutex);
    if (const auto found = m_managers.find({user, address}); found != m_managers.end())
        return found->second;
    if (std::ranges::count_if(m_managers, [&](const auto &entry) { return entry.first.first == user; }) >= addressesPerUser)
        return nullptr;
    return m_managers[{user, address}] = std::make_shared<RequestManager>(m_server, user);
}

std::shared_ptr<RequestManager> ClientRequests::find(const QString &user, const QString &address) const
{
    const std::lock_guard lock(m_mutex);
    const auto found = m_managers.find({user, address});
    return found == m_managers.end() ? nullptr : found->second;
}

// A list that a running call still holds is kept: the call may be about to add requests.
void ClientRequests::dropIdle()
{
    const std::lock_guard lock(m_mutex);
    std::erase_if(m_managers, [](const auto &entry) { return entry.second.use_count() == 1 && entry.second->isIdle(); });
}

void ClientRequests::clear()
{
    // Their destructors wait, so they run after the lock is released.
    decltype(m_managers) managers;
    const std::lock_guard lock(m_mutex);
    managers.swap(m_managers);
}
