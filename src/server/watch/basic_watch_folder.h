#pragma once

#include "corekit/base/runnable.h"
#include "corekit/jobs/leave_originals_list.h"
#include "server/watch/time_window.h"

#include <QString>

#include <atomic>
#include <chrono>
#include <memory>
#include <vector>

namespace ZECore {

class BasicWatchFolder;

// Is told what a folder finds. Several threads may call it at once, for different items.
class Observer
{
public:
    virtual ~Observer() = default;

    // The item is new, or an original that was left in place and has new content. False: not now; the folder reports it again
    // later.
    virtual bool update(BasicWatchFolder &, const QString &path) = 0;

    // True for a job that a step has just brought and that is not to be reported before the folder's next scan.
    virtual bool waitsForScan(const QString &path) const;
};

// A folder from which an element of an active flow gets its jobs. It is set up before it starts. A listing that hangs does not
// keep it from stopping.
class BasicWatchFolder : public Runnable
{
public:
    void addObserver(std::shared_ptr<Observer>);
    void setFlowObject(const QString &flowId, const QString &objectId);
    void setTimeWindow(const TimeWindow &);
    void setLeaveOriginals(std::shared_ptr<LeaveOriginalsList>, bool leave, bool ignoreUpdates);

    QString flowId() const { return m_flowId; }
    QString flowObjectId() const { return m_objectId; }
    QString getFolder() const { return m_folder; }
    std::shared_ptr<LeaveOriginalsList> getLeaveOriginals() const { return m_originals; }
    bool leavesOriginals() const { return m_leavesOriginals; }

    // The bytes by which the system knows an item that was reported. They differ from the path only for an original whose name is
    // not UTF-8. For observers, during their call.
    virtual QByteArray pathOnDisk(const QString &path) const;

    // Makes it scan now.
    virtual void forceUpdate() = 0;

    // As of the last scan.
    virtual int getNumberOfItems() const = 0;

    // How long size and time of an item must stay the same before it is taken. For all folders.
    static void setCheckSizeThenMovePeriod(int seconds);
    static std::chrono::seconds checkSizeThenMovePeriod();

    // The same where nobody can tell whether an upload still goes on: on shares and FTP servers.
    static void setRestOfUploads(std::chrono::seconds);
    static std::chrono::seconds restOfUploads();

    void stop() override;
    bool hasStopped() const override;

protected:
    explicit BasicWatchFolder(const QString &folder);

    // Called at the beginning of start().
    void resume();

    // False when an observer refuses the item for now, or the folder has stopped.
    bool report(const QString &path);

    bool waitsForScan(const QString &path) const;
    bool isStopping() const { return m_isStopping; }
    bool isOpenNow() const;
    bool ignoresUpdates() const { return m_ignoresUpdates; }

private:
    const QString m_folder;
    QString m_flowId;
    QString m_objectId;
    std::vector<std::shared_ptr<Observer>> m_observers;
    TimeWindow m_window;
    std::shared_ptr<LeaveOriginalsList> m_originals;
    bool m_leavesOriginals = false;
    bool m_ignoresUpdates = false;
    std::atomic<bool> m_isStopping = true;
    std::atomic<int> m_reportsUnderWay = 0;
};

} // namespace ZECore
