#pragma once

#include "corekit/flow/flow.h"
#include "server/flows/finding.h"

// The first element from which every job would come back to the same folder, again and again. Only elements that pass all of
// their jobs on are followed, and connections without a filter: any other may end the loop.
QList<Finding> findEndlessLoops(const ZECore::Flow &);
