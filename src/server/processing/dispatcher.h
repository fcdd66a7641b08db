#pragma once

#include "corekit/jobs/ijt_queue.h"
#include "server/tools/copy_places.h"
#include "server/tools/task_slots.h"
#include "server/tools/tool_registry.h"
#include "services/worker_threads.h"

#include <QList>
#include <QSet>
#include <QString>
#include <QStringList>

#include <atomic>
#include <condition_variable>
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
};

// Takes the jobs that can run now and gives each to a thread. Its own thread sleeps until an element type has something to do,
// and never touches a job's file system, so a busy element or a dead share holds up no other. Any thread.
class Dispatcher
{
public:
    Dispatcher(ZECore::IJTQueue &, const ToolRegistry &, TaskSlots &, ExecutionGroupCounter &, const OstrelSettings &);
    ~Dispatcher();

    void start();

    // Returns when no run is open, apart from those whose thread no longer answers.
    void stop();

    // Makes it look at the jobs of these element types; an empty list means all.
    void wake(const QStringList &elementTypes = {});

    // Of one flow, or of all.
    QList<RunningJob> runningJobs(const QString &flowId = {}) const;

    // When the latest run ended.
    std::chrono::steady_clock::time_point lastRunEnded() const { return m_lastRunEnded; }

    // Aborts the flow's uploads and downloads.
    void stopTransfers(const QString &flowId);

    // Asks runs that are over their time limit to stop, and closes those that have not done so after a grace period.
    void closeOverdueRuns();

private:
    using Clock = std::chrono::steady_clock;

    struct Active
    {
        std::shared_ptr<ZECore::JobRun> run;
        IDawnlitPlugin *tool = nullptr;

        // Such a run doesn't count against the limit of the others.
        bool hasCopyPlace = false;
        std::optional<Clock::time_point> abortedAt;
    };

    void work(std::stop_token);
    void dispatch(const QStringList &elementTypes);
    void dispatch(ZECore::TaskCategory, const QStringList &elementTypes);
    void begin(const std::shared_ptr<ZECore::JobRun> &);
    bool acquireLeases(ZECore::JobRun &, IDawnlitPlugin &, const QString &copyRoute);
    void offerAgain(const QStringList &elementTypes);
    void refuse(ZECore::JobRun &, ZECore::FlowPtr, const QString &why);
    void reportLackOfThreads();
    int freeThreads() const;
    void threadGotFree();
    std::chrono::seconds timeOutFor(const IDawnlitPlugin &) const;
    void runJob(const Active &);
    bool closeIfFileIsMissing(ZECore::JobRun &);
    ZECore::JobResult execute(ZECore::JobRun &, IDawnlitPlugin &) const;
    void ended(const ZECore::JobRun &);
    void abandonRun(const Active &);

    ZECore::IJTQueue &m_queue;
    const ToolRegistry &m_tools;
    TaskSlots &m_slots;
    ExecutionGroupCounter &m_groups;
    const OstrelSettings &m_settings;
    CopyPlaces m_copyPlaces;

    mutable std::mutex m_mutex;
    std::condition_variable_any m_changed;
    QSet<QString> m_dueTypes;
    bool m_isAllDue = false;
    std::atomic<bool> m_isPoolFull = false;
    std::atomic<Clock::time_point> m_lastRunEnded = Clock::time_point();
    std::vector<Active> m_active;

    // Only the dispatcher's own thread uses these two.
    Clock::time_point m_threadsLackUntil;
    std::optional<Clock::time_point> m_reportedLackAt;

    // The runs that are just being turned into problem jobs.
    std::atomic<int> m_refusals = 0;
    WorkerThreads m_threads;
    std::jthread m_thread;
};
