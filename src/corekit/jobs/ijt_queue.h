#pragma once

#include "corekit/jobs/job_run.h"
#include "corekit/tickets/ijt.h"

#include <QHash>
#include <QList>
#include <QSet>
#include <QString>
#include <QStringList>

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

namespace ZECore {

struct HeldJob
{
    QString jobId;
    QString elementId;

    // True when the job has failed and waits for the retry of its element.
    bool isProblem = false;

    // True when its connection or its element takes no jobs now.
    bool isOnHold = false;
};

// The jobs that wait, by element; the best one first: priority, then arrival. One lock guards the lists; it is never held
// while an element, a log or a flow is called, and no file system is asked. What it hands out is claimed: until the run is
// closed, nobody else runs or changes that job. It outlives its runs.
class IJTQueue
{
public:
    IJTQueue();
    ~IJTQueue();

    // From now on jobs of this flow are taken. The tickets of other flows wait on disk until their flow starts.
    void addFlowIJT(const QString &flowId);

    // The flow's waiting and held jobs leave memory, and no more are taken. True when some were waiting.
    bool clearFlowIJT(const QString &flowId);

    // The same, once the flow has no runs left.
    void removeFlowIJT(const QString &flowId);

    // The ticket's flow, file and next action are kept; the run reads the rest afresh. A ticket that FileManager does not know
    // (an item that still lies on an FTP server) is kept whole. A waiting job that is added again has its entry replaced.
    void addIJT(const IJT &);
    void addIJTs(const QList<IJT> &);

    void addHeldIJT(const IJT &, bool isProblem = false);

    // Queues or holds the job for its next action, as the flow is now; see withNextAction(). That is the finder's flow, or else
    // the ticket's.
    void addNext(const IJT &, const FlowObject &finder = {});

    // The same for a job that waits as its ticket says now, unless it is queued or held already.
    void requeue(const QString &jobId);

    // For a held job that a script has taken on.
    void removeHeldIJT(const QString &jobId);

    // Asks again what comes next for the flow's jobs that a hold has stopped.
    void releaseFreed(const QString &flowId);

    // Elements of this type may run several jobs at once.
    void addConcurrentPlugin(const QString &elementType);

    // At most `limit` runs, one for each waiting element (more for concurrent types); none only when no job can run now. A run
    // that is dropped before it starts goes back to its place, and its element is passed over until offerAgain(). A job whose run
    // suspended waits a minute, and others pass it.
    std::vector<std::shared_ptr<JobRun>> getExecutableIJTs(const QStringList &elementTypes, int limit = 50);

    // An empty list means all types.
    void offerAgain(const QStringList &elementTypes = {});

    QList<HeldJob> getHeldIJTs(const QString &flowId) const;

    // True for a job that is queued or held; false for one that runs.
    bool has(const QString &jobId) const;

    // Queues the held jobs that may go on now, and tells how many they were.
    int releaseIJTs(const QString &flowId, const std::function<bool(const HeldJob &)> &mayGoOn);

    // True while the flow has runs that are not closed.
    bool containsActiveIJTs(const QString &flowId) const;
    int numberActiveIJTs() const;

    // True when nothing waits and nothing runs. Held jobs don't count.
    bool isEmpty() const;

    // The function is called, without the lock, when elements of a type have something to do.
    void setWakeUp(std::function<void(const QString &elementType)>);

private:
    using Clock = std::chrono::steady_clock;

    // Orders the jobs of one element.
    struct Place
    {
        bool operator<(const Place &) const;

        int priority = 0;
        quint64 arrival = 0;
        QString jobId;
    };

    struct Waiting
    {
        IJT ticket;
        Clock::time_point notBefore{};
    };

    struct Element
    {
        std::map<Place, Waiting> jobs;
        bool isPassedOver = false;
    };

    // The ids of flow and element.
    using ElementKey = std::pair<QString, QString>;

    struct WaitingAt
    {
        QString type;
        ElementKey element;
        Place place;
    };

    struct Held
    {
        HeldJob job;
        IJT ticket;
    };

    // The callers of these three hold the lock. enter() answers null for a job whose flow is not active.
    Element *enter(const Waiting &);
    void leave(const QString &jobId);
    bool pickOfEachElement(const QString &type, size_t limit, std::vector<IJT> &picked);

    std::vector<IJT> pick(const QStringList &elementTypes, size_t limit);
    std::shared_ptr<JobRun> makeRun(const IJT &wanted);
    void runEnded(const JobRun::End &);
    void queueWaitingResult(const IJT &began);
    void wake(const QString &type) const;

    mutable std::mutex m_mutex;
    std::map<QString, std::map<ElementKey, Element>> m_elementsByType;
    QHash<QString, WaitingAt> m_placeOfJob;
    QHash<QString, Held> m_heldJobs;
    QSet<QString> m_flows;
    QSet<QString> m_concurrentTypes;
    QHash<QString, int> m_runsOfFlow;
    std::function<void(const QString &)> m_wakeUp;
};

} // namespace ZECore
