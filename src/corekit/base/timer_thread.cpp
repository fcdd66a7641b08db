#include "corekit/base/timer_thread.h"

namespace ZECore {

TimerThread::TimerThread(std::chrono::milliseconds interval, std::function<void(std::stop_token)> theWork)
    : period(interval), work(std::move(theWork))
{
}

TimerThread::~TimerThread()
{
    stopAndWait();
}

void TimerThread::start()
{
    const std::lock_guard lock(mutex);
    if (alive && !stopSource.stop_requested())
        return;
    stopSource = {};
    due = true;
    if (alive)
        return;
    alive = true;
    // The assignment joins the previous thread, which has left its loop.
    thread = std::jthread([this] { loop(); });
}

void TimerThread::stop()
{
    const std::lock_guard lock(mutex);
    stopSource.request_stop();
    changed.notify_all();
}

void TimerThread::stopAndWait()
{
    stop();
    std::unique_lock lock(mutex);
    if (thread.get_id() == std::this_thread::get_id())
        return;
    changed.wait(lock, [this] { return !alive; });
    if (thread.joinable())
        thread.join();
}

void TimerThread::wake()
{
    const std::lock_guard lock(mutex);
    due = true;
    changed.notify_all();
}

bool TimerThread::isRunning() const
{
    const std::lock_guard lock(mutex);
    return alive;
}

std::chrono::milliseconds TimerThread::interval() const
{
    const std::lock_guard lock(mutex);
    return period;
}

void TimerThread::setInterval(std::chrono::milliseconds interval)
{
    const std::lock_guard lock(mutex);
    period = interval;
}

void TimerThread::loop()
{
    std::unique_lock lock(mutex);
    while (!stopSource.stop_requested()) {
        due = false;
        const std::stop_token token = stopSource.get_token();
        lock.unlock();
        work(token);
        lock.lock();
        changed.wait_for(lock, period, [this] { return due || stopSource.stop_requested(); });
    }
    alive = false;
    changed.notify_all();
}

} // namespace ZECore
