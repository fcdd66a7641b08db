#pragma once

#include "corekit/base/runnable.h"
#include "corekit/base/timer_thread.h"
#include "corekit/flow/flow_object.h"
#include "corekit/jobs/leave_originals_list.h"
#include "platform/process.h"
#include "server/watch/time_window.h"

#include <QDateTime>
#include <QHash>
#include <QSet>
#include <QString>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

namespace ZECore {

enum class FolderEvent { Found = 0, Gone = 1, Changed = 2 }; // Changed: an original left in place

class BasicWatchFolder;
class Observer
{
public:
    virtual ~Observer() = default;
    virtual bool update(BasicWatchFolder &, FolderEvent,
                        const QString &path) = 0; // false: not now, report it again at the next scan
};

// A folder that an element of an active flow gets its jobs from. Set up before it starts. Calls of one folder to its
// observers never overlap; a listing that hangs does not keep it from stopping.
class BasicWatchFolder : public Runnable
{
public:
    void addObserver(std::shared_ptr<Observer>);
    void setFlowObject(const QString &flowId, const QString &objectId);
    QString flowId() const { return flowId_; }
    QString flowObjectId() const { return objectId_; }
    QString getFolder() const { return folder_; }
    void setTimeWindow(const TimeWindow &),
        setLeaveOriginals(std::shared_ptr<LeaveOriginalsList>, bool leave, bool ignoreUpdates);
    std::shared_ptr<LeaveOriginalsList> getLeaveOriginals() const { return originals_; }
    bool leavesOriginals() const { return leave_; }
    virtual void forceUpdate() = 0;                      // scan now
    virtual int getNumberOfItems() const = 0;            // as of the last scan
    static void setCheckSizeThenMovePeriod(int seconds); // size and time must rest that long
    static std::chrono::seconds checkSizeThenMovePeriod();

    void stop() override;
    bool hasStopped() const override;

protected:
    explicit BasicWatchFolder(const QString &folder);
    bool report(FolderEvent, const QString &path); // false: refused for now, or the folder has stopped
    bool isStopping() const { return stopping_; }
    void resume(); // at the beginning of start
    bool isOpenNow() const { return window_.isAlwaysOpen() || window_.accordWithTime(QDateTime::currentDateTime()); }
    bool ignoresUpdates() const { return ignoreUpdates_; }

private:
    const QString folder_;
    QString flowId_, objectId_;
    std::vector<std::shared_ptr<Observer>> observers_;
    TimeWindow window_;
    std::shared_ptr<LeaveOriginalsList> originals_;
    bool leave_ = false, ignoreUpdates_ = false;
    std::atomic<bool> stopping_{true};
    mutable std::mutex reporting_; // held during a call of the observers
    std::atomic<bool> isReporting_{false};
};

// A local folder. WatchFolderManager calls it from its workers. While nothing changes, a look costs one stat per folder.
class WatchFolder : public BasicWatchFolder
{
public:
    WatchFolder(const QString &path, int periodSeconds);
    void start() override;
    RunnableType getType() const override { return RunnableType::WatchFolder; }
    void forceUpdate() override;
    int getNumberOfItems() const override { return items_; }
    bool isOnShare() const { return !trustsClock_; }
    quint64 device() const { return device_; } // 0 until it has been seen

    std::chrono::milliseconds scan();      // how long until the next look
    bool takeArrival(const QString &path); // a job that has come here complete

protected:
    virtual bool searches(int level) const; // is a subfolder on that level searched, or a job?
    virtual bool takes(const QString &relativePath, bool isFolder) const;
    virtual void sawEmptyFolder(const QString &path, int level);

private:
    struct Look
    {                                  // a file; or a folder with all that is in it
        qint64 size = -1, changed = 0; // nanoseconds
        int entries = 0;
        bool operator==(const Look &) const = default;
    };
    struct Settling
    {
        Look look;
        std::chrono::steady_clock::time_point since, notBefore{};
        std::chrono::seconds pause{0}; // after a refusal, longer each time
    };
    using Folders = QHash<QString, qint64>; // path, time of change

    bool meet();
    static Look lookAt(const QByteArray &path);
    bool hasRested(const Folders &) const;
    bool wouldList(const QString &item) const;
    void taken(const QString &name);
    void list(const QByteArray &folder, const QString &relative, int level, QHash<QString, bool> &found, Folders &);
    void compare(const QHash<QString, bool> &found);
    void lookAtOriginals();
    std::chrono::milliseconds settle();
    QString nameOf(const QByteArray &folder, const QByteArray &name) const;

    const std::chrono::seconds period_;
    std::atomic<bool> forced_{false};
    std::atomic<int> items_{0};
    std::atomic<bool> trustsClock_{false}; // a network share has a clock of its own
    std::atomic<quint64> device_{0};
    int scans_ = 0;
    Folders folders_;
    std::chrono::system_clock::time_point listed_;
    QSet<QString> known_; // reported, and still there
    QHash<QString, Settling> settling_;
    std::mutex scanning_;
};

// A folder whose subfolders sort the jobs.
class SubmitHierarchy : public WatchFolder
{
public:
    SubmitHierarchy(const QString &path, const FlowObject &element, int levels,
                    int periodSeconds); // null element: no folder rules
    RunnableType getType() const override { return RunnableType::SubmitHierarchy; }
    void attachHierarchyInfo(bool attach, bool includeName, int levels, bool fromTop), allowCleanUp(bool, int startingLevel);
    bool attachesHierarchyInfo() const { return attach_; }
    QString getLocationPath(const QString &item) const, getFullItemPath(const QString &item) const; // "/a/b" | "/a/b/x.pdf"

protected:
    bool searches(int level) const override;
    bool takes(const QString &relativePath, bool isFolder) const override;
    void sawEmptyFolder(const QString &path, int level) override;

private:
    const FlowObject element_;
    const int levels_;
    bool attach_ = false, includeName_ = false, fromTop_ = true, cleanUp_ = false;
    int attachedLevels_ = 0, cleanUpFrom_ = 1;
    QSet<QString> emptyOnce_;
};

// A generic application reads from here. Its jobs are removed when it has written enough, or after some time.
class GAInputFolder : public Runnable
{
public:
    GAInputFolder(const QString &path, bool cleanUp, int afterOutputs, int orMinutes);
    void start() override;
    void stop() override;
    bool hasStopped() const override;
    RunnableType getType() const override { return RunnableType::ApplicationInput; }
    void setApplication(const ProcessRef &, const QDateTime &killTime), killExternalApp(), notifyOutput(const QString &jobId);

private:
    void removeOldJobs();
    void removeJob(const QString &path);

    const QString folder_;
    const bool cleanUp_;
    const int afterOutputs_, afterMinutes_;
    std::mutex mutex_;
    ProcessRef application_;
    QDateTime killTime_;
    QHash<QString, int> outputs_; // by job id
    TimerThread timer_;
};

// And writes here, under names that keep the prefix.
class GAOutputFolder : public WatchFolder
{
public:
    GAOutputFolder(const QString &path, int periodSeconds, std::shared_ptr<GAInputFolder>);
    void notifyInputFolder(const QString &oldPath);

private:
    const std::shared_ptr<GAInputFolder> input_;
};

} // namespace ZECore
