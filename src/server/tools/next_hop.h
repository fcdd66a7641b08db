#pragma once

#include "corekit/flow/flow.h"
#include "corekit/jobs/ijt_queue.h"
#include "corekit/tickets/ijt.h"

// Sends a job over a connection: it waits there, and its next action is the destination's, held when one of the two holds jobs.
ZECore::IJT &sendOver(ZECore::IJT &ticket, const ZECore::Flow &, const ZECore::FlowObject &connection, const QString &jobPath);

// What the action "Arrival" has as its "Info" when the connection on which the job waited has been removed, and the job must not
// go over the others: they have their copies, or it is a result that belongs behind its element.
inline constexpr QLatin1StringView removedConnectionInfo{"RemovedConnection"};

// The first connection that leads from one element to the other, or null. One that its user has drawn anew takes over the jobs of
// the one before.
ZECore::FlowObject connectionBetween(const ZECore::Flow &, const QString &sourceId, const QString &destinationId);

// Queues a job whose next step was decided earlier. The flow as it is now counts: a hold may have been set or lifted since, and
// the connection may lead elsewhere, start elsewhere or be gone.
void resumeWaiting(ZECore::IJTQueue &, ZECore::IJT waiting, const ZECore::Flow &);

// Enters in the statistics how long a job has lain in the folder that it now leaves, if that folder keeps any.
void noteStayInFolder(const ZECore::IJT &leaving);

// Hands the job to the queue, or to the held jobs.
void enqueue(ZECore::IJTQueue &, const ZECore::IJT &committed);
