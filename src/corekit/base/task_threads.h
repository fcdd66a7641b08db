#pragma once

#include <QString>

#include <condition_variable>
#include <deque>
#include <functional>
#include <list>
#include <mutex>
#include <thread>
#include <vector>

namespace ZECore {

// A fixed number of threads that carry out tasks. Those of one user come in their order, and the users take turns. Of several
// threads, one is always left to the others, so whoever asks for much waits for himself. They all start with the object, and
// without one the constructor throws: later, when the system has no thread to spare, a task would be lost. Any thread may call
// it.
class TaskThreads
{
public:
    explicit TaskThreads(int count);
    ~TaskThreads();

    // Tasks throw nothing.
    void run(const QString &user, std::function<void()> task);

    // How many tasks of this user have not begun.
    size_t waitingTasks(const QString &user) const;

    // Waits for the tasks that have begun. The others are dropped, and so are all that come later.
    void stop();

private:
    // A user whose tasks wait or run.
    struct Line
    {
        QString user;
        std::deque<std::function<void()>> tasks;
        int running = 0;
    };

    void work(std::stop_token stop);
    std::list<Line>::iterator next();

    const int m_mostForOne;
    mutable std::mutex m_mutex;
    std::condition_variable_any m_changed;

    // The user whose latest turn is longest ago comes first.
    std::list<Line> m_lines;

    // Last, so that they are joined before the other members go.
    std::vector<std::jthread> m_threads;
};

} // namespace ZECore
