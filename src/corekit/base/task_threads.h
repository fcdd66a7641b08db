#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace ZECore {

// A fixed number of threads that carry out tasks in the order in which these come. They all start with the object, and without
// one the constructor throws: later, when the system has no thread to spare, a task would be lost. Any thread may call it.
class TaskThreads
{
public:
    explicit TaskThreads(int count);
    ~TaskThreads();

    // Tasks throw nothing.
    void run(std::function<void()> task);

    // Waits for the tasks that have begun. The others are dropped, and so are all that come later.
    void stop();

private:
    void work(std::stop_token stop);

    std::mutex m_mutex;
    std::condition_variable_any m_taskAdded;
    std::deque<std::function<void()>> m_tasks;

    // Last, so that they are joined before the other members go.
    std::vector<std::jthread> m_threads;
};

} // namespace ZECore
