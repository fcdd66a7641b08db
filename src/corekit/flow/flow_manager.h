#pragma once

#include "corekit/flow/flow_object.h"

#include <QString>

namespace ZECore {

// The running flows, for those below the server, whose registry implements it. Any thread; a short shared lock.
class IFlowManager
{
public:
    virtual ~IFlowManager() = default;

    // Never null: where no server runs, it knows no flow.
    static IFlowManager *instance();

    // Null when the server ends.
    static void setInstance(IFlowManager *);

    // The current snapshot of the flow, or null.
    virtual FlowPtr getFlow(const QString &id) const = 0;

    // True also for one that is still starting: its first jobs run by then.
    virtual bool isFlowRunning(const QString &id) const = 0;

    // True when an element of any flow keeps its jobs in this folder, or in one below it, and when the flows are stored there.
    virtual bool isFolderOfElement(const QString &folder) const = 0;

    // True when a flow, running or not, takes the jobs out of this folder. One that leaves the originals there does not.
    virtual bool takesJobsFrom(const QString &folder) const = 0;
};

} // namespace ZECore
