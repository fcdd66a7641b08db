#pragma once

#include <functional>
#include <memory>

// Polls running calls five times a second, on one thread for all of them.
struct CallWatch
{
    // Starts the thread. Otherwise the first call does, and fails when the system has none to spare just then.
    static void start();

    // Polls until the returned handle is released. One poll may still be running then, so the function must own what it uses.
    [[nodiscard]] static std::shared_ptr<void> watch(std::function<void()> check);
};
