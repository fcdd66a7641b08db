#include "corekit/flow/flow_manager.h"

#include <atomic>

namespace ZECore {

static std::atomic<IFlowManager *> flowManager = nullptr;

IFlowManager *IFlowManager::instance()
{
    return flowManager;
}

void IFlowManager::setInstance(IFlowManager *manager)
{
    flowManager = manager;
}

} // namespace ZECore
