#pragma once

#include "foundation/errors/exception.h"

#include <optional>

// Returns the error that the action throws, if any.
template<class Action>
std::optional<GError> errorOf(Action action)
{
    try {
        action();
    } catch (const GException &error) {
        return static_cast<GError>(error.GetCode());
    }
    return std::nullopt;
}
