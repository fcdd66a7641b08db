#pragma once

#include "corekit/flow/flow.h"

namespace Pictora {

// The lock in a flow's header. It keeps people from changing a flow by accident; the password is stored as a salted hash.
struct FlowLock
{
    static bool isLocked(const ZECore::FlowObject &header);
    static bool hasPassword(const ZECore::FlowObject &header);

    // An empty password locks without one.
    static void lock(ZECore::FlowObject header, const QString &password);

    // Returns false and changes nothing when the password is wrong.
    static bool unlock(ZECore::FlowObject header, const QString &password);

    // Gives the flow in an exported package the lock that `flow` has, or none. A failure leaves the package as it was. Blocks.
    [[nodiscard]] static bool putIntoPackage(const ZECore::FlowPtr &flow, const QString &package);
};

} // namespace Pictora
