/*
 * Polls a condition while the calling thread's events run, pausing 1, 2, 3 ms and so on up to 20
 * ms between tries.
 */
#include "support/wait.h"

#include <QCoreApplication>
#include <QEvent>

#include <algorithm>
#include <thread>

using namespace std::chrono_literals;

bool waitFor(const std::function<bool()> &condition, std::chrono::milliseconds limit)
{
    constexpr auto longestPause = 20ms;
    const auto deadline = std::chrono::steady_clock::now() + limit;
    auto pause = 1ms;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > deadline)
            return false;
        QCoreApplication::processEvents();
        // processEvents() does not carry out deleteLater() by itself when no event loop runs.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        if (condition())
            break;
        std::this_thread::sleep_for(pause);
        pause = std::min(pause + 1ms, longestPause);
    }
    return true;
}
