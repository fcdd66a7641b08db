#include "supportkit/environment/call_watch.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

namespace {

using WatchedCheck = std::function<void()>;

class Watcher
{
public:
    std::shared_ptr<void> add(WatchedCheck question)
    {
        const auto owned = std::make_shared<WatchedCheck>(std::move(question));
        const std::lock_guard lock(m_mutex);
        // A thread that is already polling needs no notification, which would slow down every call.
        if (m_questions.empty())
            m_changed.notify_one();
        m_questions.push_back(owned);
        return owned;
    }

private:
    void run(std::stop_token stop)
    {
        while (waitForQuestions(stop)) {
            for (const auto &question : current())
                (*question)();
            std::unique_lock lock(m_mutex);
            m_changed.wait_for(lock, stop, std::chrono::milliseconds(200), [] { return false; });
        }
    }

    bool waitForQuestions(std::stop_token stop)
    {
        std::unique_lock lock(m_mutex);
        return m_changed.wait(lock, stop, [this] { return !m_questions.empty(); });
    }

    std::vector<std::shared_ptr<WatchedCheck>> current()
    {
        const std::lock_guard lock(m_mutex);
        std::erase_if(m_questions, [](const auto &question) { return question.expired(); });
        std::vector<std::shared_ptr<WatchedCheck>> alive;
        for (const auto &question : m_questions)
            if (auto owned = question.lock())
                alive.push_back(std::move(owned));
        return alive;
    }

    std::mutex m_mutex;
    std::condition_variable_any m_changed;
    std::vector<std::weak_ptr<WatchedCheck>> m_questions;
    std::jthread m_thread{[this](std::stop_token stop) { run(stop); }};
};

} // namespace

std::shared_ptr<void> CallWatch::watch(std::function<void()> question)
{
    static Watcher watcher;
    return watcher.add(std::move(question));
}
