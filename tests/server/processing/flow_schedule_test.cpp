/*
 * Checks how flows are started, stopped, remembered across server starts and reactivated. Tests
 * submit flows to an idle server, then drive the schedule by hand: recallFlows() reads the stored
 * ids, startRemembering() begins to store them, reactivateFlows() starts those that wait, and
 * processScheduledFlows() carries starts and stops through. Results are read from the flow states,
 * the stored settings and the shared ElementProblems instance. Several tests run threads against
 * each other or act from within a callback to hit a narrow moment.
 */
#include "corekit/problems/element_problems.h"
#include "env/env_manager.h"
#include "platform/settings_store.h"
#include "server/support/flow_maker.h"
#include "server/support/idle_server.h"
#include "server/support/scratch_volume.h"
#include "support/files.h"
#include "support/thread_shortage.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QSettings>

#include <latch>
#include <thread>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

// The value is a list of flow ids joined by semicolons, such as "1;2".
const QString memoryKey = u"FlowsToReactivate"_s;

// Does something once, when a flow is about to be reactivated.
class ReactivationLog : public ILogInterface
{
public:
    explicit ReactivationLog(std::function<void()> act) : m_act(std::move(act)) {}
    QString moduleName() const override { return {}; }
    LogMessage lastRecord() const override { return {}; }
    void attach(std::shared_ptr<ILogInterface>) override {}

    QStringList errors;

protected:
    void write(const LogMessage &record, LogWeight) override
    {
        if (record.type == LogType::Error)
            errors << record.text;
        // The function is taken out before it is called. A record that is written while it runs,
        // or later, finds m_act empty and cannot call it again.
        if (m_act && record.argument.startsWith(u"Reactivating"))
            std::exchange(m_act, {})();
    }

private:
    std::function<void()> m_act;
};

// The server is made anew for each test, but ElementProblems, Logging and the IFlowManager
// instance belong to the process. A test that points the latter to flows must set it back to null,
// since flows goes away with the fixture.
class Schedule : public testing::Test, protected IdleServer
{
protected:
    // A failed ASSERT in here leaves this function only, the test itself goes on.
    void submit(const QString &flowId)
    {
        FlowMaker maker(flowId, "Flow " + flowId);
        maker.connect(maker.element("Folder", "In"), maker.element("Folder", "Out"));
        ASSERT_TRUE(submission.submitFlow(maker.flow().toXmlString(), true).done);
    }

    // Gives false when the settings refuse the value, which some tests expect.
    bool prefer(const char *key, const QString &value)
    {
        return settings.submit(
            u"<UserPreferences><Group><UserPreference QSettingsKey=\"%1\">%2</UserPreference></Group></UserPreferences>"_s.arg(
                QLatin1String(key), value));
    }

    // No amount of free space is below "0", so that value lets flows start, while a huge one makes
    // the disk count as full.
    void stopBelow(const char *megabytes) { EXPECT_TRUE(prefer("Processing/StopIfFreeDiskSpace", megabytes)); }

    // Changes made through the returned object are written when it is destroyed at the latest,
    // which for a temporary is the end of the statement.
    std::unique_ptr<QSettings> memory() const
    {
        return platform::openSettings(platform::SettingsScope::User, EnvManager::serverId());
    }
};

} // namespace

TEST_F(Schedule, FlowsThatStartAtTheSameTimeAreAllRemembered)
{
    constexpr int flowCount = 8;
    for (int id = 1; id <= flowCount; ++id)
        submit(QString::number(id));
    schedule.startRemembering();
    std::vector<std::jthread> users;
    for (int id = 1; id <= flowCount; ++id)
        users.emplace_back([this, id] { EXPECT_TRUE(schedule.startFlowById(QString::number(id))); });
    // Destroying the threads joins them, so all starts are over before the list is read. If two of
    // them overwrote each other's entry, fewer than eight ids would be left.
    users.clear();
    EXPECT_EQ(memory()->value(memoryKey).toString().split(';').size(), flowCount);
}

