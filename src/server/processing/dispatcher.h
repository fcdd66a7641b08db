#pragma once

#include "corekit/jobs/ijt_queue.h"
#include "server/tools/task_slots.h"
#include "server/tools/tool_registry.h"

#include <QList>
#include <QSet>
#include <QString>
#include <QStringList>
#include <QThreadPool>

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

class OstrelSettings;

struct RunningJob
{
    QString flowId, module, elementName, fileName; // module: short name of the tool
};

// Takes the jobs that can run now and gives each to a thread. One thread on one condition: element types that have something
// to do. A busy element costs nothing and holds up no other.
class Dispatcher
{
public:
    Dispatcher(ZECore::IJTQueue &, const ToolRegistry &, TaskSlots &, ExecutionGroupCounter &, const OstrelSettings &);
    ~Dispatcher();
    void start();
    void stop();                                     // returns when no run is open, but those whose thread no longer answers
    void wake(const QStringList &elementTypes = {}); // empty: all
    QList<RunningJob> runningJobs(const QString &flowId = {}) const;
    void stopTransfers(const QString &flowId);
    void closeOverdueRuns();

private:
    using Clock = std::chrono::steady_clock;
    struct Active
    {
        std::shared_ptr<ZECore::JobRun> run;
        IDawnlitPlugin *tool = nullptr;
        Clock::time_point abortedAt{};
    };

    void work(std::stop_token);
    void dispatch(const QStringList &elementTypes);
    void dispatch(ZECore::TaskCategory, const QStringList &elementTypes);
    bool begin(const std::shared_ptr<ZECore::JobRun> &);
    bool takeWhatItNeeds(ZECore::JobRun &, IDawnlitPlugin &);
    void refuse(ZECore::JobRun &, ZECore::FlowPtr, const QString &why);
    void runJob(std::shared_ptr<ZECore::JobRun>, IDawnlitPlugin &);
    void enterStatistics(const ZECore::JobRun &) const;
    void ended(const ZECore::JobRun &);
    std::chrono::seconds timeOutFor(const IDawnlitPlugin &) const;

    ZECore::IJTQueue &queue_;
    const ToolRegistry &tools_;
    TaskSlots &slots_;
    ExecutionGroupCounter &groups_;
    const OstrelSettings &settings_;

    mutable std::mutex mutex_;
    std::condition_variable_any changed_;
    QSet<QString> due_;
    bool allDue_ = false;
    std::atomic<bool> isFull_{false};
    std::vector<Active> active_;
    QThreadPool pool_;
    std::jthread thread_;
};
