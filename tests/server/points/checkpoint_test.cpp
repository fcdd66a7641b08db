/*
 * Puts jobs into a checkpoint or through a submit point and checks where their tickets end up, all
 * within the test process and without a server. The usual path is addJob, then a claim, then
 * fireJob or replaceJob with a decision, after which fateOf reads the outcome from the ticket;
 * time-outs are driven by handing sendOverdueJobs a moment of the test's choosing. The managers
 * for flows, metadata, problem jobs and users are shared by the whole process, so the fixture
 * points them at folders of its own for each test. Tests that retry a job or list a user's jobs
 * must first put a frozen copy of the flow into parts.flows, since those calls get no flow from
 * the test.
 */
#include "server/points/checkpoint.h"

#include "corekit/base/time_text.h"
#include "corekit/files/job_name.h"
#include "corekit/jobs/job_step.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/problems/problem_jobs.h"
#include "corekit/users/user_db.h"
#include "platform/mounts.h"
#include "server/points/checkpoint_timeouts.h"
#include "server/points/job_locks.h"
#include "server/points/submit_point.h"
#include "server/remote_service/job_db_manager.h"
#include "server/remote_service/job_info_manager.h"
#include "server/support/flow_maker.h"
#include "server/support/scratch_volume.h"
#include "server/support/silent_share.h"
#include "server/support/submission_parts.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

using namespace ZECore;
using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

namespace {

// A checkpoint with the ways out "Yes" and "No", in a flow that does not run: what is sent on stays in its folder.
class Points : public testing::Test
{
protected:
    // The members below are complete when this body runs, so the shared managers can be pointed at
    // them and the checkpoint can get its fields.
    Points()
    {
        IFlowManager::setInstance(&parts.flows);
        MetadataManager::instance().setDatasetsFolder(parts.settings.values()->datasets);
        ProblemJobManager::instance().setProblemFilesFolder(parts.settings.values()->problemFiles);
        setFields(element, {{"MultipleOutputs", "Yes"}, {"AllowReplacingJob", "Yes"}});
    }

    // Runs before the members are destroyed, so the shared instance lets go of parts.flows while
    // that still exists. The database is closed because the next test names its own files.
    ~Points() override
    {
        IFlowManager::setInstance(nullptr);
        UserDBManager::instance().closeDatabase();
    }

    // Creates the job the way a finished step would: the file goes into the checkpoint's folder
    // and gets a ticket. Without hasEnterTime the step is told of no element reached, so the
    // ticket carries no entry time.
    QString addJob(const QString &name, bool hasEnterTime = true)
    {
        // Tests compare with this content later to see whether a job's file was left alone.
        writeFile(root + u"/new"_s, "old");
        JobStep step(u"1"_s, u"Jobs"_s);
        const FlowObject reached = hasEnterTime ? element : FlowObject();
        IJT &ticket = step.putNewJob(root + u"/new"_s, element.getFolderPath(), name, reached);
        ticket.setNextAction(element.getId(), element.getId(), element.getType());
        EXPECT_TRUE(step.commit(Logging::instance()));
        return ticket.getJobId();
    }

    // "waits", "problem", or the name of the folder that the job has been sent to.
    QString fateOf(const QString &jobId)
    {
        const IJT ticket = FileManager::instance().getFileIJTByPrefix(jobId).value();
        // The states read the wrong way round at first: Waiting means that the job has been sent
        // along a connection and waits there to be copied, while a job that still awaits its
        // decision is New. Any other state counts as a problem.
        if (ticket.getState() == IJTState::Waiting)
            return CheckpointConnection::of(maker.flow().getFlowObject(ticket.getCopiedForConnection())).name;
        return ticket.getState() == IJTState::New ? u"waits"_s : u"problem"_s;
    }

    // Built anew at each call, so changes that a test makes to the element or its connections in
    // between take effect.
    Checkpoint checkpoint() const { return Checkpoint::of(element).value(); }

