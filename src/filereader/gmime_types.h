// GMime's headers, which use a name that is a macro of Qt's.
#pragma once

#pragma push_macro("signals")
#undef signals
#include <gmime/gmime.h>
#pragma pop_macro("signals")

#include <memory>

struct Unreference
{
    void operator()(void *object) const { g_object_unref(object); }
};

template<typename Object>
using Owned = std::unique_ptr<Object, Unreference>;
