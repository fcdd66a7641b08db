/*
 * Leads jobs by hand along their way: a scan finds a file, gives it a name with a prefix and
 * queues it, the arrival decides over which connections it goes, moves and elements carry it on,
 * and a failure puts it into the problem folder until a retry. The tests look at files, tickets,
 * log and dashboard between these steps. Flow manager, tickets and problem jobs are process-wide,
 * and the fixture points them to its registry and temporary folder. A flow is activated before its
 * folder is watched, and after a scan nothing runs until a test takes the run or starts a
 * dispatcher.
 */
#include "server/processing/intake.h"

#include "corekit/base/sqlite_file.h"
#include "corekit/element/delivery.h"
#include "corekit/element/held_job.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/path_text.h"
#include "corekit/jobs/ticket_store.h"
#include "corekit/log/log_manager.h"
#include "corekit/problems/element_problems.h"
#include "corekit/problems/problem_jobs.h"
#include "corekit/tickets/count_manager.h"
#include "corekit/values/value_document.h"
#include "corekit/variables/evaluators.h"
#include "server/flows/flow_registry.h"
#include "server/processing/dispatcher.h"
#include "server/processing/job_clean_up.h"
#include "server/processing/job_files.h"
#include "server/settings/ostrel_settings.h"
#include "server/support/flow_maker.h"
#include "server/tools/arrival.h"
#include "server/tools/move.h"
#include "server/watch/application_folders.h"
#include "server/watch/ftp_watch_folder.h"
#include "server/watch/submit_hierarchy.h"
#include "support/disk_shortage.h"
#include "support/files.h"
#include "support/refused_calls.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QTemporaryDir>

#include <filesystem>
#include <sys/stat.h>
#include <thread>

using namespace ZECore;
using namespace std::chrono_literals;

namespace {

// Flow 1 with the folders In and Out. Scans and runs happen on the test's thread when it asks for them, so the test decides the
// order of events.
class Intake : public testing::Test
{
protected:
    // Tickets, counts and problem files go to the temporary folder before any flow is known. The
    // period of rest is set to 0, because most tests scan once and expect the file to be taken by
    // that scan.
    Intake()
    {
        EXPECT_TRUE(CountManager::instance().setFileName(path("CountSettings.xml")));
        EXPECT_TRUE(FileManager::instance().open(path("tickets")));
        ProblemJobManager::instance().setProblemFilesFolder(path("problems"));
        IFlowManager::setInstance(&m_flows);
        BasicWatchFolder::setCheckSizeThenMovePeriod(0);
    }

    // The period of rest and the flow manager outlive the fixture, so both are put back here. The
    // registry is a member and is destroyed after this body, when nobody may reach it through the
    // manager any more.
    ~Intake() override
    {
        BasicWatchFolder::setCheckSizeThenMovePeriod(int(m_usualRest.count()));
        IFlowManager::setInstance(nullptr);
        FileManager::finalize();
    }

    QString path(const QString &name) const { return m_root.filePath(name); }
    QStringList filesIn(const QString &folder) const { return FileHandler::getFileList(path(folder)); }
    // For an empty folder this is the path of the folder with a slash at its end, not an empty
    // string. A test that needs a file should check that there is one.
    QString firstFileIn(const QString &folder) const { return path(folder + '/' + filesIn(folder).value(0)); }

    // The registry gets a frozen state of the flow. A test that edits the flow later clones what
    // is registered and puts it in again, as change() and setHold() do.
    void activate(FlowMaker &maker)
    {
        m_flows.put(maker.flow().freeze());
        m_queue.addFlowIJT(maker.flow().getId());
    }

    void watch(WatchFolder &folder, const QString &flowId, const FlowObject &element)
    {
        folder.setFlowObject(flowId, element.getId());
        folder.addObserver(m_observer);
        folder.start();
    }

    // Makes a second flow that leaves the originals in this folder, and moves copies of them to "done".
    void copyOriginals(WatchFolder &folder, const QString &name)
    {
        FlowMaker second("2", "Second");
        const FlowObject entrance = second.folder("Originals", path(name));
        setFields(entrance, {{"InjectedPath", path("copies")}});
        ASSERT_TRUE(QDir().mkpath(path("copies")));
        second.connect(entrance, second.folder("Done", path("done")));
        // The list is a file of its own beside the folder, so a test can open it again as a
        // restarted server would. The flow has the id 2, which a test that calls this must not use
        // for another one.
        folder.setLeaveOriginals(LeaveOriginalsList::create(path("originals.xml"), path(name)), true, false);
        activate(second);
        watch(folder, "2", entrance);
    }

    void start()
    {
        activate(m_maker);
        watch(m_inFolder, "1", m_in);
    }

    // The flow is stopped for it, and started again afterwards.
    void change(const std::function<void(Flow &)> &edit)
    {
        // The order counts. The flow's jobs leave the queue before the changed flow is registered,
        // so none of them runs with the old one in between. Afterwards the flow is added again,
        // and each job that has a ticket is queued anew, because clearing has dropped them all.
        m_queue.clearFlowIJT("1");
        const auto changed = m_flows.getFlow("1")->clone();
        edit(*changed);
        m_flows.put(changed->freeze());
        m_queue.addFlowIJT("1");
        for (const QString &jobId : FileManager::instance().getJobIds("1"))
            m_queue.requeue(jobId);
    }

    // As on a flow that runs.
    void setHold(const FlowObject &connection, const QString &value)
    {
        // In contrast to change(), the queue is not cleared, so jobs that are waiting or running
        // meet the new value on their way. Lifting the hold needs the extra call, since no scan
        // reports the stopped jobs again.
        const auto changed = m_flows.getFlow("1")->clone();
        setFields(changed->getFlowObject(connection.getId()), {{"Hold", value}});
        m_flows.put(changed->freeze());
        if (value == "No")
            m_queue.releaseFreed("1");
    }

    static void scan(WatchFolder &folder)
    {
        folder.forceUpdate();
        folder.scan();
    }

    // Null when no job of this element type can run.
    std::shared_ptr<JobRun> takeRun(const QString &type)
    {
        auto later = Capacity::never;
        std::shared_ptr<JobRun> run;
        // An earlier search has passed over the jobs of other types, so they are offered again
        // first. Then the queue is walked: a job of another type is passed over, and one of the
        // right type is started. If starting gives no run, the search goes on. The run is prepared
        // with the flow that is registered now, not with the one that was valid when the job was
        // queued.
        m_queue.offerAgain();
        for (IJT job = m_queue.next(later); !run && !job.isNull(); job = m_queue.next(later)) {
            if (job.getActiveActionType() == type)
                run = m_queue.start(job);
            else
                m_queue.passOver(job, {}, {.name = "another type", .places = 0});
        }
        if (run)
            run->prepare(m_flows.getFlow(run->ticket().getFlowId()), LogManager::instance().createLogInterface("Test"), 1h,
                         m_root.path());
        return run;
    }

    // Needs a flow that has been started, with a way from In to an element of this type. The file
    // is always called a.pdf, and passing through has taken the one before away from that name, so
    // a test can call this several times.
    std::shared_ptr<JobRun> enterAndTakeRun(const QString &type)
    {
        writeFile(path("in/a.pdf"));
        passThrough();
        return takeRun(type);
    }

    // The run of a job that has become a problem job in an element of this type.
    std::shared_ptr<JobRun> enterAndFail(const QString &type)
    {
        // The move serves here only to end the run. Its finalizing with Discard takes the job to
        // the problem folder whatever the type of the element is. The result is null when there
        // was no run as well as when the ending failed.
        const auto run = enterAndTakeRun(type);
        const bool hasFailed = run && m_move.finalizeJobExecution(*run, JobResult::Discard);
        return hasFailed ? run : nullptr;
    }

    // Takes one run after the other until none of this type is left. A tool has to bring its jobs
    // out of its type with the run, or the loop would get the same job again.
    void runAll(IDawnlitPlugin &tool, const QString &type)
    {
        while (const auto run = takeRun(type))
            EXPECT_TRUE(tool.finalizeJobExecution(*run, tool.executeJob(*run)));
    }

    // Arrivals come first because they queue the moves. A job that a move has brought to the next
    // folder is not followed any further, so a chain of watched folders needs a scan and another
    // call for each station.
    void runArrivalsAndMoves()
    {
        runAll(m_arrival, "Arrival");
        runAll(m_move, "Folder");
    }

    void passThrough()
    {
        scan(m_inFolder);
        runArrivalsAndMoves();
    }

    // Queues the retry and carries it out at once on this thread. Afterwards the file is back in
    // its folder, but it still needs a scan or takeArrival() before it can run.
    static void retry(const QString &jobIdOrFile)
    {
        ProblemJobManager::instance().queueJobForRetry(jobIdOrFile);
        ProblemJobManager::instance().forceProcessingQueuedJobs();
    }

    // Returns the number of tickets that go.
    qsizetype cleanUpAfter(std::chrono::hours pause)
    {
        // Time passes by setting back the files: each ticket gets older by the pause, and tickets
        // are kept for one hour. So with 2h a ticket that nothing else protects is due, and with
        // 0h it is not. The ages add up over several calls unless a ticket is written again in
        // between.
        SettingsValues settings;
        settings.tickets = path("tickets");
        settings.keepTicketsHours = 1;
        for (QDirIterator tickets(settings.tickets, {"*.xml"}, QDir::Files, QDirIterator::Subdirectories); tickets.hasNext();) {
            QFile file(tickets.next());
            EXPECT_TRUE(file.open(QIODevice::ReadOnly));
            file.setFileTime(file.fileTime(QFile::FileModificationTime).addDuration(-pause), QFile::FileModificationTime);
        }
        return cleanUpJobs(settings, m_flows, {}).size();
    }

    // A job of flow 1 that no folder has been told of.
    IJT enter(const QString &folder)
    {
        writeFile(path("a.pdf"));
        // The step makes the ticket and moves the file, without any folder or observer. The job
        // thus has its name with the prefix and its ticket before a scan sees it, as one that was
        // there when the server started.
        JobStep step("1", "Jobs");
        step.putNewJob(path("a.pdf"), path(folder));
        EXPECT_TRUE(step.commit(Logging::instance()));
        return step.tickets().first();
    }

    // Members are initialized before the body of the constructor runs, so this still reads the
    // usual period. The order of the other members matters, too: the arrival and the observer keep
    // references to the queue, and the observer also takes the settings, which therefore stand
    // before them.
    const std::chrono::seconds m_usualRest = BasicWatchFolder::checkSizeThenMovePeriod();
    const QTemporaryDir m_root;
    const OstrelSettings m_settings;
    FlowMaker m_maker{"1", "Jobs"};
    // Both folders are part of the flow in every test, but nothing connects them. A test that
    // draws no connection from In has jobs that nobody takes.
    const FlowObject m_in = m_maker.folder("In", path("in"));
    const FlowObject m_out = m_maker.folder("Out", path("out"));
    FlowRegistry m_flows;
    IJTQueue m_queue;
    ActionArrival m_arrival{m_queue};
    ActionMove m_move;
    const std::shared_ptr<WatchFolderObserver> m_observer = std::make_shared<WatchFolderObserver>(m_queue, m_settings);
    WatchFolder m_inFolder{path("in"), 10};
};

} // namespace

