#include "corekit/base/task_threads.h"

#include <algorithm>

namespace ZECore {

TaskThreads::TaskThreads(int count) : m_mostForOne(std::max(1, count - 1))
{
    for (int i = 0; i < count; ++i)
        m_threads.emplace_back([this](std::stop_token stop) { work(stop); });
}

TaskThreads::~TaskThreads()
{
    stop();
}

void TaskThreads::run(const QString &user, std::function<void()> task)
{
    const std::lock_guard lock(m_mutex);
    auto line = std::ranges::find(m_lines, user, &Line::user);
    if (line == m_lines.end())
        line = m_lines.insert(m_lines.end(), {.user = user});
    line->tasks.push_back(std::move(task));
    m_changed.notify_one();
}

size_t TaskThreads::waitingTasks(const QString &user) const
{
    const std::lock_guard lock(m_mutex);
    const auto line = std::ranges::find(m_lines, user, &Line::user);
    return line == m_lines.end() ? 0 : line->tasks.size();
}

void TaskThreads::stop()
{
    for (std::jthread &thread : m_threads)
        thread.request_stop();
    for (std::jthread &thread : m_threads) {
        if (thread.joinable())
            thread.join();
    }
}

// The lock is held.
std::list<TaskThreads::Line>::iterator TaskThreads::next()
{
    return std::ranges::find_if(m_lines, [this](const Line &line) { return !line.tasks.empty() && line.running < m_mostForOne; });
}

void TaskThreads::work(std::stop_token stop)
{
    std::unique_lock lock(m_mutex);
    while (m_changed.wait(lock, stop, [this] { return next() != m_lines.end(); }) && !stop.stop_requested()) {
        const auto line = next();
        std::function<void()> task = std::move(line->tasks.front());
        line->tasks.pop_front();
        ++line->running;
        m_lines.splice(m_lines.end(), m_lines, line);
        lock.unlock();
        task();
        task = {}; // What it holds may call back when it goes, so that must not happen under the lock.
        lock.lock();
        if (--line->running == 0 && line->tasks.empty())
            m_lines.erase(line);
        m_changed.notify_one();
    }
}

} // namespace ZECore
