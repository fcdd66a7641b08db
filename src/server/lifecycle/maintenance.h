#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <stop_token>
#include <string>
#include <thread>
#include <vector>

// Runs periodic tasks, one at a time, on one thread, which sleeps until the next task is due. Any thread may change when a task
// is due.
class Maintenance
{
public:
    using Task = std::function<void(std::stop_token)>;

    ~Maintenance();

    // All tasks are added before start().
    void add(const char *name, std::chrono::milliseconds period, Task task);

    // Makes the task due now.
    void wake(const char *name);

    // The task runs next at this time, and from then on by its period.
    void setNext(const char *name, std::chrono::system_clock::time_point time);

    void start();

    // Asks the running task to stop, and waits for it.
    void stop();

private:
    using Clock = std::chrono::steady_clock;

    struct Entry
    {
        std::string name;
        std::chrono::milliseconds period;
        Task task;
        Clock::time_point due;
    };

    void work(std::stop_token stop);
    void setDue(const char *name, Clock::time_point due);

    std::mutex m_mutex;
    std::condition_variable_any m_changed;
    std::vector<Entry> m_entries;
    std::jthread m_thread;
};