TEST_F(Intake, AJobThatNobodyTakesKeepsItsState)
{
    LogManager &log = LogManager::instance();
    ASSERT_EQ(log.setDatabaseFiles(path("logs")), LogManager::Opened::Ok);
    // No connection leaves In here, so the job ends as a problem job. The state that the folder
    // would give it must not be recorded as reached, which is why the table of states has to stay
    // empty.
    setFields(m_in, {{"JobState", "printed"}});
    IJT job = enter("in");
    job.setJobState("ripped");
    ASSERT_TRUE(FileManager::instance().claim(job.getJobId()).save(job));
    start();
    passThrough();
    ASSERT_EQ(ProblemJobManager::instance().getDisplayData().size(), 1);
    log.closeDatabase();
    SqliteFile file;
    ASSERT_TRUE(file.open(path("logs/logmessages.db"), SqliteFile::Mode::ReadOnly));
    // The value -1 tells a query that gave no row from one that has counted none.
    int ended = -1;
    file.exec("SELECT count(*) FROM jobstate", {}, [&](const QVariantList &row) { ended = row[0].toInt(); });
    EXPECT_EQ(ended, 0);
}

TEST_F(Intake, OneFileTellsThatItsFolderIsClosed)
{
    LogManager &log = LogManager::instance();
    ASSERT_EQ(log.setDatabaseFiles(path("logs")), LogManager::Opened::Ok);
    start();
    for (const char *name : {"in/a.pdf", "in/b.pdf", "in/c.pdf"})
        writeFile(path(name));
    ASSERT_TRUE(QFile::setPermissions(path("in"), QFile::ReadOwner | QFile::ExeOwner));
    // The folder may be read but not changed, so none of the three files can be taken. The rights
    // are given up on a thread of its own that only scans. One error is expected in the log, not
    // three.
    std::thread([&] {
        obeyFilePermissions();
        scan(m_inFolder);
    }).join();
    log.closeDatabase();
    SqliteFile file;
    ASSERT_TRUE(file.open(path("logs/logmessages.db"), SqliteFile::Mode::ReadOnly));
    int errors = 0;
    file.exec("SELECT count(*) FROM logmessages WHERE type = 'error'", {},
              [&](const QVariantList &row) { errors = row[0].toInt(); });
    EXPECT_EQ(errors, 1);
}

// An element's work is done once, also when the folder behind its connection is away for a while.
TEST_F(Intake, QueuesResultsThatWaitForTheirFolder)
{
    const FlowObject tool = m_maker.element("Compress", "Zip");
    m_maker.connect(m_in, tool);
    m_maker.connect(tool, m_out, "Move");
    start();
    const auto run = enterAndTakeRun("Compress");
    ASSERT_TRUE(run);
    ASSERT_TRUE(QDir().rmdir(path("out")));
    const QString result = run->workFolder() + "/a.pdf";
    writeFile(result, "result");
    // The goal is away, so the result takes the place of the job in In, and the run still counts
    // as finished. Were the job to wait instead, the tool would do its work a second time.
    EXPECT_EQ(deliver(*run, {.inputPath = run->jobPath(), .element = run->element(), .dataPaths = {result}}),
              JobResult::Finalize);
    ASSERT_TRUE(run->close(JobResult::Finalize));
    EXPECT_EQ(contentOf(firstFileIn("in")), "result");
    // What is queued next is a move to Out, although the file lies in the folder in front of the
    // tool. The ticket decides about its next station, not the folder.
    const auto move = takeRun("Folder");
    ASSERT_TRUE(move);
    EXPECT_EQ(move->elementId(), m_out.getId());
}

// A script sends its job itself while the connection is on hold. No folder reports the job again.
TEST_F(Intake, AResultThatAHoldHasStoppedGoesOnWhenItIsLifted)
{
    const FlowObject tool = m_maker.element("Compress", "Zip");
    m_maker.connect(m_in, tool);
    const FlowObject way = m_maker.connect(tool, m_out, "Move");
    setFields(way, {{"Hold", "Yes"}});
    // Otherwise the tool would take no jobs either.
    m_maker.connect(tool, m_maker.folder("Free", path("free")), "Move");
    start();
    const auto run = enterAndTakeRun("Compress");
    ASSERT_TRUE(run);
    JobStep step = run->step();
    // The step sends the job over the held connection without asking for the hold. So the commit
    // succeeds, and it is the queue that must not hand out the move.
    addResult(step, m_flows.getFlow("1")->getFlowObject(way.getId()), run->jobPath(), {});
    ASSERT_TRUE(step.commit(run->log()));
    ASSERT_TRUE(run->close(JobResult::Finalize));
    EXPECT_FALSE(takeRun("Folder"));

    // There is no scan after this. Lifting the hold has to bring the job back into the queue by
    // itself.
    setHold(way, "No");
    runArrivalsAndMoves();
    EXPECT_EQ(filesIn("out").size(), 1);
}

TEST_F(Intake, AHoldAlsoStopsJobsThatWaitForTheirTurnOrAreTriedAgain)
{
    const FlowObject zip = m_maker.element("Compress", "Zip");
    const FlowObject way = m_maker.connect(m_in, zip);
    start();
    writeFile(path("in/a.pdf"));
    writeFile(path("in/b.pdf"));
    scan(m_inFolder);
    runAll(m_arrival, "Arrival");
    // One job has failed and waits for a retry, the other has not had its turn. The hold is set
    // only afterwards, and has to reach both of them in the queue.
    const auto failed = takeRun("Compress");
    failed->setProblem([] {});
    ASSERT_TRUE(failed->close(JobResult::Hold));
    setHold(way, "Yes");
    m_queue.retryIJTs("1", zip.getId());
    m_queue.offerAgain();
    const ToolRegistry noTools;
    // The dispatcher has no tools, so it can't run anything. That the queue gets empty means that
    // it has sorted out the held jobs. Lifting the hold must bring back both, hence the two runs
    // at the end.
    Dispatcher dispatcher(m_queue, noTools, m_settings);
    dispatcher.start();
    EXPECT_TRUE(waitFor([&] { return m_queue.isEmpty(); }));
    dispatcher.stop();
    setHold(way, "No");
    EXPECT_TRUE(takeRun("Compress") && takeRun("Compress"));
}

namespace {
// Holds its jobs until it can work, and then tells nothing of them.
class LicensedTool : public BuiltInTool
{
public:
    LicensedTool() : BuiltInTool("Compress", "Compress", TaskCategory::Internal) {}
    // Atomic, because the test sets it while the dispatcher may be running the tool on another
    // thread.
    std::atomic<bool> hasLicence = false;

protected:
    JobResult executeJobImpl(JobRun &run) override
    {
        return hasLicence ? JobResult::Finalize : logAndHold(run, "There is no licence");
    }
};
} // namespace

// Thousands of jobs before a server or share that is away would fill the log with each retry.
TEST_F(Intake, AJobThatWaitsTellsItsReasonOnceAndAgainToWhoeverAsksForARetry)
{
    LogManager &log = LogManager::instance();
    ASSERT_NE(log.setDatabaseFiles(m_root.path()), LogManager::Opened::Failed);
    const auto records = [&](RecFlags kind) { return log.getLogRecords(QDateTime(), kind); };
    const auto tool = std::make_shared<LicensedTool>();
    ToolRegistry tools;
    tools.addBuiltIn("Compress", tool);
    const FlowObject element = m_maker.element("Compress", "Zip");
    m_maker.connect(m_in, element);
    start();
    writeFile(path("in/a.pdf"));
    passThrough();
    m_queue.offerAgain();
    Dispatcher dispatcher(m_queue, tools, m_settings);
    dispatcher.start();
    ElementProblems &problems = ElementProblems::instance();
    const auto waits = [&] { return !problems.all().isEmpty(); };
    // The problem is removed before each retry, so waiting for one means waiting for the next
    // failure. After the loop the tool has held the job four times, once at first and once for
    // each of three retries, and the log has a single error.
    for (int tries = 0; tries < 3; ++tries) {
        ASSERT_TRUE(waitFor(waits));
        problems.remove("1", element.getId(), problems.all().first().jobPath);
        m_queue.retryIJTs("1", element.getId());
    }
    ASSERT_TRUE(waitFor(waits));
    EXPECT_EQ(records(RecError).size(), 1);
    // A retry from the dashboard goes through ElementProblems, which needs the queue for it. This
    // one was asked for by a person, so the same reason is logged a second time. The pointer is
    // taken back at once, since the queue belongs to the fixture.
    problems.setRetriers(&m_queue, nullptr);
    EXPECT_TRUE(problems.retry("Process_" + problems.all().first().key()));
    problems.setRetriers(nullptr, nullptr);
    EXPECT_TRUE(waitFor(waits));
    EXPECT_EQ(records(RecError).size(), 2);
    tool->hasLicence = true;
    m_queue.retryIJTs("1", element.getId());
    EXPECT_TRUE(waitFor([&] { return records(RecEnd).last().operation == "Job was finished"; }));
    dispatcher.stop();
    problems.resetFlow("1");
    LogManager::finalize();
}

TEST_F(Intake, AJobThatAsksForAnotherTryIsNotLoggedAsFinished)
{
    struct Retrying : BuiltInTool
    {
        Retrying() : BuiltInTool("Compress", "Compress", TaskCategory::Internal) {}
        JobResult executeJobImpl(JobRun &) override { return JobResult::Suspend; }
    };
    LogManager &log = LogManager::instance();
    ASSERT_NE(log.setDatabaseFiles(m_root.path()), LogManager::Opened::Failed);
    ToolRegistry tools;
    tools.addBuiltIn("Compress", std::make_shared<Retrying>());
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    writeFile(path("in/a.pdf"));
    passThrough();
    m_queue.offerAgain();
    Dispatcher dispatcher(m_queue, tools, m_settings);
    dispatcher.start();
    // While there is no record yet, value(0) gives an empty one, so this can be polled from the
    // start.
    const auto last = [&] { return log.getLogRecords(QDateTime(), RecEnd).value(0).operation; };
    EXPECT_TRUE(waitFor([&] { return last() == "Job waits to be tried again"; })) << last();
    dispatcher.stop();
    LogManager::finalize();
}

TEST_F(Intake, AJobThatIsSentInAgainLeavesItsEarlierDeliveryAlone)
{
    m_maker.connect(m_in, m_out);
    FlowMaker second("2", "Second");
    const FlowObject entrance = second.folder("Again", path("again"));
    second.connect(entrance, second.folder("Done", path("done")));
    WatchFolder again(path("again"), 10);
    activate(second);
    watch(again, "2", entrance);
    start();
    writeFile(path("in/a.pdf"), "first");
    passThrough();
    const QString delivered = firstFileIn("out");

    // With the folder out of the way, the delivered file can't be found while another one with the
    // same prefix comes in. That must become a job of its own in the second flow, and no step of
    // it may reach back to the first delivery.
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    writeFile(path("again/" + fileNameOf(delivered)), "corrected");
    scan(again);
    runArrivalsAndMoves();
    EXPECT_EQ(contentOf(firstFileIn("done")), "corrected");
    ASSERT_TRUE(QDir().rename(path("away"), path("out")));
    // Opening the tickets again is what a restart does. Whatever has been left to complete there
    // must not touch the delivered file, which is back by now.
    ASSERT_TRUE(FileManager::instance().open(path("tickets")));
    EXPECT_EQ(contentOf(delivered), "first");
}