TEST_F(Schedule, OfFlowsThatCollectAllProblemJobsOnlyOneStarts)
{
    constexpr int flowCount = 8;
    for (int id = 1; id <= flowCount; ++id) {
        FlowMaker maker(QString::number(id), "Flow " + QString::number(id));
        setFields(maker.element("ProblemFilesFolder", "Problems"), {{"ProblemFilesFolderScope", "All flows"}});
        ASSERT_TRUE(submission.submitFlow(maker.flow().toXmlString(), false).done);
    }
    // A race shows up by chance, hence the many rounds. The latch holds the threads back until all
    // eight are there.
    for (int round = 0; round < 50; ++round) {
        std::atomic<int> started = 0;
        std::latch ready(flowCount);
        std::vector<std::jthread> users;
        for (int id = 1; id <= flowCount; ++id)
            users.emplace_back([&, id = QString::number(id)] {
                ready.arrive_and_wait();
                // A successful start adds 1, so the sum is the number of flows that got through.
                started += schedule.startFlowById(id);
            });
        users.clear();
        ASSERT_EQ(started, 1);
        // Clears the way for the next round. The result is ignored, because just one of the eight
        // flows has been started.
        for (const QString &id : flows.getFlowIdList())
            (void)flows.changeState(id, FlowState::Starting, FlowState::Ready);
    }
}

TEST_F(Schedule, NoFlowTakesTheServersDataWhoeverComesFirst)
{
    const QTemporaryDir place;
    FlowMaker maker("1", "Jobs");
    const FlowObject in = maker.folder("In", place.filePath("hot"));
    maker.connect(in, maker.element("Folder", "Out"));
    ASSERT_TRUE(submission.submitFlow(maker.flow().toXmlString(), true).done);
    ASSERT_TRUE(QDir(place.path()).mkpath("hot/data") && QDir(place.path()).mkpath("free"));
    IFlowManager::setInstance(&flows);
    constexpr char root[] = "ApplicationData/ApplicationDataRoot";
    // The root may be neither the hot folder nor a folder inside it, but it may be the hot
    // folder's parent.
    EXPECT_FALSE(prefer(root, place.filePath("hot")));
    EXPECT_FALSE(prefer(root, place.filePath("hot/data")));
    EXPECT_TRUE(prefer(root, place.filePath("free")));
    EXPECT_TRUE(prefer(root, place.path())) << "a hot folder may lie in it";
    // The same flow is submitted again with a hot folder at free/temp, so "free", which was
    // accepted before, must now be refused.
    in.getField("Path").setValue(place.filePath("free/temp"));
    ASSERT_TRUE(QDir(place.path()).mkpath("free/temp"));
    ASSERT_TRUE(submission.submitFlow(maker.flow().toXmlString(), true).done);
    EXPECT_FALSE(prefer(root, place.filePath("free"))) << "the server would empty its hot folder";
    IFlowManager::setInstance(nullptr);

    // Now the other way round: the root is there first and the flow comes later. As the submission
    // passes, the start has to refuse it.
    in.getField("Path").setValue(settings.values()->root);
    ASSERT_TRUE(submission.submitFlow(maker.flow().toXmlString(), false).done) << "nobody checks it now";
    EXPECT_FALSE(schedule.startFlowById("1"));
    EXPECT_EQ(ElementProblems::instance().all().size(), 1) << "the dashboard says why";
    EXPECT_TRUE(submission.removeFlow("1"));
    EXPECT_TRUE(ElementProblems::instance().all().isEmpty());
}

TEST_F(Schedule, AShutdownForgetsNoFlowWhileTheActiveOnesAreBeingStored)
{
    submit("1");
    schedule.startRemembering();
    EXPECT_TRUE(schedule.startFlowById("1"));
    schedule.processScheduledFlows();
    constexpr int threadCount = 3;
    std::atomic<int> rounds = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < threadCount; ++i)
        threads.emplace_back([&](const std::stop_token &stop) {
            for (; !stop.stop_requested(); ++rounds)
                schedule.startRemembering();
        });
    // More than three rounds by three threads means that at least one thread is in its second
    // round or beyond, so the storing is well under way when the shutdown begins.
    EXPECT_TRUE(waitFor([&] { return rounds > threadCount; }));
    schedule.refuseStarts();
    schedule.stopAllFlows();
    // Asks the threads to stop and joins them, so nothing is written any more when the list is
    // read.
    threads.clear();
    // Unlike a stop by a user, stopAllFlows() must leave the flow in the list, or it would not
    // come back at the next start.
    EXPECT_EQ(memory()->value(memoryKey).toString(), "1");
}

