/*
 * Makes the XML list of current problems for the dashboard and passes on requests to try an item
 * again. Problems of elements and problem jobs both become a DashboardEntry, which toXml() turns
 * into a node. Dashboard::data() keeps the finished text for a short time, and the mutex guards
 * that text and its expiry. retry() ends that time early, so the next answer is made afresh.
 */
#include "server/requests/dashboard.h"

#include "corekit/base/time_text.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/log/log_fields.h"
#include "corekit/problems/element_problems.h"
#include "corekit/problems/problem_jobs.h"
#include "env/xml_key.h"

#include <QFileInfo>

using namespace ZECore;

namespace {

struct DashboardEntry
{
    QString kind;
    QString id;
    QString flowId;
    QString elementId;
    QString time;
    QString module;
    QString jobPath;
    QString message;
    LogMessage logMessage;
    // The defaults serve problems of elements, which have neither a folder for problem jobs nor a
    // status. toXml() writes these two for jobs only.
    QString pathInProblemFolder = {};
    ProblemJobStatus status = ProblemJobStatus::Problem;
};

bool isTransfer(ProblemKind kind)
{
    // The test names what is not a transfer, so a new ProblemKind counts as one until it is added
    // here.
    return kind != ProblemKind::Folder && kind != ProblemKind::Process && kind != ProblemKind::Server;
}

DashboardEntry entryOf(const ElementProblem &problem)
{
    return {.kind = isTransfer(problem.kind) ? XMLKey::DASHBOARD_TRANSFER : XMLKey::DASHBOARD_PROCESS,
            .id = problem.key(),
            .flowId = problem.flowId,
            .elementId = problem.elementId,
            .time = ticketTime(problem.time),
            .module = problem.module,
            .jobPath = problem.jobPath,
            .message = problem.message,
            .logMessage = problem.logMessage};
}

DashboardEntry entryOf(const ProblemJobDetails &job)
{
    return {.kind = XMLKey::DASHBOARD_JOB,
            .id = job.jobId,
            .flowId = job.flowId,
            .elementId = job.elementId,
            .time = job.timeStamp,
            .module = job.module,
            .jobPath = job.jobPath,
            .message = job.message,
            .logMessage = job.logMessage,
            .pathInProblemFolder = job.pathInProblemFolder,
            .status = job.status};
}

XmlNode toXml(const DashboardEntry &item)
{
    XmlNode node{.name = item.kind};
    // retryItem() chooses by the prefix of an id, so the texts of the kinds must agree with the
    // prefixes there.
    node.setAttribute(XMLKey::DASHBOARD_ITEMID, item.kind + '_' + item.id).setAttribute(XMLKey::DASHBOARD_FLOWID, item.flowId);
    // When the flow is gone, the entry still appears, with its ids but without names.
    if (const FlowPtr flow = IFlowManager::instance()->getFlow(item.flowId)) {
        const FlowObject element = flow->getFlowObject(item.elementId);
        node.setAttribute(XMLKey::DASHBOARD_FLOWNAME, flow->getFlowName());
        if (!item.elementId.isEmpty()) // Otherwise it concerns the whole flow.
            node.setAttribute(XMLKey::DASHBOARD_ELEMENTNAME, element.isNull() ? "<missing>" : element.getName());
    }
    node.setAttribute(XMLKey::DASHBOARD_ELEMENTID, item.elementId)
        .setAttribute(XMLKey::DASHBOARD_TIMESTAMP, item.time)
        .setAttribute(XMLKey::DASHBOARD_MODULE, item.module)
        .setAttribute(XMLKey::DASHBOARD_JOB, QFileInfo(item.jobPath).fileName());
    if (item.kind == XMLKey::DASHBOARD_JOB)
        node.setAttribute(XMLKey::DASHBOARD_PATHINPJFOLDER, item.pathInProblemFolder);
    node.setAttribute(XMLKey::DASHBOARD_MESSAGE, item.message);
    if (item.kind == XMLKey::DASHBOARD_JOB)
        node.setAttribute(XMLKey::DASHBOARD_JOBSTATUS, QString::number(int(item.status)));
    LogRecord record;
    record.assignLogMessage(item.logMessage, fromTicketTime(item.time));
    writeAttributes(record, node.add(XMLKey::DASHBOARD_LOGMESSAGE));
    return node;
}

// Nobody removes problem jobs for the user. After a year there may be so many that the designer gives up while it fetches them.
QList<ProblemJobDetails> newestJobs()
{
    constexpr qsizetype mostJobs = 2000;
    QList<ProblemJobDetails> jobs = ProblemJobManager::instance().getDisplayData();
    if (jobs.size() <= mostJobs)
        return jobs;
    std::vector<std::pair<QDateTime, qsizetype>> byTime;
    // The index stands for the job, so the selection below moves small pairs instead of whole
    // records. Between equal times the higher index wins.
    for (const ProblemJobDetails &job : std::as_const(jobs))
        byTime.emplace_back(fromTicketTime(job.timeStamp), qsizetype(byTime.size()));
    // This brings the 2000 newest to the front without sorting them, which is cheaper than a full
    // sort. The early return above ensures that there are more than 2000, so the position is a
    // valid one.
    std::ranges::nth_element(byTime, byTime.begin() + mostJobs, std::greater());
    QList<ProblemJobDetails> newest;
    for (qsizetype i = 0; i < mostJobs; ++i)
        newest << jobs[byTime[i].second];
    const QString text = QStringLiteral("%1 older problem jobs are not shown; deal with these first, or look into their folders");
    // Of 2500 jobs, 2000 remain and this extra entry reports 500 older ones. It has only a
    // message, so the list can hold 2001 entries.
    newest << ProblemJobDetails{.message = text.arg(jobs.size() - mostJobs)};
    return newest;
}

bool retryItem(const QString &id)
{
    if (id.startsWith("Job_")) {
        // The whole id goes on, prefix included. True means here that the request was handed over,
        // not that the job was found.
        ProblemJobManager::instance().queueJobForRetry(id);
        return true;
    }
    if (id.startsWith("Process_") || id.startsWith("Transfer_"))
        return ElementProblems::instance().retry(id);
    return !id.isEmpty();
}

} // namespace

