#pragma once

#include <QList>

#include <functional>
#include <thread>
#include <vector>

namespace ZECore {

// Does the work for each number below `count`, on at most so many threads, this one included. Returns when all is done.
void inParallel(size_t count, size_t threads, const std::function<void(size_t)> &work);

// Those that are wanted, in their order. All cores ask: a start does so for hundreds of thousands of jobs.
template<typename T>
QList<T> filterInParallel(const QList<T> &items, const std::function<bool(const T &)> &isWanted)
{
    std::vector<char> answers(items.size());
    inParallel(answers.size(), std::thread::hardware_concurrency(),
               [&](size_t i) { answers[i] = isWanted(items[qsizetype(i)]); });
    QList<T> wanted;
    for (qsizetype i = 0; i < items.size(); ++i) {
        if (answers[size_t(i)])
            wanted << items[i];
    }
    return wanted;
}

} // namespace ZECore
