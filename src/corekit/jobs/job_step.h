#pragma once

#include "corekit/flow/flow_object.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/leave_originals_list.h"
#include "corekit/log/log_interface.h"
#include "corekit/tickets/ijt.h"

#include <QDateTime>
#include <QList>
#include <QString>

#include <deque>
#include <memory>

namespace ZECore {

class StepGate;

// All that one step does to files and tickets, done completely or not at all. The job's present file stays with keepJob(), moves
// when it is the source of putJob(), and is removed otherwise; a "._" companion goes with it. Several jobs may go on together.
// The tickets that are returned by reference may be changed until commit(). One thread.
//
// A step stages its copies under hidden names, writes what it is going to do into one ticket (the decision), renames, and removes
// the sources. After a power cut each volume falls back to a moment of its own, so every one of these phases is flushed to disk
// before the next begins. Only a step that merely renames a job on one volume needs no flush.
class JobStep
{
public:
    enum class Take { Move, Copy };

    // SourceChanged: somebody wrote to the source while it was copied, or that can't be told now.
    enum class Failure { None, FolderUnreachable, NoPermission, NoSpace, NameTaken, SourceChanged, RunClosed, Other };

    // The next step of a job.
    explicit JobStep(JobClaim &);

    // A step for files that enter the system, or for jobs that are added. Only the files need to know their flow.
    JobStep(const QString &flowId, const QString &flowName);

    // Its jobs and items refer to each other, so it can be moved, but not copied.
    JobStep(JobStep &&) = default;

    // A further job that goes on, stays or ends with this step. What is said from now on is about this one.
    void addJob(JobClaim &, const IJT &ticket);

    // What the step's tickets are made from. At first it is the job's ticket as it stands.
    const IJT &ticket() const { return m_base; }
    void setTicket(const IJT &);

    // The job stays where it is, with new content in its ticket.
    IJT &keepJob();

    // The job goes on as this file, in that folder. An empty name keeps the source's. The destination element, where it is given,
    // decides whether the prefix is stripped, and at a checkpoint the job waits from now on. When a result is a link to something
    // in its own folder, what it leads to goes on in its place.
    IJT &putJob(const QString &source, const QString &folder, const QString &name = {}, const FlowObject &destination = {},
                Take = Take::Move);

    // The same for a further job, which has a new prefix and keeps the history.
    IJT &putNewJob(const QString &source, const QString &folder, const QString &name = {}, const FlowObject &destination = {},
                   Take = Take::Move);

    // A new job that is a copy of an item with this name on disk, which need not be UTF-8.
    IJT &putCopyOf(const QByteArray &source, const QString &folder, const QString &name);

    // For a result that an element has named after the job: what it has cut off tells the job from others in a last folder.
    // Whoever chooses a name himself, as scripts do, may want to replace yesterday's file.
    void keepWholeName(IJT &result) const;

    // Enters an original in its list together with the step.
    void takeOriginal(std::shared_ptr<LeaveOriginalsList>, const QString &entry, const QDateTime &modified, qint64 size,
                      const QString &fingerprint = {});

    // For a step that takes a job folder apart; call it before the folder is listed. When something is added to the folder from
    // now on, the folder is not removed, but stays and is processed again.
    void keepLateAdditions();

    // Removes a file or folder that somebody may need until the step is decided, but nobody afterwards, and its "._" companion.
    // It may be that of another job that ends with this step.
    void removeWithStep(const QString &path);

    // True when keepJob() or putJob() was called for the latest job.
    bool jobGoesOn() const;

    // When it returns false, nothing has happened, and failure() says why. A step that can be neither carried out nor undone,
    // because a share has broken off, counts as done: FileManager takes over the claims, and completes it when the share is back.
    [[nodiscard]] bool commit(ILogInterface &);
    Failure failure() const { return m_failure; }

    // The file that could not be copied or flushed, when that may be its own fault. Otherwise empty.
    const QString &failedSource() const { return m_failedSource; }

