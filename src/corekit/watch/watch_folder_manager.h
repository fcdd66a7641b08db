#pragma once

#include "corekit/watch/watch_folder.h"

#include <QString>

#include <memory>

namespace ZECore {

class WatchFolderManager {
public:
    static WatchFolderManager &instance();  // never dies
    static void finalize();  // closes it; every later call is harmless and answers empty
    void registerWatchFolder(std::shared_ptr<BasicWatchFolder>), uregisterWatchFolder(BasicWatchFolder &);
    std::shared_ptr<BasicWatchFolder> getWatchFolderForPath(const QString &folder) const;
    void forceQuickUpdate(const QString &folder);
    void jobArrived(const QString &path);  // a finished step calls it: no scan needed
};

} // namespace ZECore
