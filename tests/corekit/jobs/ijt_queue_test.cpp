/*
 * Checks in which order IJTQueue hands out jobs and what becomes of a job when its run is started,
 * closed, held or dropped. The fixture opens a ticket store in a temporary folder; addJob()
 * commits a real file with its ticket through a JobStep and puts the ticket in the queue, next()
 * picks a candidate, and start() turns it into a run, which the tests prepare before they close
 * it. Files, counts, capacity and flows are reached through singletons, so one test's setup must
 * be gone before the next begins.
 */
#include "corekit/flow/flow_manager.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/jobs/ijt_queue.h"
#include "corekit/jobs/next_hop.h"
#include "corekit/tickets/count_manager.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <thread>

using namespace Qt::StringLiterals;

using namespace ZECore;

namespace {

const QString arrival = u"Arrival"_s;
// With no places, neither need can be met. The default scope of busy stops the whole line of an
// element, while busyForJob concerns one job, so that the next one at the same element is still
// tried.
const Need busy{.name = u"busy"_s, .places = 0};
const Need busyForJob{.name = u"busy"_s, .places = 0, .scope = Need::Scope::Job};

// Flows with the folders 1 and 2 and a connection between them.
class Flows : public IFlowManager
{
public:
    Flows()
    {
        // The flow stays open for changes until the connection has the ids that createFlowObject()
        // gave to the two folders; freeze() comes after that. As this object then becomes the flow
        // manager, it must outlive whatever asks for flows.
        const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
        flow->setId(u"1"_s);
        const FlowObject folder = FlowStaticInfoManager::instance().getStaticObject(u"Folder"_s);
        const QString from = flow->createFlowObject(folder).getId();
        const QString to = flow->createFlowObject(folder).getId();
        const FlowObject connection =
            flow->createFlowObject(FlowStaticInfoManager::instance().getStaticConnection(u"Folder"_s, u"Filter"_s));
        connection.getField(u"Sourceobject"_s).setValue(from);
        connection.getField(u"Destobject"_s).setValue(to);
        m_flow = flow->freeze();
        setInstance(this);
    }
    ~Flows() override { setInstance(nullptr); }
    FlowPtr getFlow(const QString &) const override
    {
        // Runs before the answer, so a test can act in the middle of a call that looks up its
        // flow.
        if (whenAsked)
            whenAsked();
        return m_flow;
    }
    bool isFlowRunning(const QString &) const override { return true; }
    bool isFolderOfElement(const QString &) const override { return false; }
    bool takesJobsFrom(const QString &) const override { return false; }

    std::function<void()> whenAsked;

private:
    FlowPtr m_flow;
};

class IJTQueues : public testing::Test
{
protected:
    IJTQueues()
    {
        EXPECT_TRUE(CountManager::instance().setFileName(m_root.filePath("CountSettings.xml")));
        EXPECT_TRUE(FileManager::instance().open(m_root.filePath("tickets")));
        m_queue.addFlowIJT("1");
    }
    // This body runs before the members are destroyed, so the file manager is finished while the
    // folder with its tickets still exists.
    ~IJTQueues() override { FileManager::finalize(); }

    // Commits first, because start() refuses a job whose ticket is not in the store. The next
    // action is set on the copy that goes into the queue, after the commit. The name a.pdf is free
    // again for the next call, since the step has given the job's file a name of its own.
    IJT addJob(const QString &element, int priority = 0, const QString &flowId = u"1"_s, const QString &owner = {},
               const QString &type = arrival)
    {
        const QString file = m_root.filePath("a.pdf");
        writeFile(file);
        JobStep step(flowId, u"Jobs"_s);
        IJT &arrived = step.putNewJob(file, m_root.path(), {});
        arrived.setPriority(priority);
        arrived.setOwner(owner);
        EXPECT_TRUE(step.commit(Logging::instance()));
        IJT ticket = step.tickets().first();
        ticket.setNextAction(element, element, type);
        m_queue.addIJT(ticket);
        return ticket;
    }

    IJT next()
    {
        // next() lowers this value when a waiting job is worth another look at a certain time.
        // Here it is dropped; the test of suspended jobs reads it.
        auto later = Capacity::never;
        return m_queue.next(later);
    }

