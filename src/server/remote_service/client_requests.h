#pragma once

#include "server/requests/request_manager.h"

#include <QString>

#include <map>
#include <memory>
#include <mutex>

// The request lists of remote clients: one for each user and address, so that nobody sees or aborts another's requests. Any
// thread may call it.
class ClientRequests
{
public:
    explicit ClientRequests(ServerParts &server);

    // The caller's list, which is made if necessary. Null when the user has lists at too many addresses.
    std::shared_ptr<RequestManager> open(const QString &user, const QString &address);

    // Null when the caller has no list.
    std::shared_ptr<RequestManager> find(const QString &user, const QString &address) const;

    // Drops the lists that nobody has asked about for a while.
    void dropIdle();

    // Aborts all requests and waits for those that run.
    void clear();

private:
    using Client = std::pair<QString, QString>;

    ServerParts &m_server;
    mutable std::mutex m_mutex;
    std::map<Client, std::shared_ptr<RequestManager>> m_managers;
};
