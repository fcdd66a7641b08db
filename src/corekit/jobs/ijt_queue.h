#pragma once

#include "corekit/base/capacity.h"
#include "corekit/jobs/job_run.h"
#include "corekit/tickets/ijt.h"

#include <QHash>
#include <QList>
#include <QSet>
#include <QString>

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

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

// The jobs that wait, by flow and element. Whose turn it is: the flow whose latest turn is longest ago; in it the element that
// has waited longest, where one that had nothing to do gets in line behind the others; there the best job, by priority, then
// arrival. One lock guards the lists; it is never held while an element, a log or a flow is called, and no file system is asked.
// What it hands out is claimed: until the run is closed, nobody else runs or changes that job. It tells Capacity of each job that
// can run, before next() can name it, and outlives its runs.
class IJTQueue
{
public:
    using Clock = Capacity::Clock;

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

    void addHeldIJT(const IJT &, bool isProblem = false);

    // Queues or holds the job for its next action, as the flow is now; see withNextAction(). That is the finder's flow, or else
    // the ticket's.
    void addNext(const IJT &, const FlowObject &finder = {});

    // The same for many, the best ones first: some begin before all are queued.
    void addNext(QList<IJT>);

    // The same for a job that waits as its ticket says now, unless it is queued or held already, or runs.
    void requeue(const QString &jobId);

    // For a held job that a script has taken on.
    void removeHeldIJT(const QString &jobId);

    // Asks again what comes next for the flow's jobs that a hold has stopped.
    void releaseFreed(const QString &flowId);

    // The job whose turn it is; it stays in line until start() or passOver(). Null when none can run now. Then `lookAgain` is set
    // to the end of the first pause among the jobs that wait, unless it is earlier already.
    IJT next(Clock::time_point &lookAgain);

    // The job keeps its place, and has no turn until this is free. Unless it is the job's own need, that holds for its whole
    // element.
    void passOver(const IJT &, const Need &lacks);

    // Null when somebody else works on the job, or has carried it further. Whoever calls it has taken all that the job needs. A
    // run that is dropped before it is prepared goes back to its place. A job whose run suspended waits a minute, and others pass
    // it.
    std::shared_ptr<JobRun> start(const IJT &);

    // Forgets for what jobs were passed over. For changed preferences: jobs remember the limits of that moment. Returns the
    // number of this change.
    quint64 offerAgain();

    QList<HeldJob> getHeldIJTs(const QString &flowId) const;

    // True for a job that is queued or held; false for one that runs.
    bool has(const QString &jobId) const;

    // Queues the held jobs that may go on now, and tells how many they were. One whose connection is on hold waits for that.
    int releaseIJTs(const QString &flowId, const std::function<bool(const HeldJob &)> &mayGoOn);

    // True while the flow has runs that are not closed.
    bool containsActiveIJTs(const QString &flowId) const;

    // True when nothing waits and nothing runs. Held jobs don't count.
    bool isEmpty() const;

private:
    // Orders the jobs of one element.
    struct Place
    {
        static Place of(const IJT &);
        bool operator<(const Place &) const;

        int priority = 0;
        quint64 arrival = 0;
        QString jobId;
    };

    // The jobs of one element that lack the same thing of their own, or nothing.
    struct Line
    {
        Need lacks;
        std::map<Place, IJT> jobs;
    };

    struct Element
    {
        // A number from m_turns.
        quint64 inLineSince = 0;

        // For this all of them wait.
        Need lacks;

        // By the name of what they lack.
        std::map<QString, Line> lines;
    };

    // The type of the action and the id of the element.
    using ElementKey = std::pair<QString, QString>;

    struct ActiveFlow
    {
        quint64 latestTurn = 0;
        std::map<ElementKey, Element> elements;
    };

    struct WaitingAt
    {
        QString flowId;
        ElementKey element;
        QString line;
        Place place;

        // Set for a job that rests. It stands in no line then.
        std::optional<Clock::time_point> restsUntil;
    };

    struct Held
    {
        HeldJob job;
        IJT ticket;
    };

    static void sortByPlace(QList<IJT> &);

    // The callers of these hold the lock.
    void enter(const IJT &);
    void leave(const QString &jobId);
    void hold(const IJT &, bool isProblem);
    bool isQueuedOrHeld(const QString &jobId) const;
    void rest(const IJT &, Clock::time_point until);
    void endRests();

    // Null when none may run now.
    static const IJT *bestOf(const Element &, const std::function<bool(const Need &)> &isLacking);

    // False when the job no longer waits, or when it has to rest because somebody else has its claim.
    bool beginTurn(const IJT &, const JobClaim &);

    // The claim is given back under the lock, so whoever gets it next finds the job as the end of its run has left it here. The
    // caller holds the lock.
    void endTurn(const QString &flowId, const QString &jobId, JobClaim &);

    void runEnded(const QString &flowId, const JobRun::End &);
    void queueWaitingResult(const IJT &began, const IJT &left);

    Capacity &m_capacity = Capacity::instance();
    mutable std::mutex m_mutex;
    std::map<QString, ActiveFlow> m_flows;

    // Counts what has got a turn or has got in line.
    quint64 m_turns = 0;
    QHash<QString, WaitingAt> m_placeOfJob;

    // Those whose run has suspended them and those that could not be claimed, by the end of their rest. Nobody walks past them.
    std::map<std::pair<Clock::time_point, QString>, IJT> m_resting;
    QHash<QString, Held> m_heldJobs;
    QHash<QString, int> m_runsOfFlow;
    QSet<QString> m_runningJobs;
};

} // namespace ZECore
