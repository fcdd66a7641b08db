#pragma once

#include <QList>
#include <QString>

#include <memory>

struct ServerParts;

// Long work, sent as a list of requests and polled. Requests run one after the other, on a thread from a shared small pool; one
// that has ended stays listed for ten seconds. Any thread.
class RequestManager
{
public:
    // Of a remote user only what isClientRequest allows is carried out, nested too, and only for jobs that he may see.
    explicit RequestManager(ServerParts &, const QString &remoteUser = {});
    ~RequestManager(); // waits for the running request, at most ten seconds

    QString parseRequestList(const QString &xml);       // a send result
    QString getStatusList(const QList<int> &ids) const; // empty when none is known
    void abortRequests(const QList<int> &ids);          // empty: all; what runs, finishes
    bool isIdle() const;                                // nothing runs and the last answer is 10 s old: a client's manager may go

private:
    struct Queue; // a request that does not end keeps it alive
    const std::shared_ptr<Queue> queue_;
    const QString remoteUser_;
};
