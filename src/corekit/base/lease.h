#pragma once

#include <functional>

namespace ZECore {

// Something taken (an element, a slot, a lock): moves, never copies, gives back exactly once, on any thread.
class Lease
{
public:
    // Nothing is taken; it counts as false.
    Lease() = default;
    explicit Lease(std::function<void()> giveBack);
    Lease(Lease &&) noexcept;
    Lease &operator=(Lease &&) noexcept;
    ~Lease();
    explicit operator bool() const;
    void release();

private:
    std::function<void()> m_giveBack;
};

} // namespace ZECore
