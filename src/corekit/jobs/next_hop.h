#pragma once

#include "corekit/flow/flow.h"
#include "corekit/tickets/ijt.h"

namespace ZECore {

// What comes next for a job that lies somewhere: the one place that answers this. A ticket's action says what is to be done,
// where, and whether it is held. Which connections take a job that arrives is for the action "Arrival" to find out, since that
// can run scripts.

// What the action "Arrival" has as its "Info" when the connection that the job had chosen is gone, and the job must not go over
// the others: they have their copies, or it is a result that belongs behind its element.
inline constexpr QLatin1StringView removedConnectionInfo{"RemovedConnection"};

// The ticket with its next action, or a null ticket when nothing is to be done now. The finder is the element whose folder has
// reported the job.
IJT withNextAction(IJT ticket, const Flow &flow, const FlowObject &finder = {});

// Chooses this connection: the job waits where it lies for the element behind it, held when isOnHold().
void sendOver(IJT &ticket, const FlowObject &connection);

// True when the connection or its destination takes no jobs now.
bool isOnHold(const FlowObject &connection);

// How often the job has taken its last hop. More than once: it runs in a ring, also when it gets a new prefix on every lap.
qsizetype lapsOf(const IJT &ticket);

} // namespace ZECore
