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

FtpServersAcquisition::FtpServersAcquisition() : d(std::make_shared<Private>()) {}

FtpServersAcquisition &FtpServersAcquisition::instance()
{
    static auto &servers = *new FtpServersAcquisition;
    return servers;
}

void FtpServersAcquisition::setMaxConnections(int limit)
{
    const std::lock_guard lock(d->mutex);
    d->limit = limit;
}

Lease FtpServersAcquisition::acquire(const QString &server)
{
    const QString key = server.trimmed().toLower();
    const std::lock_guard lock(d->mutex);
    if (d->limit > 0 && d->connections.value(key) >= d->limit)
        return {};
    ++d->connections[key];
    return Lease([d = d, key] {
        const std::lock_guard lock(d->mutex);
        if (--d->connections[key] <= 0)
            d->connections.remove(key);
    });
}

} // namespace ZECore
