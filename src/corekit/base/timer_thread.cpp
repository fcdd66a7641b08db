#include "corekit/base/timer_thread.h"

namespace ZECore {

TimerThread::TimerThread(std::chrono::milliseconds interval, std::function<void(std::stop_token)> theWork)
    : m_period(interval), m_work(std::move(theWork))
{
}

TimerThread::~TimerThread()
{
    stopAndWait();
}

void TimerThread::start()
{
    const std::lock_guard lock(m_mutex);
    if (m_alive && !m_stopSource.stop_requested())
        return;
    m_stopSource = {};
    m_due = true;
    if (m_alive)
        return;
    // The assignment joins the previous thread, which has left its loop. The new one waits for the lock. Without a thread to
    // spare this throws, and a later start may succeed.
    m_thread = std::jthread([this] { loop(); });
    m_alive = true;
}

void TimerThread::stop()
{
    const std::lock_guard lock(m_mutex);
    m_stopSource.request_stop();
    m_changed.notify_all();
}

void TimerThread::stopAndWait()
{
    stop();
    std::unique_lock lock(m_mutex);
    if (m_thread.get_id() == std::this_thread::get_id())
        return;
    m_changed.wait(lock, [this] { return !m_alive; });
    if (m_thread.joinable())
        m_thread.join();
}

void TimerThread::wake()
{
    const std::lock_guard lock(m_mutex);
    m_due = true;
    m_changed.notify_all();
}

bool TimerThread::isRunning() const
{
    const std::lock_guard lock(m_mutex);
    return m_alive;
}

std::chrono::milliseconds TimerThread::interval() const
{
    const std::lock_guard lock(m_mutex);
    return m_period;
}

void TimerThread::setInterval(std::chrono::milliseconds interval)
{
    const std::lock_guard lock(m_mutex);
    m_period = interval;
}

void TimerThread::loop()
{
    std::unique_lock lock(m_mutex);
    while (!m_stopSource.stop_requested()) {
        m_due = false;
        const std::stop_token token = m_stopSource.get_token();
        lock.unlock();
        m_work(token);
        lock.lock();
        m_changed.wait_for(lock, m_period, [this] { return m_due || m_stopSource.stop_requested(); });
    }
    m_alive = false;
    m_changed.notify_all();
}

} // namespace ZECore