    // The ids of all jobs that can run now, in their order.
    QStringList startAll()
    {
        QStringList ids;
        // A refused job is skipped, and the loop ends because neither a started nor a refused one
        // is offered again at once. Closing each run before the next pick makes the result the
        // order of turns with one job at a time.
        for (IJT job = next(); !job.isNull(); job = next()) {
            const auto run = m_queue.start(job);
            if (!run)
                continue;
            ids << job.getJobId();
            prepare(*run);
            EXPECT_TRUE(run->close(JobResult::Finalize));
        }
        return ids;
    }

    // Starts the next arrival, which chooses the connection of the flow.
    std::shared_ptr<JobRun> startArrival(const Flows &flows)
    {
        // Leaves the run open, with a committed ticket that names the folder 2 as the next action,
        // and keeps that ticket in m_chosen. Element 1 must be next in line and have an outgoing
        // connection.
        const auto run = m_queue.start(next());
        prepare(*run);
        JobStep step = run->step();
        sendOver(step.keepJob(), flows.getFlow("1")->getOutgoingConnections("1").first());
        EXPECT_TRUE(step.commit(Logging::instance()));
        m_chosen = step.tickets().first();
        return run;
    }

    static void prepare(JobRun &run) { run.prepare(Flow::createEmptyFlow("Jobs")->freeze(), nullptr, std::chrono::hours(1), {}); }

    QTemporaryDir m_root;
    // The function gives jobs of the type "Serialized" a common key, so they share turns across
    // flows. Other types get an empty string and stand in the line of their element.
    IJTQueue m_queue{[](const QString &type) { return type == "Serialized"_L1 ? type : QString(); }};
    IJT m_chosen;
};

} // namespace

TEST_F(IJTQueues, ElementsTakeTurns)
{
    m_queue.addFlowIJT("2");
    const QString first = addJob("1").getJobId();
    const QString second = addJob("1").getJobId();
    const QString urgent = addJob("1", 5).getJobId();
    const QString beside = addJob("2").getJobId();
    const QString other = addJob("1", 0, "2").getJobId();
    const QString otherSecond = addJob("1", 0, "2").getJobId();
    // Three lines take turns: element 1 of flow 1 (urgent, first, second), element 2 of flow 1
    // (beside) and element 1 of flow 2 (other, otherSecond). The rounds are urgent, beside, other,
    // then first, otherSecond, then second.
    EXPECT_EQ(startAll(), (QStringList{urgent, beside, other, first, otherSecond, second}));
}

TEST_F(IJTQueues, OwnersTakeTurnsAtAnElement)
{
    const auto add = [&](const QString &owner, int priority = 0) { return addJob("1", priority, "1", owner).getJobId(); };
    add("1001");
    add("1001");
    const QString urgent = add("1001", 5);
    const QString other = add("1002");
    // Owner 1001 has used a turn for the urgent job, so 1002 comes next although two jobs of 1001
    // are older.
    EXPECT_EQ(startAll().first(2), (QStringList{urgent, other}));
}

TEST_F(IJTQueues, WhoHasHadAnApplicationForLongComesAfterThoseWhoWaited)
{
    const auto longRun = m_queue.start(addJob("1", 0, "1", "1001"));
    prepare(*longRun);
    addJob("1", 0, "1", "1001");
    const QString other = addJob("1", 0, "1", "1002").getJobId();
    // Both waiting jobs arrived during this run, that of 1001 first. Its end puts 1001 behind
    // 1002.
    EXPECT_TRUE(longRun->close(JobResult::Finalize));
    EXPECT_EQ(next().getJobId(), other);
}

TEST_F(IJTQueues, ManyOwnersAtAnElementDoNotKeepAnotherElementWaiting)
{
    const auto add = [&](const QString &element, const QString &owner) { return addJob(element, 0, "1", owner).getJobId(); };
    const QString first = add("1", "1001");
    const QString second = add("1", "1002");
    const QString third = add("1", "1003");
    const QString beside = add("2", "1004");
    // If turns went by owners alone, beside would come last, as the job of the fourth owner.
    // Element 2 has its turn after one job of element 1.
    EXPECT_EQ(startAll(), (QStringList{first, beside, second, third}));
}

