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
    void start();           // also re-arms a loop that is still ending
    void stop();            // asks only; cuts the wait, never a call
    void stopAndWait();     // from within work it only asks
    void wake();            // next call now
    bool isRunning() const; // until the last call has returned
    std::chrono::milliseconds interval() const;
    void setInterval(std::chrono::milliseconds); // any thread, also from within work; counts for the next wait

private:
    void loop();

    mutable std::mutex mutex;
    std::condition_variable changed;
    std::chrono::milliseconds period;
    const std::function<void(std::stop_token)> work;
    std::stop_source stopSource;
    bool alive = false; // the loop runs
    bool due = false;   // the next call comes without a wait
    std::jthread thread;
};

} // namespace ZECore