    // The order of these members matters: root comes from parts, the checkpoint needs maker and
    // root, and the two connections need the checkpoint.
    SubmissionParts parts;
    const QString root = parts.settings.values()->root;
    FlowMaker maker{u"1"_s, u"Jobs"_s};
    FlowObject element = maker.element(u"Checkpoint"_s, u"Proof"_s, root + u"/proof"_s);
    FlowObject yes = maker.connect(element, maker.folder(u"Yes"_s, root + u"/yes"_s), u"Move"_s);
    FlowObject no = maker.connect(element, maker.folder(u"No"_s, root + u"/no"_s), u"Move"_s);
};

// Adds one for each warning and ignores messages of other types; the remaining functions only
// satisfy the interface.
struct WarningCount : ILogInterface
{
    QString moduleName() const override { return {}; }
    LogMessage lastRecord() const override { return {}; }
    void attach(std::shared_ptr<ILogInterface>) override {}
    void write(const LogMessage &message, LogWeight) override { warnings += message.type == LogType::Warning; }
    int warnings = 0;
};

} // namespace

TEST_F(Points, WhatSomebodyHasPutThereByHandIsToldOnceAndNotAtEachLook)
{
    writeFile(element.getFolderPath() + u"/by hand.pdf"_s);
    const auto log = std::make_shared<WarningCount>();
    Logging::instance().attach(log);
    // Serves as a clock: it is asked until it accepts the same record again. The second look thus
    // comes after that pause and isn't silent merely because it follows too closely.
    const auto hasSecondPassed = [] { return isWorthARecord(u"anna"_s, u"a second"_s); };
    EXPECT_TRUE(hasSecondPassed());
    for (int look = 0; look < 2; ++look) {
        EXPECT_TRUE(checkpoint().scanForJobs().isEmpty());
        EXPECT_TRUE(waitFor(hasSecondPassed));
    }
    EXPECT_EQ(log->warnings, 1);
}

