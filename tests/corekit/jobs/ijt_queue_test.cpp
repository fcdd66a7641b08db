#include "corekit/flow/flow_manager.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/jobs/ijt_queue.h"
#include "corekit/tickets/count_manager.h"
#include "support/files.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

using namespace Qt::StringLiterals;

using namespace ZECore;

namespace {

const QString arrival = u"Arrival"_s;

// Flows with the folders 1 and 2 and a connection between them.
class Flows : public IFlowManager
{
public:
    Flows()
    {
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
    FlowPtr getFlow(const QString &) const override { return m_flow; }
    bool isFlowRunning(const QString &) const override { return true; }
    bool isFolderOfElement(const QString &) const override { return false; }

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
    ~IJTQueues() override { FileManager::finalize(); }

    IJT makeJob(const QString &element, int priority = 0)
    {
        const QString file = m_root.filePath("a.pdf");
        writeFile(file);
        JobStep step(u"1"_s, u"Jobs"_s);
        step.putNewJob(file, m_root.path(), {}).setPriority(priority);
        EXPECT_TRUE(step.commit(Logging::instance()));
        IJT ticket = step.tickets().first();
        ticket.setNextAction(element, element, arrival);
        return ticket;
    }

    static void prepare(JobRun &run) { run.prepare(Flow::createEmptyFlow("Jobs")->freeze(), nullptr, std::chrono::hours(1), {}); }

    QTemporaryDir m_root;
    IJTQueue m_queue;
};

} // namespace

TEST_F(IJTQueues, TheBestJobOfEachElementComesFirst)
{
    const IJT late = makeJob("1");
    const IJT urgent = makeJob("1", 5);
    const IJT other = makeJob("2");
    m_queue.addIJTs({late, urgent, other});
    auto runs = m_queue.getExecutableIJTs({arrival});
    ASSERT_EQ(runs.size(), 2u);
    EXPECT_EQ(runs[0]->ticket().getJobId(), urgent.getJobId());
    EXPECT_EQ(runs[1]->ticket().getJobId(), other.getJobId());
    for (const auto &run : runs) {
        prepare(*run);
        EXPECT_TRUE(run->close(JobResult::Finalize));
    }
    m_queue.addConcurrentPlugin(arrival);
    m_queue.addIJTs({makeJob("1"), makeJob("1")});
    EXPECT_EQ(m_queue.getExecutableIJTs({arrival}).size(), 3u);
}

TEST_F(IJTQueues, ARunDroppedBeforeItStartedGoesBackToItsPlace)
{
    m_queue.addIJT(makeJob("1"));
    m_queue.getExecutableIJTs({arrival});
    EXPECT_TRUE(m_queue.getExecutableIJTs({arrival}).empty()) << "its element is passed over";
    m_queue.offerAgain({arrival});
    EXPECT_EQ(m_queue.getExecutableIJTs({arrival}).size(), 1u);
}

TEST_F(IJTQueues, ASuspendedJobWaitsAndOthersPassIt)
{
    m_queue.addIJTs({makeJob("1", 1), makeJob("1")});
    auto runs = m_queue.getExecutableIJTs({arrival});
    ASSERT_EQ(runs.size(), 1u);
    const QString first = runs[0]->ticket().getJobId();
    prepare(*runs[0]);
    EXPECT_TRUE(runs[0]->close(JobResult::Suspend));
    runs = m_queue.getExecutableIJTs({arrival});
    ASSERT_EQ(runs.size(), 1u);
    EXPECT_NE(runs[0]->ticket().getJobId(), first);
}

TEST_F(IJTQueues, AnOutdatedArrivalDoesNotRunTheJobTwice)
{
    const Flows flows;
    IJT job = makeJob("1");
    const IJT outdated = job;
    JobClaim claim = FileManager::instance().claim(job.getJobId());
    JobStep step(claim);
    IJT &routed = step.keepJob();
    routed.setState(IJTState::Waiting);
    routed.setNextAction("1", "2", "Folder");
    ASSERT_TRUE(step.commit(Logging::instance()));
    claim.release();
    m_queue.addIJT(outdated);
    EXPECT_TRUE(m_queue.getExecutableIJTs({arrival}).empty());
    EXPECT_EQ(m_queue.getExecutableIJTs({u"Folder"_s}).size(), 1u);
}

TEST_F(IJTQueues, HeldJobsWaitUntilTheyAreReleased)
{
    const IJT job = makeJob("1");
    m_queue.addHeldIJT(job, true);
    EXPECT_TRUE(m_queue.getExecutableIJTs({arrival}).empty());
    EXPECT_EQ(m_queue.releaseIJTs("1", [](const HeldJob &held) { return !held.isProblem; }), 0);
    EXPECT_EQ(m_queue.releaseIJTs("1", [](const HeldJob &held) { return held.elementId == u"1"; }), 1);
    EXPECT_EQ(m_queue.getExecutableIJTs({arrival}).size(), 1u);
}

TEST_F(IJTQueues, AClosedRunChangesNothing)
{
    m_queue.addIJT(makeJob("1"));
    const auto run = m_queue.getExecutableIJTs({arrival}).at(0);
    prepare(*run);
    EXPECT_TRUE(run->close(JobResult::Discard));
    JobStep late = run->step();
    late.keepJob();
    EXPECT_FALSE(late.commit(Logging::instance()));
    EXPECT_EQ(late.failure(), JobStep::Failure::RunClosed);
    EXPECT_FALSE(run->close(JobResult::Finalize));
}

TEST_F(IJTQueues, ARunWhoseLastStepFailsIsTriedAgain)
{
    m_queue.addIJT(makeJob("1"));
    const auto run = m_queue.getExecutableIJTs({arrival}).at(0);
    prepare(*run);
    EXPECT_TRUE(run->close(JobResult::Discard, [](JobClaim &) { return false; }));
    EXPECT_FALSE(m_queue.isEmpty());
}

TEST_F(IJTQueues, ARunTellsAFolderThatIsAwayFromAFileThatIsGone)
{
    ASSERT_TRUE(QDir().mkpath(m_root.filePath("in")));
    IJT away = makeJob("1");
    IJT gone = makeJob("2");
    const QString place = m_root.filePath("in/" + QFileInfo(away.getActiveFileName()).fileName());
    ASSERT_TRUE(QFile::rename(away.getActiveFileName(), place));
    away.setActiveFileName(place);
    ASSERT_TRUE(QDir().rename(m_root.filePath("in"), m_root.filePath("elsewhere")));
    ASSERT_TRUE(QFile::remove(gone.getActiveFileName()));
    m_queue.addIJTs({away, gone});
    const auto runs = m_queue.getExecutableIJTs({arrival});
    ASSERT_EQ(runs.size(), 2u);
    EXPECT_EQ(runs[0]->presence(), Presence::Unknown);
    EXPECT_EQ(runs[1]->presence(), Presence::Gone);
}
