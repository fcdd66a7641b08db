/*
 * Runs the checks of all calls in turn on one background thread, which waits while there are none.
 * The watcher keeps weak pointers only, and the handle that a caller gets owns the check itself,
 * so letting go of it ends the polling. Each round collects the live checks under the mutex and
 * runs them without it.
 */
#include "supportkit/environment/call_watch.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

namespace {

constexpr std::chrono::milliseconds betweenPolls{200};

using WatchedCheck = std::function<void()>;

class Watcher
{
public:
    std::shared_ptr<void> add(WatchedCheck check)
    {
        const auto owned = std::make_shared<WatchedCheck>(std::move(check));
        const std::lock_guard lock(m_mutex);
        // A thread that is already polling needs no notification, which would slow down every call.
        if (m_checks.empty())
            m_changed.notify_one();
        m_checks.push_back(owned);
        return owned;
    }

private:
    void run(std::stop_token stop)
    {
        while (waitForChecks(stop)) {
            // The collected list owns its checks until the round is over, so one whose handle is
            // released meanwhile still runs.
            for (const auto &check : current())
                (*check)();
            std::unique_lock lock(m_mutex);
            // The condition is always false, so a new check can't shorten the pause.
            m_changed.wait_for(lock, stop, betweenPolls, [] { return false; });
        }
    }

    bool waitForChecks(std::stop_token stop)
    {
        std::unique_lock lock(m_mutex);
        return m_changed.wait(lock, stop, [this] { return !m_checks.empty(); });
    }

    std::vector<std::shared_ptr<WatchedCheck>> current()
    {
        const std::lock_guard lock(m_mutex);
        std::erase_if(m_checks, [](const auto &check) { return check.expired(); });
        std::vector<std::shared_ptr<WatchedCheck>> alive;
        for (const auto &check : m_checks)
            if (auto owned = check.lock())
                alive.push_back(std::move(owned));
        return alive;
    }

    std::mutex m_mutex;
    std::condition_variable_any m_changed;
    std::vector<std::weak_ptr<WatchedCheck>> m_checks;
    // Declared last: the thread uses the members above from its first moment.
    std::jthread m_thread{[this](std::stop_token stop) { run(stop); }};
};

Watcher &watcher()
{
    static Watcher instance;
    return instance;
}

} // namespace

void CallWatch::start()
{
    watcher();
}

std::shared_ptr<void> CallWatch::watch(std::function<void()> check)
{
    return watcher().add(std::move(check));
}