TEST_F(Points, OverdueJobsLeaveAlongTheFailConnection)
{
    // Each row gives a time-out, the moment of the look and the fate. Ten minutes have not passed
    // after 9 but have after 11. For two days the looks come at 46 and 50 hours, so a clock change
    // of one hour would not alter the result. A delay of 0 and an unknown unit switch the time-out
    // off, and a connection that is empty or does not exist makes a problem job.
    const struct
    {
        const char *delay;
        const char *unit;
        const char *connection;
        int minutesLater;
        const char *fate;
    } cases[] = {
        {"10", "Minutes", "No", 9, "waits"},    {"10", "Minutes", "No", 11, "No"},      {"2", "Hours", "No", 119, "waits"},
        {"2", "Hours", "Yes", 121, "Yes"},      {"2", "Days", "No", 46 * 60, "waits"},  {"2", "Days", "No", 50 * 60, "No"},
        {"0", "Minutes", "No", 9999, "waits"},  {"1", "Weeks", "No", 999'999, "waits"}, {"1", "Minutes", "", 2, "problem"},
        {"1", "Minutes", "Gone", 2, "problem"},
    };
    // Jobs that still wait after their row stay in the checkpoint, and later rows may send them
    // on. That does no harm, as only the job of the current row is checked.
    for (const auto &[delay, unit, connection, minutesLater, fate] : cases) {
        setFields(element,
                  {{"FailJobsAfterTimeout", "Yes"}, {"TimeoutDelay", delay}, {"Unit", unit}, {"FailConnection", connection}});
        const QString jobId = addJob(u"a.pdf"_s);
        sendOverdueJobs(maker.flow(), parts.queue, {}, QDateTime::currentDateTime().addSecs(60 * minutesLater));
        EXPECT_EQ(fateOf(jobId), fate) << delay << ' ' << unit << " after " << minutesLater;
    }
}

TEST_F(Points, AJobWithoutEntryTimeWaitsFromNow)
{
    setFields(element, {{"FailJobsAfterTimeout", "Yes"}, {"TimeoutDelay", "1"}, {"Unit", "Hours"}, {"FailConnection", "No"}});
    const QString jobId = addJob(u"a.pdf"_s, false);
    // The first look finds no entry time and has to note one instead of treating the job as
    // endlessly old. The look a day later then measures the hour from that note.
    sendOverdueJobs(maker.flow(), parts.queue);
    EXPECT_EQ(fateOf(jobId), "waits");
    sendOverdueJobs(maker.flow(), parts.queue, {}, QDateTime::currentDateTime().addDays(1));
    EXPECT_EQ(fateOf(jobId), "No");
}

// An entry time can't be trusted if it lies ahead of the clock, or if it was noted since the start
// of the server and the clock has been put right afterwards. In both cases the wait begins again,
// and the job must not be sent away.
TEST_F(Points, AJobFromAWrongClockWaitsFromNow)
{
    setFields(element, {{"FailJobsAfterTimeout", "Yes"}, {"TimeoutDelay", "1"}, {"Unit", "Hours"}, {"FailConnection", "No"}});
    const QString jobId = addJob(u"a.pdf"_s);
    const auto enterTime = [&] { return FileManager::instance().getFileIJTByPrefix(jobId)->getCheckpointEnterTime(); };
    // Entry times are compared as text, so a renewed one can only be told apart once the clock
    // shows another text.
    const auto waitForANewTime = [&] { return waitFor([&] { return ticketTime() != enterTime(); }); };
    const QString noted = enterTime();
    ASSERT_TRUE(waitForANewTime());
    // Seen from a year ago the noted time lies in the future, so it is replaced.
    sendOverdueJobs(maker.flow(), parts.queue, {}, QDateTime::currentDateTime().addYears(-1));
    const QString notedAfterSettingBack = enterTime();
    EXPECT_NE(notedAfterSettingBack, noted);
    ASSERT_TRUE(waitForANewTime());
    restartTimeOuts(maker.flow(), QDateTime::currentDateTime()); // The server has started only now.
    EXPECT_EQ(enterTime(), notedAfterSettingBack);
    // Now the server counts as started at the very time noted, so the job came in during this run
    // and its time is renewed. In the call before, the start was later than the entry, and the
    // time was kept.
    restartTimeOuts(maker.flow(), fromTicketTime(notedAfterSettingBack));
    EXPECT_NE(enterTime(), notedAfterSettingBack);
    EXPECT_EQ(fateOf(jobId), "waits");
}

// No fail connection is set, so the overdue job becomes a problem job. A retry has to renew its
// entry time; with the old one it would be overdue again at the next look.
TEST_F(Points, AnOverdueJobThatIsRetriedWaitsFromNow)
{
    setFields(element, {{"FailJobsAfterTimeout", "Yes"}, {"TimeoutDelay", "1"}, {"Unit", "Hours"}});
    parts.flows.put(maker.flow().freeze());
    const QString jobId = addJob(u"a.pdf"_s);
    const QString entered = FileManager::instance().getFileIJTByPrefix(jobId)->getCheckpointEnterTime();
    sendOverdueJobs(maker.flow(), parts.queue, {}, QDateTime::currentDateTime().addDays(1));
    ASSERT_EQ(fateOf(jobId), "problem");
    ASSERT_TRUE(waitFor([&] { return ticketTime() != entered; }));
    ProblemJobManager::instance().queueJobForRetry(jobId);
    ProblemJobManager::instance().forceProcessingQueuedJobs();
    EXPECT_TRUE(waitFor([&] { return fateOf(jobId) == "waits"; }));
    EXPECT_NE(FileManager::instance().getFileIJTByPrefix(jobId)->getCheckpointEnterTime(), entered);
}

TEST_F(Points, AnApprovedJobThatFailsAndIsRetriedCanBeDecidedAgain)
{
    // The connection holds its jobs, so the approved job stays on it long enough to be made a
    // problem job by hand.
    setFields(yes, {{"Hold", "Yes"}});
    parts.flows.put(maker.flow().freeze());
    const QString jobId = addJob(u"a.pdf"_s);
    ASSERT_TRUE(checkpoint().fireJob(checkpoint().claimJob(jobId), {.connectionIds = {yes.getId()}}, parts.queue));
    {
        // The claim lives only in this block. It has to be given up before the retry below, which
        // needs the job for itself.
        JobClaim claim = FileManager::instance().claim(jobId);
        ASSERT_TRUE(claim.ticket().isHeld());
        ASSERT_TRUE(ProblemJobManager::instance().moveProblemFile(claim, {}, maker.flow(), Logging::instance()));
        EXPECT_FALSE(claim.ticket().isHeld()) << "its user would be told so";
    }
    ProblemJobManager::instance().queueJobForRetry(jobId);
    ProblemJobManager::instance().forceProcessingQueuedJobs();
    ASSERT_TRUE(waitFor([&] { return fateOf(jobId) == "waits"; }));
    const JobDBManager submittedJobs;
    const auto jobs = JobInfoManager(submittedJobs).getUserJobs({}, 1, JobSelection::AtCheckpoints, {jobId});
    ASSERT_EQ(jobs.size(), 1);
    // Both ways out are offered again, although the job had already been sent along one of them.
    EXPECT_EQ(jobs.first().pushConnections.size(), 2);
}

TEST_F(Points, AJobWhoseFileAScriptHasPutAsideStaysInItsUsersList)
{
    parts.flows.put(maker.flow().freeze());
    const QString jobId = addJob(u"a.pdf"_s);
    // Kept until the end of the test, so the job is claimed and its file is missing when the list
    // is made, as while a script works on it.
    const JobClaim claim = FileManager::instance().claim(jobId);
    const QString path = claim.ticket().getActiveFileName();
    ASSERT_TRUE(QFile::rename(path, path + u" aside"_s));
    const JobDBManager submittedJobs;
    constexpr int onlyThoseOnTheirWay = 0;
    EXPECT_EQ(JobInfoManager(submittedJobs).getUserJobs({}, onlyThoseOnTheirWay, JobSelection::AtCheckpoints, {jobId}).size(), 1);
}

TEST_F(Points, UsersAreAnsweredWhileTheShareHangs)
{
    if (!enterMountNamespace())
        GTEST_SKIP() << "Only root may mount";
    parts.flows.put(maker.flow().freeze());
    const QString jobId = addJob(u"a.pdf"_s);
    const JobDBManager submittedJobs;
    JobInfoManager manager(submittedJobs);
    // Held in an optional so that it can be taken away before the end of the test.
    std::optional<SilentShare> share(element.getFolderPath());
    if (!share->isMounted() || platform::mountOf(element.getFolderPath(), platform::MountsAsOf::Now).isLocal)
        GTEST_SKIP() << "This machine can't do it, or an earlier test of this process has opened the list of mounts";
    // The questions run on a thread of their own, so that a call that hangs fails the wait below
    // instead of stopping the test. The job is still listed, but its metadata is reported as not
    // available.
    const auto answers = std::async(std::launch::async, [&] {
        FileHandler::setPatience(100ms);
        EXPECT_EQ(manager.getMetadataInfo({}, jobId).status, InfoStatus::NotAvailable);
        EXPECT_EQ(manager.getUserJobs({}, 1, JobSelection::AtCheckpoints, {jobId}).size(), 1);
    });
    EXPECT_EQ(answers.wait_for(10s), std::future_status::ready);
    // Needed before the end of the block: answers was declared later and is destroyed first, and
    // its destructor waits for the thread. With the share still silent, a hanging call would keep
    // that thread from ending.
    share.reset();
}

TEST_F(Points, AProblemJobThatIsMovedHereByHandWaits)
{
    const QString jobId = addJob(u"a.pdf"_s);
    const QString place = FileManager::instance().getFileIJTByPrefix(jobId)->getActiveFileName();
    // A decision that names no connection makes the job a problem job.
    ASSERT_TRUE(checkpoint().fireJob(checkpoint().claimJob(jobId), {}, parts.queue));
    ASSERT_EQ(fateOf(jobId), "problem");
    // Puts the file back under its old path, as somebody might do in a file manager. The ticket
    // still says that the job is a problem; only the scan finds out that it waits here again.
    ASSERT_TRUE(QFile::rename(FileManager::instance().getFileIJTByPrefix(jobId)->getActiveFileName(), place));
    EXPECT_EQ(checkpoint().scanForJobs().size(), 1);
    EXPECT_TRUE(checkpoint().fireJob(checkpoint().claimJob(jobId), {.connectionIds = {yes.getId()}}, parts.queue));
    EXPECT_EQ(fateOf(jobId), "Yes");
}

// A job that was sent on but not yet copied depends on its connection. If that is removed, or now
// starts at another checkpoint, processCopiedJobs has to give the job back for a new decision.
TEST_F(Points, JobsWhoseConnectionWasRemovedWaitAgain)
{
    const QString first = addJob(u"a.pdf"_s);
    const QString second = addJob(u"b.pdf"_s);
    const QString third = addJob(u"c.pdf"_s);
    for (const auto &[jobId, way] : {std::pair(first, no), std::pair(second, yes), std::pair(third, no)})
        ASSERT_TRUE(checkpoint().fireJob(checkpoint().claimJob(jobId), {.connectionIds = {way.getId()}}, parts.queue));
    EXPECT_TRUE(checkpoint().scanForJobs().isEmpty());

    maker.flow().removeFlowObject(no.getId());
    checkpoint().processCopiedJobs();
    // Only the two jobs on the removed connection come back; the one on "Yes" keeps its decision.
    EXPECT_EQ(QStringList({fateOf(first), fateOf(second), fateOf(third)}).join(u' '), "waits Yes waits");
    EXPECT_EQ(checkpoint().scanForJobs().size(), 2);

    yes.setSourceId(maker.element(u"Checkpoint"_s, u"Other"_s, root + u"/other"_s).getId());
    checkpoint().processCopiedJobs();
    EXPECT_EQ(fateOf(second), "waits") << "the connection leaves another checkpoint now";
}

TEST_F(Points, AFailedStepLeavesTheJobWaitingAsItWas)
{
    const QString jobId = addJob(u"a.pdf"_s);
    // Asks for as much as possible: metadata and two ways out. A step that is given up halfway
    // could leave a dataset, a second ticket or a changed file, and the checks below look for each
    // of these.
    const CheckpointDecision decision{.metadata = {{.label = u"Note"_s}}, .connectionIds = {yes.getId(), no.getId()}};
    EXPECT_FALSE(checkpoint().replaceJob(checkpoint().claimJob(jobId), root + u"/missing.pdf"_s, decision, parts.queue));

    const QList<IJT> jobs = checkpoint().scanForJobs();
    ASSERT_EQ(jobs.size(), 1);
    EXPECT_EQ(contentOf(jobs.first().getActiveFileName()), "old");
    EXPECT_EQ(FileManager::instance().getJobIds(), QStringList{jobId});
    EXPECT_TRUE(QDir(parts.settings.values()->datasets).isEmpty());
}

TEST_F(Points, AJobDoesNotGoOnWithoutWhatTheUserHasFilledIn)
{
    const QString jobId = addJob(u"a.pdf"_s);
    const CheckpointDecision decision{.metadata = {{.label = u"Copies"_s}}, .connectionIds = {yes.getId()}};
    // The folder is placed below a path that the next line makes a file, so it can't be created
    // and the metadata can't be stored.
    MetadataManager::instance().setDatasetsFolder(root + u"/new/not a folder"_s);
    writeFile(root + u"/new"_s);
    EXPECT_FALSE(checkpoint().fireJob(checkpoint().claimJob(jobId), decision, parts.queue));
    EXPECT_EQ(fateOf(jobId), "waits");

    MetadataManager::instance().setDatasetsFolder(parts.settings.values()->datasets);
    // The same decision succeeds once the datasets can be written, so the failure has used up
    // nothing of the job.
    EXPECT_TRUE(checkpoint().fireJob(checkpoint().claimJob(jobId), decision, parts.queue));
}

// Setting a lock claims the job for a moment. A plain claim may fail then, but a user's decision
// has to get through each time.
TEST_F(Points, AnotherUsersLockRefusesNoDecision)
{
    const QString jobId = addJob(u"a.pdf"_s);
    JobLocks locks;
    // Declared after the locks, so at the end it is stopped and joined before they are destroyed.
    const std::jthread other([&](const std::stop_token &stop) {
        while (!stop.stop_requested())
            (void)locks.setLock(checkpoint(), jobId, u"ben"_s);
    });
    // Proves that the two threads really get in each other's way; otherwise the twenty claims
    // below would show nothing.
    ASSERT_TRUE(waitFor([&] { return !checkpoint().claimJob(jobId); }));
    for (int i = 0; i < 20; ++i)
        EXPECT_TRUE(bool(locks.claimJob(checkpoint(), jobId, {})));
}

TEST_F(Points, AReplacementKeepsTheNameOfTheJob)
{
    // The job keeps its name and takes the suffix of the replacement. Only the last suffix of a
    // file goes: "a.b.tif" becomes "a.b.pdf". A folder's name has no suffix, so "Ad 1.2" stays
    // whole and becomes "Ad 1.2.pdf", and the dot at the start of ".new" begins none either.
    const struct
    {
        const char *job;
        bool isFolder;
        const char *replacement;
        const char *result;
    } cases[] = {
        {"a.b.tif", false, "x.pdf", "a.b.pdf"}, {"a.tif", false, "folder", "a"},         {"a.pdf", false, "x.pdf", "a.pdf"},
        {"Ad 1.2", true, "folder", "Ad 1.2"},   {"Ad 1.2", true, "x.pdf", "Ad 1.2.pdf"}, {".new", false, "folder", ".new"},
        {".new", false, "x.pdf", ".new.pdf"},
    };
    for (const auto &[job, isFolder, replacement, result] : cases) {
        const QString jobId = addJob(QString::fromLatin1(job));
        const QString path = checkpoint().waitingJob(jobId)->getActiveFileName();
        // addJob makes only files, so for a folder the file is swapped for a folder of the same
        // name.
        if (isFolder) {
            ASSERT_TRUE(QFile::remove(path) && QDir().mkdir(path));
        }
        const QString upload = root + u'/' + QString::fromLatin1(replacement);
        // The same upload names are used in several rows. mkdir fails if the folder is still
        // there, so each replacement must have taken its upload away.
        if (qstrcmp(replacement, "folder") == 0)
            ASSERT_TRUE(QDir().mkdir(upload));
        else
            writeFile(upload);
        ASSERT_TRUE(checkpoint().replaceJob(checkpoint().claimJob(jobId), upload, {.connectionIds = {yes.getId()}}, parts.queue));
        const IJT ticket = FileManager::instance().getFileIJTByPrefix(jobId).value();
        EXPECT_EQ(JobName::fileNameWithoutPrefix(QFileInfo(ticket.getActiveFileName()).fileName()), result) << job;
    }
}

// By the rule of names, "page.001" and "page.002" would both become "page.pdf". In a folder that
// strips the unique prefix the second would then overwrite the first, so two files must be there
// at the end.
TEST_F(Points, ReplacedPagesDoNotReplaceEachOther)
{
    FlowObject out = maker.flow().getFlowObject(yes.destinationId());
    setFields(out, {{"StripUnikName", "Yes"}});
    for (const QString &page : {u"page.001"_s, u"page.002"_s}) {
        const QString jobId = addJob(page);
        writeFile(root + u"/x.pdf"_s);
        ASSERT_TRUE(checkpoint().replaceJob(checkpoint().claimJob(jobId), root + u"/x.pdf"_s, {.connectionIds = {yes.getId()}},
                                            parts.queue));
        // No flow runs here, so the test itself does the step that carries the job from the
        // checkpoint into the folder "Yes".
        JobClaim claim = FileManager::instance().claim(jobId);
        JobStep step(claim);
        step.putJob(claim.ticket().getActiveFileName(), out.getFolderPath(), {}, out);
        ASSERT_TRUE(step.commit(Logging::instance()));
    }
    EXPECT_EQ(QDir(out.getFolderPath()).entryList(QDir::Files).size(), 2);
}

TEST_F(Points, ASubmittedJobKnowsItsUserOrLeavesNothing)
{
    ClientUserDBManager users;
    ASSERT_TRUE(UserDBManager::instance().setDatabaseFiles(root) && users.openDatabase(root + u"/users.db"_s));
    QuillonGroup group = users.createGroup(u"All"_s).value();
    // The user's name and the submit point's name both contain a slash. The ticket's path must
    // show each as a single level with an underscore, so neither can lead to another folder.
    QuillonUser user = users.createUser(u"../anna"_s, group).value();
    user.email = u"anna@example.org|second@example.org"_s;
    ASSERT_TRUE(user.submit() && group.setAllSubmitPoints(true));
    const FlowObject entrance = maker.element(u"SubmitPoint"_s, u"Ads/Print"_s, root + u"/ads"_s);
    setFields(
        entrance,
        {{"AttachHierarchyInfo", "Yes"}, {"IncludeSubmitName", "Yes"}, {"IncludeUserName", "Yes"}, {"UserEmailInfo", "Yes"}});
    const SubmitPoint point = SubmitPoint::find(maker.flow(), entrance.getId(), user.userName).value();
    const Submission submission{root + u"/upload"_s, u"a.pdf"_s, u"desk"_s, {{.label = u"Copies"_s}}};

    // The upload does not exist yet. The empty answer means that no job was made, and neither a
    // ticket nor a dataset may remain.
    EXPECT_EQ(point.fireJob(submission), "");
    EXPECT_TRUE(FileManager::instance().getJobIds().isEmpty() && QDir(parts.settings.values()->datasets).isEmpty());

    writeFile(submission.path);
    // A file stands where the datasets should go, so the metadata can't be stored. The upload has
    // to survive the failure, since the same submission is sent again below.
    MetadataManager::instance().setDatasetsFolder(submission.path);
    EXPECT_EQ(point.fireJob(submission), "");
    EXPECT_TRUE(FileManager::instance().getJobIds().isEmpty() && QFile::exists(submission.path));
    MetadataManager::instance().setDatasetsFolder(parts.settings.values()->datasets);

    const IJT ticket = FileManager::instance().getFileIJTByPrefix(point.fireJob(submission)).value();
    EXPECT_EQ(ticket.getLocationPath().split(u'/', Qt::SkipEmptyParts).join(u' '), "Ads_Print .._anna");
    EXPECT_EQ(ticket.getEmailList().value(0).addresses.join(u' '), "anna@example.org");
    EXPECT_EQ(ticket.getOccurrences().value(0).origin, "desk");
}

// A ticket knows its submitter only by user name, and a name can be given again after its owner
// was removed. The full name may be shown only if the account is older than the submission.
TEST_F(Points, ApproversDontSeeTheFullNameOfSomebodyWhoGotTheSubmittersNameLater)
{
    ASSERT_TRUE(UserDBManager::instance().setDatabaseFiles(root));
    ClientUserDBManager users;
    ASSERT_TRUE(users.openDatabase(UserDBManager::instance().getDatabaseFile()));
    const auto addAnna = [&, clients = users.createGroup(u"Clients"_s)](const QString &fullName) {
        QuillonUser anna = users.createUser(u"anna"_s, *clients).value();
        anna.fullName = fullName;
        EXPECT_TRUE(anna.submit());
        return anna;
    };
    const QuillonUser first = addAnna(u"Anna Berg"_s);
    IJT ticket = FileManager::instance().getFileIJTByPrefix(addJob(u"ad"_s)).value();
    ticket.setSubmitInfo({u"ad"_s, ticketTime(), u"Ads"_s, u"anna"_s});
    EXPECT_EQ(checkpoint().getJobInfo(ticket).userFullName, u"Anna Berg"_s);
    // Without the pause, the submission and the second account could carry the same time, and
    // nothing would show which came first.
    std::this_thread::sleep_for(std::chrono::milliseconds(2)); // The times of both are told in milliseconds.
    users.removeUser(first);
    addAnna(u"Anna Holm"_s);
    // The account found is newer than the ticket, so the plain user name is shown instead of the
    // newcomer's full name.
    EXPECT_EQ(checkpoint().getJobInfo(ticket).userFullName, u"anna"_s);
}
