#include "corekit/problems/element_problems.h"

#include "corekit/jobs/ijt_queue.h"
#include "corekit/log/log_interface.h"
#include "corekit/log/message_text.h"
#include "corekit/problems/alert_manager.h"

#include <cstdlib>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr std::chrono::seconds betweenLooks(20);

bool holdsJobs(ProblemKind kind)
{
    return kind <= ProblemKind::MailSend;
}

bool isRetried(ProblemKind kind)
{
    return kind <= ProblemKind::MailReceive;
}

// The groups of ProblemKind. A problem from another group may stay for days. With its time, a new one would be due at once, each
// time it comes back.
bool areOfOneGroup(ProblemKind one, ProblemKind other)
{
    return holdsJobs(one) == holdsJobs(other) && isRetried(one) == isRetried(other);
}

// A time far ahead was noted before the clock was set back. Its jobs must not wait until the clock is there again.
bool isDue(const QDateTime &time, int minutes)
{
    return minutes > 0 && std::abs(time.secsTo(QDateTime::currentDateTime())) >= 60 * qint64(minutes);
}

} // namespace

QString ElementProblem::key() const
{
    const QString element = flowId + u'_' + elementId;
    return holdsJobs(kind) ? element : element + u'_' + jobPath;
}

ElementProblems &ElementProblems::instance()
{
    static ElementProblems *problems = new ElementProblems;
    return *problems;
}

void ElementProblems::finalize()
{
    instance().m_timer.stopAndWait();
    instance().setRetriers(nullptr, nullptr);
}

// The timer runs from the start: when there is a problem, the system may have no thread to spare.
ElementProblems::ElementProblems() : m_timer(betweenLooks, [this](std::stop_token) { retryDue(); })
{
    m_timer.start();
}

void ElementProblems::setRetriers(IJTQueue *queue, IFtpMailManager *receivers)
{
    const std::lock_guard lock(m_mutex);
    m_queue = queue;
    m_receivers = receivers;
}

void ElementProblems::setRetryIntervals(const RetryIntervals &intervals)
{
    const std::lock_guard lock(m_mutex);
    m_intervals = intervals;
    m_timer.wake();
}

bool ElementProblems::add(ElementProblem problem)
{
    std::unique_lock lock(m_mutex);
    const auto first = std::ranges::find_if(m_problems, [&](const ElementProblem &other) {
        return other.flowId == problem.flowId && other.elementId == problem.elementId && areOfOneGroup(other.kind, problem.kind);
    });
    if (first != m_problems.end())
        problem.time = first->time;
    const auto known = std::ranges::find(m_problems, problem.key(), &ElementProblem::key);
    const bool isNew = known == m_problems.end();
    // Servers and folders that are away have alerts of their own.
    const bool isNews = problem.kind == ProblemKind::Process && !m_alerted.contains(problem.key());
    if (!isNew) {
        // One problem stands for all jobs of the element. Where this kind is not retried by itself, the one before may be, and
        // has to go on with that.
        if (intervalFor(problem.kind) == 0)
            problem.kind = known->kind;
        m_problems.erase(known);
    }
    m_problems << problem;
    if (isNews)
        m_alerted << problem.key();
    lock.unlock();
    // It writes to disk, and the dashboard must not wait for that.
    if (isNews)
        AlertManager::instance().setProblemProcess(problem.module, problem.logMessage.flow, problem.message);
    return isNew;
}

bool ElementProblems::add(const QString &name, ProblemKind kind, const LogMessage &record, const QString &flowId)
{
    return add({.flowId = flowId,
                .elementId = name,
                .kind = kind,
                .module = Logging::instance().moduleName(),
                .message = fillMessage(record),
                .logMessage = record});
}

void ElementProblems::noteSuccess(const QString &flowId, const QString &elementId)
{
    const std::lock_guard lock(m_mutex);
    const QString key = ElementProblem{.flowId = flowId, .elementId = elementId}.key();
    // Each job comes here, and there may be thousands of problems.
    if (!m_alerted.contains(key))
        return;
    // It may have failed for another job at the same time.
    if (std::ranges::find(m_problems, key, &ElementProblem::key) == m_problems.end())
        m_alerted.remove(key);
}

void ElementProblems::keepFailedTry(const QString &jobId, std::shared_ptr<ILogInterface> log)
{
    const std::lock_guard lock(m_mutex);
    m_failedTries.insert(jobId, std::move(log));
}

std::shared_ptr<ILogInterface> ElementProblems::takeFailedTry(const QString &jobId)
{
    const std::lock_guard lock(m_mutex);
    return m_failedTries.take(jobId);
}

void ElementProblems::remove(const QString &flowId, const QString &elementId, const QString &jobPath)
{
    const std::lock_guard lock(m_mutex);
    m_problems.removeIf([&](const ElementProblem &problem) {
        return problem.flowId == flowId && problem.elementId == elementId && problem.jobPath == jobPath;
    });
}

void ElementProblems::resetFlow(const QString &flowId)
{
    AlertManager::instance().resetFlow(flowId);
    const std::lock_guard lock(m_mutex);
    m_problems.removeIf([&](const ElementProblem &problem) { return problem.flowId == flowId; });
    m_alerted.removeIf([&](const QString &key) { return key.startsWith(flowId + u'_'); });
    m_failedTries.clear();
}

int ElementProblems::intervalFor(ProblemKind kind) const
{
    switch (kind) {
    case ProblemKind::Folder:
        return m_intervals.folder;
    case ProblemKind::Process:
        return m_intervals.process;
    case ProblemKind::FtpSend:
    case ProblemKind::FtpReceive:
        return m_intervals.ftp;
    case ProblemKind::MailSend:
    case ProblemKind::MailReceive:
        return m_intervals.mail;
    default:
        return 0;
    }
}

void ElementProblems::retryDue()
{
    retryThose([this](const ElementProblem &problem) { return isDue(problem.time, intervalFor(problem.kind)); });
}

// The kind may have changed since the user has seen the problem.
bool ElementProblems::retry(const QString &id)
{
    const QString key = id.mid(id.indexOf(u'_') + 1);
    std::unique_lock lock(m_mutex);
    m_failedTries.clear();
    lock.unlock();
    return retryThose([&](const ElementProblem &problem) { return problem.key() == key; });
}

bool ElementProblems::retryThose(const std::function<bool(const ElementProblem &)> &isWanted)
{
    std::unique_lock lock(m_mutex);
    QList<ElementProblem> wanted;
    m_problems.removeIf([&](const ElementProblem &problem) {
        if (!isWanted(problem))
            return false;
        wanted << problem;
        return isRetried(problem.kind);
    });
    IJTQueue *queue = m_queue;
    IFtpMailManager *receivers = m_receivers;
    lock.unlock();
    for (const ElementProblem &problem : std::as_const(wanted)) {
        if (holdsJobs(problem.kind) && queue)
            queue->retryIJTs(problem.flowId, problem.elementId);
        else if (problem.kind == ProblemKind::FtpReceive && receivers)
            receivers->checkFtpNow(problem.flowId, problem.elementId);
        else if (problem.kind == ProblemKind::MailReceive && receivers)
            receivers->checkMailNow(problem.flowId, problem.elementId);
    }
    return !wanted.isEmpty();
}

QList<ElementProblem> ElementProblems::all() const
{
    const std::lock_guard lock(m_mutex);
    return m_problems;
}

} // namespace ZECore
