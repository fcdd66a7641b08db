#include "server/transfer/remote_names.h"

using namespace ZECore;

Lease RemoteNames::take(const QString &place, std::stop_token stop)
{
    std::unique_lock lock(m_mutex);
    if (!m_changed.wait(lock, stop, [&] { return !m_taken.contains(place); }))
        return {};
    m_taken.insert(place);
    return Lease([this, place] {
        {
            const std::lock_guard guard(m_mutex);
            m_taken.remove(place);
        }
        m_changed.notify_all();
    });
}
