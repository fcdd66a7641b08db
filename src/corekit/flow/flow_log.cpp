#include "corekit/flow/flow.h"
#include "corekit/log/log_manager.h"
#include "corekit/log/managed_log.h"
#include "corekit/tickets/ijt.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

namespace ZECore {

// The log of a job names the flow, the element and the file that it is about.
std::shared_ptr<ILogInterface> LogManager::createLogInterface(const QString &module, const IJT *ijt, const Flow *flow,
                                                              const ILogInterface *lastTry)
{
    LogMessage about{.module = module};
    if (flow)
        about.flow = flow->getFlowName();
    else if (ijt)
        about.flow = ijt->getFlowName();
    if (ijt) {
        about.ticket = ijt->getJobId();
        about.file = QFileInfo(ijt->getActiveFileName()).fileName();
        about.user = ijt->getSubmitInfo().value_or(IJFSubmitInfo()).userName;
        if (flow)
            about.element = flow->getFlowObject(ijt->getActiveAction().elementId()).getName();
    }
    return std::make_shared<ManagedLog>(about, lastTry);
}

} // namespace ZECore
