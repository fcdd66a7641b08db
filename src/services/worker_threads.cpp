/*
 * Runs queued tasks on a list of threads that grows on demand. run() queues a task and first
 * starts a thread if the queue already holds a task for every idle one, while work() is the loop
 * of each thread, which ends when enough others are idle. The queue, both counters and the list
 * are shared under m_mutex, which a worker releases while its task runs.
 */
#include "services/worker_threads.h"

#include <system_error>

constexpr size_t idleThreadsKept = 16;

bool WorkerThreads::run(std::function<void()> task)
{
    const std::lock_guard lock(m_mutex);
    // Erasing a worker joins its thread under the lock. That is brief, as hasEnded is set under
    // the same lock as the last step of work().
    m_workers.remove_if([](const Worker &worker) { return worker.hasEnded; });
    if (m_idle == m_tasks.size()) {
        Worker &worker = m_workers.emplace_back();
        try {
            worker.thread = std::jthread([this, &worker](const std::stop_token &stop) { work(worker, stop); });
        } catch (const std::system_error &) {
            m_workers.pop_back();
            return false;
        }
        ++m_idle;
    }
    m_tasks.push_back(std::move(task));
    ++m_openTasks;
    m_taskAdded.notify_one();
    return true;
}

void WorkerThreads::waitForTasks(std::chrono::milliseconds time)
{
    std::unique_lock lock(m_mutex);
    m_taskEnded.wait_for(lock, time, [this] { return m_openTasks == 0; });
}

void WorkerThreads::work(Worker &worker, const std::stop_token &stop)
{
    std::unique_lock lock(m_mutex);
    while (m_taskAdded.wait(lock, stop, [this] { return !m_tasks.empty(); })) {
        std::function<void()> task = std::move(m_tasks.front());
        m_tasks.pop_front();
        --m_idle;
        lock.unlock();
        task();
        task = {}; // What it holds may call back when it goes, so that must not happen under the lock.
        lock.lock();
        --m_openTasks;
        m_taskEnded.notify_all();
        if (m_idle >= idleThreadsKept)
            break;
        ++m_idle;
    }
    worker.hasEnded = true;
}
