#include "server/requests/dashboard.h"

#include "corekit/base/time_text.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/log/log_fields.h"
#include "corekit/problems/problem_managers.h"

#include <QFileInfo>

using namespace ZECore;

namespace {

struct Item
{
    QString kind, id, flowId, elementId, time, module, jobPath, message;
    LogMessage logMessage;
    QString pathInProblemFolder = {};
    ProblemJobStatus status = ProblemJobStatus::Problem;
};

XmlNode toXml(const Item &item)
{
    XmlNode node{.name = item.kind};
    node.setAttribute("ID", item.kind + '_' + item.id).setAttribute("Flow", item.flowId);
    const IFlowManager *flows = IFlowManager::instance();
    if (const FlowPtr flow = flows ? flows->getFlow(item.flowId) : nullptr) {
        const FlowObject element = flow->getFlowObject(item.elementId);
        node.setAttribute("FlowName", flow->getFlowName());
        node.setAttribute("ElementName", element.isNull() ? "<missing>" : element.getName());
    }
    node.setAttribute("Element", item.elementId)
        .setAttribute("TimeStamp", item.time)
        .setAttribute("Module", item.module)
        .setAttribute("Job", QFileInfo(item.jobPath).fileName());
    if (item.kind == "Job")
        node.setAttribute("PathInProblemJobsFolder", item.pathInProblemFolder);
    node.setAttribute("Message", item.message);
    if (item.kind == "Job")
        node.setAttribute("JobStatus", QString::number(int(item.status)));
    LogRecord record;
    record.assignLogMessage(item.logMessage, fromTicketTime(item.time));
    writeAttributes(record, node.add("LogMessage"));
    return node;
}

} // namespace

QString getDashboardData()
{
    XmlNode data{.name = "DashboardData"};
    for (const ProblemProcessInfo &process : ProblemProcessManager::instance().getProblemObjects())
        data.children.push_back(
            toXml({process.kind == ProblemKind::Transfer ? "Transfer" : "Process", process.flowId + '_' + process.elementId,
                   process.flowId, process.elementId, ticketTime(process.time), process.module, process.jobPath, process.message,
                   process.logMessage}));
    for (const ProblemJobDetails &job : ProblemJobManager::instance().getDisplayData())
        data.children.push_back(toXml({"Job", job.jobId, job.flowId, job.elementId, job.timeStamp, job.module, job.jobPath,
                                       job.message, job.logMessage, job.pathInProblemFolder, job.status}));
    for (const ProblemTransferInfo &transfer : ProblemTransferManager::instance().getProblemObjects())
        for (const ProblemTransferJobInfo &job : transfer.jobs)
            data.children.push_back(toXml({"Transfer", transfer.flowId + '_' + transfer.elementId + '_' + job.jobPath,
                                           transfer.flowId, transfer.elementId, ticketTime(transfer.time), transfer.module,
                                           job.jobPath, job.message, job.logMessage}));
    return data.toXml();
}

bool retryDashboardItem(const QString &id)
{
    if (id.startsWith("Job_")) {
        ProblemJobManager::instance().queueJobForRetry(id);
        return true;
    }
    if (id.startsWith("Process_"))
        return ProblemProcessManager::instance().retryProcess(id);
    if (id.startsWith("Transfer_")) {
        const bool isHeld = ProblemProcessManager::instance().retryProcess(id);
        return ProblemTransferManager::instance().retryTransferOnDemand(id) || isHeld;
    }
    return !id.isEmpty();
}
