#pragma once

#include <chrono>
#include <functional>
#include <stop_token>

namespace ZECore {

// Calls work at once on start, then once per interval counted from the end of a call. Make it the last member
// of its owner: the destructor stops and joins before anything the work uses is gone.
class TimerThread {
public:
    TimerThread(std::chrono::milliseconds interval, std::function<void(std::stop_token)> work);
    ~TimerThread();
    void start();  // also re-arms a loop that is still ending
    void stop();  // asks only; cuts the wait, never a call
    void stopAndWait();
    void wake();  // next call now
    bool isRunning() const;
    std::chrono::milliseconds interval() const;
    void setInterval(std::chrono::milliseconds);  // any thread, also from within work; counts for the next wait
};

} // namespace ZECore