TEST_F(Intake, AJobThatHasEndedIsNotRunAgainWhileItsFileIsLeftOver)
{
    m_maker.connect(m_in, m_maker.element("FTPSend", "Upload"));
    start();
    const auto run = enterAndTakeRun("FTPSend");
    ASSERT_TRUE(run);
    // The folder disappears while the job runs, so the step that ends the job can't remove its
    // file. When the folder returns, the file lies there with the name of a job that is over, and
    // an upload must not be repeated for it.
    ASSERT_TRUE(QDir().rename(path("in"), path("away")));
    ASSERT_TRUE(run->step().commit(run->log()));
    ASSERT_TRUE(run->close(JobResult::Finalize));
    m_inFolder.scan();

    ASSERT_TRUE(QDir().rename(path("away"), path("in")));
    scan(m_inFolder);
    EXPECT_FALSE(takeRun("FTPSend"));
}

// Somebody has taken it out to look at it.
TEST_F(Intake, AJobThatIsAwayWhenItsTurnComesGoesOnWhenItIsBack)
{
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    const auto run = enterAndTakeRun("Compress");
    ASSERT_TRUE(run);
    scan(m_inFolder);
    ASSERT_TRUE(QFile::rename(run->jobPath(), path("a.pdf")));
    ASSERT_TRUE(run->close(JobResult::Finalize));
    // The run was closed while the file was away, so nothing is queued, and asking for the arrival
    // finds nothing. Only the scan after its return makes it a job again.
    EXPECT_FALSE(m_inFolder.takeArrival(run->jobPath()));
    EXPECT_FALSE(takeRun("Compress"));

    ASSERT_TRUE(QFile::rename(path("a.pdf"), run->jobPath()));
    scan(m_inFolder);
    EXPECT_TRUE(takeRun("Compress"));
}

TEST_F(Intake, AJobIsGoneWithItsSubfolderButNotWithAShare)
{
    activate(m_maker);
    ASSERT_TRUE(QDir().mkpath(path("in/customer")));
    const IJT job = enter("in/customer");
    ASSERT_TRUE(QDir().rename(path("in"), path("away")));
    // Here the folder of the flow itself is missing, which looks the same as a share that is away,
    // so nothing can be said about the job. Below, that folder exists and only the subfolder is
    // missing, so the job is surely gone.
    EXPECT_EQ(FileManager::instance().presenceOf(job), Presence::Unknown);
    ASSERT_TRUE(QDir().rename(path("away"), path("in")));
    ASSERT_TRUE(QDir(path("in/customer")).removeRecursively());
    EXPECT_EQ(FileManager::instance().presenceOf(job), Presence::Gone);
}

// Without the job's file, one filter refuses the job, and the other fails to.
TEST_F(Intake, AJobIsFilteredAgainWhenItsShareWentAwayMeanwhile)
{
    struct PageCounter : IScriptExpressionEvaluator
    {
        QString share;
        QVariant evaluate(const QString &, const Flow *, const QString &, const IJT *, const QString &, ILogInterface *) override
        {
            // The share leaves in the middle of the evaluation, so the answer false is worth
            // nothing. As an include mask it would refuse the job, and as an exclude mask it would
            // let it pass. In both cases the arrival has to suspend the job and ask again later.
            EXPECT_TRUE(QDir().rename(share, share + " away"));
            return "false";
        }
    } counter;
    counter.share = path("in");
    IScriptExpressionEvaluator::setInstance(&counter);
    const FlowObject filter = m_maker.connect(m_in, m_out);
    start();
    for (const char *mask : {"IncludeMask", "ExcludeMask"}) {
        change([&](Flow &flow) {
            // The include mask is emptied first and the mask of this pass is set after it. In the
            // first pass the later value of the same property counts, and in the second the
            // emptying removes what the first has left.
            setFields(flow.getFlowObject(filter.getId()),
                      {{"IncludeMask", ""}, {mask, XMLValueProcessor::generateXMLValue("scriptexp", {"pages > 9"})}});
        });
        writeFile(path("in/a.pdf"));
        scan(m_inFolder);
        const auto run = takeRun("Arrival");
        ASSERT_TRUE(run);
        EXPECT_EQ(m_arrival.executeJob(*run), JobResult::Suspend) << mask;
        EXPECT_TRUE(QDir().rename(counter.share + " away", counter.share));
    }
    IScriptExpressionEvaluator::setInstance(nullptr);
}

TEST_F(Intake, AFileThatTakesTheNameOfAJobThatHasLeftIsSeen)
{
    m_maker.connect(m_in, m_out);
    start();
    const IJT job = enter("in");
    passThrough();
    // The ticket of the delivered job still carries this prefix, and the new file has the old
    // path. It has to be taken as a job nevertheless, so that two files arrive in Out.
    writeFile(job.getActiveFileName(), "changed");
    passThrough();
    EXPECT_EQ(filesIn("out").size(), 2);
}

TEST_F(Intake, AJobThatIsCopiedBackToItsPlaceIsTakenOnlyWhenItIsClosed)
{
    m_maker.connect(m_in, m_out);
    start();
    QFile file(enter("in").getActiveFileName());
    // Opening for writing empties the file and keeps it open, as a copy in progress does. The job
    // is known by its ticket, but that must not spare it the check that every new file gets.
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    passThrough();
    EXPECT_TRUE(filesIn("out").isEmpty());
    file.close();
    EXPECT_TRUE(waitFor([&] {
        passThrough();
        return filesIn("out").size() == 1;
    }));
}

// Between two of its files, none is open.
TEST_F(Intake, AJobFolderThatIsCopiedBackToItsPlaceRestsFirst)
{
    m_maker.connect(m_in, m_out);
    start();
    const QString job = enter("in").getActiveFileName();
    ASSERT_TRUE(QFile::remove(job));
    writeFile(job + "/1.pdf");
    // An hour can't pass within the test, so one pass is enough to show that the folder is not
    // taken at once. Its name is that of a known job, and its place the right one, but files may
    // still be added.
    BasicWatchFolder::setCheckSizeThenMovePeriod(3600);
    passThrough();
    EXPECT_TRUE(filesIn("out").isEmpty());
    BasicWatchFolder::setCheckSizeThenMovePeriod(0);
}

TEST_F(Intake, AnOriginalThatAnotherFlowHasDeliveredStaysInPlace)
{
    m_maker.connect(m_in, m_out);
    // The out folder of the first flow is at the same time the folder of originals of the second.
    // So the delivered job has a ticket of flow 1, while flow 2 may only copy it.
    WatchFolder delivered(path("out"), 10);
    copyOriginals(delivered, "out");
    start();
    writeFile(path("in/a.pdf"));
    passThrough();

    // The folder hears of the job twice: from its own scan, and from the step that has brought it.
    const QString original = firstFileIn("out");
    scan(delivered);
    delivered.takeArrival(original);
    scan(delivered);
    runArrivalsAndMoves();
    EXPECT_TRUE(QFile::exists(original));
    EXPECT_EQ(filesIn("done").size(), 1);
}

// Finder and Explorer write into the folders that they show.
TEST_F(Intake, AnOriginalFolderIsTakenAgainOnlyWhenItsContentChanges)
{
    WatchFolder kept(path("kept"), 10);
    copyOriginals(kept, "kept");
    // Nothing behind a link is measured but the time of the folder to which it leads.
    ASSERT_TRUE(QDir().mkpath(path("issue")) && QFile::link(path("issue"), path("kept/link")));
    // The time of the folder is set back by an hour, so that the write into it at the end of the
    // table changes it for certain.
    std::filesystem::last_write_time(path("issue").toStdString(), std::filesystem::file_time_type::clock::now() - 1h);
    // The numbers are all copies made so far. The first scan takes the folder order and the link,
    // which makes two. The files of Finder and Explorer add nothing, b.pdf makes order change, and
    // the last file changes the folder behind the link.
    const struct
    {
        const char *file;
        int copies;
    } writes[] = {{"order/a.pdf", 2}, {"order/.DS_Store", 2}, {"order/Thumbs.db", 2}, {"order/b.pdf", 3}, {"../issue/a.pdf", 4}};
    for (const auto &write : writes) {
        writeFile(path("kept/") + write.file);
        scan(kept);
        runArrivalsAndMoves();
        EXPECT_EQ(QDir(path("done")).entryList(QDir::Dirs | QDir::NoDotAndDotDot).size(), write.copies) << write.file;
        ASSERT_TRUE(LeaveOriginalsList::open(path("originals.xml"))) << "as after a restart";
    }
}

TEST_F(Intake, TheDashboardTellsThatAnOriginalHasNoRoom)
{
    WatchFolder kept(path("kept"), 10);
    copyOriginals(kept, "kept");
    writeFile(path("kept/a.pdf"));
    scan(kept);
    const auto held = takeRun("Arrival");
    ASSERT_TRUE(held);
    ASSERT_TRUE(m_arrival.finalizeJobExecution(*held, holdForRetry(*held, "There was no room for a copy")));
    writeFile(path("kept/film.mov"));
    ElementProblems &problems = ElementProblems::instance();
    {
        // The shortage lasts only for this block. The problem of film.mov then stands where that
        // of a.pdf was, so there is one entry for two files that wait.
        const DiskShortage shortage;
        scan(kept);
        EXPECT_EQ(problems.all().value(0).jobPath, "film.mov");
    }
    EXPECT_TRUE(waitFor([&] {
        scan(kept);
        return filesIn("copies").size() == 2;
    }));
    problems.setRetriers(&m_queue, nullptr);
    // The retry is asked for with the key of the single entry. It has to free a.pdf, which was
    // held at its arrival, along with film.mov.
    EXPECT_TRUE(problems.retry("Process_" + problems.all().value(0).key()));
    problems.setRetriers(nullptr, nullptr);
    runArrivalsAndMoves();
    EXPECT_EQ(filesIn("done").size(), 2) << "one entry stands for all that wait there";
}

// The next scan finds the job under the name that it got when it arrived.
TEST_F(Intake, AJobThatAScriptKeepsOrRetriesLaterIsNotRunAtTheNextScan)
{
    m_maker.connect(m_in, m_maker.element("ScriptElement", "Script"));
    start();
    for (const JobResult result : {JobResult::Hold, JobResult::Suspend}) {
        const auto run = enterAndTakeRun("ScriptElement");
        ASSERT_TRUE(run);
        JobStep step = run->step();
        // The step keeps the job where it is, and the run ends with the same result that a script
        // would give. The scan afterwards sees the file, but has to leave it to the hold or to the
        // pause before the next try.
        step.keepJob().setFailedOnce(result == JobResult::Suspend);
        ASSERT_TRUE(step.commit(run->log()));
        ASSERT_TRUE(run->close(result));
        passThrough();
        EXPECT_FALSE(takeRun("ScriptElement"));
    }
}

