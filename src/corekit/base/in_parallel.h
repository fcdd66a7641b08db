#pragma once

#include <functional>
#include <thread>
#include <vector>

namespace ZECore {

// Does the work for each number below `count`, on at most so many threads, this one included. Returns when all is done.
void inParallel(size_t count, size_t threads, const std::function<void(size_t)> &work);

// Those that are wanted, in their order. All cores ask: a start does so for hundreds of thousands of jobs.
template<typename List>
List filterInParallel(const List &items, const auto &isWanted)
{
    std::vector<char> answers(size_t(items.size()));
    inParallel(answers.size(), std::thread::hardware_concurrency(), [&](size_t i) { answers[i] = isWanted(items[i]); });
    List wanted;
    for (size_t i = 0; i < answers.size(); ++i) {
        if (answers[i])
            wanted.push_back(items[i]);
    }
    return wanted;
}

} // namespace ZECore
