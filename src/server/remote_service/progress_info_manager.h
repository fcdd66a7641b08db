#pragma once

#include "corekit/tickets/ijt.h"

#include <QDateTime>
#include <QHash>
#include <QString>
#include <QStringList>

#include <mutex>
#include <optional>

// How far a submitted job has come.
struct ProgressCacheItem
{
    bool valid = false;
    bool hidden = false;
    QString filePath;
    bool fileExisted = false;
    QString flowId;
    QString flowName;
    ZECore::IJFSubmitInfo submitInfo;
    QDateTime submitTime;
    bool mobile = false;
    QString jobState;
    QString jobStateTime;
    QString onHold;
    QString atCheckpoint;
};

// A cache of what was last learned about each submitted job, so that a question about thousands of them need not read their
// tickets. Whoever finds an invalid item works it out anew. Any thread may call it.
class ProgressInfoManager
{
public:
    std::optional<ProgressCacheItem> getItem(const QString &jobId) const;
    void insertItem(const QString &jobId, const ProgressCacheItem &item);
    void removeItems(const QStringList &jobIds);
    void invalidateItems(const QStringList &jobIds);
    void invalidateItemsForFlow(const QString &flowId);

private:
    mutable std::mutex m_mutex;
    QHash<QString, ProgressCacheItem> m_items;
};