TEST_F(Schedule, WhatUsersStartAndStopWhileOthersWaitForTheirReactivationIsRemembered)
{
    for (const char *id : {"1", "2", "3"})
        submit(id);
    // Flows 1 and 2 are to wait for their reactivation, flow 3 is not in the list. Stopping 1
    // turns "1;2" into "2", and starting 3 makes it "2;3", though 2 has not been started yet.
    memory()->setValue(memoryKey, "1;2");
    schedule.recallFlows(false);
    schedule.startRemembering();
    EXPECT_EQ(schedule.stateOf("1"), FlowState::Waiting);
    EXPECT_TRUE(schedule.stopFlowById("1"));
    EXPECT_EQ(schedule.stateOf("1"), FlowState::Ready);
    EXPECT_EQ(memory()->value(memoryKey).toString(), "2");
    EXPECT_TRUE(schedule.startFlowById("3"));
    EXPECT_EQ(memory()->value(memoryKey).toString(), "2;3");
}

TEST_F(Schedule, AFlowThatIsStoppedWhileItsFoldersAreCheckedDoesNotStart)
{
    submit("1");
    memory()->setValue(memoryKey, "1");
    schedule.recallFlows(false);
    // The stop comes from within the check, which then still answers that the flow is ready. The
    // schedule has to notice that the flow is no longer waiting.
    schedule.reactivateFlows([this](const Flow &flow) {
        schedule.stopFlowById(flow.getId());
        return FlowSchedule::Readiness::Ready;
    });
    EXPECT_EQ(flows.getFlowState("1"), FlowState::Ready);
}

TEST_F(Schedule, AFlowThatIsStoppedJustBeforeItsReactivationDoesNotStart)
{
    submit("1");
    memory()->setValue(memoryKey, "1");
    schedule.recallFlows(false);
    bool isStopped = false;
    // This stop comes even later than one during the check: it runs while the message that
    // announces the reactivation is being logged.
    const auto log = std::make_shared<ReactivationLog>([&] { isStopped = schedule.stopFlowById("1"); });
    Logging::instance().attach(log);
    schedule.reactivateFlows([](const Flow &) { return FlowSchedule::Readiness::Ready; });
    EXPECT_TRUE(isStopped);
    EXPECT_EQ(flows.getFlowState("1"), FlowState::Ready);
    EXPECT_EQ(log->errors, QStringList()) << "this is what its user wanted";
}

TEST_F(Schedule, TheFirstJobsOfAFlowDoNotTakeItsStartForItsEnd)
{
    submit("1");
    EXPECT_TRUE(schedule.startFlowById("1"));
    EXPECT_EQ(flows.getFlowState("1"), FlowState::Starting);
    // The flow counts as running from Starting on, before processScheduledFlows() has been called.
    EXPECT_TRUE(flows.isFlowRunning("1"));
}