// Each owner may have applications of his own, so a stream of one's jobs at an element must not keep the other's there waiting.
TEST_F(IJTQueues, ATurnAtAnElementCountsForItsOwnerOnly)
{
    const auto ofOther = m_queue.start(addJob("1", 0, "1", "1001"));
    prepare(*ofOther);
    const QString first = addJob("1", 0, "1", "1002").getJobId();
    const QString second = addJob("2", 0, "1", "1002").getJobId();
    EXPECT_TRUE(ofOther->close(JobResult::Finalize));
    // The turn at element 1 was that of 1001. For 1002 both elements are still unused, so the
    // order of arrival decides.
    EXPECT_EQ(startAll(), (QStringList{first, second}));
}

// Somebody with a job in each of thirty flows would else have thirty turns before the others' first. His flows take turns, too,
// and what one element lacks does not stop the others.
TEST_F(IJTQueues, AtAScriptThatTakesOneJobAtATimeOwnersTakeTurnsInAllFlows)
{
    const auto add = [&](const QString &flowId, const QString &owner, int priority = 0) {
        m_queue.addFlowIJT(flowId);
        return addJob(flowId, priority, flowId, owner, "Serialized");
    };
    const IJT first = add("1", "1001");
    const IJT second = add("1", "1001");
    const IJT inOtherFlow = add("2", "1001");
    const IJT ofAnother = add("3", "1002");
    const IJT urgent = add("4", "1001", 5);
    const IJT stuck = add("5", "1003", 9);
    EXPECT_EQ(next().getJobId(), stuck.getJobId());
    m_queue.passOver(stuck, {busy}, busy);
    QStringList expected;
    // After the urgent job of 1001 it is the turn of 1002. Then 1001 goes on alone, and his flows
    // alternate: flow 1, flow 2, flow 1 again.
    for (const IJT &job : {urgent, ofAnother, first, inOtherFlow, second})
        expected << job.getJobId();
    EXPECT_EQ(startAll(), expected);
}

// Else the script would stand still while others work off all that they have.
TEST_F(IJTQueues, AScriptThatTakesOneJobAtATimeHasATurnForEachOfItsFlows)
{
    QSet<QString> ofScript;
    for (const char *flowId : {"1", "2", "3", "4"}) {
        m_queue.addFlowIJT(flowId);
        for (int i = 0; i < 4; ++i) {
            ofScript << addJob("1", 0, flowId, "1001", "Serialized").getJobId();
            addJob("2", 0, flowId, "1001");
        }
    }
    const QStringList firstHalf = startAll().first(16);
    // There are 16 jobs of the script and 16 others in eight lines, so two full rounds make 16
    // jobs, 8 of them the script's. With a single turn for the script against four other elements,
    // it would get about 3 of the first 16.
    EXPECT_GE(std::ranges::count_if(firstHalf, [&](const QString &id) { return ofScript.contains(id); }), 8);
}

TEST_F(IJTQueues, AJobThatLacksSomethingWaitsForThat)
{
    const IJT first = addJob("1");
    const IJT second = addJob("1");
    const IJT other = addJob("2");
    EXPECT_EQ(next().getJobId(), first.getJobId());
    m_queue.passOver(first, {busyForJob}, busyForJob);
    EXPECT_EQ(next().getJobId(), second.getJobId()) << "it may do without";
    m_queue.passOver(second, {busy}, busy);
    EXPECT_EQ(next().getJobId(), other.getJobId()) << "no job of the first element does";
    // Without needs this job is not made to wait, so it is the one that startAll() finds; the
    // first two stay with what they lack.
    m_queue.passOver(other, {}, {.name = "free"});
    EXPECT_EQ(startAll(), QStringList{other.getJobId()});
    // offerAgain() has to raise this number as well as free the jobs, or somebody who remembers
    // the last one would not notice that there is something to try.
    const quint64 known = Capacity::instance().lastChange();
    m_queue.offerAgain();
    EXPECT_GT(Capacity::instance().lastChange(), known);
    EXPECT_EQ(startAll(), (QStringList{first.getJobId(), second.getJobId()}));
}

