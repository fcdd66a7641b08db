#pragma once

#include "corekit/flow/flow_object.h"

#include <QString>

namespace ZECore {

// Implemented by the server's flow registry; short shared lock, any thread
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
