/*
 * Counts the leases of each server under one mutex and, without waiting, hands out an empty one
 * once a server has reached the limit.
 */
#include "corekit/ftp/ftp_manager.h"

#include <QHash>

#include <mutex>

namespace ZECore {

struct FtpServersAcquisition::Private
{
    std::mutex mutex;
    QHash<QString, int> connections;
    int limit = 0;
};

FtpServersAcquisition::FtpServersAcquisition() : m_private(std::make_shared<Private>()) {}

FtpServersAcquisition &FtpServersAcquisition::instance()
{
    static auto &servers = *new FtpServersAcquisition;
    return servers;
}

void FtpServersAcquisition::setMaxConnections(int limit)
{
    const std::lock_guard lock(m_private->mutex);
    m_private->limit = limit;
}

Lease FtpServersAcquisition::acquire(const QString &server)
{
    const QString key = server.trimmed().toLower();
    const std::lock_guard lock(m_private->mutex);
    // A limit of 0 or less means none. With 2, the third request gets nothing, and value() adds no
    // entry for it.
    if (m_private->limit > 0 && m_private->connections.value(key) >= m_private->limit)
        return {};
    ++m_private->connections[key];
    // The lease shares the state, so the count can still go down after this object is gone.
    return Lease([shared = m_private, key] {
        const std::lock_guard lock(shared->mutex);
        if (--shared->connections[key] <= 0)
            shared->connections.remove(key);
    });
}

} // namespace ZECore