// There may be thousands of them.
TEST_F(IJTQueues, OfJobsThatNeedTheSameOnlyOneIsTriedAgain)
{
    const Need free{.name = u"free"_s, .scope = Need::Scope::Job};
    const Needs needs{free, busyForJob};
    const IJT first = addJob("1");
    const IJT second = addJob("1");
    m_queue.passOver(first, needs, free);
    m_queue.passOver(second, needs, free);
    EXPECT_EQ(next().getJobId(), first.getJobId());
    // Both jobs wait for the same needs. When first turns out to lack the second need, too, the
    // same holds for second, so nothing is offered.
    m_queue.passOver(first, needs, busyForJob);
    EXPECT_TRUE(next().isNull());
}

TEST_F(IJTQueues, ARunDroppedBeforeItStartedGoesBackToItsPlace)
{
    const IJT job = addJob("1");
    // The returned run is destroyed at the end of this statement, without having been prepared or
    // closed.
    m_queue.start(job);
    EXPECT_EQ(startAll(), QStringList{job.getJobId()});
}

TEST_F(IJTQueues, ASuspendedJobWaitsAndOthersPassIt)
{
    const IJT first = addJob("1", 1);
    const IJT second = addJob("1");
    const auto run = m_queue.start(first);
    ASSERT_TRUE(run);
    prepare(*run);
    EXPECT_TRUE(run->close(JobResult::Suspend));
    EXPECT_EQ(startAll(), QStringList{second.getJobId()});
    // The job has the higher priority and still is not offered. Instead next() moves this value
    // from "never" to a time less than a minute away.
    auto later = Capacity::never;
    EXPECT_TRUE(m_queue.next(later).isNull());
    EXPECT_LT(later, Capacity::Clock::now() + std::chrono::minutes(1));
}

TEST_F(IJTQueues, AJobThatSomebodyElseHasClaimedWaitsForThat)
{
    const IJT job = addJob("1");
    JobClaim claim = FileManager::instance().claim(job.getJobId());
    EXPECT_FALSE(m_queue.start(job));
    EXPECT_TRUE(next().isNull());
    EXPECT_TRUE(m_queue.has(job.getJobId()));
    claim.release();
    // The return after a release happens in the background, so it is polled. A look that comes too
    // early starts nothing and spoils nothing.
    EXPECT_TRUE(waitFor([&] { return startAll() == QStringList{job.getJobId()}; }));
}

TEST_F(IJTQueues, AFlowThatStopsTakesItsJobsAlong)
{
    m_queue.addFlowIJT("2");
    const IJT inLine = addJob("1");
    const IJT resting = addJob("1");
    const IJT held = addJob("1");
    const IJT ofOther = addJob("1", 0, "2");
    const JobClaim claim = FileManager::instance().claim(resting.getJobId());
    // The refused start puts this job to rest. So the three jobs of flow 1 are in three different
    // places, in line, resting and held, and clearFlowIJT() must empty them all.
    EXPECT_FALSE(m_queue.start(resting));
    m_queue.addHeldIJT(held);
    EXPECT_TRUE(m_queue.clearFlowIJT("1"));
    for (const IJT &job : {inLine, resting, held})
        EXPECT_FALSE(m_queue.has(job.getJobId()));
    EXPECT_EQ(startAll(), QStringList{ofOther.getJobId()});
    EXPECT_TRUE(m_queue.isEmpty());
}

// Its user has deleted its file days ago, while its element was on hold.
TEST_F(IJTQueues, AJobWhoseTicketIsGoneDoesNotRun)
{
    JobClaim claim = FileManager::instance().claim(addJob("1").getJobId());
    ASSERT_TRUE(claim.removeTicket());
    claim.release();
    // Unlike a claimed job, one without a ticket has nothing to wait for, so the refusal also
    // takes it out of the queue.
    EXPECT_FALSE(m_queue.start(next()));
    EXPECT_TRUE(m_queue.isEmpty());
}

