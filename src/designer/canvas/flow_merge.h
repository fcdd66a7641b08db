#pragma once

#include "corekit/flow/flow.h"

namespace Pictora {

// The flow after a step is undone or done again: `target`, with all that has changed from `left` to `now` without a step (the
// server's own fields, a hold made while the flow ran, a lock). What the step itself changed goes back, these never.
ZECore::FlowPtr moveTo(const ZECore::Flow &target, const ZECore::Flow &left, const ZECore::Flow &now);

} // namespace Pictora
