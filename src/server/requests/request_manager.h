#pragma once

#include <QList>
#include <QString>

#include <memory>

struct ServerParts;

// Long work, sent as a list of requests and polled. Requests run one after the other, on a thread from a small pool. One that has
// ended stays listed for ten seconds. Any thread may call it.
class RequestManager
{
public:
    // `remoteUser` is empty for the designer. Remote users share a pool of their own, in turn, and each may have only so many
    // requests.
    explicit RequestManager(ServerParts &server, const QString &remoteUser = {});

    // Aborts all requests and waits for the running one, at most ten seconds.
    ~RequestManager();

    // Queues the requests of the list and returns the send result.
    QString parseRequestList(const QString &xml);

    // Empty when none of the ids is known.
    QString getStatusList(const QList<int> &ids) const;

    // An empty list stands for all. What runs is finished.
    void abortRequests(const QList<int> &ids);

    // True when nothing runs and the last call is ten seconds old.
    bool isIdle() const;

private:
    struct Queue;

    // Shared with the thread that works on it, which may outlive this object.
    const std::shared_ptr<Queue> m_queue;
};
