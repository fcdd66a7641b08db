#pragma once

#include <functional>
#include <memory>

// Polls running calls five times a second, on one thread for all of them.
struct CallWatch
{
    // Polls until the returned handle is released. One poll may still be running then, so the function must own what it uses.
    [[nodiscard]] static std::shared_ptr<void> watch(std::function<void()> check);
};