TEST_F(IJTQueues, AnOutdatedArrivalDoesNotRunTheJobTwice)
{
    const Flows flows;
    const IJT outdated = addJob("1");
    m_queue.clearFlowIJT("1");
    m_queue.addFlowIJT("1");
    JobClaim claim = FileManager::instance().claim(outdated.getJobId());
    JobStep step(claim);
    IJT &routed = step.keepJob();
    routed.setState(IJTState::Waiting);
    routed.setNextAction("1", "2", "Folder");
    ASSERT_TRUE(step.commit(Logging::instance()));
    claim.release();
    // This ticket still asks for the arrival, while the stored one has been sent on to element 2.
    // start() must go by the store, and the queue then offers the stored action.
    m_queue.addIJT(outdated);
    EXPECT_FALSE(m_queue.start(next()));
    EXPECT_EQ(next().getActiveActionType(), "Folder");
}

TEST_F(IJTQueues, AnOutdatedArrivalOfAFailedJobLetsItsFolderReportItAgain)
{
    const IJT outdated = addJob("1");
    JobClaim claim = FileManager::instance().claim(outdated.getJobId());
    IJT failed = claim.ticket();
    failed.setState(IJTState::EndedBadly);
    ASSERT_TRUE(claim.save(failed));
    claim.release();
    QStringList asked;
    FileManager::instance().setArrivalListener([&](const QString &path) { asked << path; });
    EXPECT_FALSE(m_queue.start(next()));
    // The listener refers to the local list, so it has to go before that does.
    FileManager::instance().setArrivalListener({});
    EXPECT_EQ(asked, QStringList{outdated.getActiveFileName()});
}

// Otherwise its folder, a retry or the next run would act on a job of which the queue does not know how it goes on.
TEST_F(IJTQueues, WhoeverClaimsAJobNextFindsItWhereItsRunHasLeftIt)
{
    const Flows flows;
    const QString jobId = addJob("1").getJobId();
    const auto run = startArrival(flows);
    m_queue.requeue(jobId);
    EXPECT_FALSE(m_queue.has(jobId)) << "the end of the run tells how it goes on";
    bool isQueued = false;
    std::jthread next([&] {
        JobClaim claim;
        waitFor([&] { return bool(claim = FileManager::instance().claim(jobId)); });
        isQueued = m_queue.has(jobId);
    });
    // The lease is given back inside close() and waits for the thread, which can finish early only
    // if the claim is free by then. So isQueued is written before close() returns, and it tells
    // whether the job was queued before its claim was released.
    run->keep(Lease([&] { next.join(); }));
    EXPECT_TRUE(run->close(JobResult::Suspend));
    EXPECT_TRUE(isQueued);
}

TEST_F(IJTQueues, AnOutdatedArrivalAtTheEndOfARunDoesNotLoseTheJob)
{
    const Flows flows;
    const IJT outdated = addJob("1");
    const auto run = startArrival(flows);
    run->setTicket(m_chosen); // as when its file has gone home
    // It comes in while the run is still open. When it is refused afterwards, the action chosen by
    // the run must still be offered.
    m_queue.addIJT(outdated);
    EXPECT_TRUE(run->close(JobResult::Finalize));
    EXPECT_FALSE(m_queue.start(next()));
    EXPECT_EQ(next().getActiveActionType(), "Folder");
}

TEST_F(IJTQueues, HeldJobsWaitUntilTheyAreReleased)
{
    const IJT job = addJob("1");
    m_queue.addHeldIJT(job, true);
    EXPECT_TRUE(next().isNull());
    // Held jobs do not count here, so a queue can be empty and still know a job.
    EXPECT_TRUE(m_queue.isEmpty());
    m_queue.retryIJTs("1", "2");
    EXPECT_TRUE(next().isNull());
    m_queue.retryIJTs("1", "1");
    EXPECT_FALSE(next().isNull());
}