TEST_F(Intake, AHeldJobIsLeftToItsFlowWhileThatExists)
{
    setFields(m_maker.connect(m_in, m_out), {{"Hold", "Yes"}});
    FlowMaker copy("2", "Copy");
    const FlowObject entrance = copy.folder("In", path("in"));
    copy.connect(entrance, copy.folder("Out", path("elsewhere")));
    WatchFolder rival(path("in"), 10);
    activate(copy);
    watch(rival, "2", entrance);
    start();
    writeFile(path("in/a.pdf"));
    passThrough();
    // The second flow watches the same folder and has a free way out, but the file already is a
    // job of flow 1 that waits at a hold. It becomes free for the rival only when flow 1 is no
    // longer registered.
    scan(rival);
    runArrivalsAndMoves();
    EXPECT_EQ(filesIn("in").size(), 1);

    m_queue.clearFlowIJT("1");
    m_flows.forget("1");
    EXPECT_TRUE(waitFor([&] {
        scan(rival);
        runArrivalsAndMoves();
        return filesIn("elsewhere").size() == 1;
    }));
}

TEST_F(Intake, ARetriedJobGoesOnlyOverTheConnectionOnWhichItFailed)
{
    m_maker.connect(m_in, m_out);
    const FlowObject toZip = m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    const auto run = enterAndFail("Compress");
    ASSERT_TRUE(run);
    scan(m_inFolder);

    // The flow gets another name between failure and retry. The job has to find its connection all
    // the same, and must not go to Out again, where its first copy has arrived.
    change([](Flow &flow) { flow.setFlowName("Renamed"); });
    retry(run->ticket().getJobId());
    passThrough();
    EXPECT_EQ(filesIn("out").size(), 1);
    EXPECT_TRUE(takeRun("Compress"));

    // Now the connection on which the job has failed no longer exists. The job becomes a problem
    // job again and does not take the only way left, and a second retry ends the same way.
    change([&](Flow &flow) { flow.removeFlowObject(toZip.getId()); });
    runArrivalsAndMoves();
    EXPECT_EQ(filesIn("out").size(), 1);
    EXPECT_EQ(filesIn("problems").size(), 1);
    scan(m_inFolder);
    retry(run->ticket().getJobId());
    passThrough();
    EXPECT_EQ(filesIn("out").size(), 1);
    EXPECT_EQ(filesIn("problems").size(), 1);
}

TEST_F(Intake, AJobThatIsRetriedTwiceDoesNotWaitForTheScan)
{
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    auto run = enterAndTakeRun("Compress");
    for (int tries = 1; tries <= 2; ++tries) {
        ASSERT_TRUE(run);
        ASSERT_TRUE(m_move.finalizeJobExecution(*run, JobResult::Discard));
        retry(run->ticket().getJobId());
        // There is no scan in this test after the first one. A file that comes back to a place it
        // has just left usually waits for the scan, but a retried job is exempt from that, the
        // second time too.
        EXPECT_TRUE(m_inFolder.takeArrival(firstFileIn("in")));
        run = takeRun("Compress");
    }
}

TEST_F(Intake, ARetriedJobDoesNotWaitForTheTimeWindow)
{
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    const auto run = enterAndFail("Compress");
    ASSERT_TRUE(run);
    const QTime now = QTime::currentTime();
    TimeWindow closed;
    // The window opens in two hours and closes in three, so it is shut now. The retried job
    // passes, as it has come in through an open window before, while the new file at the end is
    // refused.
    closed.setTimeOfDayWindow(now.addSecs(7200).toString("hh:mm"), now.addSecs(10800).toString("hh:mm"));
    m_inFolder.setTimeWindow(closed);
    retry(run->ticket().getJobId());
    EXPECT_TRUE(m_inFolder.takeArrival(firstFileIn("in")));
    EXPECT_TRUE(takeRun("Compress"));
    writeFile(path("in/new.pdf"));
    EXPECT_FALSE(m_inFolder.takeArrival(path("in/new.pdf")));
}

TEST_F(Intake, AProblemJobKeepsItsPlaceOnTheDashboardWhenItIsRenamed)
{
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    const auto run = enterAndFail("Compress");
    ASSERT_TRUE(run);
    const QString withPrefix = JobName::make(run->ticket().getJobId(), "right.pdf");
    // The first name keeps the prefix of the job, the second has lost it. Each pass renames the
    // file that the pass before has left, and the dashboard has to follow it both times with one
    // entry.
    for (const QString &name : QStringList{withPrefix, "right.pdf"}) {
        const QString right = path("problems/Jobs/" + name);
        writeFile(firstFileIn("problems"), "mended " + name.toUtf8());
        ASSERT_TRUE(QFile::rename(firstFileIn("problems"), right));
        const QList<ProblemJobDetails> problems = ProblemJobManager::instance().getDisplayData();
        ASSERT_EQ(problems.size(), 1) << name;
        EXPECT_EQ(problems[0].pathInProblemFolder, right);
        EXPECT_EQ(fileNameOf(problems[0].jobPath), name) << "this name is shown";
    }
    retry(firstFileIn("problems")); // As the canvas does.
    // The retry was given a path to a file without a prefix. The job gets its own prefix back, so
    // its ticket and its file belong together again.
    EXPECT_EQ(fileNameOf(firstFileIn("in")), withPrefix);
}

// It was the only one there, so the subfolder has been cleaned up.
TEST_F(Intake, AJobThatComesBackGetsItsSubfolderBack)
{
    const FlowObject sorted = m_maker.element("SubmitHierarchy", "Sorted", path("sorted"));
    m_maker.connect(sorted, m_maker.element("Compress", "Zip"));
    activate(m_maker);
    SubmitHierarchy folder(path("sorted"), sorted, 1, 10);
    watch(folder, "1", sorted);
    writeFile(path("sorted/customer/a.pdf"));
    scan(folder);
    runArrivalsAndMoves();
    const auto run = takeRun("Compress");
    ASSERT_TRUE(run);
    // The subfolder that is made anew has to be as open as the folder above it. With 0777 there,
    // writing by others must be allowed in the new one, too.
    ASSERT_EQ(::chmod(QFile::encodeName(path("sorted")), 0777), 0);
    ASSERT_TRUE(QDir().mkpath(path("taken")));
    JobStep taking = run->step();
    // The job moves to the folder of the server, while its ticket still notes the subfolder as its
    // home. Sending it home uses that note and has to make the subfolder again, which has been
    // removed as empty.
    taking.putJob(run->jobPath(), path("taken")).keepHomeOf(run->ticket());
    ASSERT_TRUE(taking.commit(run->log()));
    ASSERT_TRUE(QDir().rmdir(path("sorted/customer")));
    EXPECT_TRUE(JobFiles::sendHome(run->step(), run->presentTicket(), run->log()));
    EXPECT_TRUE(QFile::permissions(path("sorted/customer")).testFlag(QFile::WriteOther)) << "closed to the customer";

    // The second half repeats this for a job that returns from the problem folder, where the retry
    // has to make the subfolder.
    ASSERT_TRUE(m_move.finalizeJobExecution(*run, JobResult::Discard));
    ASSERT_TRUE(QDir().rmdir(path("sorted/customer")));
    retry(run->ticket().getJobId());
    EXPECT_EQ(filesIn("sorted/customer").size(), 1);
    EXPECT_EQ(filesIn("problems"), QStringList());
}

TEST_F(Intake, AJobThatIsReadStaysWhenItsFolderIsRenamed)
{
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    ASSERT_EQ(::chmod(QFile::encodeName(path("in")), 01777), 0);
    const auto run = enterAndTakeRun("Compress");
    ASSERT_TRUE(run);
    JobFiles files(*run, path("taken"));
    // takeIn gives a value that counts as true only when it fails, hence ASSERT_FALSE.
    ASSERT_FALSE(files.takeIn([] {}));
    // A new, empty folder now has the old path. Looking for the job by its path would find nothing
    // and call it gone, although it was only its folder that got another name. putBack then has to
    // leave the job in the new folder.
    ASSERT_TRUE(QDir().rename(path("in"), path("old")) && QDir().mkdir(path("in")));
    EXPECT_EQ(run->presence(), Presence::There);
    files.putBack(JobResult::Suspend);
    EXPECT_EQ(filesIn("in").size(), 1);
}

// The share to which it was sent has broken off, and the step is completed when that is back.
TEST_F(Intake, AResultThatWaitsForItsShareDoesNotBecomeANewJob)
{
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    ASSERT_EQ(::chmod(QFile::encodeName(path("in")), 0777), 0);
    const auto run = enterAndTakeRun("Compress");
    ASSERT_TRUE(run);
    ASSERT_FALSE(JobFiles(*run, path("taken")).takeIn([] {}));
    const QString job = run->jobPath();
    for (const char *suffix : {".copied", ".renamed", ".unsent"})
        writeFile(job + suffix);
    IJT sent = run->ticket();
    // The step is open: it still has to send the file with the suffix .renamed and to drop the job
    // and the file with .copied. Those belong to the step and may be removed from the folder. The
    // file with .unsent is in no step, so it is new work and has to stay.
    sent.setOpenStep({.puts = {{.from = job + ".renamed"}}, .drops = {job, job + ".copied"}});
    ASSERT_TRUE(TicketStore::instance().write(sent, TicketStore::Flush::No));
    JobFiles::clearPlaceOf(run->ticket(), run->log());
    EXPECT_EQ(filesIn("in"), QStringList(fileNameOf(job) + ".unsent"));
}

// Somebody could put a link in its place there.
TEST_F(Intake, AJobIsReadInItsStickyFolderWhereTheServersOwnIsOpenToOthers)
{
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    // In is sticky, so that people can't rename or delete the files of others there. The server's
    // own folder is open to everybody without that bit, which makes it the worse place to read a
    // job from.
    ASSERT_EQ(::chmod(QFile::encodeName(path("in")), 01777), 0);
    ASSERT_TRUE(QDir().mkpath(path("taken")));
    ASSERT_EQ(::chmod(QFile::encodeName(path("taken")), 0777), 0);
    const auto run = enterAndTakeRun("Compress");
    ASSERT_TRUE(run);
    JobFiles files(*run, path("taken"));
    ASSERT_FALSE(files.takeIn([] {}));
    EXPECT_TRUE(run->ticket().isTakenIn());
}

