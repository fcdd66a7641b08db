#include "corekit/flow/flow_manager.h"

#include <atomic>

namespace ZECore {

namespace {

class NoFlows : public IFlowManager
{
public:
    FlowPtr getFlow(const QString &) const override { return nullptr; }
    bool isFlowRunning(const QString &) const override { return false; }
    bool isFolderOfElement(const QString &) const override { return false; }
    bool takesJobsFrom(const QString &) const override { return false; }
};

// Never destroyed: a thread that hung in a share may ask it after main.
IFlowManager *const noFlows = new NoFlows;

std::atomic<IFlowManager *> flowManager = noFlows;

} // namespace

IFlowManager *IFlowManager::instance()
{
    return flowManager;
}

void IFlowManager::setInstance(IFlowManager *manager)
{
    flowManager = manager ? manager : noFlows;
}

} // namespace ZECore
