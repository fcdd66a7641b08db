/*
 * Checks how jobs are listed, described and assigned to their users, against real tickets,
 * databases and PDF tools. Most tests set up SubmissionParts, commit a job through a JobStep and
 * then ask a manager about it. Heavy answers come from background threads, so those tests repeat
 * the question until the answer is ready. Scripts put in front of the real tools leave marks that
 * show when, how often and on which file a tool ran. The user database is a process-wide instance,
 * so tests that open it close it at their end.
 */
#include "server/remote_service/job_info_manager.h"

#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/job_step.h"
#include "corekit/jobs/ticket_store.h"
#include "corekit/users/user_db.h"
#include "platform/mounts.h"
#include "server/remote_service/job_access.h"
#include "server/remote_service/job_db_manager.h"
#include "server/remote_service/progress_info_manager.h"
#include "server/support/flow_maker.h"
#include "server/support/scratch_volume.h"
#include "server/support/silent_share.h"
#include "server/support/submission_parts.h"
#include "support/files.h"
#include "support/refused_calls.h"
#include "support/sample_pdf.h"
#include "support/thread_shortage.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QImage>

#include <future>
#include <sys/stat.h>

using namespace ZECore;
using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

// As long as it lives, this script in "bin" runs in the place of a program.
class ReplacedTool
{
public:
    ReplacedTool(const QString &folder, const QString &name, const QByteArray &script)
    {
        writeFile(folder + u"/bin/"_s + name, "#!/bin/sh\n" + script);
        EXPECT_TRUE(QFile::setPermissions(folder + u"/bin/"_s + name, QFile::ReadOwner | QFile::ExeOwner));
        // The script's folder goes in front of the former PATH, so that other programs are still
        // found.
        qputenv("PATH", folder.toUtf8() + "/bin:" + m_path);
    }
    ~ReplacedTool() { qputenv("PATH", m_path); }

private:
    // Initialised before the constructor's body changes PATH, so it keeps the value that the
    // destructor puts back.
    const QByteArray m_path = qgetenv("PATH");
};

// By anna. Returns its id.
static QString submitJob(const QString &folder, const QByteArray &content = "content")
{
    // The submit point and the user matter: a ticket without a submit point isn't taken into the
    // list of submitted jobs when JobDBManager starts.
    writeFile(folder + u"/a.pdf"_s, content);
    JobStep step(u"1"_s, u"Jobs"_s);
    step.putNewJob(folder + u"/a.pdf"_s, folder, {}).setSubmitInfo({.submitPoint = u"Ads"_s, .userName = u"anna"_s});
    EXPECT_TRUE(step.commit(Logging::instance()));
    return step.tickets().first().getJobId();
}

TEST(JobInfoManager, AnswersAtOnceAndWorksInTheBackground)
{
    SubmissionParts server;
    const QString folder = server.settings.values()->root;
    const QString jobId = submitJob(folder, twoPagePdf);

    const JobDBManager submittedJobs;
    JobInfoManager manager(submittedJobs);
    {
        // The first question meets the shortage and must still be answered as Pending. When the
        // shortage is over, the same question has to reach Ready, so a failed start may not leave
        // the job pending for good.
        const ThreadShortage noThreads;
        EXPECT_EQ(manager.getHeavyInfo({}, jobId).status, InfoStatus::Pending);
    }
    EXPECT_TRUE(waitFor([&] { return manager.getHeavyInfo({}, jobId).status == InfoStatus::Ready; }));
    EXPECT_EQ(manager.getHeavyInfo({}, jobId).pages, 2);
    EXPECT_EQ(manager.getHeavyInfo({}, u"0000000"_s).status, InfoStatus::UnknownJob);

    const AdditionalInfoData file = manager.getAdditionalInfo({}, jobId);
    EXPECT_EQ(file.fileType, u"PDF document"_s);
    EXPECT_EQ(file.size, twoPagePdf.size());
}