// Whoever asks while an answer is being made waits for that one.
std::string Dashboard::data()
{
    constexpr int timesLonger = 40;
    constexpr auto longestKept = std::chrono::seconds(3); // Problem jobs on a slow share take longer, but no processor.
    const std::lock_guard lock(m_mutex);
    const auto began = Clock::now();
    if (began < m_expires)
        return m_data;
    XmlNode data{.name = XMLKey::DASHBOARD_DATA};
    for (const ElementProblem &problem : ElementProblems::instance().all())
        data.children.push_back(toXml(entryOf(problem)));
    for (const ProblemJobDetails &job : newestJobs())
        data.children.push_back(toXml(entryOf(job)));
    m_data = data.toXml().toStdString();
    // The time is counted from the end, so an answer that took long has not expired when it is
    // ready.
    const auto end = Clock::now();
    // An answer made in 50 ms is kept for 2 seconds. One that took 100 ms would get 4 seconds and
    // is cut to 3. Costly answers are thus made less often, but none is older than 3 seconds after
    // its completion.
    m_expires = end + std::min<Clock::duration>(timesLonger * (end - began), longestKept);
    return m_data;
}

bool Dashboard::retry(const QString &id)
{
    // This runs before the lock is taken, so the request itself needn't wait for an answer in the
    // making.
    const bool isKnown = retryItem(id);
    const std::lock_guard lock(m_mutex);
    // Clearing this after the retry also covers an answer that was being made meanwhile and may
    // still show the old state.
    m_expires = {};
    return isKnown;
}
