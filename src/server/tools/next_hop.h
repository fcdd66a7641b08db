#pragma once

#include "corekit/flow/flow.h"
#include "corekit/jobs/ijt_queue.h"
#include "corekit/tickets/ijt.h"

// Sends a job over a connection: it waits there, and its next action is the destination's, held when one of the two holds jobs.
ZECore::IJT &sendOver(ZECore::IJT &ticket, const ZECore::Flow &, const ZECore::FlowObject &connection, const QString &jobPath);

// A hold may have been set or lifted since the step of a waiting job was decided: the flow as it is now counts.
void renewHold(ZECore::IJT &waiting, const ZECore::Flow &);

// Enters in the statistics how long a job has lain in the folder that it now leaves, if that folder keeps any.
void noteStayInFolder(const ZECore::IJT &leaving);

// Hands the job to the queue, or to the held jobs.
void enqueue(ZECore::IJTQueue &, const ZECore::IJT &committed);
