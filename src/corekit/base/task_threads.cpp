#include "corekit/base/task_threads.h"

namespace ZECore {

TaskThreads::TaskThreads(int count)
{
    for (int i = 0; i < count; ++i)
        m_threads.emplace_back([this](std::stop_token stop) { work(stop); });
}

TaskThreads::~TaskThreads()
{
    stop();
}

void TaskThreads::run(std::function<void()> task)
{
    const std::lock_guard lock(m_mutex);
    m_tasks.push_back(std::move(task));
    m_taskAdded.notify_one();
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

void TaskThreads::work(std::stop_token stop)
{
    std::unique_lock lock(m_mutex);
    while (m_taskAdded.wait(lock, stop, [this] { return !m_tasks.empty(); }) && !stop.stop_requested()) {
        std::function<void()> task = std::move(m_tasks.front());
        m_tasks.pop_front();
        lock.unlock();
        task();
        task = {}; // What it holds may call back when it goes, so that must not happen under the lock.
        lock.lock();
    }
}

} // namespace ZECore
