#pragma once

#include <functional>
#include <memory>

// Looks at running calls five times a second, on one thread for all of them; without calls it sleeps.
struct CallWatch
{
    // Asked until the answer is let go; one question may still be under way then, so it owns what it uses.
    [[nodiscard]] static std::shared_ptr<void> watch(std::function<void()> question);
};
