#pragma once

#include "platform/process.h"
#include "corekit/base/runnable.h"
#include "corekit/flow/flow_object.h"
#include "corekit/jobs/leave_originals_list.h"
#include "corekit/watch/time_window.h"

#include <QDateTime>
#include <QString>

#include <memory>

namespace ZECore {

enum class FolderEvent { Found = 0, Gone = 1, Changed = 2 };  // Changed: an original left in place
class BasicWatchFolder;
class Observer {
public:
    virtual ~Observer() = default;
    virtual bool update(BasicWatchFolder &, FolderEvent, const QString &path) = 0;  // false: not now, report it again at the next scan
};
class BasicWatchFolder : public Runnable {  // calls of one folder never overlap; a listing that hangs does not keep it from stopping
public:
    void addObserver(std::shared_ptr<Observer>);
    void setFlowObject(const QString &flowId, const QString &objectId);
    QString flowId() const, flowObjectId() const, getFolder() const;
    void setTimeWindow(const TimeWindow &), setLeaveOriginals(std::shared_ptr<LeaveOriginalsList>, bool leave, bool ignoreUpdates);
    std::shared_ptr<LeaveOriginalsList> getLeaveOriginals() const;
    bool leavesOriginals() const;
    virtual void forceUpdate() = 0;  // scan now
    virtual int getNumberOfItems() const = 0;  // as of the last scan
    static void setCheckSizeThenMovePeriod(int seconds);  // size and time must rest that long
};
class WatchFolder : public BasicWatchFolder {
public:
    WatchFolder(const QString &path, int periodSeconds);
};
class SubmitHierarchy : public WatchFolder {
public:
    SubmitHierarchy(const QString &path, const FlowObject &element, int levels, int periodSeconds);  // null element: no folder rules
    void attachHierarchyInfo(bool attach, bool includeName, int levels, bool fromTop), allowCleanUp(bool, int startingLevel);
    QString getLocationPath(const QString &item) const, getFullItemPath(const QString &item) const;  // "/a/b" | "/a/b/x.pdf"
};
class GAInputFolder : public Runnable {  // a generic application reads from here
public:
    GAInputFolder(const QString &path, bool cleanUp, int afterOutputs, int orMinutes);
    void setApplication(const ProcessRef &, const QDateTime &killTime), killExternalApp(), notifyOutput(const QString &jobId);
};
class GAOutputFolder : public WatchFolder {  // and writes here, under names that keep the prefix
public:
    GAOutputFolder(const QString &path, int periodSeconds, std::shared_ptr<GAInputFolder>);
    void notifyInputFolder(const QString &oldPath);
};

} // namespace ZECore
