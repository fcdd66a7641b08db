#pragma once

#include "corekit/base/lease.h"
#include "corekit/flow/flow.h"
#include "corekit/tickets/ijt.h"

#include <QHash>
#include <QString>

#include <functional>
#include <mutex>

// Places for the server's own work when it may take long: a copy, a flush, or any call on a share. Such runs don't take the few
// places that all flows need for quick moves. Each route between mounts has places of its own, so a slow or dead share holds up
// only the jobs that use it. Any thread; it outlives its leases.
class CopyPlaces
{
public:
    // Jobs that are under way together share their flushes, so there are more of these than of places for moves.
    static constexpr int placesOfOneRoute = 16;
    static constexpr int placesOfAllRoutes = 256;

    // Names the route of the job's next action. Empty when that is no more than a rename on a disk of this machine.
    // No share is asked.
    static QString routeOf(const ZECore::IJT &, const ZECore::Flow &);

    // The function is called, without the lock, when a place is free again after somebody was refused.
    explicit CopyPlaces(std::function<void()> freed);

    // The lease is false when no place is free.
    ZECore::Lease acquire(const QString &route);

private:
    void release(const QString &route);

    const std::function<void()> m_freed;
    std::mutex m_mutex;
    QHash<QString, int> m_takenOfRoute;
    int m_taken = 0;
    bool m_hasRefused = false;
};