// A script had kept it waiting, and meanwhile its subfolder has been cleaned up, too.
TEST_F(Intake, AJobThatIsElsewhereReturnsWhenItsFlowIsRemoved)
{
    ASSERT_TRUE(QDir().mkpath(path("in/customer")));
    ASSERT_TRUE(QDir().mkpath(path("taken")));
    const IJT job = enter("in/customer");
    {
        // The claim lives only in this block. It has to be given back before the jobs are
        // returned, since that needs the same ticket.
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putJob(job.getActiveFileName(), path("taken")).keepHomeOf(job);
        ASSERT_TRUE(step.commit(Logging::instance()));
    }
    ASSERT_TRUE(QDir().rmdir(path("in/customer")));
    // The list names no flow, so flow 1 counts as removed. The job goes back to the home that its
    // ticket notes, and the subfolder is made again for it.
    returnJobsOfRemovedFlows({});
    EXPECT_EQ(filesIn("in/customer").size(), 1);
}

// Somebody has taken a failed job away to correct it. Each subfolder may be another customer's.
TEST_F(Intake, AFailedJobComesBackChangedOnlyInItsOwnSubfolder)
{
    const FlowObject sorted = m_maker.element("SubmitHierarchy", "Sorted", path("sorted"));
    m_maker.connect(sorted, m_maker.element("Compress", "Zip"));
    activate(m_maker);
    SubmitHierarchy folder(path("sorted"), sorted, 1, 10);
    watch(folder, "1", sorted);
    writeFile(path("sorted/adams/a.pdf"));
    scan(folder);
    runArrivalsAndMoves();
    ASSERT_TRUE(m_move.finalizeJobExecution(*takeRun("Compress"), JobResult::Discard));
    const QString failed = firstFileIn("problems");
    const QString name = fileNameOf(failed);
    ASSERT_TRUE(QFile::remove(failed));
    // The file comes to the wrong customer first. There it must get a new name, as a new job, and
    // the ticket must remain so that the same name is still accepted in the subfolder of adams
    // afterwards.
    for (const QString customer : {"brown", "adams"}) {
        writeFile(path("sorted/" + customer + '/' + name), "other plates");
        scan(folder);
        EXPECT_EQ(fileNameOf(firstFileIn("sorted/" + customer)) == name, customer == "adams");
    }
}

// It lay with the wrong customer. Where it comes back, it has the place and the mails of that one.
TEST_F(Intake, AJobThatIsMovedToAnotherSubfolderBelongsThere)
{
    const FlowObject sorted = m_maker.element("SubmitHierarchy", "Sorted", path("sorted"));
    const QList<EmailInfo> mails{{{"adams@x"}, {}, false, "adams"}, {{"brown@x"}, {}, false, "brown"}};
    setFields(sorted, {{"EmailInfo", XMLValueProcessor::generateXMLValue("mapeinfoedit", mails)}});
    m_maker.connect(sorted, m_maker.element("Compress", "Zip"));
    activate(m_maker);
    SubmitHierarchy folder(path("sorted"), sorted, 1, 10);
    folder.attachHierarchyInfo(true, false, -1, true);
    watch(folder, "1", sorted);
    writeFile(path("sorted/adams/a.pdf"));
    scan(folder);
    runArrivalsAndMoves();
    // The job lies in the renamed subfolder under its old prefix, so its ticket is found again.
    // Location and mail addresses in it must be replaced, not added to, which is why exactly one
    // entry is expected.
    ASSERT_TRUE(QDir().rename(path("sorted/adams"), path("sorted/brown")));
    scan(folder);
    runArrivalsAndMoves();
    const auto run = takeRun("Compress");
    ASSERT_TRUE(run);
    EXPECT_EQ(run->ticket().getLocationPath(), "/brown");
    ASSERT_EQ(run->ticket().getEmailList().size(), 1);
    EXPECT_EQ(run->ticket().getEmailList().first().addresses, QStringList("brown@x"));
}

// The ids of connections are those of one flow only.
TEST_F(Intake, ARetriedJobStaysWithItsFlowWhileThatExists)
{
    const FlowObject toZip = m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    const auto run = enterAndFail("Compress");
    ASSERT_TRUE(run);

    FlowMaker other("2", "Other");
    const FlowObject in = other.folder("In", path("in"));
    const FlowObject first = other.folder("First", path("first"));
    const FlowObject second = other.folder("Second", path("second"));
    // Both flows have a connection with the same id, and the test would prove nothing without
    // that. The ticket notes the id on which the job has failed, which in flow 2 would lead to the
    // folder First.
    ASSERT_EQ(other.connect(in, first).getId(), toZip.getId());
    other.connect(in, second);
    activate(other);
    WatchFolder folder(path("in"), 10);
    watch(folder, "2", in);
    retry(run->ticket().getJobId());
    scan(folder);
    runArrivalsAndMoves();
    EXPECT_EQ(filesIn("in").size(), 1);
    m_flows.forget("1");
    // With flow 1 gone, the job is a new one for flow 2 and goes over both of its connections,
    // regardless of the id in its ticket. A new watch folder stands for the restart.
    WatchFolder restarted(path("in"), 10);
    watch(restarted, "2", in);
    scan(restarted);
    runArrivalsAndMoves();
    EXPECT_EQ(filesIn("first").size(), 1);
    EXPECT_EQ(filesIn("second").size(), 1);
}

TEST_F(Intake, ARetriedJobDoesNotFollowItsConnectionToAnotherFolder)
{
    const FlowObject toZip = m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    const FlowObject other = m_maker.folder("Other customer", path("other"));
    start();
    const auto run = enterAndFail("Compress");
    ASSERT_TRUE(run);
    scan(m_inFolder);

    // First In gets a new connection to Out, then the old one is led out of another folder. The
    // old id thus still exists, but no longer begins where the job lies, so the job has to take
    // the new connection.
    change([&](Flow &flow) { setFields(flow.createFlowObject(toZip), {{"Destobject", m_out.getId()}}); });
    change([&](Flow &flow) { setFields(flow.getFlowObject(toZip.getId()), {{"Sourceobject", other.getId()}}); });
    retry(run->ticket().getJobId());
    passThrough();
    EXPECT_FALSE(takeRun("Compress"));
    EXPECT_EQ(filesIn("out").size(), 1);
}

TEST_F(Intake, ProblemJobsAreRetriedInTheOrderInWhichTheyCame)
{
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    QStringList came;
    for (int i = 0; i < 10; ++i) {
        const auto run = enterAndTakeRun("Compress");
        ASSERT_TRUE(run);
        ASSERT_TRUE(m_move.finalizeJobExecution(*run, JobResult::Discard));
        came << run->ticket().getJobId();
        ProblemJobManager::instance().queueJobForRetry(came.last());
    }
    QStringList retried;
    // The listener hears of each file that the retry puts back, and the prefixes give the order.
    // It refers to a local list, so it has to be taken away before the test ends.
    FileManager::instance().setArrivalListener([&](const QString &path) { retried << JobName::getPrefix(fileNameOf(path)); });
    ProblemJobManager::instance().forceProcessingQueuedJobs();
    FileManager::instance().setArrivalListener({});
    EXPECT_EQ(retried, came);
}

// Its folder is still there, for example because it holds other jobs.
TEST_F(Intake, ARetriedJobStaysWhenItsElementHasBeenRemoved)
{
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    const auto run = enterAndFail("Compress");
    ASSERT_TRUE(run);
    // Only the element leaves the flow. The folder still exists, but nobody watches it any more,
    // so a job that was put there would be lost to the dashboard. It stays in the problem folder,
    // and the message names its path.
    change([&](Flow &flow) { flow.removeFlowObject(m_in.getId()); });
    retry(run->ticket().getJobId());
    const QString file = firstFileIn("problems");
    const QList<ProblemJobDetails> problems = ProblemJobManager::instance().getDisplayData();
    ASSERT_EQ(problems.size(), 1);
    EXPECT_TRUE(QFile::exists(file));
    EXPECT_TRUE(problems[0].message.contains(file)) << "its user has to move it";
    m_flows.forget("1");
    retry(run->ticket().getJobId());
    EXPECT_TRUE(QFile::exists(file));
}

TEST_F(Intake, TheDashboardTellsWhyARetryFails)
{
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    ASSERT_TRUE(enterAndFail("Compress"));
    ASSERT_TRUE(QDir().rmdir(path("in")));
    retry(firstFileIn("problems"));
    const QList<ProblemJobDetails> problems = ProblemJobManager::instance().getDisplayData();
    ASSERT_EQ(problems.size(), 1);
    EXPECT_EQ(problems.first().message, "Failed to move job; can't access target folder");
}

// Otherwise it would lie there for good, and on no dashboard.
TEST_F(Intake, AJobFromTheProblemFolderIsRetriedThereOnlyWhileAnElementTakesIt)
{
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    const FlowObject again = m_maker.element("ProblemFilesFolder", "Again");
    m_maker.connect(again, m_maker.element("Uncompress", "Unzip"));
    start();
    ASSERT_TRUE(enterAndFail("Compress"));
    WatchFolder folder(path("problems/Jobs"), 10);
    watch(folder, "1", again);
    scan(folder);
    runArrivalsAndMoves();
    // In the first pass an element still takes jobs from the problem folder, so the retry leaves
    // the dashboard empty. In the second that element has been removed, and the job has to stay
    // listed.
    for (const bool isRemoved : {false, true}) {
        const auto run = takeRun("Uncompress");
        ASSERT_TRUE(run);
        ASSERT_TRUE(m_move.finalizeJobExecution(*run, JobResult::Discard));
        if (isRemoved)
            change([&](Flow &flow) { flow.removeFlowObject(again.getId()); });
        retry(run->ticket().getJobId());
        EXPECT_EQ(ProblemJobManager::instance().getDisplayData().size(), isRemoved ? 1 : 0);
        // Puts the job back into the queue, from which the second pass takes its run.
        m_queue.requeue(run->ticket().getJobId());
    }
}

TEST_F(Intake, AProblemJobBelongsToTheFlowInWhichItHasFailed)
{
    m_maker.connect(m_in, m_out);
    start();
    FlowMaker second("2", "Second");
    (void)second.folder("Another customer", path("other"));
    const FlowObject entrance = second.folder("Entrance", path("out"));
    const FlowObject way = second.connect(entrance, second.folder("Done", path("done")));
    // The filter excludes every file, so the job fails on its arrival in the second flow, although
    // the first one has made it.
    setFields(way, {{"ExcludeMask", XMLValueProcessor::generateXMLValue("regexp", {".*"})}});
    activate(second);
    WatchFolder folder(path("out"), 10);
    watch(folder, "2", entrance);
    writeFile(path("in/a.pdf"));
    passThrough();
    scan(folder);
    runArrivalsAndMoves();
    const QList<ProblemJobDetails> problems = ProblemJobManager::instance().getDisplayData();
    ASSERT_EQ(problems.size(), 1);
    EXPECT_EQ(problems[0].flowId, "2");

    // Earlier versions left the flow from which it had come in its ticket.
    JobClaim claim = FileManager::instance().claim(problems[0].jobId);
    IJT ticket = claim.ticket();
    ticket.setFlowInfo("1", "Jobs");
    ASSERT_TRUE(claim.save(ticket));
    claim.release();

    // Its folder has gone to another customer since.
    const auto changed = m_flows.getFlow("2")->clone();
    // Three things differ from the time of the failure: the ticket names flow 1, the folder has a
    // new path, and the filter lets all files pass. The retry has to go by the flow in which the
    // job has failed and by the present path of its element, or nothing would arrive in Done.
    setFields(changed->getFlowObject(entrance.getId()), {{"Path", path("new")}});
    setFields(changed->getFlowObject(way.getId()), {{"ExcludeMask", "No Files"}});
    m_flows.put(changed->freeze());
    ASSERT_TRUE(QDir().mkpath(path("new")));
    retry(problems[0].jobId);
    WatchFolder present(path("new"), 10);
    watch(present, "2", entrance);
    scan(present);
    runArrivalsAndMoves();
    EXPECT_EQ(filesIn("done").size(), 1);
}