TEST_F(Schedule, EachStartTellsOfAFlowThatStaysOffUntilSomebodyDecidesAboutIt)
{
    // Sorted, so that the result does not depend on the order in which problems were reported. A
    // flow with two problems would appear twice.
    const auto flowsInTrouble = [] {
        QStringList ids;
        for (const ElementProblem &problem : ElementProblems::instance().all())
            ids << problem.flowId;
        ids.sort();
        return ids.join(u';');
    };
    for (const char *id : {"1", "2", "3"})
        submit(id);
    memory()->setValue(memoryKey, "1;2;3");
    memory()->setValue(u"FlowsToSkip"_s, "1");
    // Each round stands for one start of the server, with no problems at first and a new schedule
    // that knows just what is stored. Flow 1 is to be skipped, 2 is invalid and 3 has to wait, so
    // 1 and 2 are reported while 3 stays recalled. The result must be the same every time, whether
    // or not the server was killed.
    for (const bool wasKilled : {true, false, true}) {
        for (const char *id : {"1", "2", "3"})
            ElementProblems::instance().resetFlow(id);
        FlowSchedule started(flows, processor, queue, dispatcher, settings);
        started.recallFlows(wasKilled);
        started.startRemembering();
        started.reactivateFlows([](const Flow &flow) {
            return flow.getId() == u"2" ? FlowSchedule::Readiness::Invalid : FlowSchedule::Readiness::Later;
        });
        EXPECT_EQ(flowsInTrouble(), "1;2");
        EXPECT_EQ(started.recalledFlows(), QStringList{"3"});
    }
    schedule.recallFlows(false);
    schedule.startRemembering();
    // Stopping is a decision as well as starting: the stop settles flow 1, the start settles flow
    // 2.
    EXPECT_TRUE(schedule.stopFlowById("1"));
    EXPECT_EQ(flowsInTrouble(), "2");
    EXPECT_TRUE(schedule.startFlowById("2"));
    schedule.processScheduledFlows();
    EXPECT_EQ(flowsInTrouble(), "");
    EXPECT_EQ(memory()->value(u"FlowsToSkip"_s).toString(), "");
    // A shutdown may have to wait for the last jobs of a flow that somebody has stopped before.
    schedule.rememberToSkip({"1", "3"});
    // Flow 1 has been stopped by its user and needs no skipping any more. Flow 3 is still
    // recalled, so it stays in the list.
    EXPECT_EQ(memory()->value(u"FlowsToSkip"_s).toString(), "3");
}

TEST_F(Schedule, AStartTellsWhenActiveFlowsOrTheirListAreLost)
{
    const auto troubles = [] { return ElementProblems::instance().all().size(); };
    schedule.recallFlows(false);
    EXPECT_EQ(troubles(), 0) << "there is no flow yet";
    submit("1");
    // A flow exists now, but no list of active ones was ever stored, and that is one problem.
    schedule.recallFlows(false);
    EXPECT_EQ(troubles(), 1);
    schedule.startRemembering();
    EXPECT_TRUE(schedule.startFlowById("1"));
    EXPECT_EQ(troubles(), 0);
    memory()->setValue(memoryKey, "1;2");
    schedule.recallFlows(false);
    EXPECT_EQ(troubles(), 1) << "the file of flow 2 is lost";
    // No flow 2 exists that could be started or removed to clear its problem, so it is taken out
    // by hand for the tests that follow.
    ElementProblems::instance().remove({}, "2");
}

TEST_F(Schedule, AFlowThatCannotStartOnAFullDiskIsTriedAgain)
{
    submit("1");
    memory()->setValue(memoryKey, "1");
    schedule.recallFlows(false);
    // The limit changes within the check, so a call begins with the limit that was set before it.
    // The first call begins with room and ends without, the second begins on a full disk.
    const auto reactivateWhile = [this](const char *stopBelowMegabytes) {
        schedule.reactivateFlows([&](const Flow &) {
            stopBelow(stopBelowMegabytes);
            return FlowSchedule::Readiness::Ready;
        });
        return flows.getFlowState("1");
    };
    EXPECT_EQ(reactivateWhile("100000000"), FlowState::Ready) << "the disk fills up while the flow is checked";
    EXPECT_EQ(reactivateWhile("0"), FlowState::Ready) << "it is still full";
    // Lowered before the call this time, so there is room from its beginning. The flow starts
    // without another recallFlows(), which shows that the failed attempts kept it waiting.
    stopBelow("0");
    EXPECT_EQ(reactivateWhile("0"), FlowState::Starting);
}

// Otherwise people look for space, of which there is enough.
TEST_F(Schedule, AFlowThatCannotStartTellsThatTheDiskTakesNoMoreFiles)
{
    if (!enterMountNamespace())
        GTEST_SKIP() << "This user may not mount file systems.";
    submit("1");
    stopBelow("0");
    // The file system may hold 100 inodes, so it runs out of files long before it runs out of
    // bytes. With the limit at 0, free space cannot be the reason for the refusal.
    ScratchVolume disk = ScratchVolume::memory(settings.values()->root, "nr_inodes=100");
    ASSERT_TRUE(disk.mount());
    const auto log = std::make_shared<ReactivationLog>([] {});
    Logging::instance().attach(log);
    EXPECT_FALSE(schedule.startFlowById("1"));
    EXPECT_TRUE(log->errors.first().contains("more files")) << log->errors.first();
}

