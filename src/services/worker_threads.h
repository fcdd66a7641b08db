#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <list>
#include <mutex>
#include <thread>

// A thread pool in which no task waits: each gets an idle thread or a new one. Starting a thread costs more than a small call,
// so a few stay for the next tasks. The destructor waits for the running tasks.
class WorkerThreads
{
public:
    // Fails when the system has no thread to spare.
    [[nodiscard]] bool run(std::function<void()> task);

    // Returns when no task runs any more, at the latest after this time.
    void waitForTasks(std::chrono::milliseconds);

private:
    struct Worker
    {
        bool hasEnded = false;
        std::jthread thread;
    };

    void work(Worker &worker, const std::stop_token &stop);

    std::mutex m_mutex;
    std::condition_variable_any m_taskAdded;
    std::condition_variable m_taskEnded;
    std::deque<std::function<void()>> m_tasks;

    // The threads that run no task. There are never fewer than tasks in the queue.
    size_t m_idle = 0;

    // Those that run, and those in the queue.
    size_t m_openTasks = 0;

    // Last, so that the threads are joined before the other members go.
    std::list<Worker> m_workers;
};
