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

// All that one step does to files and tickets: stage, decide, carry out. The job's present file stays with keepJob,
// moves when it is the source of putJob, and is removed otherwise; a "._" companion goes with it. Tickets returned by
// reference are filled in before commit. The destination element, where given, decides whether the prefix is stripped.
class JobStep
{
public:
    enum class Take { Move, Copy };
    enum class Failure { None, FolderUnreachable, NoPermission, NoSpace, NameTaken, RunClosed, Other };

    explicit JobStep(JobClaim &);                            // the next step of a job
    JobStep(const QString &flowId, const QString &flowName); // files that enter the system
    void setTicket(const IJT &);                             // what the step's tickets are made from; else the job's as it stands
    IJT &keepJob();                                          // same place, new ticket content
    IJT &putJob(const QString &source, const QString &folder, const QString &name = {}, const FlowObject &destination = {},
                Take = Take::Move); // the job goes on as this file
    IJT &putNewJob(const QString &source, const QString &folder, const QString &name, Take = Take::Move,
                   const FlowObject &destination = {}); // a further job: new prefix, history kept
    void takeOriginal(std::shared_ptr<LeaveOriginalsList>, const QString &entry, const QDateTime &modified,
                      qint64 size);             // entered with the step
    [[nodiscard]] bool commit(ILogInterface &); // false: nothing happened
    Failure failure() const { return failure_; }
    QList<IJT> tickets() const;                 // as committed
    static void removeStaged(const IJT &);      // what was copied beside the job's place under hidden names
    const IJT &ticket() const { return base_; } // what the step's tickets are made from
    bool jobGoesOn() const;                     // keepJob or putJob was called

private:
    friend class JobRun;
    JobStep(JobClaim &, const IJT &base, std::shared_ptr<StepGate>); // looks at the claim only while it commits
    struct Item
    {
        enum Kind { Kept, Put, New } kind;
        IJT ticket;
        QString source, duplicates;
        Take take = Take::Move;
        bool isStaged = false; // copied beside its place, under hidden names
        qsizetype put = -1;    // its entry in the step
        bool staysInPlace() const { return kind == Kept || source == ticket.getActiveFileName(); }
    };
    Item &addItem(Item::Kind, const QString &source, const QString &folder, const QString &name, const FlowObject &destination);
    bool stage(OpenStep &);
    bool stageItem(Item &, OpenStep &);
    bool stageCopy(const QString &source, const QString &staged);
    bool decide(OpenStep &);
    bool carryOut(OpenStep &, ILogInterface &);
    bool enterOriginals() const;
    void settle(Item &, const OpenStep &rest);
    void takeBack();
    bool refuse(Failure);

    JobClaim *claim_ = nullptr;
    std::shared_ptr<StepGate> gate_;
    IJT base_;
    QString flowId_, flowName_;
    std::deque<Item> items_; // references to its tickets are out
    QList<OpenStep::Original> originals_;
    QList<std::shared_ptr<LeaveOriginalsList>> lists_;
    IJT decider_; // the ticket that carries the step
    Failure failure_ = Failure::None;
};

} // namespace ZECore
