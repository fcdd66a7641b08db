#pragma once

#include "corekit/flow/flow.h"

namespace Pictora {

// WithFolder means that a new folder has to go in between.
enum class Allowed { No, Yes, WithFolder };

// What may be connected with what.
struct ConnectionRules
{
    static Allowed canConnect(const ZECore::Flow &flow, const QString &from, const QString &to);
    static bool acceptsOutgoingConnection(const ZECore::Flow &flow, const QString &from);

    // Whether an end of the connection, or of a copy beside it, may lead to another element. Its source can only become an
    // element of the same kind, since its fields come from there.
    static Allowed canRelocate(const ZECore::Flow &flow, const QString &connection, bool destinationEnd, const QString &to,
                               bool copies);
};

} // namespace Pictora
