#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <stop_token>
#include <thread>

namespace ZECore {

// Calls work at once on start, then once per interval counted from the end of a call. Make it the last member
// of its owner: the destructor stops and joins before anything the work uses is gone. Work throws nothing, and its
// token tells when a stop was asked for.
class TimerThread
{
public:
    TimerThread(std::chrono::milliseconds interval, std::function<void(std::stop_token)> work);
    ~TimerThread();
    TimerThread(const TimerThread &) = delete;
    TimerThread &operator=(const TimerThread &) = delete;

    // Also revives a loop that is still ending.
    void start();

    // Only asks the loop to end: it cuts a wait short, never a call.
    void stop();

    // Called from within the work, it only asks.
    void stopAndWait();

    // Makes the next call come now.
    void wake();

    // True until the last call has returned.
    bool isRunning() const;

    std::chrono::milliseconds interval() const;

    // Counts from the next wait on. Any thread may call it, the work too.
    void setInterval(std::chrono::milliseconds);

private:
    void loop();

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    std::chrono::milliseconds m_period;
    const std::function<void(std::stop_token)> m_work;
    std::stop_source m_stopSource;

    // True while the loop runs.
    bool m_alive = false;

    // True when the next call is to come without a wait.
    bool m_due = false;
    std::jthread m_thread;
};

} // namespace ZECore
