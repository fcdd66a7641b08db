#pragma once

#include "corekit/tickets/ijt.h"

#include <QDateTime>
#include <QHash>
#include <QString>
#include <QStringList>

#include <mutex>
#include <optional>

namespace ZECore {

struct ProgressCacheItem
{
    bool valid = false, hidden = false;
    QString filePath;
    bool fileExisted = false;
    QString flowId, flowName;
    IJFSubmitInfo submitInfo;
    QDateTime submitTime;
    bool mobile = false;
    QString jobState, jobStateTime, onHold, atCheckpoint;
};

// What was last learned about each submitted job, so that a question about thousands of them need not read their tickets. An
// invalid item is to be worked out anew by whoever asks. Any thread.
class ProgressInfoManager
{
public:
    static ProgressInfoManager &instance(); // never dies
    static void finalize();                 // closes it; every later call is harmless and answers empty
    std::optional<ProgressCacheItem> getItem(const QString &jobId) const;
    void insertItem(const QString &jobId, const ProgressCacheItem &);
    void removeItems(const QStringList &jobIds);
    void invalidateItems(const QStringList &jobIds);
    void invalidateItemsForFlow(const QString &flowId);

private:
    mutable std::mutex mutex;
    QHash<QString, ProgressCacheItem> items;
    bool closed = false;
};

} // namespace ZECore