// The time of its run may end just when the job has gone on.
TEST_F(Intake, AJobThatHasGoneOnBecomesNoProblemJob)
{
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    const auto run = enterAndTakeRun("Compress");
    ASSERT_TRUE(run);
    JobStep step = run->step();
    // The job is moved on before its run is ended with Discard. The run still has the old path,
    // and ending it must not fetch the file back from Out.
    step.putJob(run->jobPath(), path("out"));
    ASSERT_TRUE(step.commit(run->log()));
    ASSERT_TRUE(m_move.finalizeJobExecution(*run, JobResult::Discard));
    EXPECT_EQ(filesIn("out").size(), 1);
}

TEST_F(Intake, ALinkWhoseFileHasGoneBecomesAProblemJob)
{
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    writeFile(path("original.pdf"));
    ASSERT_TRUE(QFile::link(path("original.pdf"), path("in/a.pdf")));
    passThrough();
    const auto run = takeRun("Compress");
    // The link is still there, but what it leads to is not. A check that follows the link would
    // call the job gone, and it would vanish without a problem.
    ASSERT_TRUE(run && QFile::remove(path("original.pdf")));
    ASSERT_TRUE(m_move.finalizeJobExecution(*run, JobResult::Discard));
    EXPECT_EQ(ProblemJobManager::instance().getDisplayData().size(), 1);
}

// That may begin at another customer's folder by now.
TEST_F(Intake, ARetriedJobStaysWhenOnlyItsConnectionIsLeft)
{
    const FlowObject toZip = m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    const FlowObject other = m_maker.folder("Other customer", path("other"));
    start();
    const auto run = enterAndFail("Compress");
    ASSERT_TRUE(run);
    // The connection keeps its id but now begins at another folder, and the element where the job
    // came in is removed afterwards. Following the connection back to its source would put the job
    // into that other folder.
    change([&](Flow &flow) { setFields(flow.getFlowObject(toZip.getId()), {{"Sourceobject", other.getId()}}); });
    change([&](Flow &flow) { flow.removeFlowObject(m_in.getId()); });
    retry(run->ticket().getJobId());
    EXPECT_EQ(filesIn("other"), QStringList());
}

// Its property is no folder of the flow.
TEST_F(Intake, AFileThatAScriptHasLeftIsNotRetriedInAFolderThatTheScriptUses)
{
    const FlowObject script = m_maker.element("ScriptElement", "Script");
    // Path is also the property in which a folder element keeps its place. A script may use it for
    // anything, so a retry must not take it for a folder that accepts jobs.
    setFields(script, {{"Path", path("archive")}});
    start();
    ASSERT_TRUE(QDir().mkpath(path("archive")));
    writeFile(path("temporary/left.pdf"));
    JobStep step("1", "Flow");
    step.putNewJob(path("temporary/left.pdf"), path("temporary"));
    ASSERT_TRUE(step.commit(Logging::instance()));
    const QString jobId = step.tickets().first().getJobId();
    JobClaim claim = FileManager::instance().claim(jobId);
    ASSERT_TRUE(ProblemJobManager::instance().moveProblemFile(claim, {.flowId = "1", .elementId = script.getId()},
                                                              *m_flows.getFlow("1"), Logging::instance()));
    claim.release();
    retry(jobId);
    EXPECT_EQ(filesIn("archive"), QStringList());
    EXPECT_EQ(filesIn("problems").size(), 1);
}

TEST_F(Intake, AProblemJobThatCannotLeaveItsFolderWaitsForItsRetry)
{
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    // A file has the name that the problem folder needs, so the folder can't be made and the
    // failed job stays in In. There it must not be taken again by its own flow or by the second
    // one, until somebody retries it by its path.
    writeFile(path("problems"), "no folder");
    ASSERT_TRUE(enterAndFail("Compress"));
    FlowMaker copy("2", "Copy");
    const FlowObject entrance = copy.folder("In", path("in"));
    copy.connect(entrance, copy.element("Compress", "Zip"));
    activate(copy);
    WatchFolder rival(path("in"), 10);
    watch(rival, "2", entrance);
    scan(rival);
    passThrough();
    EXPECT_FALSE(takeRun("Compress"));
    retry(firstFileIn("in"));
    m_inFolder.takeArrival(firstFileIn("in"));
    runArrivalsAndMoves();
    EXPECT_TRUE(takeRun("Compress"));
}

TEST_F(Intake, AProblemJobThatIsPutBackByHandKeepsItsLocationAndMails)
{
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    // The priority lies below the range of an int and has to end at its lower limit of
    // -2147483648. Converting it without a check would be undefined.
    setFields(m_in, {{"AttachHierarchyInfo", "Yes"}, {"AttachEmailAddresses", "a@x"}, {"SetJobPriority", "-5000000000.5"}});
    start();
    writeFile(path("in/a.pdf"));
    passThrough();
    auto run = takeRun("Compress");
    ASSERT_TRUE(run);
    EXPECT_EQ(run->ticket().getPriority(), std::numeric_limits<int>::min()) << "an expression may give any number";
    ASSERT_TRUE(m_move.finalizeJobExecution(*run, JobResult::Discard));
    const QString job = firstFileIn("problems");
    // For other files the first call says no, as a test further down shows. A job in the problem
    // folder has to wait for the scan from the first time on.
    EXPECT_TRUE(m_observer->waitsForScan(job)) << "it may fail again at once";
    ASSERT_TRUE(QFile::rename(job, path("in/" + fileNameOf(job))));
    passThrough();
    run = takeRun("Compress");
    ASSERT_TRUE(run);
    EXPECT_EQ(run->ticket().getLocationPath(), "/In");
    EXPECT_EQ(run->ticket().getEmailList().size(), 1);
}

TEST_F(Intake, AProblemJobThatIsPutBackByHandMayHaveToWaitLikeAnyOther)
{
    m_maker.connect(m_in, m_maker.element("Compress", "Zip"));
    start();
    ASSERT_TRUE(enterAndFail("Compress"));
    const QString job = firstFileIn("problems");
    ASSERT_TRUE(QFile::rename(job, path("in/" + fileNameOf(job))));
    scan(m_inFolder);
    const auto run = takeRun("Arrival");
    ASSERT_TRUE(run);
    ASSERT_TRUE(QDir().mkdir(path("taken")));
    // The arrival has taken the job in before it finds that there is no room. The run needs the
    // ticket that the step has written, as it would otherwise end with the place where the job lay
    // before.
    JobStep step = run->step();
    step.putJob(run->jobPath(), path("taken")).keepHomeOf(run->ticket());
    ASSERT_TRUE(step.commit(run->log()));
    run->setTicket(step.tickets().first());
    ASSERT_TRUE(m_arrival.finalizeJobExecution(*run, holdForRetry(*run, "no room")));
    // The job has failed once, but this time it only waits. It must not be listed as a problem
    // job, and a retry of its element has to bring the arrival back.
    EXPECT_TRUE(ProblemJobManager::instance().getDisplayData().isEmpty());
    m_queue.retryIJTs("1", m_in.getId());
    EXPECT_TRUE(takeRun("Arrival"));
}

TEST_F(Intake, ACopyWhoseConnectionIsRemovedDoesNotGoOverTheOthers)
{
    m_maker.connect(m_in, m_out);
    const FlowObject held = m_maker.connect(m_in, m_maker.folder("Held", path("held")));
    setFields(held, {{"Hold", "Yes"}});
    start();
    writeFile(path("in/a.pdf"));
    passThrough();
    // One file was sent over two connections, and the copy for the held one still waits in In. Its
    // way is removed, and the other one has already been served, so it becomes a problem job and
    // Out keeps one file.
    change([&](Flow &flow) { flow.removeFlowObject(held.getId()); });
    passThrough();
    EXPECT_EQ(filesIn("out").size(), 1);
    EXPECT_EQ(filesIn("problems").size(), 1);

    // Its user draws the connection anew, before the retry and after it.
    const auto drawAnew = [&](const char *hold) {
        // Removes the connection to the same folder and makes a copy of it without an id, so that
        // the flow gives it a new one. The waiting job knows an id that no longer exists, and has
        // to recognize its way by the folder to which it leads.
        change([&](Flow &flow) {
            for (const FlowObject &connection : flow.getIncomingConnections(held.destinationId()))
                flow.removeFlowObject(connection.getId());
            FlowObject again = held.copy();
            again.setProperty("Id", {});
            setFields(flow.createFlowObject(again), {{"Hold", hold}});
        });
    };
    // The connection is first drawn with a hold, so that the retried job waits in In once more.
    // Drawing it again without the hold changes the id a second time, and the job still has to
    // arrive in Held.
    drawAnew("Yes");
    scan(m_inFolder);
    retry(firstFileIn("problems"));
    passThrough();
    drawAnew("No");
    runArrivalsAndMoves();
    EXPECT_EQ(filesIn("held").size(), 1);
    EXPECT_EQ(filesIn("out").size(), 1);
}

TEST_F(Intake, ACopyOfARemovedFlowIsNotSentOverAllConnectionsOfItsSuccessor)
{
    m_maker.connect(m_in, m_out);
    setFields(m_maker.connect(m_in, m_maker.folder("Held", path("held"))), {{"Hold", "Yes"}});
    start();
    writeFile(path("in/a.pdf"));
    passThrough();
    FlowMaker successor("2", "Imported");
    const FlowObject in = successor.folder("In", path("in"));
    successor.connect(in, successor.folder("Out", path("out")));
    m_flows.forget("1");
    activate(successor);
    WatchFolder folder(path("in"), 10);
    watch(folder, "2", in);
    // The job of flow 1 has reached Out, and the copy for the held connection is left over. Its
    // successor has only a way to Out, where the copy must not go. The second pass shows that a
    // retry does not change that.
    for (int i = 0; i < 2; ++i) {
        scan(folder);
        runArrivalsAndMoves();
        EXPECT_EQ(filesIn("out").size(), 1);
        ASSERT_EQ(filesIn("problems").size(), 1);
        scan(folder);
        retry(firstFileIn("problems"));
    }
}

