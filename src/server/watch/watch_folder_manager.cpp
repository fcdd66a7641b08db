#include "server/watch/watch_folder_manager.h"

#include "corekit/jobs/file_manager.h"

#include <QFileInfo>

namespace ZECore {

namespace {

using namespace std::chrono_literals;

constexpr int workerCount = 8, mostWorkers = 64;
constexpr auto hangsAfter = 10s, endsWithin = 5s;

// Looks that may wait are taken together: a thousand quiet folders wake the workers once a second, not a hundred times.
std::chrono::steady_clock::time_point onTheSecond(std::chrono::steady_clock::time_point due)
{
    return due - std::chrono::steady_clock::now() > 2s ? std::chrono::ceil<std::chrono::seconds>(due) : due;
}

} // namespace

bool WatchFolderManager::Sooner::operator()(const SlotPtr &a, const SlotPtr &b) const
{
    return std::tie(a->due, a) < std::tie(b->due, b);
}

WatchFolderManager &WatchFolderManager::instance()
{
    static WatchFolderManager *manager = new WatchFolderManager;
    return *manager;
}

void WatchFolderManager::finalize()
{
    WatchFolderManager &manager = instance();
    std::unique_lock lock(manager.mutex_);
    manager.ending_ = true;
    manager.waiting_.clear();
    manager.changed_.notify_all();
    manager.slots_.clear();
    const bool allReturn = manager.changed_.wait_for(lock, endsWithin, [&] { return manager.working_.empty(); });
    std::vector<std::thread> workers = std::exchange(manager.workers_, {});
    lock.unlock();
    for (std::thread &worker : workers)
        allReturn ? worker.join() : worker.detach();
    lock.lock();
    manager.ending_ = !allReturn; // those left behind end as soon as they return
}

void WatchFolderManager::registerWatchFolder(std::shared_ptr<BasicWatchFolder> folder)
{
    auto slot = std::make_shared<Slot>();
    slot->folder = folder;
    slot->local = dynamic_cast<WatchFolder *>(folder.get());
    FileManager::instance().setArrivalListener([](const QString &path) { instance().jobArrived(path); });
    const std::lock_guard lock(mutex_);
    slots_.emplace(folder->getFolder(), slot);
    if (slot->local) {
        ensureWorkers();
        schedule(slot, Clock::now());
    }
}

void WatchFolderManager::uregisterWatchFolder(BasicWatchFolder &folder)
{
    const std::lock_guard lock(mutex_);
    const auto [first, last] = slots_.equal_range(folder.getFolder());
    for (auto entry = first; entry != last; ++entry) {
        if (entry->second->folder.get() != &folder)
            continue;
        waiting_.erase(entry->second);
        slots_.erase(entry);
        return;
    }
}

std::shared_ptr<BasicWatchFolder> WatchFolderManager::findRival(const QString &folder) const
{
    const std::lock_guard lock(mutex_);
    for (QString above = folder; above.size() > 1; above = QFileInfo(above).path())
        if (const auto found = slots_.find(above); found != slots_.end())
            return found->second->folder;
    const auto below = slots_.lower_bound(folder + u'/');
    return below != slots_.end() && below->first.startsWith(folder + u'/') ? below->second->folder : nullptr;
}

void WatchFolderManager::forceQuickUpdate(const QString &folder)
{
    const std::lock_guard lock(mutex_);
    const auto [first, last] = slots_.equal_range(folder);
    for (auto entry = first; entry != last; ++entry) {
        entry->second->again = true;
        if (entry->second->local && !entry->second->isWorking)
            schedule(entry->second, Clock::now());
    }
}

void WatchFolderManager::jobArrived(const QString &path)
{
    const std::lock_guard lock(mutex_);
    for (QString folder = QFileInfo(path).path(); folder.size() > 1; folder = QFileInfo(folder).path()) {
        const auto [first, last] = slots_.equal_range(folder);
        if (first == last)
            continue;
        for (auto entry = first; entry != last; ++entry) {
            if (!entry->second->local)
                continue;
            entry->second->arrivals << path;
            if (!entry->second->isWorking)
                schedule(entry->second, Clock::now());
        }
        return;
    }
}

// The lock is held by the callers of all that follow.
void WatchFolderManager::schedule(const SlotPtr &slot, Clock::time_point due)
{
    waiting_.erase(slot);
    slot->due = due;
    waiting_.insert(slot);
    if (*waiting_.begin() == slot)
        changed_.notify_all();
}

void WatchFolderManager::ensureWorkers()
{
    while (int(workers_.size()) < workerCount)
        workers_.emplace_back([this] { work(); });
}

void WatchFolderManager::work()
{
    std::unique_lock lock(mutex_);
    while (const SlotPtr slot = next(lock)) {
        slot->isWorking = true;
        slot->began = Clock::now();
        working_.push_back(slot);
        const QStringList arrivals = std::exchange(slot->arrivals, {});
        const bool scans = slot->again || slot->nextScan <= slot->began;
        slot->again = false;
        lock.unlock();
        for (const QString &path : arrivals)
            slot->local->takeArrival(path);
        if (scans)
            slot->nextScan = Clock::now() + slot->local->scan();
        lock.lock();
        slot->isWorking = false;
        if (ending_ || !mayWork())
            changed_.notify_all(); // who waits for all to end, or watched only the time
        std::erase(working_, slot);
        const auto [first, last] = slots_.equal_range(slot->folder->getFolder());
        if (std::any_of(first, last, [&](const auto &entry) { return entry.second == slot; })) {
            const bool more = slot->again || !slot->arrivals.isEmpty();
            schedule(slot, more ? Clock::now() : onTheSecond(slot->nextScan));
        }
        if (std::exchange(slot->hangs, false))
            return giveUpPlace();
    }
}

// Another worker has taken the place of this one while it hung.
void WatchFolderManager::giveUpPlace()
{
    --surplus_;
    const auto self = std::find_if(workers_.begin(), workers_.end(),
                                   [](const std::thread &worker) { return worker.get_id() == std::this_thread::get_id(); });
    if (self == workers_.end())
        return;
    self->detach();
    workers_.erase(self);
}

// The last free worker only watches the time: it alone can replace the others when they all hang.
bool WatchFolderManager::mayWork() const
{
    return working_.size() + 1 < workers_.size();
}

// One worker watches the time for all; the others sleep until there is work for them.
WatchFolderManager::SlotPtr WatchFolderManager::next(std::unique_lock<std::mutex> &lock)
{
    while (!ending_) {
        if (mayWork() && !waiting_.empty() && (*waiting_.begin())->due <= Clock::now()) {
            const SlotPtr slot = *waiting_.begin();
            waiting_.erase(waiting_.begin());
            changed_.notify_one();
            const bool shareHangs = std::any_of(working_.begin(), working_.end(), [&](const SlotPtr &other) {
                return other->hangs && other->local->device() == slot->local->device() && other->local->isOnShare();
            });
            if (!shareHangs)
                return slot;
            schedule(slot, Clock::now() + hangsAfter);
            continue;
        }
        if (hasTimekeeper_) {
            changed_.wait(lock);
            continue;
        }
        hasTimekeeper_ = true;
        const auto check = replaceHangingWorkers();
        const auto due = !mayWork() || waiting_.empty() ? Clock::time_point::max() : (*waiting_.begin())->due;
        const auto until = std::min(check, due);
        until == Clock::time_point::max() ? changed_.wait(lock) : void(changed_.wait_until(lock, until));
        hasTimekeeper_ = false;
    }
    return nullptr;
}

WatchFolderManager::Clock::time_point WatchFolderManager::replaceHangingWorkers()
{
    auto next = Clock::time_point::max();
    for (const SlotPtr &slot : working_) {
        if (slot->hangs)
            continue;
        if (Clock::now() - slot->began >= hangsAfter && int(workers_.size()) < mostWorkers) {
            slot->hangs = true;
            ++surplus_;
            workers_.emplace_back([this] { work(); });
        } else {
            next = std::min(next, slot->began + hangsAfter);
        }
    }
    return next;
}

} // namespace ZECore
