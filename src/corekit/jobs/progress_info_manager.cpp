#include "corekit/jobs/progress_info_manager.h"

namespace ZECore {

ProgressInfoManager &ProgressInfoManager::instance()
{
    static ProgressInfoManager *manager = new ProgressInfoManager;
    return *manager;
}

void ProgressInfoManager::finalize()
{
    const std::lock_guard lock(instance().mutex);
    instance().items.clear();
    instance().closed = true;
}

std::optional<ProgressCacheItem> ProgressInfoManager::getItem(const QString &jobId) const
{
    const std::lock_guard lock(mutex);
    const auto item = items.constFind(jobId);
    return item == items.cend() ? std::nullopt : std::optional(*item);
}

void ProgressInfoManager::insertItem(const QString &jobId, const ProgressCacheItem &item)
{
    const std::lock_guard lock(mutex);
    if (!closed)
        items.insert(jobId, item);
}

void ProgressInfoManager::removeItems(const QStringList &jobIds)
{
    const std::lock_guard lock(mutex);
    for (const QString &jobId : jobIds)
        items.remove(jobId);
}

void ProgressInfoManager::invalidateItems(const QStringList &jobIds)
{
    const std::lock_guard lock(mutex);
    for (const QString &jobId : jobIds) {
        if (const auto item = items.find(jobId); item != items.end())
            item->valid = false;
    }
}

void ProgressInfoManager::invalidateItemsForFlow(const QString &flowId)
{
    const std::lock_guard lock(mutex);
    for (ProgressCacheItem &item : items) {
        if (item.flowId == flowId)
            item.valid = false;
    }
}

} // namespace ZECore
