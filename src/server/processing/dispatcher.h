#pragma once

#include "corekit/jobs/ijt_queue.h"
#include "server/tools/tool_registry.h"
#include "services/worker_threads.h"

#include <QList>
#include <QSet>
#include <QString>

#include <atomic>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

class OstrelSettings;

struct RunningJob
{
    QString flowId;

    // The short name of the tool.
    QString module;
    QString elementName;
    QString fileName;

    // True while files are moved or copied. When that takes long or hangs, a disk or share is to blame, no script or program.
    bool isChangingFiles = false;
};

// Takes the jobs that can run now and gives each to a thread. Its own thread sleeps until something has changed, and never
// touches a job's file system, so a busy element or a dead share holds up no other. Any thread.
class Dispatcher
{
public:
    Dispatcher(ZECore::IJTQueue &, const ToolRegistry &, const OstrelSettings &);
    ~Dispatcher();

    void start();

    // Returns when no run is open, apart from those whose thread no longer answers.
    void stop();

    // Of one flow, or of all.
    QList<RunningJob> runningJobs(const QString &flowId = {}) const;

    // When the latest run ended.
    std::chrono::steady_clock::time_point lastRunEnded() const { return m_lastRunEnded; }

    // Aborts what could hold up the flow's end for long and can begin anew at its next start: transfers, and what packs, unpacks
    // and transforms its jobs.
    void stopLongWork(const QString &flowId);

    // Asks runs that are over their time limit to stop, and closes those that have not done so after a grace period.
    void closeOverdueRuns();

private:
    using Clock = ZECore::Capacity::Clock;

    struct Active
    {
        std::shared_ptr<ZECore::JobRun> run;
        IDawnlitPlugin *tool = nullptr;

        // These are noted when the run begins: from then on its ticket belongs to its thread.
        QString flowId;
        QString elementName;
        QString jobPath;
        std::optional<Clock::time_point> abortedAt;
    };

    void work(std::stop_token);
    QString beginJobs(std::stop_token, Clock::time_point &lookAgain);
    bool begin(const ZECore::IJT &);
    void prepare(ZECore::JobRun &, ZECore::FlowPtr, const IDawnlitPlugin &) const;
    void reportLackOfThreads();
    std::chrono::seconds timeOutFor(const IDawnlitPlugin &) const;
    void runJob(const Active &);
    bool closeIfFileIsMissing(ZECore::JobRun &);
    std::optional<ZECore::JobResult> execute(ZECore::JobRun &, IDawnlitPlugin &) const;
    void getInLineAgain(ZECore::JobRun &);
    ZECore::JobResult judge(ZECore::JobRun &, ZECore::JobResult) const;
    void ended(const ZECore::JobRun &);
    bool abandonRun(const Active &);

    ZECore::IJTQueue &m_queue;
    const ToolRegistry &m_tools;
    const OstrelSettings &m_settings;
    const std::unique_ptr<IDawnlitPlugin> m_unknownTool;
    ZECore::Capacity &m_capacity = ZECore::Capacity::instance();

    mutable std::mutex m_mutex;
    std::atomic<Clock::time_point> m_lastRunEnded = Clock::time_point();
    std::vector<Active> m_active;

    // The paths of the jobs that closeOverdueRuns() could not end. Only its caller's thread uses them.
    QSet<QString> m_overdue;

    // Only the dispatcher's own thread uses these two.
    Clock::time_point m_threadsLackUntil;
    std::optional<Clock::time_point> m_reportedLackAt;

    WorkerThreads m_threads;
    std::jthread m_thread;
};
