#include "corekit/base/lease.h"

#include <QSet>

#include <mutex>

namespace ZECore {

Lease::Lease(std::function<void()> back) : m_giveBack(std::move(back)) {}

Lease::Lease(Lease &&other) noexcept : m_giveBack(std::exchange(other.m_giveBack, nullptr)) {}

Lease &Lease::operator=(Lease &&other) noexcept
{
    if (this != &other) {
        release();
        m_giveBack = std::exchange(other.m_giveBack, nullptr);
    }
    return *this;
}

Lease::~Lease()
{
    release();
}

Lease::operator bool() const
{
    return bool(m_giveBack);
}

void Lease::release()
{
    if (const auto back = std::exchange(m_giveBack, nullptr))
        back();
}

namespace {

struct HeldKeys
{
    std::mutex mutex;
    QSet<QString> keys;
};

// Never dies: leases may outlive main.
HeldKeys &heldKeys()
{
    static auto &held = *new HeldKeys;
    return held;
}

} // namespace

Lease NamedLock::acquire(const QString &key)
{
    HeldKeys &held = heldKeys();
    const std::lock_guard lock(held.mutex);
    if (held.keys.contains(key))
        return {};
    held.keys.insert(key);
    return Lease([&held, key] {
        const std::lock_guard lock(held.mutex);
        held.keys.remove(key);
    });
}

} // namespace ZECore
