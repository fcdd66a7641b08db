#pragma once

#include "server/watch/watch_folder.h"

#include <QHash>
#include <QString>

#include <condition_variable>
#include <memory>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

namespace ZECore {

// Who scans when: a handful of workers share all folders of all flows. A worker that hangs in a dead share is replaced,
// and the rest of that share waits until it returns.
class WatchFolderManager
{
public:
    static WatchFolderManager &instance(); // never dies
    static void finalize();                // ends the workers; every later call is harmless

    void registerWatchFolder(std::shared_ptr<BasicWatchFolder>), uregisterWatchFolder(BasicWatchFolder &);
    std::shared_ptr<BasicWatchFolder> findRival(const QString &folder) const; // watches it too, or one above or below
    void forceQuickUpdate(const QString &folder);
    void jobArrived(const QString &path); // a finished step calls it: no scan needed

private:
    using Clock = std::chrono::steady_clock;
    struct Slot
    {
        std::shared_ptr<BasicWatchFolder> folder;
        WatchFolder *local = nullptr; // null: it looks after itself
        Clock::time_point due, nextScan, began;
        bool isWorking = false, hangs = false, again = false;
        QStringList arrivals;
    };
    using SlotPtr = std::shared_ptr<Slot>;
    struct Sooner
    {
        bool operator()(const SlotPtr &a, const SlotPtr &b) const;
    };

    WatchFolderManager() = default;
    void work();
    SlotPtr next(std::unique_lock<std::mutex> &); // null: this worker is to end
    Clock::time_point replaceHangingWorkers();
    void schedule(const SlotPtr &, Clock::time_point);
    void ensureWorkers();
    void giveUpPlace();
    bool mayWork() const;

    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::multimap<QString, SlotPtr> slots_; // by folder
    std::set<SlotPtr, Sooner> waiting_;
    std::vector<SlotPtr> working_; // also those whose flow has stopped since
    std::vector<std::thread> workers_;
    bool hasTimekeeper_ = false, ending_ = false;
    int surplus_ = 0; // workers that end as soon as they return
};

} // namespace ZECore