    // The tickets as they were committed, in the order in which they were asked for.
    QList<IJT> tickets() const;

private:
    friend class JobRun;

    struct Item;

    // One that was there before the step.
    struct Job
    {
        QString file() const { return claim->ticket().getActiveFileName(); }
        bool stays() const;

        JobClaim *claim;

        // The one with which it ends, unless an item keeps or moves it.
        IJT ticket;
        Item *item = nullptr;
    };

    // One job that the step keeps, moves or makes.
    struct Item
    {
        enum Kind { Kept, Put, New };

        bool staysInPlace() const { return kind == Kept || source == ticket.getActiveFileName(); }

        // True when its source is the job's present file.
        bool takesJobItself() const;

        // True when it is to lie where that file lies now.
        bool takesPlaceOfJob() const;

        Kind kind = Kept;
        IJT ticket;
        QString source;
        QByteArray sourceOnDisk;

        // For OpenStep::Put.
        QString duplicates;
        QString delivered;

        // True when another flow takes it out of the last folder of this one.
        bool isForNextFlow = false;

        Take take = Take::Move;
        bool isClaimed = false;
        bool isStaged = false;

        // The job that it continues, or the one from which it is made. Null for files that enter the system.
        Job *job = nullptr;

        // The index of its rename in the step.
        std::optional<qsizetype> put;
    };

    // A run's step uses the claim only while it is inside the gate.
    JobStep(JobClaim &, const IJT &base, std::shared_ptr<StepGate>);

    Item &addItem(Item::Kind, const QString &source, const FlowObject &destination, Take);
    void nameItem(Item &, const QString &folder, const QString &name, const FlowObject &destination);
    void noteDelivery(Item &, const QString &file);
    IJT &ticketOf(Job &job) const { return job.item ? job.item->ticket : job.ticket; }
    IJT &decidingTicket();

    bool stage();
    bool stageItem(Item &);
    bool stageRename(Item &, const QString &companion);
    bool flush(const QString &file);
    bool refuseFile(const QString &file, int error);
    bool stageCopy(Item &, const QByteArray &companion);

    // The source is the item's file or its companion, and `before` is what the file looked like.
    bool copyTo(const Item &, const QByteArray &source, const QString &staged, const std::optional<Extent> &before);
    void addPut(Item &, const QString &from, const QString &companionFrom);
    bool dropEndedJobs();
    bool dropWhatIsLeft();
    std::optional<Extent> extentWithoutPieces() const;
    bool makesSomethingNew() const;
    bool isLoneRename() const;
    bool mustFlush() const;
    bool prepareDecision();
    bool hasJobChanged() const;
    bool decide();
    bool carryOut(ILogInterface &);
    void leaveOpen();
    bool enterOriginals() const;
    void close(const OpenStep &rest);
    void noteArrival(const Item &);
    void handOver(const Item &);
    void takeBack();
    bool withdraw();
    bool refuse(Failure);

    // The latest one carries the decision, and is moved last.
    std::deque<Job> m_jobs;
    std::shared_ptr<StepGate> m_gate;
    IJT m_base;
    QString m_flowId;
    QString m_flowName;

    // A deque, because callers hold references to the tickets.
    std::deque<Item> m_items;
    QList<OpenStep::Original> m_originals;
    QList<std::shared_ptr<LeaveOriginalsList>> m_lists;

    // The job's extent when keepLateAdditions() was called.
    std::optional<Extent> m_listed;

    // The drops that were asked for, such as the files of jobs that end with this step, and how they looked then.
    OpenStep m_absorbed;

    OpenStep m_step;

    // The ticket that carries the decision; null until it is being written.
    IJT m_decider;

    // True when the step puts a file in place that may not have reached the disk yet: a copy or a result.
    bool m_bringsNewContent = false;
    bool m_isFlushed = false;
    Failure m_failure = Failure::None;
    QString m_failedSource;
};

} // namespace ZECore
