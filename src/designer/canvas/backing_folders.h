#pragma once

#include "corekit/flow/flow.h"

namespace Pictora {

bool hasBackingFolder(const ZECore::FlowObject &element);
QString backingFolder(const ZECore::FlowObject &element, bool whereJobsArrive = false); // empty: none
QString existingBackingFolder(const ZECore::FlowObject &element);                       // empty also while it can't be reached
QString problemJobsFolder();                                                            // of all flows
QString problemJobsFolder(const ZECore::FlowObject &element);
int countFilesOf(const ZECore::Flow &flow);                 // in the folders that the server removes together with the flow
QStringList problemJobs(const ZECore::FlowObject &element); // paths of those that wait there

} // namespace Pictora
