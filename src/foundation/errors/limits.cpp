/*
 * Holds the program's limits, which start with their defaults on first use.
 */
#include "foundation/errors/limits.h"

static GLimits &current()
{
    static GLimits limits;
    return limits;
}

const GLimits &GLimits::Get() noexcept
{
    return current();
}

void GLimits::Set(const GLimits &limits) noexcept
{
    current() = limits;
}
