/*
 * Keeps a list of tasks with due times, and lets one thread run whichever is due earliest. Callers
 * add tasks, start the thread, and then change due times under the mutex. The list itself must not
 * change while the thread runs.
 */
#include "server/lifecycle/maintenance.h"

#include <algorithm>

Maintenance::~Maintenance()
{
    stop();
}

void Maintenance::add(const char *name, std::chrono::milliseconds period, Task task)
{
    // The first run comes one period after this call, not at the start.
    m_entries.push_back({name, period, std::move(task), Clock::now() + period});
}

void Maintenance::setDue(const char *name, Clock::time_point due)
{
    {
        const std::lock_guard lock(m_mutex);
        for (Entry &entry : m_entries)
            if (entry.name == name)
                entry.due = due;
    }
    m_changed.notify_all();
}

void Maintenance::wake(const char *name)
{
    setDue(name, Clock::now());
}

void Maintenance::setNext(const char *name, std::chrono::system_clock::time_point moment)
{
    // Only the distance to the moment is kept, so a moment that has passed makes the task due at
    // once.
    setDue(name, Clock::now() + std::chrono::duration_cast<Clock::duration>(moment - std::chrono::system_clock::now()));
}

void Maintenance::start()
{
    m_thread = std::jthread([this](std::stop_token stop) { work(stop); });
}

void Maintenance::stop()
{
    if (!m_thread.joinable())
        return;
    m_thread.request_stop();
    m_thread.join();
}

void Maintenance::work(std::stop_token stop)
{
    std::unique_lock lock(m_mutex);
    while (!stop.stop_requested()) {
        const auto next =
            std::min_element(m_entries.begin(), m_entries.end(), [](const Entry &a, const Entry &b) { return a.due < b.due; });
        if (next == m_entries.end() || next->due > Clock::now()) {
            const auto due = next == m_entries.end() ? Clock::now() + std::chrono::hours(1) : next->due;
            m_changed.wait_until(lock, stop, due, [&] {
                return std::any_of(m_entries.begin(), m_entries.end(),
                                   [](const Entry &entry) { return entry.due <= Clock::now(); });
            });
            continue;
        }
        // Set before the run, so that a wake() or setNext() during the task is not overwritten.
        next->due = Clock::now() + next->period;
        // The entries stay where they are while the thread runs.
        const Task &task = next->task;
        // Tasks may reschedule themselves, which takes this mutex and would deadlock if it were
        // still held.
        lock.unlock();
        task(stop);
        lock.lock();
    }
}
