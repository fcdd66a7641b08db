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
    QString jobId, elementId, connectionId;
    bool isProblem = false;
};

// The jobs that wait, by element; the best one first: priority, then arrival. One lock guards the lists; it is never held
// while an element, a log or a flow is called. What it hands out is claimed: until the run is closed, nobody else runs or
// changes that job. It outlives its runs.
class IJTQueue
{
public:
    IJTQueue();
    ~IJTQueue();

    void addFlowIJT(const QString &flowId); // jobs of other flows are not taken: their tickets wait on disk until the flow starts
    void clearFlowIJT(const QString &flowId); // its waiting and held jobs leave memory, and no more are taken
    void removeFlowIJT(const QString &flowId);

    // Of the ticket flow, file and next action are kept; the run reads the rest afresh. A ticket that FileManager does not know
    // (an item that lies on an FTP server only) is kept whole: its run gets it, with a claim on the new id. A waiting job added
    // again has its entry replaced.
    void addIJT(const IJT &), addIJTs(const QList<IJT> &), addHeldIJT(const IJT &, bool isProblem = false);
    void removeHeldIJT(const QString &jobId); // a script has taken it on
    void addConcurrentPlugin(const QString &elementType);

    // At most `limit` runs, one per waiting element (for concurrent types more), each already claimed. One dropped before it
    // started goes back to its place, and its element is passed over until `offerAgain`. A job whose run suspended waits a
    // minute; others pass it.
    std::vector<std::shared_ptr<JobRun>> getExecutableIJTs(const QStringList &elementTypes, int limit = 50);
    void offerAgain(const QStringList &elementTypes = {}); // empty: all

    QList<HeldJob> getHeldIJTs(const QString &flowId) const;
    int releaseIJTs(const QString &flowId,
                    const std::function<bool(const HeldJob &)> &); // held jobs that may go on now; how many
    bool containsActiveIJTs(const QString &flowId) const;          // runs that are not closed
    int numberActiveIJTs() const;
    bool isEmpty() const;                                            // nothing waits and nothing runs
    void setWakeUp(std::function<void(const QString &elementType)>); // called without lock when a type has something to do

private:
    struct Place
    { // where a job waits; orders the jobs of one element
        int priority;
        quint64 arrival;
        QString jobId;
        bool operator<(const Place &) const;
    };
    struct Waiting
    {
        IJT ticket;
        std::chrono::steady_clock::time_point notBefore{};
    };
    struct Element
    {
        std::map<Place, Waiting> jobs;
        bool passedOver = false;
    };
    using ElementKey = std::pair<QString, QString>; // flow, element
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
    struct Picked
    {
        QString type;
        Waiting waiting;
    };

    bool enter(const Waiting &, bool passOver = false); // the lock is held
    void leave(const QString &jobId);                   // the lock is held
    std::vector<Picked> pick(const QStringList &elementTypes, int limit);
    std::shared_ptr<JobRun> makeRun(const Waiting &);
    void runEnded(const JobRun::End &);
    void wake(const QString &type) const;

    mutable std::mutex mutex_;
    std::map<QString, std::map<ElementKey, Element>> elements_; // by element type
    QHash<QString, WaitingAt> places_;                          // by job id
    QHash<QString, Held> held_;                                 // by job id
    QSet<QString> flows_, concurrentTypes_;
    QHash<QString, int> running_; // by flow id
    std::function<void(const QString &)> wakeUp_;
};

} // namespace ZECore
