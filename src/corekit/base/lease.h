#pragma once

#include <QString>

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

// One holder a key in this process; refuses while it is held.
struct NamedLock
{
    [[nodiscard]] static Lease acquire(const QString &key);
};

} // namespace ZECore