// The dispatcher takes jobs while others are still being released.
TEST_F(IJTQueues, TheBestOfTheHeldJobsIsReleasedFirst)
{
    Flows flows;
    const FlowObject connection = flows.getFlow("1")->getOutgoingConnections("1").first();
    QString best;
    // The jobs are held in rising priority, so the best is the last of 20. Each lookup of the flow
    // calls next() while the release is under way; a lower job released first would show up in the
    // list.
    for (int priority = 1; priority <= 20; ++priority) {
        IJT job = addJob("1", priority);
        sendOver(job, connection);
        job.setHold(true);
        m_queue.addHeldIJT(job);
        best = job.getJobId();
    }
    QStringList seen;
    flows.whenAsked = [&] {
        if (const IJT job = next(); !job.isNull())
            seen << job.getJobId();
    };
    m_queue.releaseFreed("1");
    seen.removeDuplicates();
    EXPECT_EQ(seen, QStringList{best});
}

// Whoever sees the element on the dashboard may retry it at once.
TEST_F(IJTQueues, AFailedJobIsHeldBeforeItsElementIsEntered)
{
    const auto run = m_queue.start(addJob("1"));
    prepare(*run);
    // Called within close(). If the job were held only after this, the retry would find nothing
    // and the job would stay on hold.
    run->setProblem([&] { m_queue.retryIJTs("1", "1"); });
    EXPECT_TRUE(run->close(JobResult::Hold));
    EXPECT_FALSE(next().isNull());
}

// Otherwise the statistics of its folder would count each try.
TEST_F(IJTQueues, AJobThatIsTriedAgainHasLeftItsFolder)
{
    JobClaim job = FileManager::instance().claim(addJob("1").getJobId());
    IJT ticket = job.ticket();
    ticket.setTimeStamp("2026-12-28T09:00:00.000Z", "In");
    ASSERT_TRUE(job.save(ticket));
    job.release();
    EXPECT_TRUE(m_queue.start(next())->ticket().getTimeStamp().first.isEmpty());
}

TEST_F(IJTQueues, AClosedRunChangesNothing)
{
    const auto run = m_queue.start(addJob("1"));
    prepare(*run);
    bool holdsUpOthers = true;
    run->keep(Lease([&] { holdsUpOthers = false; }));
    // While this lease lasts, close() is refused. giveBackLeases() returns what was given with
    // keep(), but not this one.
    Lease changingFiles = run->keepOpen();
    EXPECT_FALSE(run->close(JobResult::Discard));
    run->giveBackLeases();
    EXPECT_FALSE(holdsUpOthers);
    changingFiles.release();
    EXPECT_TRUE(run->close(JobResult::Discard));
    // From here on the run is closed: it grants no lease, a step made from it fails with
    // RunClosed, and a second result is refused.
    EXPECT_FALSE(run->keepOpen());
    JobStep late = run->step();
    late.keepJob();
    EXPECT_FALSE(late.commit(Logging::instance()));
    EXPECT_EQ(late.failure(), JobStep::Failure::RunClosed);
    EXPECT_FALSE(run->close(JobResult::Finalize));
}

TEST_F(IJTQueues, ARunWhoseLastStepFailsIsTriedAgain)
{
    const auto run = m_queue.start(addJob("1"));
    prepare(*run);
    // The run ends although its last action fails, so close() returns true, but the job must
    // remain in the queue instead of being discarded.
    EXPECT_TRUE(run->close(JobResult::Discard, [](JobClaim &) { return false; }));
    EXPECT_FALSE(m_queue.isEmpty());
}

TEST_F(IJTQueues, ARunTellsAFolderThatIsAwayFromAFileThatIsGone)
{
    ASSERT_TRUE(QDir().mkpath(m_root.filePath("in")));
    IJT away = addJob("1");
    const IJT gone = addJob("2");
    const QString place = m_root.filePath("in/" + QFileInfo(away.getActiveFileName()).fileName());
    ASSERT_TRUE(QFile::rename(away.getActiveFileName(), place));
    away.setActiveFileName(place);
    m_queue.addIJT(away);
    // The folder of one file vanishes as a whole, so nobody can tell whether the file still
    // exists. The other file goes from a folder that can be read, which proves that it is gone.
    ASSERT_TRUE(QDir().rename(m_root.filePath("in"), m_root.filePath("elsewhere")));
    ASSERT_TRUE(QFile::remove(gone.getActiveFileName()));
    EXPECT_EQ(m_queue.start(away)->presence(), Presence::Unknown);
    EXPECT_EQ(m_queue.start(gone)->presence(), Presence::Gone);
}
