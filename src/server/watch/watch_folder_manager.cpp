#include "server/watch/watch_folder_manager.h"

#include "corekit/files/known_mounts.h"
#include "corekit/files/path_text.h"
#include "corekit/jobs/file_manager.h"
#include "server/watch/open_writers.h"

#include <condition_variable>
#include <deque>
#include <map>
#include <set>

using namespace std::chrono_literals;

namespace ZECore {

namespace {

using ScanClock = std::chrono::steady_clock;

// So many workers serve the folders on disks of this machine. One that has been busy for longer no longer counts, for a disk may
// hang, too.
constexpr int usualWorkers = 8;
constexpr auto takesLongAfter = 200ms;

// Shares have workers of their own, since any of them may hang.
constexpr int mostWorkersForOneShare = 4;
constexpr size_t mostWorkersForShares = 200;

constexpr auto idleWorkerEndsAfter = 1min;
constexpr auto workersEndWithin = 5s;
constexpr auto askForWorkerAgainAfter = 1s;

// Scans that can wait are taken together: a thousand quiet folders wake the workers once a second, not a hundred times.
ScanClock::time_point onTheSecond(ScanClock::time_point due)
{
    return due - ScanClock::now() > 2s ? std::chrono::ceil<std::chrono::seconds>(due) : due;
}

// Empty for a folder on a disk of this machine.
QString shareOf(const QString &folder)
{
    const platform::Mount mount = KnownMounts::mountOf(folder);
    return mount.isLocal ? QString() : mount.name();
}

struct WatchedFolder
{
    std::shared_ptr<WatchFolder> folder;
    QString share;
    QStringList arrivals;
    ScanClock::time_point nextScan;

    // Its place in the waiting list, and when a worker was last given it.
    ScanClock::time_point due;
    ScanClock::time_point began;
    bool isRegistered = true;
    bool isWorkedOn = false;
};

using WatchedPtr = std::shared_ptr<WatchedFolder>;

struct IsDueSooner
{
    bool operator()(const WatchedPtr &one, const WatchedPtr &other) const
    {
        return std::tie(one->due, one) < std::tie(other->due, other);
    }
};

} // namespace

class WatchFolderManager::Schedule : public std::enable_shared_from_this<Schedule>
{
public:
    void add(std::shared_ptr<WatchFolder> folder)
    {
        const auto watched = std::make_shared<WatchedFolder>(WatchedFolder{folder, shareOf(folder->getFolder())});
        const std::lock_guard lock(m_mutex);
        m_byPath.emplace(folder->getFolder(), watched);
    }

    void remove(const WatchFolder &folder)
    {
        const std::lock_guard lock(m_mutex);
        for (auto [entry, last] = m_byPath.equal_range(folder.getFolder()); entry != last; ++entry) {
            if (entry->second->folder.get() != &folder)
                continue;
            entry->second->isRegistered = false;
            m_waiting.erase(entry->second);
            m_byPath.erase(entry);
            return;
        }
    }

    std::shared_ptr<WatchFolder> findRival(const QString &folder) const
    {
        const std::lock_guard lock(m_mutex);
        for (QString above = folder; above.size() > 1; above = folderOf(above)) {
            if (const auto found = m_byPath.find(above); found != m_byPath.end())
                return found->second->folder;
        }
        const auto below = m_byPath.lower_bound(folder + u'/');
        return below != m_byPath.end() && below->first.startsWith(folder + u'/') ? below->second->folder : nullptr;
    }

    void scanNow(const QString &folder)
    {
        const std::lock_guard lock(m_mutex);
        for (auto [entry, last] = m_byPath.equal_range(folder); entry != last; ++entry) {
            entry->second->nextScan = {};
            enqueue(entry->second);
        }
        startWhatIsDue();
    }

    // The nearest watched folder above the job is told. False when there is none.
    bool jobArrived(const QString &path)
    {
        const std::lock_guard lock(m_mutex);
        QString folder = folderOf(path);
        while (folder.size() > 1 && !m_byPath.contains(folder))
            folder = folderOf(folder);
        if (!m_byPath.contains(folder))
            return false;
        for (auto [entry, last] = m_byPath.equal_range(folder); entry != last; ++entry) {
            entry->second->arrivals << path;
            enqueue(entry->second);
        }
        startWhatIsDue();
        return true;
    }

    // The body of the timer thread.
    void keepTime()
    {
        std::unique_lock lock(m_mutex);
        while (!m_isStopping) {
            m_timerWakesAt = ScanClock::now() + 1h;
            startWhatIsDue();
            m_timerChanged.wait_until(lock, ScanClock::time_point(m_timerWakesAt));
        }
    }

    void stop()
    {
        std::unique_lock lock(m_mutex);
        m_isStopping = true;
        m_waiting.clear();
        m_byPath.clear();
        m_timerChanged.notify_all();
        m_workCame.notify_all();
        m_workerEnded.wait_for(lock, workersEndWithin, [this] { return m_workers == 0; });
    }

private:
    // The body of a worker.
    void work()
    {
        std::unique_lock lock(m_mutex);
        while (m_workCame.wait_for(lock, idleWorkerEndsAfter, [this] { return m_isStopping || !m_started.empty(); }) &&
               !m_isStopping) {
            const WatchedPtr watched = m_started.front();
            m_started.pop_front();
            serve(*watched, lock);
            watched->isWorkedOn = false;
            std::erase(m_workedOn, watched);
            enqueue(watched);
            resumeShare(watched->share);
            startWhatIsDue();
        }
        --m_workers;
        m_workerEnded.notify_all();
    }