TEST_F(Intake, ALoneJobWhoseConnectionIsRemovedGoesOverAnother)
{
    const FlowObject held = m_maker.connect(m_in, m_maker.folder("Held", path("held")));
    setFields(held, {{"Hold", "Yes"}});
    setFields(m_in, {{"AttachHierarchyInfo", "Yes"}});
    start();
    writeFile(path("in/a.pdf"));
    passThrough();
    // As after a copy from another volume.
    JobClaim claim = FileManager::instance().claim(JobName::getPrefix(filesIn("in").value(0)));
    // The folder adds its name to the location when the job arrives. A job that is written out and
    // then sent on another way passes the arrival again, and would otherwise have the name twice.
    IJT flushed = claim.ticket();
    flushed.setNeedsFlush(true);
    ASSERT_TRUE(claim.save(flushed));
    claim.release();
    // The new connection is there before the old one goes. No other copy of this job exists, so
    // nothing is delivered twice when it takes the way to Out.
    change([&](Flow &flow) { setFields(flow.createFlowObject(held), {{"Hold", "No"}, {"Destobject", m_out.getId()}}); });
    change([&](Flow &flow) { flow.removeFlowObject(held.getId()); });
    passThrough();
    ASSERT_EQ(filesIn("out").size(), 1);
    const auto ticket = FileManager::instance().getFileIJTByPrefix(JobName::getPrefix(filesIn("out").first()));
    ASSERT_TRUE(ticket);
    EXPECT_EQ(ticket->getLocationPath(), "/In") << "the folder has noted this only once";
}

TEST_F(Intake, AWaitingJobFollowsItsConnectionToAnotherFolder)
{
    const FlowObject held = m_maker.connect(m_in, m_maker.folder("Held", path("held")));
    setFields(held, {{"Hold", "Yes"}});
    start();
    writeFile(path("in/a.pdf"));
    passThrough();
    // The connection keeps its id and gets another goal. The job must ask the flow for the goal
    // when it goes on, not use the one that was valid when it began to wait.
    change([&](Flow &flow) { setFields(flow.getFlowObject(held.getId()), {{"Hold", "No"}, {"Destobject", m_out.getId()}}); });
    passThrough();
    EXPECT_EQ(filesIn("out").size(), 1);
}

// Its user has led the connection out of another folder: what waits here no longer has a way there.
TEST_F(Intake, AWaitingJobDoesNotGoOverAConnectionThatHasLeftItsFolder)
{
    const FlowObject held = m_maker.connect(m_in, m_maker.folder("Held", path("held")));
    const FlowObject other = m_maker.folder("Other", path("other"));
    setFields(held, {{"Hold", "Yes"}});
    start();
    writeFile(path("in/a.pdf"));
    passThrough();
    // Both edits come in one change: a new way leads from In to Out, and the old one, with the id
    // that the job knows, begins elsewhere. Following the id would deliver to Held.
    change([&](Flow &flow) {
        setFields(flow.createFlowObject(held), {{"Hold", "No"}, {"Destobject", m_out.getId()}});
        setFields(flow.getFlowObject(held.getId()), {{"Hold", "No"}, {"Sourceobject", other.getId()}});
    });
    passThrough();
    EXPECT_EQ(filesIn("held"), QStringList());
    EXPECT_EQ(filesIn("out").size(), 1);
}

TEST_F(Intake, AFolderThatAnElementUsesIsNoJob)
{
    // The goal of the connection lies two levels inside the watched folder. The folder deliveries
    // must not be taken as a job, or it would be moved into a part of itself. Two files are
    // expected in the end, the earlier one and a.pdf.
    m_maker.connect(m_in, m_maker.folder("Done", path("in/deliveries/done")));
    start();
    writeFile(path("in/deliveries/done/earlier.pdf"));
    writeFile(path("in/a.pdf"));
    passThrough();
    EXPECT_EQ(filesIn("in/deliveries/done").size(), 2);
}

TEST_F(Intake, AJobArrivesWhereItWasSentAlsoWhenAnotherElementHasTheSameFolder)
{
    const FlowObject goal = m_maker.folder("Goal", path("shared"));
    const FlowObject other = m_maker.folder("Other", path("shared"));
    m_maker.connect(m_in, goal);
    m_maker.connect(goal, m_out);
    m_maker.connect(other, m_maker.folder("Elsewhere", path("elsewhere")));
    start();
    WatchFolder shared(path("shared"), 10);
    // Two elements use the folder, and only the one that is not the goal is watched. Its scan sees
    // the job, but the ticket names the goal, so the job goes to Out and not to Elsewhere.
    watch(shared, "1", other);
    writeFile(path("in/a.pdf"));
    passThrough();
    scan(shared);
    runArrivalsAndMoves();
    EXPECT_EQ(filesIn("out").size(), 1);
}

// A flow may deliver into its own input folder, where the file is a new one each time.
TEST_F(Intake, AFileThatComesBackToItsPlaceAtOnceWaitsForTheScan)
{
    EXPECT_FALSE(m_observer->waitsForScan(path("in/a.pdf")));
    EXPECT_FALSE(m_observer->waitsForScan(path("in/b.pdf")));
    // The first call for a path says no and notes it, and the second says yes. The other path in
    // between shows that each path is noted by itself.
    EXPECT_TRUE(m_observer->waitsForScan(path("in/a.pdf")));
}

TEST_F(Intake, FlowsThatShareAnApplicationTakeOnlyTheirOwnResults)
{
    m_maker.connect(m_in, m_out);
    FlowMaker second("2", "Second");
    const FlowObject entrance = second.folder("In", path("in"));
    second.connect(entrance, second.folder("Done", path("done")));
    GAOutputFolder own(path("in"), 10, {});
    GAOutputFolder foreign(path("in"), 10, {});
    activate(m_maker);
    activate(second);
    watch(own, "1", m_in);
    watch(foreign, "2", entrance);
    ASSERT_TRUE(QDir().mkpath(path("hot")));
    // The result has the name of a job of flow 1 that lies in the folder of the application. The
    // name is all that tells to which flow it belongs.
    writeFile(path("in/" + fileNameOf(enter("hot").getActiveFileName())), "result");
    // The foreign flow looks first and has to leave the file, then the flow that owns the job
    // takes it. A third scan shows that nothing is left for the foreign one.
    for (GAOutputFolder *folder : {&foreign, &own, &foreign})
        scan(*folder);
    runArrivalsAndMoves();
    EXPECT_EQ(contentOf(firstFileIn("out")), "result");
    EXPECT_TRUE(filesIn("done").isEmpty());
}

// Another flow may end in the application's hot folder.
TEST_F(Intake, AnApplicationsResultIsTakenAlsoWhenItsJobCameFromAnotherFlow)
{
    activate(m_maker);
    FlowMaker second("2", "Second");
    const FlowObject results = second.folder("Results", path("results"));
    second.connect(results, second.folder("Done", path("done")));
    GAOutputFolder folder(path("results"), 10, {});
    activate(second);
    watch(folder, "2", results);
    // The job belongs to flow 1, but no element of that flow uses the folder Results. In contrast
    // to the test before, nobody else would take the file, so flow 2 has to.
    writeFile(path("results/" + fileNameOf(enter("out").getActiveFileName())), "result");
    scan(folder);
    runArrivalsAndMoves();
    EXPECT_EQ(contentOf(firstFileIn("done")), "result");
}

// The server may be started anew between them, and somebody may have moved the job there.
TEST_F(Intake, AJobLeavesItsApplicationWithTheLastResult)
{
    m_maker.connect(m_in, m_out);
    activate(m_maker);
    ASSERT_TRUE(QDir().mkpath(path("hot")));
    for (const QString folder : {"hot", "out"}) {
        const IJT job = enter(folder);
        const QString file = path("hot/" + fileNameOf(job.getActiveFileName()));
        QFile::rename(job.getActiveFileName(), file);
        // Two results are expected for a job, and three are written. Before the first and before
        // the second the job is still with the application, and before the third it is gone. The
        // late result is taken as well, so two jobs give six files in Out.
        for (int missing = 2; missing >= 0; --missing) {
            EXPECT_EQ(QFile::exists(file), missing > 0);
            // Tickets and watch folders are opened anew in each round, so the number of results
            // that have come must be kept on disk.
            ASSERT_TRUE(FileManager::instance().open(path("tickets")));
            GAOutputFolder results(path("in"), 10, {std::make_shared<GAInputFolder>(path("hot"), true, 2, 0min, nullptr)});
            watch(results, "1", m_in);
            writeFile(path("in/" + fileNameOf(file)));
            scan(results);
            // The ticket counts as having left its flow from the second result on, thus with
            // missing at 1 and 0. That holds for the job that was sent to the application. The
            // other one was delivered to Out, and only its file was moved here.
            EXPECT_EQ(FileManager::instance().getFileIJTByPrefix(job.getJobId())->hasLeftFlow(), folder == "hot" && missing < 2);
            runArrivalsAndMoves();
        }
    }
    EXPECT_EQ(filesIn("out").size(), 6);
}

// After a power cut, nothing would be left of it when its job has gone with the next one.
TEST_F(Intake, AResultOfSeveralIsTakenOnceItsDiskHasIt)
{
    activate(m_maker);
    ASSERT_TRUE(QDir().mkpath(path("hot")));
    GAOutputFolder results(path("in"), 10, {std::make_shared<GAInputFolder>(path("hot"), true, 2, 0min, nullptr)});
    watch(results, "1", m_in);
    const QString result = path("in/" + fileNameOf(enter("hot").getActiveFileName()));
    writeFile(result);
    std::thread([&] {
        // fsync fails on the thread that scans, so the result can't be secured and has to stay in
        // place. The scans afterwards run on the test's thread, where the call works, and take it.
        refuseCalls({{SYS_fsync, EIO}});
        scan(results);
    }).join();
    EXPECT_TRUE(QFile::exists(result));
    EXPECT_TRUE(waitFor([&] {
        scan(results);
        return !QFile::exists(result);
    }));
}

// Somebody has put a copy of it into the application's folder.
TEST_F(Intake, AJobThatLiesElsewhereStaysWhenItsCopyLeavesAnApplication)
{
    activate(m_maker);
    const IJT job = enter("out");
    const QString name = fileNameOf(job.getActiveFileName());
    writeFile(path("hot/" + name));
    writeFile(path("in/" + name));
    // One result is enough here, so the first scan ends the job at the application. That removes
    // the file in its folder, but the ticket points to Out, and the file there must stay.
    GAOutputFolder results(path("in"), 10, {std::make_shared<GAInputFolder>(path("hot"), true, 1, 0min, nullptr)});
    watch(results, "1", m_in);
    scan(results);
    EXPECT_EQ(filesIn("hot"), QStringList());
    EXPECT_EQ(filesIn("out"), QStringList(name));
}

TEST_F(Intake, TheTicketOfAJobThatIsTakenAwayIsKeptFromThenOn)
{
    const IJT job = enter("in");
    EXPECT_EQ(cleanUpAfter(2h), 0);
    // The ticket is two hours old, but its absence is noticed only by the clean-up that follows,
    // and counts from then on. The next clean-up finds the job back and forgets the absence, so
    // the second round must be as harmless as the first.
    for (int absence = 0; absence < 2; ++absence) {
        ASSERT_TRUE(QFile::rename(job.getActiveFileName(), path("away.pdf")));
        EXPECT_EQ(cleanUpAfter(2h), 0);
        ASSERT_TRUE(QFile::rename(path("away.pdf"), job.getActiveFileName()));
        EXPECT_EQ(cleanUpAfter(0h), 0);
    }
    ASSERT_TRUE(QFile::remove(job.getActiveFileName()));
    // This clean-up only notes that the job is gone. The one after it finds that two hours have
    // passed since, with one hour to keep, and removes the ticket.
    EXPECT_EQ(cleanUpAfter(0h), 0);
    EXPECT_EQ(cleanUpAfter(2h), 1);
}

