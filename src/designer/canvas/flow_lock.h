#pragma once

#include "corekit/flow/flow_object.h"

namespace Pictora {

// The lock in a flow's header. It keeps people from changing a flow by accident; the password is stored as a salted hash.
struct FlowLock
{
    static bool isLocked(const ZECore::FlowObject &header);
    static bool hasPassword(const ZECore::FlowObject &header);
    static void lock(ZECore::FlowObject header, const QString &password);   // an empty one locks without
    static bool unlock(ZECore::FlowObject header, const QString &password); // false: the wrong one, nothing has changed
};

} // namespace Pictora
