#pragma once

#include "corekit/tickets/ijt.h"

#include <QDateTime>
#include <QString>
#include <QStringList>

#include <optional>

namespace ZECore {

struct ProgressCacheItem {
    bool valid = false, hidden = false; QString filePath; bool fileExisted = false; QString flowId, flowName; IJFSubmitInfo submitInfo;
    QDateTime submitTime; bool mobile = false; QString jobState, jobStateTime, onHold, atCheckpoint;
};
class ProgressInfoManager {
public:
    static ProgressInfoManager &instance();  // never dies
    static void finalize();  // closes it; every later call is harmless and answers empty
    std::optional<ProgressCacheItem> getItem(const QString &jobId) const;
    void insertItem(const QString &jobId, const ProgressCacheItem &), removeItems(const QStringList &), invalidateItems(const QStringList &), invalidateItemsForFlow(const QString &);
};

} // namespace ZECore
