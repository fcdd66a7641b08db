#pragma once

#include "corekit/base/capacity.h"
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
#include <set>
#include <utility>

namespace ZECore {

// The jobs that wait, by element and owner. At each element the job with the highest priority is next; of several that of the
// owner who has waited longest there; of his the first that arrived. Of these jobs, one for each element, that of the owner who
// has been next for longest begins. Whoever had a turn at an element, or nothing to do, gets in line there behind the others.
//
// Elements that can't work at the same time, as those with the same serialized script, share a lock. Each has its own turns, but
// the best job of them all uses these. Whoever had a turn at one of them gets behind the others at all; there his own elements
// take turns.
//
// One lock guards the lists; it is never held while an element, a log or a flow is called, and no file system is asked. What it
// hands out is claimed: until the run is closed, nobody else runs or changes that job. It tells Capacity of each job that can
// run, before next() can name it, and outlives its runs.
class IJTQueue
{
public:
    using Clock = Capacity::Clock;

    // Names the lock that elements of this type share. Empty when they can work at the same time. It is called while the lists
    // are guarded, and its answers don't change.
    using FindLock = std::function<QString(const QString &elementType)>;

    explicit IJTQueue(FindLock findLock = [](const QString &) { return QString(); });
    ~IJTQueue();

    // From now on jobs of this flow are taken. The tickets of other flows wait on disk until their flow starts.
    void addFlowIJT(const QString &flowId);

    // The flow's waiting and held jobs leave memory, and no more are taken. True when some were waiting.
    bool clearFlowIJT(const QString &flowId);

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

    // For the file of a result that no folder reports: its job is queued when it waits there for its connection.
    void takeResult(const QString &path);

    // For a held job that a script has taken on.
    void removeHeldIJT(const QString &jobId);

    // Asks again what comes next for the flow's jobs that a hold has stopped.
    void releaseFreed(const QString &flowId);

    // The job whose turn it is; it stays in line until start() or passOver(). Null when none can run now. Then `lookAgain` is set
    // to the end of the first pause among the jobs that wait, unless it is earlier already.
    IJT next(Clock::time_point &lookAgain);

    // The job keeps its place, and has no turn until the one of its needs that it lacks is free. Nor have the others at the
    // element that are known to need this. False when the job has lacked the same before, so that the log need not tell it again.
    bool passOver(const IJT &, const Needs &, const Need &lacks);

    // Null when somebody else works on the job, or has carried it further. Whoever calls it has taken all that the job needs. A
    // run that is dropped before it is prepared goes back to its place. A job whose run suspended waits a minute, and others pass
    // it.
    std::shared_ptr<JobRun> start(const IJT &);

    // Forgets for what jobs were passed over. For changed preferences: jobs remember the limits of that moment. Returns the
    // number of this change.
    quint64 offerAgain();

    // The jobs that the element's script keeps until it wants them. No failed ones, and none that a hold has stopped.
    QStringList getHeldIJTs(const QString &flowId, const QString &elementId) const;

    // True for a job that is queued or held; false for one that runs.
    bool has(const QString &jobId) const;

    // Queues the jobs that have failed at this element.
    void retryIJTs(const QString &flowId, const QString &elementId);

    // True while the flow has runs that are not closed.
    bool containsActiveIJTs(const QString &flowId) const;

    // True when nothing waits and nothing runs. Held jobs don't count.
    bool isEmpty() const;

private:
    // A job that rests has no turn and is passed by others. A held one waits until somebody releases it.
    enum class State { InLine, Resting, Held };

    // All that the queue knows of a job that waits.
    struct WaitingJob
    {
        IJT ticket;
        State state = State::InLine;

        // The name of its line, while it stands in one.
        QString line;

        // The name of what it lacked when it was passed over.
        QString lacked;

        Clock::time_point restsUntil;

        // True when the job has failed and waits for the retry of its element.
        bool isProblem = false;
    };

