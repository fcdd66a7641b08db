#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <stop_token>
#include <string>
#include <thread>
#include <vector>

// What is done now and then, on one thread; it sleeps until the next task is due or somebody wakes it.
class Maintenance
{
public:
    using Task = std::function<void(std::stop_token)>;
    ~Maintenance();
    void add(const char *name, std::chrono::milliseconds period, Task);    // before start
    void wake(const char *name);                                           // due now
    void setNext(const char *name, std::chrono::system_clock::time_point); // once at that time, then by its period
    void start(), stop();

private:
    using Clock = std::chrono::steady_clock;
    struct Entry
    {
        std::string name;
        std::chrono::milliseconds period;
        Task task;
        Clock::time_point due;
    };
    void work(std::stop_token);
    void setDue(const char *name, Clock::time_point);

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::vector<Entry> entries_;
    std::jthread thread_;
};
