#pragma once

#include "corekit/flow/flow_object.h"

#include <QString>

namespace ZECore {

// The running flows, for those below the server, whose registry implements it. Any thread; a short shared lock.
class IFlowManager
{
public:
    virtual ~IFlowManager() = default;
    static IFlowManager *instance(); // null in the designer
    static void setInstance(IFlowManager *);
    virtual FlowPtr getFlow(const QString &id) const = 0; // the current snapshot, or null
    virtual bool isFlowRunning(const QString &id) const = 0;
};

} // namespace ZECore
