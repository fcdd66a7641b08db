#include "server/lifecycle/maintenance.h"

#include <algorithm>

Maintenance::~Maintenance()
{
    stop();
}

void Maintenance::add(const char *name, std::chrono::milliseconds period, Task task)
{
    entries_.push_back({name, period, std::move(task), Clock::now() + period});
}

void Maintenance::setDue(const char *name, Clock::time_point due)
{
    {
        const std::lock_guard lock(mutex_);
        for (Entry &entry : entries_)
            if (entry.name == name)
                entry.due = due;
    }
    changed_.notify_all();
}

void Maintenance::wake(const char *name)
{
    setDue(name, Clock::now());
}

void Maintenance::setNext(const char *name, std::chrono::system_clock::time_point moment)
{
    setDue(name, Clock::now() + std::chrono::duration_cast<Clock::duration>(moment - std::chrono::system_clock::now()));
}

void Maintenance::start()
{
    thread_ = std::jthread([this](std::stop_token stop) { work(stop); });
}

void Maintenance::stop()
{
    if (!thread_.joinable())
        return;
    thread_.request_stop();
    thread_.join();
}

void Maintenance::work(std::stop_token stop)
{
    std::unique_lock lock(mutex_);
    while (!stop.stop_requested()) {
        const auto next =
            std::min_element(entries_.begin(), entries_.end(), [](const Entry &a, const Entry &b) { return a.due < b.due; });
        if (next == entries_.end() || next->due > Clock::now()) {
            const auto due = next == entries_.end() ? Clock::now() + std::chrono::hours(1) : next->due;
            changed_.wait_until(lock, stop, due, [&] {
                return std::any_of(entries_.begin(), entries_.end(),
                                   [](const Entry &entry) { return entry.due <= Clock::now(); });
            });
            continue;
        }
        next->due = Clock::now() + next->period;
        const Task &task = next->task; // entries stay where they are while the thread runs
        lock.unlock();
        task(stop);
        lock.lock();
    }
}