    void serve(WatchedFolder &watched, std::unique_lock<std::mutex> &lock)
    {
        const QStringList arrivals = std::exchange(watched.arrivals, {});
        const bool scans = watched.nextScan <= ScanClock::now();
        if (scans)
            watched.nextScan = ScanClock::time_point::max();
        lock.unlock();
        for (const QString &path : arrivals)
            watched.folder->takeArrival(path);
        auto nextScan = ScanClock::time_point::max();
        if (scans) {
            const auto pause = watched.folder->scan();
            nextScan = onTheSecond(ScanClock::now() + pause);
        }
        lock.lock();
        // Somebody may have asked for a scan meanwhile.
        watched.nextScan = std::min(watched.nextScan, nextScan);
    }

    // The callers of all that follow hold the lock.

    void enqueue(const WatchedPtr &watched)
    {
        if (watched->isWorkedOn || !watched->isRegistered || m_isStopping)
            return;
        m_waiting.erase(watched);
        watched->due = watched->arrivals.isEmpty() ? std::max(watched->nextScan, ScanClock::now()) : ScanClock::now();
        m_waiting.insert(watched);
    }

    void startWhatIsDue()
    {
        while (!m_waiting.empty()) {
            const WatchedPtr watched = *m_waiting.begin();
            const auto now = ScanClock::now();
            if (watched->due > now)
                return wakeTimerAt(watched->due);
            if (watched->share.isEmpty() && hasUsualWorkers(now))
                return wakeTimerAt(now + takesLongAfter);
            m_waiting.erase(m_waiting.begin());
            if (hasAllItsWorkers(watched->share))
                m_waitingForShare[watched->share].insert(watched);
            else if (!start(watched))
                postpone(watched);
        }
    }

    // True when the folders on disks of this machine keep as many workers busy as they usually get.
    bool hasUsualWorkers(ScanClock::time_point now) const
    {
        const auto isQuick = [&](const WatchedPtr &other) {
            return other->share.isEmpty() && now - other->began < takesLongAfter;
        };
        return std::ranges::count_if(m_workedOn, isQuick) >= usualWorkers;
    }

    bool hasAllItsWorkers(const QString &share) const
    {
        return !share.isEmpty() && std::ranges::count(m_workedOn, share, &WatchedFolder::share) >= mostWorkersForOneShare;
    }

    void resumeShare(const QString &share)
    {
        for (const WatchedPtr &watched : m_waitingForShare.take(share))
            enqueue(watched);
    }

    // False when all workers are busy, and the system has no thread to spare or shares have got their part of them.
    bool start(const WatchedPtr &watched)
    {
        if (!watched->share.isEmpty() && m_workedOn.size() >= mostWorkersForShares)
            return false;
        if (m_workers <= m_workedOn.size() && !addWorker())
            return false;
        watched->isWorkedOn = true;
        watched->began = ScanClock::now();
        m_workedOn.push_back(watched);
        m_started.push_back(watched);
        m_workCame.notify_one();
        return true;
    }

    bool addWorker()
    {
        try {
            // It can't be joined: it may hang in a share for good. stop() waits for it instead.
            std::thread([self = shared_from_this()] { self->work(); }).detach();
        } catch (const std::system_error &) {
            return false;
        }
        ++m_workers;
        return true;
    }

    void postpone(const WatchedPtr &watched)
    {
        watched->due = ScanClock::now() + askForWorkerAgainAfter;
        m_waiting.insert(watched);
    }

    void wakeTimerAt(ScanClock::time_point moment)
    {
        if (moment >= m_timerWakesAt)
            return;
        m_timerWakesAt = moment;
        m_timerChanged.notify_one();
    }

    mutable std::mutex m_mutex;
    std::condition_variable m_timerChanged;
    std::condition_variable m_workCame;
    std::condition_variable m_workerEnded;
    std::multimap<QString, WatchedPtr> m_byPath;
    std::set<WatchedPtr, IsDueSooner> m_waiting;
    QHash<QString, std::set<WatchedPtr>> m_waitingForShare;

    // All that workers have or are about to get, and those of them that no worker has taken up yet.
    std::vector<WatchedPtr> m_workedOn;
    std::deque<WatchedPtr> m_started;
    size_t m_workers = 0;
    ScanClock::time_point m_timerWakesAt;
    bool m_isStopping = false;
};

WatchFolderManager::WatchFolderManager(std::function<void(const QString &path)> takeUnwatched)
    : m_schedule(std::make_shared<Schedule>()),
      m_writers(platform::mayAskAboutAllWriters() ? nullptr : std::make_shared<OpenWriters>()),
      m_timer([schedule = m_schedule] { schedule->keepTime(); })
{
    FileManager::instance().setArrivalListener([schedule = m_schedule, takeUnwatched](const QString &path) {
        if (!schedule->jobArrived(path) && takeUnwatched)
            takeUnwatched(path);
    });
}

WatchFolderManager::~WatchFolderManager()
{
    stop();
}

void WatchFolderManager::registerWatchFolder(std::shared_ptr<WatchFolder> folder)
{
    const auto requestScan = [schedule = std::weak_ptr(m_schedule), path = folder->getFolder()] {
        if (const auto alive = schedule.lock())
            alive->scanNow(path);
    };
    folder->attach(requestScan, m_writers);
    m_schedule->add(std::move(folder));
}

void WatchFolderManager::unregisterWatchFolder(const WatchFolder &folder)
{
    m_schedule->remove(folder);
}

std::shared_ptr<WatchFolder> WatchFolderManager::findRival(const QString &folder) const
{
    return m_schedule->findRival(folder);
}

void WatchFolderManager::stop()
{
    if (!m_timer.joinable())
        return;
    FileManager::instance().setArrivalListener({});
    m_schedule->stop();
    m_timer.join();
}

} // namespace ZECore