TEST_F(Schedule, AFlowHasStoppedOnlyWhenItsJobsHaveEnded)
{
    const QTemporaryDir folder;
    submit("1");
    IFlowManager::setInstance(&flows);
    EXPECT_TRUE(schedule.startFlowById("1"));
    schedule.processScheduledFlows();
    writeFile(folder.filePath("a.pdf"));
    JobStep step(u"1"_s, u"Flow 1"_s);
    step.putNewJob(folder.filePath("a.pdf"), folder.path(), {});
    ASSERT_TRUE(step.commit(Logging::instance()));
    IJT job = step.tickets().first();
    job.setNextAction(u"1"_s, u"1"_s, u"Arrival"_s);
    queue.addIJT(job);
    // The job counts as running for as long as this pointer is held.
    std::shared_ptr<JobRun> run = queue.start(job);
    ASSERT_TRUE(run);

    EXPECT_TRUE(schedule.stopFlowById("1"));
    // Nothing else in this test carries the stop through, so each poll has to call
    // processScheduledFlows() itself.
    const auto hasStopped = [&] {
        schedule.processScheduledFlows();
        return flows.getFlowState("1") == FlowState::Ready;
    };
    // The flow must not become Ready while the job runs, so this wait is expected to time out.
    EXPECT_FALSE(waitFor(hasStopped, std::chrono::milliseconds(100)));
    run.reset();
    EXPECT_TRUE(waitFor(hasStopped));
    IFlowManager::setInstance(nullptr);
}

TEST_F(Schedule, AStoppedFlowHasNoProblemsFromItsLastRuns)
{
    submit("1");
    ASSERT_TRUE(processor.process(flows.getFlow("1")));
    ASSERT_TRUE(processor.deactivateFlow("1"));
    // Added after the deactivation, as by a run that ends late, so deleteFlow() has to clear it.
    ElementProblems::instance().add({.flowId = "1", .elementId = "2"});
    processor.deleteFlow("1");
    EXPECT_TRUE(ElementProblems::instance().all().isEmpty());
}

TEST_F(Schedule, WhatLacksAThreadAtTheStartOfItsFlowIsStartedLater)
{
    FlowMaker maker("1", "Inbox");
    const FlowObject folder = maker.element("Folder", "In");
    maker.connect(maker.element("FTPReceive", "FTP"), folder);
    maker.connect(maker.element("MailReceive", "Mail"), folder);
    maker.connect(folder, maker.element("RecycleBin", "Bin"));
    ASSERT_TRUE(submission.submitFlow(maker.flow().toXmlString(), false).done);
    const auto elementsWithTrouble = [] { return ElementProblems::instance().all().size(); };
    IFlowManager::setInstance(&flows);
    EXPECT_TRUE(schedule.startFlowById("1"));
    // In a running server, these have had their threads since its start.
    ElementProblems::instance();
    EXPECT_EQ(elementsWithTrouble(), 0);
    {
        // Threads cannot be started until the end of this block. Both the start of the flow and
        // startRest() fall into it, so the two receivers have to be kept for another attempt.
        const ThreadShortage shortage;
        schedule.processScheduledFlows();
        processor.startRest();
    }
    // The flow itself runs even though its receivers do not yet, and this is not reported as a
    // problem.
    EXPECT_EQ(flows.getFlowState("1"), FlowState::Running);
    EXPECT_EQ(elementsWithTrouble(), 0);
    processor.startRest();
    // Two problems, one from each receiver, prove that both have been started by the second
    // startRest().
    EXPECT_TRUE(waitFor([&] { return elementsWithTrouble() == 2; })); // They have no server.
    EXPECT_TRUE(schedule.stopFlowById("1"));
    EXPECT_TRUE(waitFor([&] {
        schedule.processScheduledFlows();
        return flows.getFlowState("1") == FlowState::Ready;
    }));
    IFlowManager::setInstance(nullptr);
}
