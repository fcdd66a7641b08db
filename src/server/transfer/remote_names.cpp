#include "server/transfer/remote_names.h"

using namespace ZECore;

Lease RemoteNames::take(const QString &place, std::stop_token stop)
{
    std::unique_lock lock(mutex_);
    if (!changed_.wait(lock, stop, [&] { return !taken_.contains(place); }))
        return {};
    taken_.insert(place);
    return Lease([this, place] {
        {
            const std::lock_guard guard(mutex_);
            taken_.remove(place);
        }
        changed_.notify_all();
    });
}
