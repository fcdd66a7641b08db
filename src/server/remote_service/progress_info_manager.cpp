#include "server/remote_service/progress_info_manager.h"

std::optional<ProgressCacheItem> ProgressInfoManager::getItem(const QString &jobId) const
{
    const std::lock_guard lock(m_mutex);
    const auto item = m_items.constFind(jobId);
    return item == m_items.cend() ? std::nullopt : std::optional(*item);
}

void ProgressInfoManager::insertItem(const QString &jobId, const ProgressCacheItem &item)
{
    const std::lock_guard lock(m_mutex);
    m_items.insert(jobId, item);
}

void ProgressInfoManager::removeItems(const QStringList &jobIds)
{
    const std::lock_guard lock(m_mutex);
    for (const QString &jobId : jobIds)
        m_items.remove(jobId);
}

void ProgressInfoManager::invalidateItems(const QStringList &jobIds)
{
    const std::lock_guard lock(m_mutex);
    for (const QString &jobId : jobIds) {
        if (const auto item = m_items.find(jobId); item != m_items.end())
            item->valid = false;
    }
}

void ProgressInfoManager::invalidateItemsForFlow(const QString &flowId)
{
    const std::lock_guard lock(m_mutex);
    for (ProgressCacheItem &item : m_items) {
        if (item.flowId == flowId)
            item.valid = false;
    }
}
