/*
 * Collects wanted job paths for half a second, then asks for them in batches, the last wanted
 * first, until none is left.
 */
#include "designer/monitoring/job_questions.h"

#include "designer/connection/request_collector.h"
#include "designer/monitoring/files_columns.h"

#include <QTimer>

using namespace std::chrono_literals;

namespace Pictora {

namespace {

constexpr int mostJobsInRequest = 500;

} // namespace

JobQuestions::JobQuestions(RequestCollector &requests, const FilesColumns &columns)
    : m_requests(requests), m_columns(columns), m_due(new QTimer(this))
{
    m_due->setSingleShot(true);
    m_due->setInterval(500ms);
    connect(m_due, &QTimer::timeout, this, &JobQuestions::ask);
}

void JobQuestions::want(const QString &path)
{
    m_wanted << path;
    // A running timer is not restarted, so a steady flow of wishes cannot put off the question.
    if (!m_due->isActive())
        m_due->start();
}

QFuture<void> JobQuestions::ask()
{
    if (std::exchange(m_isAsking, true))
        co_return;
    while (!m_wanted.isEmpty()) {
        const qsizetype count = std::min<qsizetype>(m_wanted.size(), mostJobsInRequest);
        const QStringList paths = m_wanted.last(count);
        // Taken out before the wait, since want() and forgetAll() may change the list during it.
        // 1200 paths go as 500, 500 and 200.
        m_wanted.resize(m_wanted.size() - count);
        if (const auto jobs = co_await m_requests.jobsInfo(paths, m_columns.customValues()))
            emit answered(*jobs);
        else
            emit unanswered(paths);
    }
    m_isAsking = false;
}

} // namespace Pictora