    // Orders the jobs of one owner at an element.
    struct Place
    {
        static Place of(const IJT &);
        bool operator<(const Place &) const;

        int priority = 0;
        quint64 arrival = 0;
        QString jobId;
    };

    // Jobs of one owner at an element that need the same, so all of them lack what one lacks.
    struct Line
    {
        Need lacks;
        std::set<Place> jobs;
    };

    // Orders the owners who are next at their elements. The numbers are from m_turns.
    struct Turn
    {
        auto operator<=>(const Turn &) const = default;

        // 0 when the owner has not been next there since his last turn.
        quint64 nextSince = 0;

        quint64 inLineSince = 0;
    };

    // All jobs of one owner at an element.
    struct Batch
    {
        Turn turn;

        // For this all of them wait. Without a name they wait for nothing.
        Need lacks;

        // By the names of what only some jobs of the element need. A job stands in the line without a name until it lacks one
        // of these.
        std::map<QString, Line> lines;
    };

    struct Element
    {
        // For this all of them wait.
        Need lacks;

        // By owner.
        std::map<QString, Batch> batches;
    };

    // A job that can run now, and its batch.
    struct Candidate
    {
        // Of two at one element, or at two that share a lock, this one comes first.
        bool operator<(const Candidate &) const;

        const Place *job = nullptr;
        Batch *batch = nullptr;
    };

    // Those that share a lock stand side by side.
    struct ElementKey
    {
        bool operator<(const ElementKey &) const;

        // Empty when it shares none.
        QString lock;

        QString flowId;
        QString type;
        QString id;
    };

    using Elements = std::map<ElementKey, Element>;

    ElementKey elementOf(const IJT &) const;
    static void sortByPlace(QList<IJT> &);

    // The callers of these hold the lock. The first three replace the job's entry, from which their argument may come, so they
    // take a copy. They pass by the jobs of flows that are not active.
    void enter(IJT);
    void rest(IJT, Clock::time_point until);
    void hold(IJT, bool isProblem);
    void leave(const QString &jobId);
    void leaveLine(const WaitingJob &);
    void endRests();

    // The jobs of this one's owner at its element. Null when none are in line there.
    Batch *findBatch(const IJT &);

    // The end of those that share the lock of this one.
    Elements::iterator endOfLock(Elements::iterator);

    using IsLacking = std::function<bool(const Need &)>;

    // Has no job when none may run now.
    Candidate bestOf(Elements::iterator first, Elements::iterator end, const IsLacking &);
    static Candidate bestOf(Element &, const IsLacking &);

    // For the begin and the end of a run: whoever had a turn gets in line behind those who have waited meanwhile.
    void noteTurn(const IJT &);

    // The same for all that an owner has at the elements with this lock.
    void putBehind(const QString &owner, const QString &lock);

    // False when the job no longer waits, or when it has to rest because somebody else has its claim.
    bool beginTurn(const IJT &, const JobClaim &);

    // The claim is given back under the lock, so whoever gets it next finds the job as the end of its run has left it here. The
    // caller holds the lock.
    void endTurn(const QString &jobId, JobClaim &);

    void runEnded(const JobRun::End &);
    QList<IJT> findHeld(const QString &flowId, const std::function<bool(const WaitingJob &)> &isWanted) const;

    const FindLock m_findLock;
    Capacity &m_capacity = Capacity::instance();
    mutable std::mutex m_mutex;

    // All that wait, by their ids. The three below it only put them in order.
    QHash<QString, WaitingJob> m_jobs;

    // Those for which jobs stand in line.
    Elements m_elements;

    std::set<std::pair<Clock::time_point, QString>> m_resting;

    // The ids of the held jobs, for each flow whose jobs are taken.
    std::map<QString, QSet<QString>> m_held;

    // The flows of the jobs that run, by the ids of these.
    QHash<QString, QString> m_running;

    // Counts what has got a turn or has got in line.
    quint64 m_turns = 0;
};

} // namespace ZECore