// Its ticket says where it lay before.
TEST(JobInfoManager, ADeliveredJobIsFoundWhenItsFlowAndFolderHaveNewNames)
{
    SubmissionParts server;
    FlowMaker maker(u"1"_s, u"Jobs"_s);
    const FlowObject in = maker.element(u"Folder"_s, u"In"_s);
    const FlowObject out = maker.element(u"Folder"_s, u"Out"_s);
    // The file then lies in the folder as plain "a.pdf", without the job's id in its name, so the
    // id alone doesn't lead to it.
    setFields(out, {{"StripUnikName", "Yes"}});
    maker.connect(in, out);
    ASSERT_TRUE(server.submission.submitFlow(maker.flow().toXmlString(), false).done);
    // Read back from the server after the submission, because its folder path is needed as the
    // place of delivery.
    const FlowObject last = server.flows.getFlow(u"1"_s)->getFlowObject(out.getId());
    const QString file = server.settings.values()->root + u"/a.pdf"_s;
    writeFile(file, twoPagePdf);
    JobStep step(u"1"_s, u"Jobs"_s);
    step.putNewJob(file, last.getFolderPath(), {}, last).setNextAction(in.getId(), out.getId(), last.getType());
    ASSERT_TRUE(step.commit(Logging::instance()) && QFile::exists(last.getFolderPath() + u"/a.pdf"_s));

    // A clone is changed, so that the server's own flow keeps the old names until renameFlow()
    // takes over the new ones.
    const auto renamed = last.getFlow()->clone();
    renamed->setFlowName(u"Ads"_s);
    setFields(renamed->getFlowObject(out.getId()), {{"Name", "Done"}});
    ASSERT_TRUE(server.submission.renameFlow(renamed->toXmlString()).done);
    // The instance points into server, which ends with this test, so it must be reset below. An
    // ASSERT between the two could return early and leave a dangling pointer.
    IFlowManager::setInstance(&server.flows);
    const JobDBManager submittedJobs;
    EXPECT_EQ(JobInfoManager(submittedJobs).getAdditionalInfo({}, step.tickets().first().getJobId()).size, twoPagePdf.size());
    IFlowManager::setInstance(nullptr);
}

