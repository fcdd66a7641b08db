#include "corekit/base/lease.h"

#include <utility>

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

} // namespace ZECore