// The second flow is stopped, or takes jobs only at night. What stays where it was delivered may be replaced.
TEST_F(Intake, AJobThatWaitsForAnotherFlowIsNotReplaced)
{
    m_maker.connect(m_in, m_out);
    setFields(m_out, {{"StripUnikName", "Yes"}});
    start();
    const auto deliverTwo = [&] {
        for (int i = 0; i < 2; ++i) {
            writeFile(path("in/a.pdf"));
            passThrough();
        }
        return filesIn("out");
    };
    EXPECT_EQ(deliverTwo(), QStringList{"a.pdf"});
    struct Case
    {
        const char *type;
        QString folder;
        Fields fields;
        QStringList delivered;
    };
    // The rows share one out folder and build on each other. In the first three, the second flow
    // does not take a.pdf away, so each delivery replaces the last. In the fourth it does, so two
    // deliveries add a2 and a3. In the last, Out is a subfolder whose files are jobs, which adds
    // a4 and a5.
    const Case cases[] = {
        {"Folder", "out", {{"LeaveOriginals", "Yes"}}, {"a.pdf"}},
        {"Folder", ".", {}, {"a.pdf"}},
        {"SubmitHierarchy", ".", {{"SubfolderLevels", "0"}}, {"a.pdf"}},
        {"Folder", "out", {}, {"a.pdf", "a2.pdf", "a3.pdf"}},
        {"SubmitHierarchy", ".", {{"SubfolderLevels", "1"}}, {"a.pdf", "a2.pdf", "a3.pdf", "a4.pdf", "a5.pdf"}}};
    for (const Case &c : cases) {
        // Each row makes a flow with the same id, so it takes the place of the row before in the
        // registry.
        FlowMaker second("2", "Second");
        const FlowObject entrance = second.element(c.type, "Delivered", path(c.folder));
        setFields(entrance, c.fields);
        second.connect(entrance, second.folder("Done", path("done")));
        activate(second);
        EXPECT_EQ(deliverTwo(), c.delivered) << c.type << ' ' << c.folder << ' ' << c.fields.size();
    }
}

// It may take them only after the weekend.
TEST_F(Intake, AJobThatWaitsForAnotherFlowKeepsItsTicket)
{
    m_maker.connect(m_in, m_out);
    start();
    writeFile(path("in/a.pdf"));
    passThrough();
    FlowMaker second("2", "Second");
    const FlowObject entrance = second.folder("Delivered", path("out"));
    second.connect(entrance, second.folder("Done", path("done")));
    activate(second);
    // The file lies in the entrance of the second flow, which may still need the ticket. Once that
    // flow is forgotten, the same file is just a delivered one, and its ticket goes when its time
    // is up.
    EXPECT_EQ(cleanUpAfter(2h), 0);
    m_flows.forget("2");
    EXPECT_EQ(cleanUpAfter(2h), 1);
}

// A mail that has been sent, for instance.
TEST_F(Intake, AJobThatHasEndedWhereItWasTakenInLosesItsTicket)
{
    m_maker.connect(m_in, m_out);
    start();
    const IJT job = enter("in");
    ASSERT_TRUE(QDir().mkpath(path("taken")));
    JobClaim claim = FileManager::instance().claim(job.getJobId());
    JobStep taking(claim);
    taking.putJob(job.getActiveFileName(), path("taken")).keepHomeOf(job);
    ASSERT_TRUE(taking.commit(Logging::instance()));
    // A step that puts the job nowhere ends it. It uses the same claim as the step before, so it
    // knows that the job lies in the folder Taken.
    ASSERT_TRUE(JobStep(claim).commit(Logging::instance()));
    claim.release();
    // rmdir works only on an empty folder, so this also shows that the end of the job has removed
    // its file.
    ASSERT_TRUE(QDir().rmdir(path("taken")));
    EXPECT_EQ(cleanUpAfter(2h), 1);
}

// Somebody has fetched the job from its last folder. The next file with its prefix may come from another customer. But problem
// jobs are corrected, and put back where they began.
TEST_F(Intake, OnlyTheJobsOwnFileGetsItsTicketAgain)
{
    const auto putElsewhere = [&](const QString &from, const QString &to) { ASSERT_TRUE(QFile::rename(from, to)); };
    // Writes the contents into a new file and gives that the time of the old one, as a copy
    // between volumes does. It is another file with the same contents and time, and has to pass
    // for the same job.
    const auto copyElsewhere = [&](const QString &from, const QString &to) {
        const QDateTime changed = QFileInfo(from).lastModified();
        writeFile(to, contentOf(from));
        QFile copy(to);
        ASSERT_TRUE(copy.open(QIODevice::ReadWrite) && copy.setFileTime(changed, QFile::FileModificationTime));
        ASSERT_TRUE(QFile::remove(from));
    };
    const auto writeAnew = [&](const QString &from, const QString &to) {
        ASSERT_TRUE(QFile::remove(from));
        writeFile(to, "another customer's");
    };
    // The ways to bring the file, the folder, and whether it is still the old job. A moved or
    // copied file keeps its ticket anywhere. One that is written anew does not, with one exception
    // in the last row: a failed job that is corrected and put back where it began.
    const struct
    {
        std::function<void(const QString &, const QString &)> bring;
        QString folder;
        bool isOldJob;
        bool hasFailed = false;
    } cases[] = {{putElsewhere, "other", true}, {copyElsewhere, "other", true},    {writeAnew, "other", false},
                 {writeAnew, "in", false},      {writeAnew, "other", false, true}, {writeAnew, "in", true, true}};
    m_maker.connect(m_in, m_out);
    FlowMaker second("2", "Second");
    const FlowObject entrance = second.folder("Other", path("other"));
    second.connect(entrance, second.folder("Done", path("done")));
    WatchFolder otherFolder(path("other"), 10);
    activate(second);
    watch(otherFolder, "2", entrance);
    start();
    for (const auto &[bring, folder, isOldJob, hasFailed] : cases) {
        writeFile(path("in/a.pdf"));
        scan(m_inFolder);
        if (hasFailed) {
            ASSERT_TRUE(m_arrival.finalizeJobExecution(*takeRun("Arrival"), JobResult::Discard));
        }
        runArrivalsAndMoves();
        const QString delivered = firstFileIn(hasFailed ? "problems" : "out");
        bring(delivered, path(folder + '/' + fileNameOf(delivered)));
        scan(folder == "in" ? m_inFolder : otherFolder);
        // Only a scan has run so far. It leaves the name alone when it accepts the old ticket, and
        // gives the file a new prefix when it makes a new job of it.
        EXPECT_EQ(fileNameOf(firstFileIn(folder)) == fileNameOf(delivered), isOldJob) << folder;
        runArrivalsAndMoves();
        // The folders are emptied after each case, because the next one takes the first file that
        // it finds there.
        for (const QString &place : {"out", "done"})
            QDir(path(place)).removeRecursively();
        ASSERT_TRUE(QDir().mkpath(path("out")) && QDir().mkpath(path("done")));
    }
}

// Two flows share a folder, where people correct the jobs of the first one. Their programs write a new file, under a new name,
// too.
TEST_F(Intake, ACorrectedJobKeepsItsTicketOnTheWayToAnotherFlow)
{
    m_maker.connect(m_in, m_out);
    start();
    writeFile(path("in/a.pdf"));
    passThrough();
    const QString delivered = firstFileIn("out");
    const QString jobId = JobName::getPrefix(fileNameOf(delivered));
    // The corrected file has the same prefix, but another name, other contents and another time
    // than the delivered one, which is then deleted. It lies where the job was last, and that is
    // enough to keep the ticket.
    writeFile(path("out/" + JobName::make(jobId, "a corrected.pdf")), "corrected");
    ASSERT_TRUE(QFile::remove(delivered));
    FlowMaker second("2", "Second");
    const FlowObject entrance = second.folder("Delivered", path("out"));
    second.connect(entrance, second.folder("Done", path("done")));
    WatchFolder shared(path("out"), 10);
    activate(second);
    watch(shared, "2", entrance);
    scan(shared);
    runArrivalsAndMoves();
    EXPECT_EQ(filesIn("done"), QStringList(JobName::make(jobId, "a corrected.pdf")));
}

// The copy of an original inherits the data of its ticket, such as the addresses of a customer.
TEST_F(Intake, AnOriginalInheritsNothingFromAnotherFileWithItsPrefix)
{
    m_maker.connect(m_in, m_out);
    WatchFolder kept(path("kept"), 10);
    copyOriginals(kept, "kept");
    start();
    writeFile(path("in/a.pdf"));
    passThrough();
    const QString delivered = firstFileIn("out");
    ASSERT_TRUE(QFile::remove(delivered));
    const QString original = path("kept/" + fileNameOf(delivered));
    writeFile(original, "another customer's");
    // Only root can give the file to another user, and a group of -1 leaves the group as it is. If
    // that fails, the check of the owner at the end is skipped.
    const bool isRoot = ::chown(QFile::encodeName(original), 1002, gid_t(-1)) == 0;
    scan(kept);
    runArrivalsAndMoves();
    const auto copy = FileManager::instance().getFileIJT(firstFileIn("done"));
    ASSERT_TRUE(copy);
    // The first station in the ticket of the copy is the second flow. Had it inherited the ticket
    // of the delivered job, the flow Jobs would stand there.
    EXPECT_EQ(copy->getOccurrences().value(0).flow, "Second");
    EXPECT_TRUE(!isRoot || copy->getOwner() == "1002") << copy->getOwner();
}

// The log and the dashboard show the name, and the site is asked for its bytes.
TEST_F(Intake, AJobOnAnFtpSiteIsCalledAsPeopleReadIt)
{
    const FlowObject site = m_maker.element("FTPReceive", "Site");
    start();
    FtpWatchFolder folder([] { return FtpAccess{.directory = "/in"}; }, 0, 1h, nullptr);
    folder.setFlowObject("1", site.getId());
    const QString readable = QString::fromUtf8("/in/Müller.pdf");
    // Each byte of the UTF-8 text becomes a character of its own, so ü turns into two and the path
    // grows from 14 characters to 15. This is how the path comes from the site, and the run must
    // ask for it in the same form, while the ticket shows the readable one.
    const QString remote = QString::fromLatin1(readable.toUtf8());
    EXPECT_TRUE(FtpWatchFolderObserver(m_queue).update(folder, remote));
    const auto run = takeRun("FTPReceive");
    ASSERT_TRUE(run);
    EXPECT_EQ(run->ticket().getActiveFileName(), readable);
    EXPECT_EQ(run->jobPath(), remote);
}