TEST(JobInfoManager, AStopWaitsForNoReader)
{
    SubmissionParts server;
    const QString folder = server.settings.values()->root;
    // $0 is the script's own path, so the mark is "bin/pdfinfo reads". exec puts sleep in the
    // place of the shell, in the same process, so a signal to that process reaches the sleep
    // directly.
    const ReplacedTool pdfinfo(folder, u"pdfinfo"_s, "touch \"$0 reads\"\nexec sleep 30\n");
    const QString jobId = submitJob(folder, twoPagePdf);
    const JobDBManager submittedJobs;
    JobInfoManager manager(submittedJobs);
    EXPECT_EQ(manager.getHeavyInfo({}, jobId).status, InfoStatus::Pending);
    // Without this wait, stop() could come before the reader runs, and the test would prove
    // nothing.
    EXPECT_TRUE(waitFor([&] { return QFile::exists(folder + u"/bin/pdfinfo reads"_s); }));
    QElapsedTimer time;
    time.start();
    manager.stop();
    // The reader sleeps for 30 seconds, so a stop that waited for it would exceed this limit of
    // 10.
    EXPECT_LT(time.elapsed(), 10'000);
}

TEST(JobInfoManager, CopiesNoJobToCountItsPages)
{
    SubmissionParts server;
    const QString folder = server.settings.values()->root;
    const QString open = folder + u"/open to others"_s;
    // readlink inherits the script's standard input, so the link names the very file that the
    // reader is given. A copy would show another path. The real pdfinfo then counts the pages from
    // the same input.
    const ReplacedTool pdfinfo(folder, u"pdfinfo"_s, "readlink /proc/self/fd/0 > \"$0 reads\"\nexec /usr/bin/pdfinfo \"$@\"\n");
    const QString jobId = submitJob(open, twoPagePdf);
    // chmod sets the mode exactly, whereas the mode of a newly made folder is cut by the umask.
    ASSERT_EQ(::chmod(open.toUtf8(), 0777), 0);
    const JobDBManager submittedJobs;
    JobInfoManager manager(submittedJobs);
    EXPECT_TRUE(waitFor([&] { return manager.getHeavyInfo({}, jobId).pages == 2; }));
    EXPECT_EQ(contentOf(folder + u"/bin/pdfinfo reads"_s), open.toUtf8() + "/_" + jobId.toUtf8() + "_a.pdf\n");
}

TEST(JobInfoManager, DrawsAPageTwiceForAllSizes)
{
    SubmissionParts server;
    const QString folder = server.settings.values()->root;
    // Each run appends one empty line before it hands over to the real tool, so the number of line
    // ends is the number of draws.
    const ReplacedTool pdftoppm(folder, u"pdftoppm"_s, "echo >> \"$0 draws\"\nexec /usr/bin/pdftoppm \"$@\"\n");
    const QString jobId = submitJob(folder, twoPagePdf);
    const JobDBManager submittedJobs;
    JobInfoManager manager(submittedJobs);
    // The smallest and the largest size come first; 200 and 500 lie between them. Four sizes may
    // cost two draws in all, so at least two of the answers must come from a page already drawn.
    for (const int size : {40, 1000, 200, 500}) {
        EXPECT_TRUE(waitFor([&] { return manager.getHeavyInfo({}, jobId, size).status == InfoStatus::Ready; }));
        const QImage thumbnail = QImage::fromData(QByteArray::fromBase64(manager.getHeavyInfo({}, jobId, size).thumbnail));
        EXPECT_EQ(std::max(thumbnail.width(), thumbnail.height()), size);
    }
    EXPECT_EQ(contentOf(folder + u"/bin/pdftoppm draws"_s), "\n\n");
}

TEST(BackgroundAnswers, AListOfManyJobsGetsComplete)
{
    TaskThreads workers(1);
    // Declared after workers and therefore destroyed before them, so the thread is stopped at the
    // end while answers still exists.
    BackgroundAnswers<int> answers(workers);
    // One pass asks for all 10,000 answers and counts those not there yet. Later passes have to
    // find the earlier answers still kept: if new ones pushed old ones out, no pass would ever
    // count 0. The answer for job 0 is 0 itself, so what counts is whether there is a value.
    const auto isComplete = [&] {
        int missing = 0;
        for (int job = 0; job < 10'000; ++job)
            missing += !answers.get({}, QString::number(job), 0, u"1"_s, [job] { return job; });
        return missing == 0;
    };
    EXPECT_TRUE(waitFor(isComplete));
    workers.stop();
}

TEST(JobDBManager, AStartGivesAUserOnlyTheJobsThatHeHasSubmitted)
{
    SubmissionParts server;
    const QString folder = server.settings.values()->root;
    JobStep step(u"1"_s, u"Jobs"_s);
    // Returns the ticket that lies in step, so that the caller can still change it before the
    // commit.
    const auto addJob = [&](const QString &name, const QString &submitPoint) -> IJT & {
        writeFile(folder + u'/' + name);
        IJT &ticket = step.putNewJob(folder + u'/' + name, folder, {});
        ticket.setSubmitInfo({.submitPoint = submitPoint, .userName = u"anna"_s});
        return ticket;
    };
    const QString submitted = addJob(u"submitted"_s, u"Ads"_s).getJobId();
    // Belongs to the family of the first job, so it counts as its product although it has a submit
    // point and a user.
    addJob(u"made from it"_s, u"Ads"_s).setFamilyID(submitted);
    addJob(u"only pushed"_s, {});
    ASSERT_TRUE(step.commit(Logging::instance()));

    JobDBManager jobs;
    ASSERT_TRUE(jobs.setDatabaseFiles(folder));
    // Three tickets were committed, but one is a product and one has no submit point, which leaves
    // one job.
    ASSERT_EQ(jobs.getJobs().size(), 1);
    EXPECT_EQ(jobs.getJobUser(submitted), u"anna"_s);
}

TEST(JobDBManager, ADamageInTheMiddleOfTheFileHidesNoJob)
{
    SubmissionParts server;
    const QString folder = server.settings.values()->root;
    submitJob(folder);

    JobDBManager jobs;
    ASSERT_TRUE(jobs.setDatabaseFiles(folder));
    // Closed first, so that the file is damaged while the manager doesn't have it open.
    jobs.closeDatabase();
    constexpr int pageSize = 4096;
    QFile file(folder + u"/jobs.db"_s);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.seek(pageSize));
    // Overwrites everything behind the first 4096 bytes with zeros and keeps the size: a file of
    // 20,480 bytes gets 16,384 of them. The start of the file stays intact, so a look at its
    // header wouldn't reveal the damage.
    file.write(QByteArray(file.size() - pageSize, 0));
    // Closing writes out what QFile has buffered, which must be done before the manager opens the
    // file again.
    file.close();
    ASSERT_TRUE(jobs.setDatabaseFiles(folder));
    // The job is found again although its record was overwritten, and the damaged file is kept
    // under another name.
    EXPECT_EQ(jobs.getUserJobs({u"anna"_s}).size(), 1);
    EXPECT_TRUE(QFile::exists(folder + u"/jobs.db.bad"_s));
}

TEST(JobDBManager, JobsBelongToAUserAndNotToHisName)
{
    SubmissionParts server;
    const QString folder = server.settings.values()->root;
    ASSERT_TRUE(UserDBManager::instance().setDatabaseFiles(folder));
    ClientUserDBManager users;
    ASSERT_TRUE(users.openDatabase(UserDBManager::instance().getDatabaseFile()));
    const auto clients = users.createGroup(u"Clients"_s);
    auto anna = users.createUser(u"anna"_s, *clients);
    const QString jobId = submitJob(folder);
    JobDBManager jobs;
    ASSERT_TRUE(jobs.setDatabaseFiles(folder));

    // A copy taken before the renaming. It stands for the same user but still carries the old
    // name, as in a second program that hasn't heard of the change.
    QuillonUser inAnotherDesigner = *anna;
    anna->userName = u"anna.berg"_s;
    // The freed name goes to a new user at once, so a comparison by name would give him the job.
    ASSERT_TRUE(anna->submit() && users.createUser(u"anna"_s, *clients));
    ASSERT_TRUE(jobs.setDatabaseFiles(folder)) << "as at the next start";
    EXPECT_TRUE(maySeeJob(jobs, u"anna.berg"_s, jobId));
    EXPECT_FALSE(maySeeJob(jobs, u"anna"_s, jobId));

    // Saving the outdated copy renames the same user once more, and the job follows him again.
    inAnotherDesigner.userName = u"anna.holm"_s;
    ASSERT_TRUE(inAnotherDesigner.submit() && jobs.setDatabaseFiles(folder));
    EXPECT_TRUE(maySeeJob(jobs, u"anna.holm"_s, jobId));

    // This time the owner is deleted before somebody else gets his name. The newcomer must not
    // inherit the job, which stays with the former user.
    users.removeUser(inAnotherDesigner);
    ASSERT_TRUE(users.createUser(u"anna.holm"_s, *clients) && jobs.setDatabaseFiles(folder));
    EXPECT_FALSE(maySeeJob(jobs, u"anna.holm"_s, jobId));
    EXPECT_EQ(jobs.getJobUser(jobId), u"anna.holm (former)"_s);

    jobs.closeDatabase();
    // Without jobs.db the ticket is what remains, and it holds the name at the time of submitting.
    // A present user is called "anna" as well, yet the job isn't given to her.
    ASSERT_TRUE(QFile::remove(folder + u"/jobs.db"_s) && jobs.setDatabaseFiles(folder));
    EXPECT_EQ(jobs.getJobUser(jobId), u"anna (former)"_s) << "from the ticket";
    UserDBManager::instance().closeDatabase();
}

TEST(ProgressInfoManager, AJobStaysItsUsersWhileItsTicketCantBeRead)
{
    SubmissionParts server;
    const QString folder = server.settings.values()->root;
    ASSERT_TRUE(UserDBManager::instance().setDatabaseFiles(folder));
    ClientUserDBManager users;
    ASSERT_TRUE(users.openDatabase(UserDBManager::instance().getDatabaseFile()));
    ASSERT_TRUE(users.createUser(u"anna"_s, *users.createGroup(u"Clients"_s)));
    const QString jobId = submitJob(folder);
    JobDBManager jobs;
    ASSERT_TRUE(jobs.setDatabaseFiles(folder));
    TicketStore::instance().finish(jobId);

    ProgressInfoManager progress(jobs);
    constexpr int hours = 24;
    // The refusal is set in a thread of its own, so the later questions aren't affected. EMFILE
    // means too many open files, a passing state: the job may be left out of this answer but must
    // not be dropped for good.
    std::thread([&] {
        refuseCalls({{SYS_openat, EMFILE}});
        EXPECT_TRUE(progress.getProgress(u"anna"_s, hours).isEmpty());
    }).join();
    EXPECT_EQ(progress.getProgress(u"anna"_s, hours).size(), 1);
    // A ticket that is gone, unlike one that can't be opened for the moment, takes its job off
    // both lists.
    TicketStore::instance().remove(jobId);
    EXPECT_TRUE(progress.getProgress(u"anna"_s, hours).isEmpty());
    EXPECT_TRUE(jobs.getJobs().isEmpty());
    UserDBManager::instance().closeDatabase();
}

TEST(JobLists, AreAnsweredWhileAShareHangs)
{
    if (!enterMountNamespace())
        GTEST_SKIP() << "Only root may mount";
    SubmissionParts server;
    const QString folder = server.settings.values()->root;
    ASSERT_TRUE(UserDBManager::instance().setDatabaseFiles(folder));
    ClientUserDBManager users;
    ASSERT_TRUE(users.openDatabase(UserDBManager::instance().getDatabaseFile()));
    ASSERT_TRUE(users.createUser(u"anna"_s, *users.createGroup(u"Clients"_s)));
    // The job lies below "share", which is going to hang, while the databases stay in the folder
    // above it.
    const QString jobId = submitJob(folder + u"/share"_s);
    JobDBManager jobs;
    ASSERT_TRUE(jobs.setDatabaseFiles(folder));
    TicketStore::instance().finish(jobId);

    constexpr int hours = 24;
    ProgressInfoManager progress(jobs);
    JobInfoManager manager(jobs);
    // Asked before the share hangs, to show that the job is listed under normal conditions.
    EXPECT_EQ(progress.getProgress(u"anna"_s, hours).size(), 1);
    // Optional, so that the share can be ended before the answers are fetched.
    std::optional<SilentShare> share(folder + u"/share"_s);
    if (!share->isMounted() || platform::mountOf(folder + u"/share"_s, platform::MountsAsOf::Now).isLocal)
        GTEST_SKIP() << "This machine can't do it, or an earlier test of this process has opened the list of mounts";
    // Runs the list in a new thread and sets the patience there, in the thread that does the
    // asking.
    const auto ask = [](std::function<qsizetype()> list) {
        return std::async(std::launch::async, [list] {
            FileHandler::setPatience(100ms);
            return list();
        });
    };
    auto submitted = ask([&] { return progress.getProgress(u"anna"_s, hours).size(); });
    auto described = ask([&] { return manager.getUserJobs(u"anna"_s, hours, JobSelection::Submitted, {}).size(); });
    // Waits for the state and not for the value, so a hanging list is reported here after 10
    // seconds.
    EXPECT_EQ(submitted.wait_for(10s), std::future_status::ready);
    EXPECT_EQ(described.wait_for(10s), std::future_status::ready);
    // Must come before get(): a list that still hangs can finish now, whereas get() would wait for
    // it without limit.
    share.reset();
    EXPECT_EQ(submitted.get(), 1);
    EXPECT_EQ(described.get(), 1);
    UserDBManager::instance().closeDatabase();
}
