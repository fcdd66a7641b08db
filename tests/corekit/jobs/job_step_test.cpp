/*
 * Checks that the files of a job and its ticket change together or not at all, with real files in
 * a temporary folder. The usual path is enter() for a job, a JobClaim on it, a JobStep built on
 * the claim, calls that place or remove files, and commit(). Breakdowns are staged in three ways:
 * a ticket is written with an OpenStep and restart() has to finish it, system calls are refused in
 * a separate thread, or stat(), statx() and fsync() are replaced by functions that obey
 * thread-local settings. Tickets, leftovers and deliveries are recorded for the whole process.
 */
#include "corekit/base/lease.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/job_name.h"
#include "corekit/files/leftovers.h"
#include "corekit/files/path_text.h"
#include "corekit/files/tree_copy.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/jobs/delivered_job.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/job_step.h"
#include "corekit/jobs/step_work.h"
#include "corekit/jobs/ticket_store.h"
#include "corekit/problems/element_problems.h"
#include "corekit/tickets/count_manager.h"
#include "platform/files.h"
#include "support/disk_shortage.h"
#include "support/files.h"
#include "support/handle_shortage.h"
#include "support/refused_calls.h"
#include "support/wait.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/fs.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QTemporaryDir>

#include <atomic>
#include <chrono>
#include <functional>
#include <string_view>
#include <thread>
#include <unistd.h>
#include <utility>

using namespace Qt::StringLiterals;
using namespace std::string_literals;

using namespace ZECore;

namespace {

// Does something when the step tells that it has replaced a file.
class LogThatActs : public ILogInterface
{
public:
    explicit LogThatActs(std::function<void()> act) : m_act(std::move(act)) {}
    QString moduleName() const override { return {}; }
    LogMessage lastRecord() const override { return {}; }
    void attach(std::shared_ptr<ILogInterface>) override {}

protected:
    void write(const LogMessage &record, LogWeight) override
    {
        // The hook hangs on the wording of the log message. It runs in the middle of the step,
        // when one file has been replaced and the rest may still have to be done, and once for
        // each such message.
        if (record.text.startsWith(u"Replaced"))
            m_act();
    }

private:
    const std::function<void()> m_act;
};

// What a share of this thread can't do. Names are the ends of paths.
struct Faults
{
    // These are views, so the text must outlive the setting; the tests use literals. An empty view
    // switches the refusal off and has to be checked for, because each path ends with the empty
    // text.
    std::string_view unmeasured;  // its size and time are not told
    std::string_view unknownOnce; // nor is its identity, when it is first asked for
    bool keepsNoFolder = false;   // folders can't be flushed
    bool keepsNoFile = false;     // nor files
};
// Being local to the thread, a setting acts only on calls made by the thread that set it. So the
// commit has to run on that same thread, and background work keeps the normal functions. Tests
// reset it by hand.
thread_local Faults faults;

// What somebody does just when this thread measures a file whose path ends so.
struct Interference
{
    std::string_view file;
    std::function<void()> act;
};
// Works once. stat() empties it before it calls the action, so files measured by the action itself
// don't set it off again.
thread_local Interference interference;

class JobSteps : public testing::Test
{
protected:
    JobSteps()
    {
        // The folders come first, since the records of deliveries and counts are opened inside
        // "settings" and the tickets in a folder of their own.
        for (const char *name : {"in", "out", "tickets", "settings"})
            QDir(m_root.path()).mkpath(QLatin1String(name));
        DeliveredJob::openRecord(path("settings/delivered.db"));
        EXPECT_TRUE(CountManager::instance().setFileName(path("settings/CountSettings.xml")));
        restart();
    }
    ~JobSteps() override
    {
        FileManager::finalize();
        ElementProblems::instance().resetFlow({}); // Some tests damage tickets.
    }

    // Opens the store again on the same folder, as a new start of the server does; steps that were
    // decided but not finished are carried out here. A failed ASSERT_TRUE leaves this method only,
    // and the test goes on.
    void restart() { ASSERT_TRUE(FileManager::instance().open(path("tickets"))); }
    QString path(const QString &name) const { return m_root.filePath(name); }

    // Hidden files are included, so that staged copies and "._" companions are counted, too.
    // Folders are not listed.
    QStringList list(const QString &folder) const { return QDir(path(folder)).entryList(QDir::Files | QDir::Hidden, QDir::Name); }

    // As its folder does.
    static Newcomer identify(const QString &file)
    {
        const FileManager &jobs = FileManager::instance();
        // The ticket is looked up by the prefix in the file name, not by the path, so a file that
        // lies in another folder than its ticket says still finds its ticket.
        return jobs.identify(file, jobs.getFileIJTByPrefix(JobName::getPrefix(fileNameOf(file))));
    }

    static FlowObject lastFolder(Flow &flow)
    {
        // With StripUnikName the prefix with the job's number is taken off at delivery, so the
        // result is called "a.pdf" again. That is what makes two jobs compete for one name in
        // these tests; the DuplicateLogic field decides how that ends.
        const FlowObject folder = flow.createFlowObject(FlowStaticInfoManager::instance().getStaticObject(u"Folder"_s));
        folder.getField(u"StripUnikName"_s).setValue(u"Yes"_s);
        return folder;
    }

    IJT enter(const QString &name, const QByteArray &content)
    {
        writeFile(path(name), content);
        return enter(name);
    }

    // Makes a job of a file or folder that is there.
    IJT enter(const QString &name)
    {
        JobStep step(u"1"_s, u"Jobs"_s);
        // The file is moved, not copied: "a.pdf" becomes "_", the job's id and "_a.pdf" in the
        // folder "in". The old name is free afterwards, so a test can enter the same name several
        // times.
        step.putNewJob(path(name), path("in"));
        EXPECT_TRUE(step.commit(Logging::instance()));
        return step.tickets().first();
    }

    // As to a share: an empty file of ours takes the name, and then the line breaks.
    void copyOverBreakingLine(const IJT &job) const
    {
        std::thread([&] {
            // EINVAL for renameat2() makes the step do without a rename that spares existing
            // files, so it reserves the name with an empty file. The rename onto that and the
            // removal of it then fail with EIO. What remains is the empty file, the staged copy
            // and the untouched source. The refusals are confined to this thread.
            refuseCalls({{SYS_renameat2, EINVAL}, {SYS_renameat, EIO}, {SYS_unlinkat, EIO}});
            JobClaim claim = FileManager::instance().claim(job.getJobId());
            JobStep step(claim);
            step.putJob(job.getActiveFileName(), path("out"), {}, {}, JobStep::Take::Copy);
            EXPECT_FALSE(step.commit(Logging::instance()));
        }).join();
    }

    // Brings the file, or the folder with it, into a last folder as a job that came under this name.
    void deliverBrown(const QString &file, const QString &originalName = {}, ILogInterface &log = Logging::instance())
    {
        // The content is the relative path itself, so a test can tell which delivery a file came
        // from. "new/Brown" makes the job a file, "new/Brown/a" makes it a folder; in both cases
        // "new/Brown" is what enters.
        writeFile(path(file), file.toUtf8());
        JobStep entry(u"1"_s, u"Jobs"_s);
        entry.putNewJob(path("new/Brown"), path("in"), {}).setOriginalName(originalName);
        ASSERT_TRUE(entry.commit(Logging::instance()));
        JobClaim claim = FileManager::instance().claim(entry.tickets().first().getJobId());
        JobStep step(claim);
        const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
        step.putJob(claim.ticket().getActiveFileName(), path("end"), {}, lastFolder(*flow));
        ASSERT_TRUE(step.commit(log));
    }

    QTemporaryDir m_root;
};

} // namespace

// These take the place of the functions of the system's library.
int stat(const char *path, struct stat *status) noexcept
{
    if (interference.act && std::string_view(path).ends_with(interference.file))
        std::exchange(interference, {}).act();
    // Passes on through fstatat(), which with flags 0 follows links as stat() does, and which does
    // not lead back into this function.
    if (faults.unmeasured.empty() || !std::string_view(path).ends_with(faults.unmeasured))
        return ::fstatat(AT_FDCWD, path, status, 0);
    errno = EIO;
    return -1;
}

int statx(int folder, const char *path, int flags, unsigned mask, struct statx *status) noexcept
{
    // A request that includes the birth time counts as one for the identity. The first such
    // request for the chosen path fails and clears the settings, so the next one gets a true
    // answer.
    if (faults.unknownOnce.empty() || !std::string_view(path).ends_with(faults.unknownOnce) || !(mask & STATX_BTIME))
        return int(::syscall(SYS_statx, folder, path, flags, mask, status));
    faults = {};
    errno = EIO;
    return -1;
}

int fsync(int file)
{
    struct stat status;
    // The open file is examined first, because folders and files are refused separately. If that
    // fails, the real call is made, and it sets the error for a bad descriptor itself.
    if (::fstat(file, &status) != 0 || !(S_ISDIR(status.st_mode) ? faults.keepsNoFolder : faults.keepsNoFile))
        return int(::syscall(SYS_fsync, file));
    errno = EIO;
    return -1;
}

TEST_F(JobSteps, AFileEntersUnderItsPrefixAndMovesOnWithItsTicket)
{
    const IJT entered = enter("in/a.pdf", "a");
    EXPECT_EQ(list("in"), QStringList{u'_' + entered.getJobId() + "_a.pdf"});

    JobClaim claim = FileManager::instance().claim(entered.getJobId());
    ASSERT_TRUE(claim);
    // A claim is exclusive, also within one process: the second one is empty while the first is
    // held.
    EXPECT_FALSE(FileManager::instance().claim(entered.getJobId()));
    JobStep move(claim);
    move.putJob(entered.getActiveFileName(), path("out")).setPrivateData("shop", "7");
    ASSERT_TRUE(move.commit(Logging::instance()));
    claim.release();

    EXPECT_TRUE(list("in").isEmpty());
    // Reading the tickets again proves that the new place and the private data have reached the
    // disk and are not merely remembered.
    restart();
    const auto found = FileManager::instance().getFileIJTByPrefix(entered.getJobId());
    ASSERT_TRUE(found);
    EXPECT_EQ(contentOf(found->getActiveFileName()), "a");
    EXPECT_EQ(QFileInfo(found->getActiveFileName()).path(), path("out"));
    EXPECT_EQ(found->getPrivateData("shop"), "7");
}

TEST_F(JobSteps, AStepThatFailsChangesNothing)
{
    const IJT job = enter("in/a.pdf", "a");
    for (const QString &missing : {path("nowhere"), QString()}) { // an element without a folder has none at all
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.keepJob().setPrivateData("half", "done");
        // This copy could be made, the next one can't. So the step has something to take back: the
        // first copy, the tickets of both new jobs and the change to the ticket of the kept job.
        step.putNewJob(job.getActiveFileName(), path("in"), "copy.pdf", {}, JobStep::Take::Copy);
        step.putNewJob(job.getActiveFileName(), missing, "copy.pdf", {}, JobStep::Take::Copy);
        EXPECT_FALSE(step.commit(Logging::instance()));
        EXPECT_EQ(step.failure(), JobStep::Failure::FolderUnreachable);
    }
    EXPECT_EQ(list("in").size(), 1);
    std::thread([&] {
        // The number after the call is the position of the argument that has to match, counted
        // from 0: here the request of ioctl(). Other requests pass.
        refuseCall(SYS_ioctl, 1, int(FICLONE), EOPNOTSUPP); // Copies that share their blocks take no space.
        const DiskShortage shortage;
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putJob(job.getActiveFileName(), path("out"), {}, {}, JobStep::Take::Copy);
        EXPECT_FALSE(step.commit(Logging::instance()));
        EXPECT_EQ(step.failure(), JobStep::Failure::NoSpace);
    }).join();

    ASSERT_TRUE(QDir().rename(path("tickets"), path("lost")));
    {
        // The store remembers the job, so it can be claimed though its folder is away. The
        // decision must be written before a copy gets its final name; as it can't be, "out" has to
        // stay empty.
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putJob(job.getActiveFileName(), path("out"), {}, {}, JobStep::Take::Copy);
        EXPECT_FALSE(step.commit(Logging::instance())) << "its decision can't be written";
    }
    EXPECT_TRUE(list("out").isEmpty());
    ASSERT_TRUE(QDir().rename(path("lost"), path("tickets")));

    restart();
    EXPECT_EQ(FileManager::instance().getJobIds(), QStringList{job.getJobId()});
    EXPECT_TRUE(FileManager::instance().getFileIJTByPrefix(job.getJobId())->getPrivateData("half").isEmpty());
}

// Both servers count their jobs from 1. One would deliver what the other is just copying, and remove its own file.
TEST_F(JobSteps, AnotherServerMayCopyAJobOfTheSameNumberThere)
{
    const IJT job = enter("in/a.pdf", "ours");
    // A hidden name built from the same job number. Our copy must go under another name instead of
    // writing into this file or taking it for its own.
    const QString theirs = path("out/." + job.getJobId() + ".part");
    writeFile(theirs, "theirs");
    JobClaim claim = FileManager::instance().claim(job.getJobId());
    JobStep step(claim);
    step.putJob(job.getActiveFileName(), path("out"), {}, {}, JobStep::Take::Copy);
    ASSERT_TRUE(step.commit(Logging::instance()));
    EXPECT_EQ(contentOf(claim.ticket().getActiveFileName()), "ours");
    EXPECT_EQ(contentOf(theirs), "theirs");
}

TEST_F(JobSteps, SeveralJobsGoOnTogetherOrStayAsTheyWere)
{
    const IJT corrected = enter("in/a.pdf", "a");
    const IJT delivered = enter("in/b.pdf", "b");
    const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
    const FlowObject last = lastFolder(*flow);
    last.getField(u"DuplicateLogic"_s).setValue(u"Fail"_s);
    writeFile(path("end/b.pdf"), "taken");
    // In the first round "end/b.pdf" is taken and the rule is "Fail", so the correction of the
    // other job must be undone as well: "a.pdf" still holds "a", and both jobs stay in "in". The
    // name is freed at the end of that round, and the second goes through for both.
    for (const bool isFree : {false, true}) {
        writeFile(path("result"), "better");
        JobClaim one = FileManager::instance().claim(corrected.getJobId());
        JobClaim other = FileManager::instance().claim(delivered.getJobId());
        JobStep step(one);
        step.putJob(path("result"), path("in"), "a.pdf").setPrivateData("shop", "7");
        // From here the calls concern the added job, so the following putJob() moves b.pdf, while
        // the one above belonged to the first job.
        step.addJob(other, other.ticket());
        step.putJob(delivered.getActiveFileName(), path("end"), {}, last);
        EXPECT_EQ(step.commit(Logging::instance()), isFree);
        EXPECT_EQ(contentOf(corrected.getActiveFileName()), isFree ? "better" : "a");
        EXPECT_EQ(FileManager::instance().getFileIJTByPrefix(corrected.getJobId())->getPrivateData("shop"), isFree ? "7" : "");
        EXPECT_EQ(list("in").size(), isFree ? 1 : 2);
        EXPECT_EQ(contentOf(path("end/b.pdf")), isFree ? "b" : "taken");
        QFile::remove(path("end/b.pdf"));
    }
}

// After a power cut it could be back in the folder before, and the step would not remove it there.
TEST_F(JobSteps, AJobThatEndsWithAnotherHasItsNameOnDiskBefore)
{
    JobClaim ending = FileManager::instance().claim(enter("in/a.pdf", "a").getJobId());
    JobClaim staying = FileManager::instance().claim(enter("in/b.pdf", "b").getJobId());
    JobStep step(ending);
    step.addJob(staying, staying.ticket());
    // This keeps the added job. The first one has been placed nowhere and is not kept, so it ends
    // with the step and its file would be removed.
    step.keepJob();
    // Folders can't be flushed now, so it is not certain that the name of the remaining job is on
    // disk. The step must fail before it removes anything.
    faults.keepsNoFolder = true;
    EXPECT_FALSE(step.commit(Logging::instance()));
    faults = {};
    EXPECT_EQ(step.failure(), JobStep::Failure::FolderUnreachable);
}

// Somebody may have put back what it had removed.
TEST_F(JobSteps, AChangeToAFinishedTicketRepeatsNoStep)
{
    const QString jobId = enter("in/a.pdf", "a").getJobId();
    writeFile(path("orders.csv"));
    // A second hard link brings back the very same file later, with its identity, size and time.
    // If a start repeated the removal from the finished ticket, nothing about the file would stop
    // it.
    ASSERT_EQ(::link(QFile::encodeName(path("orders.csv")), QFile::encodeName(path("backup"))), 0);
    JobClaim claim = FileManager::instance().claim(jobId);
    JobStep last(claim);
    last.removeWithStep(path("orders.csv"));
    ASSERT_TRUE(last.commit(Logging::instance()));
    claim.release();
    claim = FileManager::instance().claim(jobId);
    // Writes the finished ticket once more. This must not turn the removal that was carried out
    // into one that is still open.
    EXPECT_TRUE(claim.save(claim.ticket()));
    ASSERT_TRUE(QFile::rename(path("backup"), path("orders.csv")));
    restart();
    EXPECT_TRUE(QFile::exists(path("orders.csv")));
}

// What a killed server leaves behind: a step may be decided and not carried out, half carried out, or done.
TEST_F(JobSteps, ADecidedStepIsFinishedAtTheNextStart)
{
    struct Case
    {
        const char *name;
        bool jobHasMoved;
        bool copyHasMoved;
        // By an empty file, as on a share.
        bool nameIsHeld = false;
    };
    for (const Case &c :
         {Case{"decided", false, false}, Case{"held", false, false, true}, Case{"half", true, false}, Case{"done", true, true}}) {
        SCOPED_TRACE(c.name);
        const IJT job = enter("in/a.pdf", "a");
        const IJT copy = job.createRelated();
        const QString from = job.getActiveFileName();
        const QString part = path("out/." + copy.getJobId() + ".part");
        const QString to = path("out/" + QFileInfo(from).fileName());
        const QString copyTo = path("out/_" + copy.getJobId() + "_b.pdf");
        writeFile(path("out/." + copy.getJobId() + ".part"), "b");

        // The copy's ticket is saved before the decision. The decision itself is the ticket of the
        // first job, written with the open step that holds both renames.
        IJT further = copy;
        further.setActiveFileName(copyTo);
        JobClaim copyClaim = FileManager::instance().claim(copy.getJobId());
        ASSERT_TRUE(copyClaim.save(further));
        copyClaim.release();
        IJT decided = job;
        decided.setActiveFileName(to);
        OpenStep step;
        step.puts << OpenStep::Put{from, to, {}} << OpenStep::Put{part, copyTo, {}};
        decided.setOpenStep(step);
        ASSERT_TRUE(TicketStore::instance().write(decided, TicketStore::Flush::No));
        // Carries out as much of the step as the case says had been done before the kill. In the
        // case "held" nothing has moved, but an empty file has the target name and must give way.
        ASSERT_TRUE(!c.jobHasMoved || QFile::rename(from, to));
        ASSERT_TRUE(!c.copyHasMoved || QFile::rename(part, copyTo));
        if (c.nameIsHeld)
            writeFile(path("out/" + QFileInfo(to).fileName()), {});

        restart();
        EXPECT_EQ(contentOf(to), "a");
        EXPECT_EQ(contentOf(copyTo), "b");
        EXPECT_TRUE(list("in").isEmpty());
        // The results are taken away and the server starts once more. The step is done by now, so
        // the absence of its files must not cost the tickets.
        for (const QString &file : list("out"))
            QFile::remove(path("out/" + file));
        restart();
        for (const QString &jobId : {job.getJobId(), copy.getJobId()})
            EXPECT_TRUE(FileManager::instance().claim(jobId).ticket().getJobId() == jobId) << "an application may bring it back";
    }
}

TEST_F(JobSteps, AStartFinishesWhatFollowsARename)
{
    for (const bool isDelivered : {false, true}) {
        SCOPED_TRACE(isDelivered);
        IJT job = enter("in/a.pdf", "a");
        const QString source = job.getActiveFileName();
        const QString to = path("out/" + QFileInfo(source).fileName());
        OpenStep step;
        // The source of this rename does not exist: the copy already has its name when the server
        // starts. What is left is either to remove the original that is listed in drops or, for a
        // delivered job, to finish its ticket so that it is no longer among the active ones.
        step.puts << OpenStep::Put{path("out/.copy.part"), to, {}};
        if (isDelivered)
            ASSERT_TRUE(QFile::rename(source, to));
        else
            step.drops << source;
        writeFile(to, "a");
        job.setActiveFileName(to);
        job.setOpenStep(step);
        job.setLeftFlow(isDelivered);
        ASSERT_TRUE(TicketStore::instance().write(job, TicketStore::Flush::No));

        restart();
        EXPECT_TRUE(list("in").isEmpty());
        EXPECT_EQ(FileManager::instance().getJobIds().contains(job.getJobId()), !isDelivered);
    }
}

// The copy on a share was decided, the server killed, and the share comes later than the server.
TEST_F(JobSteps, AJobIsNotRemovedBeforeItsCopyCanBeSeen)
{
    const IJT job = enter("in/a.pdf", "a");
    const QString from = job.getActiveFileName();
    const QString to = path("out/" + QFileInfo(from).fileName());
    writeFile(path("out/.copy.part"), "a");
    IJT decided = job;
    decided.setActiveFileName(to);
    OpenStep step;
    step.puts << OpenStep::Put{path("out/.copy.part"), to, {}};
    step.drops << from;
    decided.setOpenStep(step);
    ASSERT_TRUE(TicketStore::instance().write(decided, TicketStore::Flush::No));

    // The target folder is away at the start, so neither the staged copy nor the result can be
    // seen. The original is the one copy within reach and must stay, although drops names it. It
    // counts as busy, or the folder would begin the job again.
    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    restart();
    EXPECT_EQ(contentOf(from), "a");
    EXPECT_EQ(identify(from), Newcomer::Busy);
    ASSERT_TRUE(QDir().rename(path("away"), path("out")));
    EXPECT_TRUE(waitFor([&] { return list("in").isEmpty(); }));
    EXPECT_EQ(contentOf(to), "a");
}

TEST_F(JobSteps, AJobDoesNotWaitForALaterStepOfItsMaker)
{
    const IJT maker = enter("in/a.pdf", "a");
    JobClaim claim = FileManager::instance().claim(maker.getJobId());
    JobStep step(claim);
    step.keepJob();
    const QString made = step.putNewJob(maker.getActiveFileName(), path("in"), {}, {}, JobStep::Take::Copy).getJobId();
    ASSERT_TRUE(step.commit(Logging::instance()));
    IJT decided = claim.ticket();
    // Gives the maker a step into a folder that does not exist, so it can't be finished at the
    // start. The maker stays claimed for that reason; the job it made in an earlier step must be
    // free.
    decided.setOpenStep({.puts = {{StepWork::stagedPath(path("away"), maker.getJobId()), path("away/a.pdf"), {}}}});
    ASSERT_TRUE(claim.save(decided));
    claim.release();
    restart();
    EXPECT_TRUE(FileManager::instance().isClaimed(maker.getJobId()));
    EXPECT_FALSE(FileManager::instance().isClaimed(made));
}

// An order marks a job that waits, and goes on to a share with another one. The mark counts when the order has arrived there, and
// until then nobody else may work on that job.
TEST_F(JobSteps, AStartWritesTheTicketsOfOtherJobsWithTheStep)
{
    const IJT waiting = enter("in/a.pdf", "a");
    IJT marked = waiting;
    // These tickets are carried as text inside the XML of another ticket. The line break, the
    // quotes, the ampersand and the angle brackets show whether they come out as they went in.
    marked.setPrivateData("order", "<7>\n& \"8\"");
    const IJT moving = enter("in/c.pdf", "c");
    IJT moved = moving;
    moved.setActiveFileName(path("out/" + fileNameOf(moving.getActiveFileName())));
    const IJT order = enter("in/order", "b");
    const QString staged = StepWork::stagedPath(path("out"), order.getJobId());
    writeFile(staged, "b");
    IJT decided = order;
    decided.setActiveFileName(path("out/" + fileNameOf(order.getActiveFileName())));
    // The order decides for three jobs at once: its own copy, the move of a second job, and the
    // new tickets of that job and of the marked one. Its original is dropped when the copy has its
    // name.
    decided.setOpenStep(
        {.puts = {{staged, decided.getActiveFileName(), {}}, {moving.getActiveFileName(), moved.getActiveFileName(), {}}},
         .drops = {order.getActiveFileName()},
         .tickets = {QString::fromUtf8(marked.toXml()), QString::fromUtf8(moved.toXml())}});
    ASSERT_TRUE(TicketStore::instance().write(decided, TicketStore::Flush::No));

    ASSERT_TRUE(QDir().rename(path("out"), path("away")));
    restart();
    // The share is away, so the step is still open, and the marked job can't be claimed though its
    // own file has not moved. It becomes free in the background once the folder is back, which is
    // why that is polled.
    EXPECT_FALSE(FileManager::instance().claim(waiting.getJobId()));
    ASSERT_TRUE(QDir().rename(path("away"), path("out")));
    EXPECT_TRUE(waitFor([&] { return bool(FileManager::instance().claim(waiting.getJobId())); }));
    EXPECT_EQ(FileManager::instance().claim(waiting.getJobId()).ticket().toXml(), marked.toXml());
    EXPECT_EQ(FileManager::instance().getFileIJTByPrefix(moving.getJobId())->toXml(), moved.toXml());
}

TEST_F(JobSteps, ASourceStaysUnlessItsWholeCopyIsSeen)
{
    for (const bool hasGrown : {false, true}) {
        SCOPED_TRACE(hasGrown ? "the source has grown since it was copied" : "the copy is under neither name");
        const IJT job = enter("in/a.pdf", "half");
        const QString from = job.getActiveFileName();
        const QString staged = path("out/." + job.getJobId() + ".part");
        IJT decided = job;
        decided.setActiveFileName(path("out/" + QFileInfo(from).fileName()));
        decided.setOpenStep({.puts = {{staged, decided.getActiveFileName(), {}}},
                             .drops = {from},
                             .copied = {{from, *Extent::of(from.toUtf8())}}});
        ASSERT_TRUE(TicketStore::instance().write(decided, TicketStore::Flush::No));
        // In the second round the staged copy has 4 bytes as noted in "copied", but the source has
        // grown to 17. The copy goes on, and the source stays as a new job. In the first round
        // there is no copy at all, so the source remains the known job.
        if (hasGrown) {
            writeFile(staged, "half");
            writeFile(from, "half and the rest");
        }
        restart();
        EXPECT_TRUE(QFile::exists(from));
        EXPECT_EQ(identify(from), hasGrown ? Newcomer::NewJob : Newcomer::KnownJob);
    }
}

TEST_F(JobSteps, TicketsFollowOnlyWhatHasMovedWithTheData)
{
    const QTemporaryDir moved;
    const QString stays = enter("in/a.pdf", "a").getJobId();
    ASSERT_TRUE(QDir(m_root.path()).mkdir("backing"));
    writeFile(path("backing/b.pdf"));
    JobStep step("1", "Jobs");
    step.putNewJob(path("backing/b.pdf"), path("backing"), {});
    ASSERT_TRUE(step.commit(Logging::instance()));
    const QString moves = step.tickets().first().getJobId();
    // One job's folder and the settings move to the new place, as when the data are taken to
    // another disk. The other job stays.
    ASSERT_TRUE(QDir().rename(path("backing"), moved.filePath("backing")));
    ASSERT_TRUE(QDir().rename(path("settings"), moved.filePath("settings")));

    // The old and the new root are passed in. A path is changed only where the file has really
    // moved; if it were replaced in all tickets, the first job would be looked for in a folder
    // that does not exist.
    ASSERT_TRUE(FileManager::instance().open(path("tickets"), m_root.path(), moved.path()));
    for (const QString &jobId : {stays, moves})
        EXPECT_TRUE(QFile::exists(FileManager::instance().getFileIJTByPrefix(jobId)->getActiveFileName())) << jobId;
}

TEST_F(JobSteps, AHiddenCopyIsCompletedIfItsTicketKnowsItAndRemovedOtherwise)
{
    const IJT lostRename = enter("in/a.pdf", "whole");
    const IJT cutShort = enter("in/b.pdf", "whole");
    // Here the hidden file is the job itself, whose rename was lost, so it must get its name back.
    // The next job has its whole file and a cut-off copy beside it, which is to be removed.
    ASSERT_TRUE(QFile::rename(lostRename.getActiveFileName(), StepWork::stagedPath(path("in"), lostRename.getJobId())));
    writeFile(path("in/." + cutShort.getJobId() + ".part"), "wh");
    writeFile(path("in/." + JobName::prefixFor(999) + ".part"), "wh");
    writeFile(path("in/." + QString(32, 'f') + ".part"), "replaced");
    // One ticket belongs to a copy that its maker never decided, the other to a job that has left
    // the flow. Their tickets don't justify the hidden files, which have to go like the ones
    // without a ticket.
    IJT undecided = lostRename.createRelated();
    undecided.setMakerId(lostRename.getJobId());
    IJT fetched = lostRename.createRelated();
    fetched.setLeftFlow(true);
    for (IJT job : {undecided, fetched}) {
        job.setActiveFileName(path("in/_" + job.getJobId() + "_c.pdf"));
        ASSERT_TRUE(TicketStore::instance().create(job, TicketStore::Flush::No));
        writeFile(path("in/." + job.getJobId() + ".part"), "wh");
    }
    restart();
    {
        // Without free file handles it can't be found out what the hidden files are. The answer
        // must then be false, so that the caller asks again, and nothing may be removed.
        const HandleShortage shortage;
        EXPECT_FALSE(FileManager::instance().settleStagedCopies(path("in")));
    }
    EXPECT_TRUE(waitFor([&] { return FileManager::instance().settleStagedCopies(path("in")); }));
    // Six hidden files were there. What remains are the two jobs under their names.
    EXPECT_EQ(list("in").size(), 2);
    EXPECT_EQ(contentOf(lostRename.getActiveFileName()), "whole");
    EXPECT_EQ(contentOf(cutShort.getActiveFileName()), "whole");
}

TEST_F(JobSteps, AProblemJobsWayBackFollowsARenamedFolder)
{
    const IJT job = enter("in/a.pdf", "a");
    JobClaim claim = FileManager::instance().claim(job.getJobId());
    JobStep step(claim);
    // The tool has failed without a message.
    step.putJob(job.getActiveFileName(), path("out")).setProblem({.jobPath = job.getActiveFileName()});
    ASSERT_TRUE(step.commit(Logging::instance()));
    claim.release();
    // The job itself lies in "out" by now. Only the path stored with its problem points into the
    // renamed folder, so a search by the job's present place would pass this ticket over.
    ASSERT_TRUE(FileManager::instance().renameFolder(path("in"), path("renamed")));
    restart();
    EXPECT_TRUE(FileManager::instance().getFileIJTByPrefix(job.getJobId())->getProblem().jobPath.startsWith(path("renamed/")));
}

TEST_F(JobSteps, ADeliveredJobKeepsItsTicketWhenItsFolderIsRenamed)
{
    writeFile(path("a.pdf"));
    ASSERT_TRUE(QDir(path("in")).mkdir("subfolder"));
    JobStep step("1", "Jobs");
    step.putNewJob(path("a.pdf"), path("in/subfolder")).setLeftFlow(true);
    ASSERT_TRUE(step.commit(Logging::instance()));
    // The folder that is renamed is the parent of the one with the job, so the beginning of the
    // path has to be replaced and the rest kept. The job has left the flow, so it is found by its
    // file but is not among the active ids.
    ASSERT_TRUE(FileManager::instance().renameFolder(path("in"), path("renamed")));
    const QString name = QFileInfo(step.tickets().first().getActiveFileName()).fileName();
    EXPECT_TRUE(FileManager::instance().getFileIJT(path("renamed/subfolder/") + name));
    EXPECT_TRUE(FileManager::instance().getJobIds().isEmpty());
}

TEST_F(JobSteps, AFoldersLeftoversGoButNoJob)
{
    const QString id = JobName::prefixFor(17);
    // A file that carries a job's prefix stays, even in a hidden folder. The other two files are
    // removed, whether their folder is hidden or not.
    const QStringList jobs{".taken-" + id + "/_" + id + "_a.pdf", "_" + id + "_b.pdf"};
    for (const QString &file : jobs + QStringList{"rest.tmp", ".hidden/rest.tmp"})
        writeFile(path("in/" + file));
    FileManager::instance().removeForeignFiles(path("in"));
    EXPECT_EQ(FileHandler::getFileList(path("in")), jobs);
}

TEST_F(JobSteps, ARenamedFolderWaitsForWhoWorksOnAJobInIt)
{
    const IJT job = enter("in/a.pdf", "a");
    JobClaim user = FileManager::instance().claim(job.getJobId());
    // Declared after the claim that it releases, so the thread has ended before the claim is
    // destroyed. The rename must wait for those 50 milliseconds instead of failing or passing the
    // job over.
    const std::jthread moment([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        user.release();
    });
    EXPECT_TRUE(FileManager::instance().renameFolder(path("in"), path("renamed")));
    EXPECT_TRUE(FileManager::instance().getFileIJT(path("renamed/") + QFileInfo(job.getActiveFileName()).fileName()));
}

// As when remote users send jobs along several connections at that moment.
TEST_F(JobSteps, ARenamedFolderTakesTheCopiesAlongThatAreMadeMeanwhile)
{
    TicketStore &store = TicketStore::instance();
    const auto addCopyOf = [&](const IJT &job) {
        IJT copy = job.createRelated();
        // The folder is taken from the ticket as it is at that moment. A copy made before its job
        // was renamed points into the old folder and must still be caught; one made afterwards
        // points into the new one. The files themselves are not needed.
        copy.setActiveFileName(QFileInfo(job.getActiveFileName()).path() + "/_" + copy.getJobId() + "_a.pdf");
        EXPECT_TRUE(store.create(copy, TicketStore::Flush::No));
        return copy;
    };
    QList<IJT> jobs{enter("in/a.pdf", "a")};
    while (jobs.size() < 1000)
        jobs << addCopyOf(jobs.first());
    {
        // Claims one job after another and adds a copy of each while the folder is renamed. The
        // inner block ends with the thread being stopped and joined, so no more copies appear when
        // the tickets are checked.
        const std::jthread users([&](const std::stop_token &stop) {
            for (qsizetype i = 0; i < jobs.size() && !stop.stop_requested(); ++i) {
                if (const JobClaim claim = FileManager::instance().claim(jobs[i].getJobId()))
                    addCopyOf(claim.ticket());
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
        });
        EXPECT_TRUE(FileManager::instance().renameFolder(path("in"), path("renamed")));
    }
    EXPECT_TRUE(
        std::ranges::none_of(store.all(), [&](const IJT &job) { return job.getActiveFileName().startsWith(path("in/")); }));
}

// A result that cannot have its name after a kill may lie in the temporary folder, which is emptied next.
TEST_F(JobSteps, AJobWhoseDecidedStepFailsIsAProblemJobWhereItStood)
{
    const IJT job = enter("in/a.pdf", "a");
    writeFile(path("result.pdf"), "result");
    writeFile(path("out/a.pdf"), "taken");
    IJT decided = job;
    decided.setActiveFileName(path("out/a.pdf"));
    decided.setLeftFlow(true);
    OpenStep step;
    // The rule is "Fail" and the name is taken, so the decided step can't be carried out at the
    // start. The original must then not be dropped. The ticket returns to it and is marked as
    // ended badly, so somebody can retry it.
    step.puts << OpenStep::Put{path("result.pdf"), path("out/a.pdf"), "Fail"};
    step.drops << job.getActiveFileName();
    decided.setOpenStep(step);
    ASSERT_TRUE(TicketStore::instance().write(decided, TicketStore::Flush::No));

    restart();
    EXPECT_EQ(contentOf(job.getActiveFileName()), "a");
    const auto ticket = FileManager::instance().getFileIJT(job.getActiveFileName());
    ASSERT_TRUE(ticket);
    EXPECT_EQ(ticket->getState(), IJTState::EndedBadly);
}

// A share goes while an element works on a job from it, and comes back when the result has long gone on.
TEST_F(JobSteps, AnOriginalThatWasAwayWhenItsResultWentOnIsNoNewJob)
{
    const IJT job = enter("in/a.pdf", "a");
    writeFile(path("result.pdf"), "result");
    JobClaim claim = FileManager::instance().claim(job.getJobId());
    // The folder of the original is away during the commit. The result goes on from elsewhere, so
    // the step succeeds, but the original could not be removed and turns up again with the folder.
    ASSERT_TRUE(QDir().rename(path("in"), path("away")));
    JobStep step(claim);
    step.putJob(path("result.pdf"), path("out"));
    ASSERT_TRUE(step.commit(Logging::instance()));
    claim.release();
    ASSERT_TRUE(QDir().rename(path("away"), path("in")));
    EXPECT_EQ(identify(job.getActiveFileName()), Newcomer::Ignore);
    EXPECT_TRUE(FileManager::instance().hasLeftovers(*FileManager::instance().getFileIJTByPrefix(job.getJobId())));
    // Now that the folder can be reached, the start removes the leftover.
    restart();
    EXPECT_TRUE(list("in").isEmpty());
    ASSERT_EQ(list("out").size(), 1);
    // The result is brought back by hand to the path of the former leftover. It is the job itself
    // this time, so it must not be ignored because of what once lay there.
    ASSERT_TRUE(QFile::rename(path("out/") + list("out").first(), job.getActiveFileName()));
    EXPECT_NE(identify(job.getActiveFileName()), Newcomer::Ignore) << "the next minute would remove it";
}

// A result waits there until its way is free, and a problem job may still stand where it is sent back to.
TEST_F(JobSteps, AJobMayTakeItsOwnPlaceAgain)
{
    const IJT job = enter("in/a.pdf", "a");
    writeFile(path("a.pdf"), "result");
    JobClaim claim = FileManager::instance().claim(job.getJobId());
    // In the first round the job is put where it already is, so source and target are one file. In
    // the second a result replaces it under the same name. Either way one file must remain, with
    // the content of the source.
    for (const QString &source : {job.getActiveFileName(), path("a.pdf")}) {
        const QByteArray content = contentOf(source);
        JobStep step(claim);
        step.putJob(source, path("in"));
        ASSERT_TRUE(step.commit(Logging::instance()));
        EXPECT_EQ(list("in").size(), 1);
        EXPECT_EQ(contentOf(job.getActiveFileName()), content);
    }
    claim.release();
    restart();
    EXPECT_EQ(contentOf(job.getActiveFileName()), "result");
}

// Both wait in its folder until their way is free.
TEST_F(JobSteps, AJobThatIsSentWithAResultOfItsNameKeepsItsContent)
{
    const IJT job = enter("in/a.pdf", "a");
    writeFile(path("a.pdf"), "result");
    JobClaim claim = FileManager::instance().claim(job.getJobId());
    JobStep step(claim);
    // The result is to take the very name from which the next call takes the second job. If the
    // renames were simply done in this order, the first would destroy the source of the second.
    step.putJob(path("a.pdf"), path("in"));
    step.putNewJob(job.getActiveFileName(), path("in"));
    ASSERT_TRUE(step.commit(Logging::instance()));
    EXPECT_EQ(contentOf(step.tickets().first().getActiveFileName()), "result");
    EXPECT_EQ(contentOf(step.tickets().last().getActiveFileName()), "a");
}

// A script has put its job aside, and the line to the share broke before it could write the result there.
TEST_F(JobSteps, AResultInTheJobsPlaceMustBeThereBeforeTheJobGoes)
{
    const IJT job = enter("in/a.pdf", "a");
    const QString aside = path("in/.aside");
    ASSERT_TRUE(QFile::rename(job.getActiveFileName(), aside));
    JobClaim claim = FileManager::instance().claim(job.getJobId());
    JobStep step(claim);
    // The job is placed from its own path, where no file lies any more, which looks like a job
    // that is already in place. The step must notice that and fail, since it would otherwise
    // remove the file set aside, the last copy.
    step.putJob(job.getActiveFileName(), path("in"));
    step.removeWithStep(aside);
    EXPECT_FALSE(step.commit(Logging::instance()));
    EXPECT_EQ(contentOf(aside), "a");
}

// A Mac keeps there what other file systems have no place for.
TEST_F(JobSteps, ACopyTakesItsCompanionAlong)
{
    const IJT job = enter("in/a.pdf", "a");
    // The companion has the name of its file with "._" in front. The copy gets a new id and so a
    // new name, and the companion of the copy must be named after that one.
    writeFile(path("in/._" + QFileInfo(job.getActiveFileName()).fileName()), "fork");
    JobClaim claim = FileManager::instance().claim(job.getJobId());
    JobStep step(claim);
    step.keepJob();
    const QString copy = step.putNewJob(job.getActiveFileName(), path("out"), {}, {}, JobStep::Take::Copy).getActiveFileName();
    ASSERT_TRUE(step.commit(Logging::instance()));
    EXPECT_EQ(list("in").size(), 2);
    EXPECT_EQ(list("out").size(), 2);
    EXPECT_EQ(contentOf(path("out/._" + QFileInfo(copy).fileName())), "fork");
}

TEST_F(JobSteps, AResultWithTheLongestNameKeepsItsCompanion)
{
    const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
    ASSERT_TRUE(QDir(m_root.path()).mkdir("end"));
    writeFile(path("result"));
    writeFile(path("._result"));
    JobClaim claim = FileManager::instance().claim(enter("a.pdf", "a").getJobId());
    JobStep step(claim);
    // The name asked for has 255 letters, as many as a file name may have here. With "._" in front
    // the companion would need 257, so the name has to be shortened for both to fit.
    step.putJob(path("result"), path("end"), QString(NAME_MAX, u'a'), lastFolder(*flow));
    ASSERT_TRUE(step.commit(Logging::instance()));
    EXPECT_EQ(list("end").size(), 2);
}

TEST_F(JobSteps, ADeliveryGetsNoCompanionOfAnEarlierFile)
{
    ASSERT_TRUE(QDir(m_root.path()).mkdir("end"));
    // Where a share joins several volumes, a new file may get there only as a copy.
    LogThatActs copying([&] {
        EXPECT_TRUE(FileHandler::copy(path("end/Brown"), path("copy")));
        EXPECT_TRUE(FileHandler::replace(path("copy"), path("end/Brown")));
    });
    // The label belongs to the first delivery, and the second has none, so it must go. In the
    // second round the new file is exchanged for a copy of itself as soon as it is in place, so it
    // can't be recognized by its identity alone.
    for (ILogInterface *log : {&Logging::instance(), static_cast<ILogInterface *>(&copying)}) {
        deliverBrown("new/Brown");
        writeFile(path("end/._Brown"), "a label");
        deliverBrown("new/Brown", {}, *log);
        EXPECT_EQ(list("end"), QStringList{"Brown"});
    }
}

// The next start finds the earlier file still set aside. By then, somebody may have put another one in the place of ours.
TEST_F(JobSteps, ADeliveryThatWasCutOffTakesNoCompanionOfSomebodysFile)
{
    ASSERT_TRUE(QDir(m_root.path()).mkdir("end"));
    for (const bool isReplaced : {false, true}) {
        deliverBrown("new/Brown");
        writeFile(path("end/._Brown"), "a label");
        writeFile(path("theirs"));
        LogThatActs log([&] {
            if (isReplaced)
                EXPECT_EQ(::rename(qPrintable(path("theirs")), qPrintable(path("end/Brown"))), 0);
            // Does what the next start would do, while the earlier file is still set aside. If the
            // file in place is ours, the old label goes; if somebody has put another file there
            // just before, the label now belongs to that one and stays.
            for (IJT job : TicketStore::instance().all())
                EXPECT_TRUE(job.openStep().puts.isEmpty() || StepWork::complete(job));
        });
        deliverBrown("new/Brown", {}, log);
        EXPECT_EQ(list("end"), isReplaced ? QStringList({"._Brown", "Brown"}) : QStringList{"Brown"});
    }
}

// Somebody takes the result back to the first folder by hand, while the server is off.
TEST_F(JobSteps, AStartRemovesNoJobThatIsBackInAnEarlierPlace)
{
    const IJT job = enter("in/a.pdf", "a");
    writeFile(path("a.pdf"), "result");
    JobClaim claim = FileManager::instance().claim(job.getJobId());
    JobStep step(claim);
    step.putJob(path("a.pdf"), path("out"));
    ASSERT_TRUE(step.commit(Logging::instance()));
    claim.release();
    // The result lies at the path that the job had before its last step, and that step is
    // finished. The start must not treat it as an original that was left to be removed.
    ASSERT_TRUE(QFile::rename(step.tickets().first().getActiveFileName(), job.getActiveFileName()));
    restart();
    EXPECT_EQ(contentOf(job.getActiveFileName()), "result");
}

TEST_F(JobSteps, AStartRepeatsOnlyARenameThatWasCutOff)
{
    // CutOff has the step still open and the file at the old place, so the rename is done again.
    // PutBack has a finished ticket and the file at the old place, where it must stay. NewFile has
    // an unrelated file there beside the finished result, and both must remain.
    enum Case { CutOff, PutBack, NewFile };
    for (const Case c : {CutOff, PutBack, NewFile}) {
        SCOPED_TRACE(c);
        writeFile(path("in/._go"), "icon");
        const IJT job = enter("in/go", "a");
        const QString from = job.getActiveFileName();
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putJob(from, path("out"));
        ASSERT_TRUE(step.commit(Logging::instance()));
        const IJT done = claim.ticket();
        const QString to = done.getActiveFileName();
        if (c == NewFile)
            writeFile(from, "new");
        else
            ASSERT_TRUE(QFile::rename(to, from));
        // A clean-up marks the tickets of jobs that it misses.
        if (c == PutBack)
            ASSERT_TRUE(claim.save(claim.ticket()));
        claim.release();
        if (c == CutOff) {
            IJT decided = done;
            OpenStep rename;
            // Brings back the state before the rename: the file is at its old place again, and the
            // ticket has the step open.
            rename.puts << OpenStep::Put{from, to, {}};
            decided.setOpenStep(rename);
            ASSERT_TRUE(TicketStore::instance().write(decided, TicketStore::Flush::No));
        }

        restart();
        EXPECT_EQ(QFile::exists(from), c != CutOff);
        EXPECT_EQ(QFile::exists(to), c != PutBack);
    }
}

// A file without content looks like the one that takes the name first on a share.
TEST_F(JobSteps, AStartLosesNoEmptyJob)
{
    const auto decide = [&](IJT job, const OpenStep::Put &put) {
        OpenStep step;
        step.puts << put;
        job.setActiveFileName(put.to);
        job.setOpenStep(step);
        ASSERT_TRUE(TicketStore::instance().write(job, TicketStore::Flush::No));
    };
    const IJT entered = enter("in/go", {});
    // The rename into the job's name had been done when the server was killed, and a new file has
    // taken the old name since. The identity tells that the empty file at the target is the job
    // and that "in/go" is something else.
    decide(entered, {.from = path("in/go"), .to = entered.getActiveFileName(), .identity = entered.getFileIdentity()});
    writeFile(path("in/go"), "new");
    const IJT leaving = enter("in/ready", {});
    // Here the empty file under the target name is an earlier delivery and not the one that holds
    // the name for us. The job must get the next version, "ready2", and leave "ready" alone.
    decide(leaving, {leaving.getActiveFileName(), path("out/ready"), StepWork::addVersion});
    writeFile(path("out/ready"), {});

    restart();
    EXPECT_EQ(list("in"), QStringList({fileNameOf(entered.getActiveFileName()), "go"}));
    EXPECT_EQ(list("out"), QStringList({"ready", "ready2"}));
}

TEST_F(JobSteps, ATicketWithoutDecisionLeavesTheJobWhereItStood)
{
    const IJT job = enter("in/a.pdf", "a");
    // The ticket of a copy is written ahead of its file.
    const IJT copy = job.createRelated();
    JobClaim claim = FileManager::instance().claim(copy.getJobId());
    IJT ahead = copy;
    ahead.setActiveFileName(path("out/_" + copy.getJobId() + "_a.pdf"));
    // The ticket has a path in "out" but no open step, and no job's step mentions it. Without a
    // decision the start must not make the copy.
    ASSERT_TRUE(claim.save(ahead));
    claim.release();
    restart();
    EXPECT_TRUE(list("out").isEmpty());
    EXPECT_EQ(contentOf(job.getActiveFileName()), "a");
}

TEST_F(JobSteps, AnUnreadableTicketIsSetAside)
{
    const IJT job = enter("in/a.pdf", "a");
    // Tickets lie in folders named after the last two characters of the id, in a file named after
    // the whole id. The content written next breaks off in the middle of a tag.
    const QString ticket = path("tickets/" + job.getJobId().right(2) + '/' + job.getJobId() + ".xml");
    writeFile(path("tickets/" + job.getJobId().right(2) + '/' + job.getJobId() + ".xml"), "<IJT Id=");
    restart();
    EXPECT_TRUE(QFile::exists(ticket + ".bad"));
    EXPECT_EQ(identify(job.getActiveFileName()), Newcomer::NewJob);
}

TEST_F(JobSteps, AJobWhoseTicketCannotBeReadAtTheStartWaitsForIt)
{
    const IJT job = enter("in/a.pdf", "a");
    const QString ticket = path("tickets/" + job.getJobId().right(2) + '/' + job.getJobId() + ".xml");
    ASSERT_TRUE(QFile::rename(ticket, path("kept")));
    ASSERT_TRUE(QFile::link(ticket, ticket)) << "a link to itself can't be opened, not even by root";
    // The ticket exists but can't be opened. That differs from a damaged one, which is set aside:
    // here the file must count as busy, because the job may be known once the ticket can be read
    // again.
    restart();
    EXPECT_EQ(identify(job.getActiveFileName()), Newcomer::Busy);
    ASSERT_TRUE(FileHandler::replace(path("kept"), ticket)) << "in one step, or the job counts as gone in between";
    EXPECT_TRUE(waitFor([&] { return identify(job.getActiveFileName()) == Newcomer::KnownJob; }));
}

// Otherwise the original would become a job again at every look.
TEST_F(JobSteps, AnOriginalEntersOnlyWithItsEntryInTheList)
{
    writeFile(path("originals"), "");
    const auto list = LeaveOriginalsList::create(path("list"), path("originals"));
    ASSERT_TRUE(list && list->addFile("known.pdf", QDateTime::currentDateTime(), 1));
    // No file can be written in the place of a folder.
    ASSERT_TRUE(QFile::remove(path("list")) && QDir().mkdir(path("list")));
    EXPECT_FALSE(LeaveOriginalsList::create(path("list"), path("others")));
    // The entry made before is still known to the open list, although its file is gone and a
    // folder stands in the way.
    EXPECT_TRUE(list->hasFile("known.pdf"));

    writeFile(path("a.pdf"), "a");
    JobStep step("1", "Jobs");
    step.putNewJob(path("a.pdf"), path("in"), {}, {}, JobStep::Take::Copy);
    // Adds the entry as a part of the step. The list can't be written, so the commit must fail and
    // take back the copy and its ticket.
    step.takeOriginal(list, "a.pdf", QDateTime::currentDateTime(), 1);
    EXPECT_FALSE(step.commit(Logging::instance()));
    EXPECT_TRUE(list->getStoredFilesPath() == QStringList{"known.pdf"} && this->list("in").isEmpty());
    EXPECT_TRUE(FileManager::instance().getJobIds().isEmpty());
}

TEST_F(JobSteps, AnOriginalEnteredAfterAHalfWrittenOneIsRemembered)
{
    ASSERT_TRUE(LeaveOriginalsList::create(path("list"), path("originals")));
    QFile file(path("list"));
    // Leaves an entry that breaks off in the middle of a name, as after a kill. The next entry is
    // useful only if the broken one is removed or closed first; otherwise it would become part of
    // it, and the list could not be read.
    ASSERT_TRUE(file.open(QIODevice::Append) && file.write("<File Path=\"ha") > 0);
    file.close();
    ASSERT_TRUE(LeaveOriginalsList::open(path("list"))->addFile("whole.pdf", QDateTime::currentDateTime(), 1));
    EXPECT_TRUE(LeaveOriginalsList::open(path("list"))->hasFile("whole.pdf"));
}

// Otherwise every original would become a job again.
TEST_F(JobSteps, AListOfOriginalsThatCannotBeReadIsNotBegunAnew)
{
    writeFile(path("list"), "damaged");
    EXPECT_FALSE(LeaveOriginalsList::openOrCreate(path("list"), path("in")));
    EXPECT_EQ(contentOf(path("list")), "damaged");
    // A list that does not exist is begun, while one that exists and can't be read is refused and
    // stays as it is.
    EXPECT_TRUE(LeaveOriginalsList::openOrCreate(path("missing"), path("in")));
}

TEST_F(JobSteps, OriginalsAreTheSameInAnotherTimeZone)
{
    const QByteArray usual = qgetenv("TZ");
    const auto setZone = [](const QByteArray &zone) {
        qputenv("TZ", zone);
        ::tzset();
    };
    // Restores the zone when the test ends, also when an ASSERT leaves it early. Otherwise later
    // tests would run in the last zone set here.
    const Lease restoresZone([&] { setZone(usual); });
    setZone("UTC");
    const qint64 written = 1'700'000'000'123;
    // A time from a server's listing is a reading of a clock without a zone. 10:15 must still
    // match 10:15 after the change to Tokyo, though that is nine hours earlier as a moment. The
    // local file has a fixed moment, and there a single millisecond counts as a change.
    const QDateTime onFtpServer(QDate(2024, 5, 2), QTime(10, 15));
    const auto list = LeaveOriginalsList::create(path("list"), path("in"));
    ASSERT_TRUE(list->addFile(u"local.pdf"_s, QDateTime::fromMSecsSinceEpoch(written), 1));
    ASSERT_TRUE(list->addFile(u"remote.pdf"_s, onFtpServer, 1));
    setZone("Asia/Tokyo");
    const auto reopened = LeaveOriginalsList::open(path("list"));
    EXPECT_FALSE(reopened->hasChanged(u"local.pdf"_s, QDateTime::fromMSecsSinceEpoch(written), 1));
    EXPECT_TRUE(reopened->hasChanged(u"local.pdf"_s, QDateTime::fromMSecsSinceEpoch(written + 1), 1));
    EXPECT_FALSE(reopened->hasChanged(u"remote.pdf"_s, QDateTime(onFtpServer.date(), onFtpServer.time()), 1));
}

TEST_F(JobSteps, OriginalsAreTheSameWhenOnlyTheirServerTellsAnotherTime)
{
    const QByteArray usual = qgetenv("TZ");
    const Lease restoresZone([&] { qputenv("TZ", usual); });
    qputenv("TZ", "Europe/Berlin");
    const auto list = LeaveOriginalsList::create(path("list"), path("in"));
    ASSERT_TRUE(list->addFile(u"a.pdf"_s, QDateTime(QDate(2024, 7, 2), QTime(10, 15)), 1));
    // The entry says 2 July 2024, 10:15. The first three rows differ only in the year, in the year
    // with no time of day, or by exactly one hour, and count as the same file. Ten minutes or
    // another month count as a change.
    const struct
    {
        const char *what;
        QDateTime listed;
        bool hasChanged;
    } cases[] = {
        {"listed without a year, while our clock stood at 1970", QDateTime(QDate(1969, 7, 2), QTime(10, 15)), false},
        {"listed with its day alone half a year later, and without a year while our clock was behind",
         QDateTime(QDate(2025, 7, 2), QTime(0, 0)), false},
        {"listed in winter by a server that moves all times", QDateTime(QDate(2024, 7, 2), QTime(9, 15)), false},
        {"written anew after ten minutes", QDateTime(QDate(2024, 7, 2), QTime(10, 25)), true},
        {"written anew in winter", QDateTime(QDate(2024, 12, 2), QTime(10, 15)), true},
    };
    for (const auto &c : cases)
        EXPECT_EQ(list->hasChanged(u"a.pdf"_s, c.listed, 1), c.hasChanged) << c.what;
    // This entry has no time of day itself, so nothing in it hints at a listing that left
    // something out. The same day a year later is then a new version.
    ASSERT_TRUE(list->addFile(u"yearly.tif"_s, QDateTime(QDate(2024, 7, 2), QTime(0, 0)), 1));
    EXPECT_TRUE(list->hasChanged(u"yearly.tif"_s, QDateTime(QDate(2025, 7, 2), QTime(0, 0)), 1));
    // The difference is one hour again, but here the new time is later than the entry and close to
    // the present. So it is a file that is written each hour and not a clock that was moved.
    const QDateTime hourAgo = QDateTime::currentDateTime().addSecs(-3600);
    ASSERT_TRUE(list->addFile(u"hourly.tif"_s, hourAgo, 1));
    EXPECT_TRUE(list->hasChanged(u"hourly.tif"_s, hourAgo.addSecs(3600), 1));

    qputenv("TZ", "UTC"); // Only that server has daylight saving.
    EXPECT_FALSE(list->hasChanged(u"a.pdf"_s, QDateTime(QDate(2024, 7, 2), QTime(9, 15)), 1));

    qputenv("TZ", "Africa/Cairo"); // Daylight saving begins at midnight.
    const QDate dayWithoutMidnight(2024, 4, 26);
    ASSERT_TRUE(list->addFile(u"spring.pdf"_s, QDateTime(dayWithoutMidnight, QTime(10, 15)), 1));
    // On that day the first moment is 01:00, not 00:00. A listing with the day alone gives that
    // moment, and it must still be taken for a day without a time.
    EXPECT_FALSE(list->hasChanged(u"spring.pdf"_s, dayWithoutMidnight.startOfDay(), 1));
}

TEST_F(JobSteps, OriginalsAreTheSameWhenTheyComeBackFromAnArchive)
{
    constexpr qint64 written = 1'700'000'000'123;
    const auto list = LeaveOriginalsList::create(path("list"), path("in"));
    ASSERT_TRUE(list->addFile(u"a.pdf"_s, QDateTime::fromMSecsSinceEpoch(written), 1));
    // 123 milliseconds less make a full second, 1,700,000,000,000, as archives keep times. That is
    // the same file. 877 more make the next full second, which must count as a change.
    EXPECT_FALSE(list->hasChanged(u"a.pdf"_s, QDateTime::fromMSecsSinceEpoch(written - 123), 1));
    EXPECT_TRUE(list->hasChanged(u"a.pdf"_s, QDateTime::fromMSecsSinceEpoch(written + 877), 1));
}

TEST_F(JobSteps, AnOriginalWithAControlCharacterInItsNameIsRemembered)
{
    // XML 1.0 can't hold the characters 1 and 2, so they have to be written in another way, and
    // the backslash must not be mixed up with that. The two names differ in this character alone;
    // if it were merely replaced, removing the twin would remove the entry, too.
    const QString entry = u"back\\slash\x01.pdf"_s;
    const QString twin = u"back\\slash\x02.pdf"_s;
    const auto list = LeaveOriginalsList::create(path("list.xml"), path("in"));
    ASSERT_TRUE(list->addFile(entry, QDateTime::currentDateTime(), 1) && list->addFile(twin, QDateTime::currentDateTime(), 1));
    list->removeFile(twin);
    EXPECT_EQ(LeaveOriginalsList::open(path("list.xml"))->getStoredFilesPath(), QStringList{entry});
}

TEST_F(JobSteps, AResultThatHasReplacedItsJobStaysWhenTheFolderCannotBeFlushed)
{
    const QString job = enter("in/a.pdf", "a").getActiveFileName();
    writeFile(path("result.pdf"), "result");
    OpenStep step{.puts = {{path("result.pdf"), job, StepWork::overwrite}}};
    {
        // A rename needs no file descriptor, but a flush does.
        const HandleShortage shortage;
        // The result of the call is not looked at. What counts is that the job still has a file:
        // the rename has already replaced the old content, so taking the new file away again would
        // leave nothing.
        StepWork::rename(step, StepWork::Flush::Targets, Logging::instance());
    }
    EXPECT_TRUE(QFile::exists(job));
}

TEST_F(JobSteps, AFailedStepLeavesWhatAnotherJobHasPutInItsPlace)
{
    const QString copy = StepWork::stagedPath(path("end"), JobName::prefixFor(1));
    for (const auto &[ours, rule] : {std::pair(path("ours.pdf"), StepWork::overwrite), std::pair(copy, StepWork::addVersion)}) {
        for (const QString &file : {ours, path("second.pdf"), path("theirs.pdf"), path("end/b.pdf")})
            writeFile(file, file.toUtf8());
        // The first two renames succeed and the third has no source, so the step is undone. The
        // hook runs when b.pdf is replaced; by then our file is already at "end/a.pdf", and
        // somebody exchanges it for his own. The undo must restore the old b.pdf but leave that
        // file where it is.
        OpenStep step{.puts = {{ours, path("end/a.pdf"), rule},
                               {path("second.pdf"), path("end/b.pdf"), StepWork::overwrite},
                               {path("missing.pdf"), path("end/c.pdf"), StepWork::overwrite}}};
        LogThatActs log([&] { EXPECT_EQ(::rename(qPrintable(path("theirs.pdf")), qPrintable(path("end/a.pdf"))), 0); });
        EXPECT_NE(StepWork::rename(step, StepWork::Flush::Nothing, log), JobStep::Failure::None);
        EXPECT_EQ(contentOf(path("end/a.pdf")), path("theirs.pdf"));
        EXPECT_EQ(contentOf(path("end/b.pdf")), path("end/b.pdf"));
        ASSERT_TRUE(QDir(path("end")).removeRecursively());
    }
}

// A press watches the folder, and would print the old version after the corrected one.
TEST_F(JobSteps, AReplacedDeliveryDoesNotComeBackWhenTheNewOneIsFetchedAtOnce)
{
    for (const char *name : {"a.pdf", "end/a.pdf"})
        writeFile(path(name));
    OpenStep step{.puts = {{path("a.pdf"), path("end/a.pdf"), StepWork::overwrite}}};
    LogThatActs press([&] { EXPECT_TRUE(QFile::remove(path("end/a.pdf"))); });
    // The press removes the new file directly after the replacement. The step has still succeeded,
    // and the empty folder shows that the old version was neither put back nor left under a hidden
    // name.
    EXPECT_EQ(StepWork::rename(step, StepWork::Flush::Nothing, press), JobStep::Failure::None);
    EXPECT_TRUE(list("end").isEmpty());
}

TEST_F(JobSteps, ANameIsTakenThatBecomesFreeWhileItsDeliveryIsLookedAt)
{
    // The step asks whether jobs are kept there.
    struct Press : IFlowManager
    {
        Press() { setInstance(this); }
        ~Press() override { setInstance(nullptr); }
        FlowPtr getFlow(const QString &) const override { return nullptr; }
        bool isFlowRunning(const QString &) const override { return false; }
        // Removes the earlier file in the middle of the question and so frees the name. A
        // successful removal makes the answer false, which allows the replacement; the step must
        // cope with a target that no longer exists.
        bool isFolderOfElement(const QString &delivery) const override { return !QFile::remove(delivery); }
        bool takesJobsFrom(const QString &) const override { return false; }
    };
    const Press press;
    for (const QLatin1StringView rule : {StepWork::overwrite, StepWork::forNextFlow}) {
        writeFile(path("a.pdf"), "new");
        writeFile(path("end/a.pdf"), "old");
        OpenStep step{.puts = {{path("a.pdf"), path("end/a.pdf"), rule}}};
        EXPECT_EQ(StepWork::rename(step, StepWork::Flush::Nothing, Logging::instance()), JobStep::Failure::None);
        EXPECT_EQ(contentOf(path("end/a.pdf")), "new") << rule.data();
    }
}

// Its user retries all jobs that have failed yesterday.
TEST_F(JobSteps, AnOldJobDoesNotReplaceItsCorrection)
{
    const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
    const FlowObject end = lastFolder(*flow);
    const IJT old = enter("in/a.pdf", "old");
    const IJT corrected = enter("in/a.pdf", "new");
    ASSERT_TRUE(QDir(m_root.path()).mkdir("end"));
    // The correction arrived later and is delivered first. When the older job comes, it may not
    // overwrite the newer one, and so it gets the name "a2.pdf" although the folder overwrites
    // otherwise.
    for (const IJT &job : {corrected, old}) {
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putJob(job.getActiveFileName(), path("end"), {}, end);
        ASSERT_TRUE(step.commit(Logging::instance()));
        EXPECT_EQ(claim.ticket().getActiveFileName(), path(job.getJobId() == corrected.getJobId() ? "end/a.pdf" : "end/a2.pdf"));
    }
    EXPECT_EQ(contentOf(path("end/a.pdf")), "new");
    EXPECT_EQ(contentOf(path("end/a2.pdf")), "old");
}

TEST_F(JobSteps, OfJobsThatAreDeliveredTogetherTheLastOneStays)
{
    const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
    const FlowObject end = lastFolder(*flow);
    ASSERT_TRUE(QDir(m_root.path()).mkdir("end"));
    const auto deliver = [&](const IJT &job) {
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putJob(job.getActiveFileName(), path("end"), {}, end);
        EXPECT_TRUE(step.commit(Logging::instance()));
    };
    constexpr int rounds = 10;
    constexpr int jobsAtOnce = 8;
    for (int round = 0; round < rounds; ++round) {
        QList<IJT> jobs;
        for (int number = 0; number < jobsAtOnce; ++number) {
            writeFile(path("Brown/a"), QByteArray::number(number));
            jobs << enter("Brown");
        }
        std::vector<std::jthread> deliveries;
        // Eight jobs that arrived in the order 0 to 7 are delivered at the same time by threads of
        // their own. Whichever thread is the last, the folder must hold number 7.
        for (const IJT &job : std::as_const(jobs))
            deliveries.emplace_back(deliver, job);
        // Destroying the threads joins them, so the result is read when the deliveries are done.
        deliveries.clear();
        ASSERT_EQ(contentOf(path("end/Brown/a")), QByteArray::number(jobsAtOnce - 1)) << "in round " << round;
    }
}

// "Overwrite" replaces any file by a file. But a folder may hold what people have put there.
TEST_F(JobSteps, AJobReplacesNoFolderThatIsNotJustAnEarlierJob)
{
    const auto nothing = [](const QString &) {};
    const auto addFile = [](const QString &brown) { writeFile(brown + "/years of work", "people's"); };
    const auto changeFile = [](const QString &brown) { writeFile(brown, "people's"); };
    const auto putOtherServersFile = [&](const QString &brown) {
        writeFile(brown, "another server's");
        (void)DeliveredJob{.arrival = 1'000'000}.writeTo(brown);
    };
    const auto renameGreenJob = [&](const QString &brown) {
        // The note says that the folder was delivered as "end/Green", but it is attached to
        // "end/Brown". So the name was given by people, and the folder may not be replaced.
        writeFile(brown + "/a");
        (void)DeliveredJob::of(IJT::createIJT(path("end/Green"), u"1"_s, u"Jobs"_s), brown).writeTo(brown);
    };
    // These two files appear when somebody merely looks at a folder on a Mac. They do not make it
    // people's own, so it can still be replaced.
    const auto lookAtIt = [](const QString &brown) {
        writeFile(brown + "/.DS_Store");
        writeFile(brown + "/._a", "a colour");
    };
    const auto addFileThatCannotBeSeenNow = [&](const QString &brown) {
        addFile(brown);
        // The refusal remains for the rest of the thread, so it also affects the delivery that
        // follows. A folder that can't be measured must be treated as if it held something.
        refuseCall(SYS_openat, 2, O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW, EIO); // Only what measures folders does this.
    };
    const auto putOldFont = [](const QString &brown) {
        writeFile(brown + "/font", "");
        (void)DeliveredJob::of(IJT::createIJT(brown, u"1"_s, u"Jobs"_s), brown).writeTo(brown);
        writeFile(brown + "/._font", "all its data");
    };
    const struct
    {
        const char *name;
        // An earlier job, or none where people have put it there.
        const char *earlier;
        std::function<void(const QString &)> peopleDo;
        const char *job;
        bool isReplaced;
    } cases[] = {
        {"a customer's folder, by a folder", nullptr, addFile, "new/Brown/a", false},
        {"a customer's folder, by a file", nullptr, addFile, "new/Brown", false},
        {"a customer's file, by a folder", nullptr, changeFile, "new/Brown/a", false},
        {"a customer's file, by a file", nullptr, changeFile, "new/Brown", true},
        {"a file that another server has delivered", nullptr, putOtherServersFile, "new/Brown", true},
        {"a job folder", "new/Brown/a", nothing, "new/Brown/b", true},
        {"a job folder, by a file", "new/Brown/a", nothing, "new/Brown", true},
        {"a file, by a job folder", "new/Brown", nothing, "new/Brown/a", true},
        {"a job folder to which people have given this name", nullptr, renameGreenJob, "new/Brown/b", false},
        {"a job folder that a Mac has shown", "new/Brown/a", lookAtIt, "new/Brown/b", true},
        {"a job folder with an old font from a Mac", "new/Brown/a", putOldFont, "new/Brown/b", false},
        {"a job folder with other things in it", "new/Brown/a", addFile, "new/Brown/b", false},
        {"a file that was edited, by a folder", "new/Brown", changeFile, "new/Brown/a", false},
        {"an empty job folder that can't be measured now", "new/Brown/.DS_Store", addFileThatCannotBeSeenNow, "new/Brown", false},
    };
    // Both rounds expect the same results. Without extended attributes no note can be attached to
    // a file, so what was delivered has to be known from the server's own record.
    for (const bool hasNotes : {true, false}) {
        for (const auto &row : cases) {
            SCOPED_TRACE(row.name + (hasNotes ? ""s : " on a disk without notes"s));
            ASSERT_TRUE(QDir(m_root.path()).mkpath("end"));
            std::thread([&] {
                if (!hasNotes)
                    refuseCalls({{SYS_lsetxattr, ENOTSUP}, {SYS_lgetxattr, ENOTSUP}});
                if (row.earlier)
                    deliverBrown(row.earlier);
                // The order matters: first the earlier delivery, if there is one, then what people
                // do with it, and then the new job. "Brown2" beside "Brown" shows that the folder
                // was spared.
                row.peopleDo(path("end/Brown"));
                deliverBrown(row.job);
            }).join();
            const QStringList expected = row.isReplaced ? QStringList{"Brown"} : QStringList{"Brown", "Brown2"};
            EXPECT_EQ(QDir(path("end")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot, QDir::Name), expected);
            ASSERT_TRUE(QDir(path("end")).removeRecursively());
        }
    }
}

TEST_F(JobSteps, AJobFolderThatPeopleHaveFreedOfItsChecksumIsTheirs)
{
    ASSERT_TRUE(QDir(m_root.path()).mkdir("end"));
    deliverBrown("new/Brown/a", "Brown.A");
    deliverBrown("new/Brown/b", "Brown.B");
    const QStringList delivered = QDir(path("end")).entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name);
    ASSERT_EQ(delivered.size(), 2);
    ASSERT_TRUE(QDir(path("end/Brown")).removeRecursively());
    // The two originals differ, but both would be called "Brown", so the second was delivered
    // under a longer name. People remove the first and give the second the plain name, which it
    // was not delivered under. The next delivery must leave it alone.
    ASSERT_TRUE(QFile::rename(path("end/") + delivered.last(), path("end/Brown")));
    deliverBrown("new/Brown/c", "Brown.B");
    EXPECT_TRUE(QFile::exists(path("end/Brown/b")));
}

TEST_F(JobSteps, AJobKeepsItsPlaceInTheOrderOfArrivalOnlyWhereAnotherFlowWasToTakeIt)
{
    writeFile(path("between/Brown"));
    const IJT earlier = IJT::createIJT(path("between/Brown"), u"1"_s, u"Jobs"_s);
    const DeliveredJob job = DeliveredJob::of(earlier, path("between/Brown"));
    // The note says for which place the file was meant and when its job arrived. While it lies
    // there, the next flow takes over the old stamp. In "hot" the same file gets a new and larger
    // one, although its note may have moved with it.
    ASSERT_TRUE(job.forNextFlow(path("between/Brown")).writeTo(path("between/Brown")));
    const auto stampOfNewcomer = [](const QString &file) {
        IJT newcomer = IJT::createIJT(file, u"2"_s, u"Next"_s);
        DeliveredJob::takenFrom(file).passOnTo(newcomer);
        return newcomer.getArrivalStamp();
    };
    EXPECT_EQ(stampOfNewcomer(path("between/Brown")), earlier.getArrivalStamp());
    ASSERT_TRUE(QDir(m_root.path()).mkpath("hot") && QFile::rename(path("between/Brown"), path("hot/Brown")));
    EXPECT_GT(stampOfNewcomer(path("hot/Brown")), earlier.getArrivalStamp()) << "people have put it there";
}

// The disk keeps no notes, so the server knows each of them only once it has recorded it.
TEST_F(JobSteps, PartsThatReachTheNextFlowTogetherAreNoVersionsOfEachOther)
{
    constexpr int orders = 100;
    constexpr int parts = 16;
    ASSERT_TRUE(QDir(m_root.path()).mkdir("between"));
    std::vector<std::jthread> deliveries;
    for (quint64 part = 1; part <= parts; ++part) {
        deliveries.emplace_back([this, part] {
            refuseCalls({{SYS_lsetxattr, ENOTSUP}, {SYS_lgetxattr, ENOTSUP}});
            for (quint64 order = 1; order <= orders; ++order) {
                const QString file = path(u"%1 of %2"_s.arg(part).arg(order));
                writeFile(file);
                // In each order the 16 parts have one family and different part numbers, and they
                // go for the same file name. No disk notes are possible, so each delivery must be
                // in the record before another thread looks at the name.
                const QString delivered = DeliveredJob{.family = order, .part = part}.toText();
                OpenStep step{.puts = {{file, path(u"between/%1.pdf"_s.arg(order)), StepWork::forNextFlow, delivered}}};
                EXPECT_EQ(StepWork::rename(step, StepWork::Flush::Nothing, Logging::instance()), JobStep::Failure::None);
            }
        });
    }
    deliveries.clear();
    // A name with "v2" would mean that one part was taken for a newer version of another.
    EXPECT_EQ(list("between").filter("v2"), QStringList());
}

// Otherwise each folder for an FTP site would get a version number from then on.
TEST_F(JobSteps, ADamagedRecordOfDeliveriesIsBegunAnew)
{
    // The file is no database at all. Opening it must replace it by a usable record, which the
    // entry written and read afterwards proves.
    writeFile(path("settings/damaged.db"), QByteArray(8192, 'x'));
    DeliveredJob::openRecord(path("settings/damaged.db"));
    DeliveredJob{.arrival = 7}.record(u"site/Brown"_s);
    EXPECT_EQ(DeliveredJob::recordOf(u"site/Brown"_s).arrival, 7U);
}

// An element has cut off what told them apart, so one of them has a checksum in its name.
TEST_F(JobSteps, AJobFolderUnderADistinctNameIsReplacedWhenItComesAgain)
{
    for (const bool hasNotes : {true, false}) {
        ASSERT_TRUE(QDir(m_root.path()).mkpath("end"));
        std::thread([&] {
            if (!hasNotes)
                refuseCalls({{SYS_lsetxattr, ENOTSUP}, {SYS_lgetxattr, ENOTSUP}});
            deliverBrown("new/Brown/a", u"Brown.Bell"_s);
            for (const char *file : {"new/Brown/b", "new/Brown/c"})
                deliverBrown(file, u"Brown.Cook"_s);
        }).join();
        const QStringList delivered = QDir(path("end")).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
        // One delivery is for Bell and two are for Cook. The first for Cook needs a distinct name
        // beside that for Bell, and the second must replace it there. Three folders would mean
        // that it was not recognized.
        EXPECT_EQ(delivered.size(), 2) << delivered.join('|') << (hasNotes ? "" : " on a disk without notes");
        ASSERT_TRUE(QDir(path("end")).removeRecursively());
    }
}

// In job names, some letters take more bytes than in those of the files that arrive.
TEST_F(JobSteps, LongBengaliNamesThatDifferAtTheEndStayApart)
{
    const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
    const FlowObject end = lastFolder(*flow);
    ASSERT_TRUE(QDir(m_root.path()).mkdir("end"));
    for (const QString page : {"1.pdf", "2.pdf"}) {
        // In UTF-8 this letter has 3 bytes, so the name has 240 and 5 more for the page, which
        // fits into 255. Normalized, the letter becomes two characters with 6 bytes, which makes
        // 480. The name is then cut before the page number, and something else must keep the two
        // apart.
        const IJT job = enter(QString(80, QChar(0x09DF)) + page, "a");
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putJob(job.getActiveFileName(), path("end"), {}, end);
        EXPECT_TRUE(step.commit(Logging::instance()));
    }
    EXPECT_EQ(list("end").size(), 2);
}

// A Mac writes accents as letters of their own. Nothing is cut off here, also when the disk keeps no notes.
TEST_F(JobSteps, AnArchiveFromAMacKeepsItsName)
{
    // The letter is written as a "u" followed by the separate mark U+0308. The comparison at the
    // end is made character by character, so the name must come out just as it came in.
    const QString name = u"Order 12.Mu\u0308ller.zip"_s;
    const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
    const IJT job = enter(name, "a");
    ASSERT_TRUE(QDir(m_root.path()).mkdir("end"));
    std::thread([&] {
        refuseCalls({{SYS_lsetxattr, ENOTSUP}, {SYS_lgetxattr, ENOTSUP}});
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putJob(job.getActiveFileName(), path("end"), {}, lastFolder(*flow));
        EXPECT_TRUE(step.commit(Logging::instance()));
    }).join();
    EXPECT_EQ(list("end"), QStringList(name));
}

// A script may have written an order into its job and send that, or keep it, while its hold lasts.
TEST_F(JobSteps, NothingIsRemovedBeforeTheJobThatHoldsItIsSafe)
{
    const IJT job = enter("in/a.pdf", "a");
    writeFile(path("order.xml"), "order");
    for (const bool isSent : {false, true}) {
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        if (isSent)
            step.putJob(job.getActiveFileName(), path("in"));
        else
            step.keepJob();
        step.removeWithStep(path("order.xml"));
        // The content of files can't be flushed, so it is uncertain whether the job that now holds
        // the order is on disk. The order must stay in both rounds, whether the job is sent or
        // merely kept.
        faults.keepsNoFile = true;
        EXPECT_FALSE(step.commit(Logging::instance()));
        faults = {};
        EXPECT_EQ(step.failure(), JobStep::Failure::FolderUnreachable) << isSent;
        EXPECT_TRUE(QFile::exists(path("order.xml")));
    }
}

// Otherwise its folder would pass it over.
TEST_F(JobSteps, AJobWhoseShareHasNotAnsweredIsTakenFromItsNewFolder)
{
    IJT job = enter("in/a.pdf", "a");
    const QString from = job.getActiveFileName();
    const QString to = path("out/" + fileNameOf(from));
    ASSERT_TRUE(QFile::rename(from, to));
    // States that an empty file of ours lies at the new place, as after a rename that seemed to
    // fail. In fact the job itself is there. Completing the step must also withdraw that entry.
    Leftovers::instance().add(to, emptyItem, platform::identityOf(to));
    job.setActiveFileName(to);
    job.setOpenStep({.puts = {{from, to}}});
    EXPECT_TRUE(StepWork::complete(job));
    EXPECT_FALSE(FileManager::instance().isIgnoredFile(to));
}

// One of two folders is on a share that vanishes when the copies have their names, but are not flushed yet.
TEST_F(JobSteps, AStepThatCannotBeUndoneIsCompletedWhenItsFolderIsBack)
{
    const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
    const FlowObject end = lastFolder(*flow);
    // The message comes when "end/a.pdf" is replaced. The copy in "out" already has its name by
    // then, so the folder vanishes between the renames and the flush.
    LogThatActs log([&] { EXPECT_TRUE(QDir().rename(path("out"), path("away"))); });
    std::atomic<int> told = 0;
    FileManager::instance().setArrivalListener([&](const QString &) { ++told; });
    const Lease forgetsListener([] { FileManager::instance().setArrivalListener({}); });
    for (const bool isRestarted : {false, true}) {
        writeFile(path("end/a.pdf"), "earlier");
        const IJT job = enter("in/a.pdf", "a");
        {
            JobClaim claim = FileManager::instance().claim(job.getJobId());
            JobStep step(claim);
            step.putNewJob(job.getActiveFileName(), path("out"), {}, {}, JobStep::Take::Copy);
            step.putJob(job.getActiveFileName(), path("end"), {}, end);
            // The step can't be undone in a folder that is away, so it counts as done and is
            // completed later. Until then the job stays claimed, and no folder is told of an
            // arrival.
            EXPECT_TRUE(step.commit(log));
        }
        EXPECT_TRUE(FileManager::instance().isClaimed(job.getJobId())) << "nobody may change it now";
        EXPECT_EQ(told, 0);
        ASSERT_TRUE(QDir().rename(path("away"), path("out")));
        if (isRestarted)
            restart();
        // Two arrivals are expected, one for the copy in "out" and one for the delivered job. They
        // come in the background or, in the second round, through the new start.
        EXPECT_TRUE(waitFor([&] { return told == 2; })) << "nobody would take the jobs from their folders";
        EXPECT_FALSE(FileManager::instance().isClaimed(job.getJobId()));
        EXPECT_EQ(list("in"), QStringList());
        ASSERT_EQ(list("out").size(), 1);
        EXPECT_EQ(identify(path("out/") + list("out").first()), Newcomer::KnownJob);
        EXPECT_EQ(contentOf(path("end/a.pdf")), "a");
        ASSERT_TRUE(QFile::remove(path("out/") + list("out").first()));
        told = 0;
    }
}

// Otherwise the job would seem to have been moved back by hand, and begin anew where it lies.
TEST_F(JobSteps, AJobWaitsWhereItIsWhenItsFailedStepCannotBeTakenBackOnDisk)
{
    const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
    const FlowObject end = lastFolder(*flow);
    const auto setAway = [&](const QString &name) { EXPECT_TRUE(QDir().rename(path(name), path(name + u" away"_s))); };
    const auto bringBack = [&](const QString &name) { EXPECT_TRUE(QDir().rename(path(name + u" away"_s), path(name))); };
    LogThatActs log([&] {
        // Both go at the moment of the replacement: without "out" the step can't be carried out,
        // and without "tickets" the return can't be written. The ticket on disk therefore still
        // holds the decision, while the running server puts the job back where it was.
        setAway(u"out"_s);
        setAway(u"tickets"_s);
    });
    writeFile(path("end/a.pdf"), "earlier");
    const IJT job = enter("in/a.pdf", "a");
    {
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putNewJob(job.getActiveFileName(), path("end"), {}, end, JobStep::Take::Copy);
        step.putJob(job.getActiveFileName(), path("out"));
        EXPECT_FALSE(step.commit(log));
    }
    bringBack(u"out"_s);
    bringBack(u"tickets"_s);
    EXPECT_EQ(contentOf(path("end/a.pdf")), "earlier");
    EXPECT_TRUE(TicketStore::instance().isAt(job.getJobId(), job.getActiveFileName()));
    // The new start reads the decision that is still on disk and carries it out completely, so the
    // earlier file is replaced after all and the job is in "out".
    restart();
    EXPECT_EQ(list("in"), QStringList());
    EXPECT_EQ(list("out").size(), 1);
    EXPECT_EQ(contentOf(path("end/a.pdf")), "a");
}

// The server is killed before the line is whole again, and knows only what is in its record.
TEST_F(JobSteps, AnEmptyFileLeftByABrokenLineDoesNotKeepTheNameFromItsJob)
{
    Leftovers &leftovers = Leftovers::instance();
    leftovers.openRecord(path("leftovers"));
    const IJT job = enter("in/a.pdf", "a");
    const auto moveOn = [&] {
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putJob(job.getActiveFileName(), path("out"));
        return step.commit(Logging::instance());
    };
    std::thread([&] {
        // An empty file takes the new name, as on a share, and then the line breaks.
        refuseCalls({{SYS_renameat2, EINVAL}, {SYS_renameat, EIO}, {SYS_unlinkat, EIO}});
        EXPECT_FALSE(moveOn());
    }).join();
    ASSERT_EQ(list("out").size(), 1);
    // The record is saved first, because forget() clears the entry in memory and may change the
    // file. Written back and opened again, it leaves the server with just what a killed one would
    // find.
    const QByteArray record = contentOf(path("leftovers"));
    leftovers.forget(path("out/") + list("out").first());
    writeFile(path("leftovers"), record);
    leftovers.openRecord(path("leftovers"));
    restart();
    EXPECT_TRUE(moveOn());
    EXPECT_EQ(contentOf(path("out/") + list("out").value(0)), "a");
    // Detaches the shared record from the temporary folder, which is about to be removed.
    leftovers.openRecord({});
}

// It may be back once the disk is repaired, and would be processed twice.
TEST_F(JobSteps, ARemovedJobIsNotForgottenWhileItsDiskHasErrors)
{
    for (const bool isGoneBefore : {false, true}) {
        const QString job = enter("in/a.pdf", "a").getActiveFileName();
        ASSERT_TRUE(!isGoneBefore || QFile::remove(job));
        std::thread([&] {
            // EROFS is the answer of a disk that has become read-only. The removal may not count
            // as done then, not even if the file is already gone, since it could be back after a
            // repair.
            refuseCalls({{SYS_fremovexattr, EROFS}});
            EXPECT_FALSE(removeDrop(job, {}, Logging::instance()));
        }).join();
        std::thread([&] {
            // A full disk is no sign of such errors, so the removal counts although this call is
            // refused.
            refuseCalls({{SYS_fallocate, ENOSPC}});
            EXPECT_TRUE(removeDrop(job, {}, Logging::instance())) << "the disk is merely full";
        }).join();
    }
}

// On some shares a file can't be removed while somebody has it open. What people do with its name meanwhile is theirs.
TEST_F(JobSteps, WhatCouldNotBeRemovedAtOnceGoesLaterUnlessPeopleHaveWrittenThere)
{
    IJT job = enter("in/a.pdf", "a");
    const QString file = path("orders.csv");
    const auto moveOn = [&](const QString &folder, bool removesFile) {
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putJob(job.getActiveFileName(), path(folder));
        if (removesFile)
            step.removeWithStep(file);
        // The commit succeeds even if the file can't be removed now: the job has gone on, and the
        // file is noted as something to remove later.
        EXPECT_TRUE(step.commit(Logging::instance()));
        job = claim.ticket();
    };
    const auto failToRemove = [&](const QString &folder) {
        writeFile(file, "1");
        std::thread([&] {
            refuseCalls({{SYS_unlinkat, EBUSY}});
            moveOn(folder, true);
        }).join();
        EXPECT_TRUE(QFile::exists(file));
    };
    failToRemove("out");
    // People write to the file before the next attempt. Its content no longer matches what was
    // noted, so settle() must leave it.
    writeFile(file, "1, 2");
    Leftovers::instance().settle(file);
    EXPECT_EQ(contentOf(file), "1, 2");

    failToRemove("in");
    // Nobody has touched the file since the refused removal, so this time it goes.
    Leftovers::instance().settle(file);
    EXPECT_FALSE(QFile::exists(file));
    // The same name and content are back with an old date, as from a backup. The removal noted
    // earlier has been settled, so the next step must not apply it to this file.
    writeFile(file, "1");
    QFile restored(file);
    ASSERT_TRUE(restored.open(QIODevice::Append) &&
                restored.setFileTime(QDateTime(QDate(2020, 1, 1), QTime()), QFile::FileModificationTime));
    moveOn("out", false);
    EXPECT_TRUE(QFile::exists(file)) << "a later step has nothing to do with it";
}

TEST_F(JobSteps, AFileThatIsWrittenAnewWhileItIsCopiedIsNotDeliveredByHalves)
{
    // The source is replaced by 17 bytes during the copy, which is more than the first content of
    // one byte and less than the second of 20 MiB. Growing and shrinking must both be noticed, and
    // the half copy must not remain.
    for (const QByteArray &content : {"a"_ba, QByteArray(20 << 20, 'a')}) {
        const IJT job = enter("in/a.pdf", content);
        const CopyObserver writer([&](qint64) {
            writeFile(job.getActiveFileName(), "longer or shorter");
            return true;
        });
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putNewJob(job.getActiveFileName(), path("out"), {}, {}, JobStep::Take::Copy);
        EXPECT_FALSE(step.commit(Logging::instance()));
        EXPECT_EQ(step.failure(), JobStep::Failure::SourceChanged);
        EXPECT_TRUE(QFile::exists(job.getActiveFileName()));
        EXPECT_TRUE(list("out").isEmpty());
    }
}

TEST_F(JobSteps, AVersionNumberIsFoundAmongFewAndAmongThousands)
{
    const auto add = [&](const QString &name) {
        writeFile(path("in/" + name), "new");
        OpenStep step;
        step.puts << OpenStep::Put{path("in/" + name), path("out/" + name), u"Add version number"_s};
        EXPECT_EQ(StepWork::rename(step, StepWork::Flush::Nothing, Logging::instance()), JobStep::Failure::None);
        // rename() writes the name that the file really got back into the put, so the caller can
        // read it there.
        return QFileInfo(step.puts.first().to).fileName();
    };
    for (const char *name : {"few", "few2", "few4", "many"})
        writeFile(path("out/") + name + ".pdf", "old");
    for (int version = 2; version <= 3000; ++version)
        writeFile(path("out/many%1.pdf").arg(version), "old");
    // "few", "few2" and "few4" exist. The first gap is 3, and after that 4 is taken, so 5 follows.
    // In the other series everything up to 3000 is taken without a gap.
    for (const char *expected : {"few3.pdf", "few5.pdf"})
        EXPECT_EQ(add("few.pdf"), expected);
    for (const char *expected : {"many3001.pdf", "many3002.pdf"})
        EXPECT_EQ(add("many.pdf"), expected);
}

// Another flow may take it from there.
TEST_F(JobSteps, AResultWhoseNameWasTakenIsStillKnown)
{
    const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
    const FlowObject end = lastFolder(*flow);
    end.getField(u"DuplicateLogic"_s).setValue(u"Keep unique name"_s);
    writeFile(path("end/a.pdf"), "earlier");
    const IJT job = enter("in/a.pdf", "a");
    JobClaim claim = FileManager::instance().claim(job.getJobId());
    JobStep step(claim);
    step.keepJob();
    step.putNewJob(job.getActiveFileName(), path("end"), {}, end, JobStep::Take::Copy);
    ASSERT_TRUE(step.commit(Logging::instance()));
    // "a.pdf" is taken, so the result keeps the name with its id. The ticket must have that name,
    // not the one asked for, or another flow would not recognize the file.
    const QString result = step.tickets().last().getActiveFileName();
    EXPECT_EQ(contentOf(result), "a");
    EXPECT_EQ(identify(result), Newcomer::KnownJob);
}

// The same when a killed server has only decided it, or could not note the name any more. Scripts send several jobs in one step.
TEST_F(JobSteps, AJobWhoseNameWasTakenIsStillKnownAfterAKill)
{
    // The first value tells whether the step makes the second job anew or sends one that exists;
    // the second tells whether its file had been renamed before the kill. An existing job's new
    // ticket travels inside the step, that of a new one is stored beforehand.
    for (const auto &[isNew, isRenamed] : {std::pair(true, false), {true, true}, {false, false}, {false, true}}) {
        SCOPED_TRACE(testing::Message() << isNew << isRenamed);
        writeFile(path("end/a.pdf"), "earlier");
        IJT decider = enter("in/a.pdf", "a");
        IJT sent = isNew ? decider.createRelated() : enter("in/b.pdf", "b");
        const QString id = sent.getJobId();
        const QString from = isNew ? StepWork::stagedPath(path("end"), id) : sent.getActiveFileName();
        const QString given = path("end/_") + id + "_a.pdf";
        writeFile(from, "b");
        sent.setActiveFileName(path("end/a.pdf"));
        sent.setLeftFlow(true);
        OpenStep step;
        // Both files ask for "end/a.pdf", which is taken, so each has to fall back to the name
        // with its own id. The identity lets the start recognize a file that already has that
        // name.
        for (const auto &[source, job] : {std::pair(from, id), {decider.getActiveFileName(), decider.getJobId()}})
            step.puts << OpenStep::Put{.from = source,
                                       .to = path("end/a.pdf"),
                                       .duplicates = StepWork::duplicateRule(u"Keep unique name"_s, job),
                                       .identity = platform::identityOf(source)};
        if (isNew)
            ASSERT_TRUE(TicketStore::instance().create(sent, TicketStore::Flush::No));
        else
            step.tickets << QString::fromUtf8(sent.toXml());
        decider.setActiveFileName(path("end/a.pdf"));
        decider.setLeftFlow(true);
        decider.setOpenStep(step);
        ASSERT_TRUE(TicketStore::instance().write(decider, TicketStore::Flush::No));
        // In these rounds the file is where the step would have put it, while the tickets still
        // name "end/a.pdf". The start must find it and correct the ticket.
        ASSERT_TRUE(!isRenamed || QFile::rename(from, given));
        restart();
        EXPECT_EQ(contentOf(given), "b");
        for (const QString &result : {given, path("end/_") + decider.getJobId() + "_a.pdf"})
            EXPECT_EQ(identify(result), Newcomer::KnownJob) << result;
    }
}

TEST_F(JobSteps, AJobWithTheNameOfACompanionIsNotTakenForOne)
{
    writeFile(path("out/._a.pdf"), "earlier");
    writeFile(path("out/.staged.part"), "later");
    // "._a.pdf" would be the companion of a file "a.pdf", but here it is a target of its own. The
    // rule "Fail" has to protect it, so it can't be swept away as a mere attachment.
    OpenStep step{.puts = {{path("out/.staged.part"), path("out/._a.pdf"), u"Fail"_s}}};
    EXPECT_EQ(StepWork::rename(step, StepWork::Flush::Targets, Logging::instance()), JobStep::Failure::NameTaken);
}

TEST_F(JobSteps, AJobGoesOnWhenItsFolderWasMovedWhileTheServerStood)
{
    const QString name = QFileInfo(enter("in/a.pdf", "a").getActiveFileName()).fileName();
    ASSERT_TRUE(QDir().rename(path("in"), path("moved")));
    restart();
    // The ticket still has the old path. The prefix in the file name is enough to know the job in
    // its new folder, provided that the file still has its former owner, as the following check
    // shows.
    EXPECT_EQ(identify(path("moved/" + name)), Newcomer::KnownJob);
    constexpr uid_t stranger = 65534;
    if (::geteuid() == 0 && ::chown(QFile::encodeName(path("moved/" + name)), stranger, stranger) == 0)
        EXPECT_EQ(identify(path("moved/" + name)), Newcomer::NewJob) << "somebody else uses its name";
}

TEST_F(JobSteps, AFileInAJobsPlaceIsTheJobOnlyWhenItsWriterCouldReplaceIt)
{
    if (::geteuid() != 0)
        GTEST_SKIP() << "needs root to make a file of somebody else's";
    constexpr uid_t writer = 65534;
    const IJT job = enter("in/a.pdf", "a");
    const QByteArray file = QFile::encodeName(job.getActiveFileName());
    // Sets mode and owner of the folder and then asks three methods, which must agree: whether the
    // file has a ticket, whether the job has vanished, and how its folder would identify the file.
    const auto isJob = [&](mode_t folderMode, uid_t folderOwner) {
        const QByteArray folder = QFile::encodeName(path("in"));
        EXPECT_EQ(::chown(folder, folderOwner, folderOwner), 0);
        EXPECT_EQ(::chmod(folder, folderMode), 0);
        const bool isKnown = FileManager::instance().getFileIJT(job.getActiveFileName()).has_value();
        EXPECT_EQ(FileManager::instance().hasVanished(job), !isKnown);
        EXPECT_EQ(identify(job.getActiveFileName()) != Newcomer::NewJob, isKnown);
        return isKnown;
    };
    EXPECT_TRUE(isJob(01777, 0));
    ASSERT_TRUE(QFile::remove(job.getActiveFileName()));
    writeFile(job.getActiveFileName(), "b");
    ASSERT_EQ(::chown(file, writer, writer), 0);
    // With the sticky bit (01777) a file can be replaced by its owner, the folder's owner or root.
    // The writer was none of these for the old file, so his file is not the job. It is when he
    // owns the folder or when the sticky bit is off.
    EXPECT_FALSE(isJob(01777, 0)) << "a stranger has waited for its name";
    EXPECT_TRUE(isJob(01777, writer));
    EXPECT_TRUE(isJob(0777, 0)) << "a colleague has saved it";
}

TEST_F(JobSteps, AJobFolderThatIsTakenApartStaysOnlyWhenSomethingWasAddedMeanwhile)
{
    for (const bool getsMore : {false, true}) {
        SCOPED_TRACE(getsMore);
        writeFile(path("old.pdf"), {}); // Neither its size nor its age tells that it is new there.
        writeFile(path("in/job/pages/a.pdf"), "a");
        writeFile(path("in/job/.hidden"), "");
        writeFile(path("in/job/Thumbs.db"));
        // Links are pieces of their own. One leads to a folder and one to nothing, and both must
        // be sent as links, without following them.
        ASSERT_TRUE(QFile::link(path("settings"), path("in/job/link")) && QFile::link(path("nowhere"), path("in/job/broken")));
        const IJT entered = enter("in/job");
        const QString job = entered.getActiveFileName();

        JobClaim claim = FileManager::instance().claim(entered.getJobId());
        JobStep step(claim);
        // Notes what the folder holds now. Whatever appears later and is not sent keeps the folder
        // from being removed; ".hidden" was there before and does not.
        step.keepLateAdditions();
        step.putNewJob(job + "/pages", path("out"));
        step.putNewJob(job + "/link", path("out"));
        step.putNewJob(job + "/broken", path("out"));
        step.putNewJob(job + "/Thumbs.db", path("out"));
        writeFile(job + "/.DS_Store", QByteArray(6'148, 'x')); // A Mac shows it.
        if (getsMore) {
            // The file comes in by a rename, so it keeps its old date and its size of zero. Only
            // its name tells that it was not there before.
            ASSERT_TRUE(QFile::rename(path("old.pdf"), job + "/late.pdf"));
        }
        ASSERT_TRUE(step.commit(Logging::instance()));
        claim.release();

        EXPECT_EQ(QFile::exists(job), getsMore);
        if (getsMore) {
            EXPECT_EQ(identify(job), Newcomer::KnownJob);
        }
    }
}

TEST_F(JobSteps, AJobComesBackToWhereItsLeftoverLies)
{
    const IJT job = enter("in/a.pdf", "a");
    writeFile(path("a.pdf"), "result");
    JobClaim claim = FileManager::instance().claim(job.getJobId());
    // The original can't be reached while the job goes on to "out", so it stays behind as a
    // leftover at the very path to which the job returns below.
    ASSERT_TRUE(QDir().rename(path("in"), path("away")));
    JobStep onward(claim);
    onward.putJob(path("a.pdf"), path("out"));
    ASSERT_TRUE(onward.commit(Logging::instance()));
    ASSERT_TRUE(QDir().rename(path("away"), path("in")));

    JobStep back(claim);
    // The leftover holds the name but must not stop the job from coming back. Afterwards the file
    // at this path is the job, so the mark to ignore it has to be gone.
    back.putJob(claim.ticket().getActiveFileName(), path("in"));
    EXPECT_TRUE(back.commit(Logging::instance()));
    EXPECT_EQ(contentOf(claim.ticket().getActiveFileName()), "result");
    EXPECT_FALSE(FileManager::instance().isIgnoredFile(claim.ticket().getActiveFileName()));
}

// Its share may break, or somebody may have one of its files open.
TEST_F(JobSteps, AReplacedJobFolderThatCannotBeRemovedYetIsNoNewJob)
{
    writeFile(path("new/Brown/a"), "a");
    writeFile(path("Brown/a"), "result");
    const IJT entered = enter("new/Brown");
    const QString job = entered.getActiveFileName();
    std::thread([&] {
        // The replacement itself works, but the old folder, now under another name, can't be
        // deleted. The step must succeed all the same.
        refuseCalls({{SYS_unlinkat, EBUSY}});
        JobClaim claim = FileManager::instance().claim(entered.getJobId());
        JobStep step(claim);
        step.putJob(path("Brown"), path("in"), QFileInfo(job).fileName());
        EXPECT_TRUE(step.commit(Logging::instance()));
    }).join();
    // The later of the two names is the old folder that was set aside. It must be ignored, or its
    // content would enter as a job; the next start removes it.
    const QFileInfoList items = QDir(path("in")).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name);
    ASSERT_EQ(items.size(), 2);
    EXPECT_EQ(identify(items.last().filePath()), Newcomer::Ignore);
    restart();
    EXPECT_FALSE(QFile::exists(items.last().filePath()));
    EXPECT_EQ(contentOf(job + "/a"), "result");
}

TEST_F(JobSteps, AReplacedDeliveryThatCannotBeRemovedYetGoesLater)
{
    const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
    ASSERT_TRUE(QDir(m_root.path()).mkdir("end"));
    const auto deliver = [&] {
        const IJT job = enter("in/a.pdf", "a");
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putJob(job.getActiveFileName(), path("end"), {}, lastFolder(*flow));
        EXPECT_TRUE(step.commit(Logging::instance()));
    };
    deliver();
    std::thread([&] {
        refuseCalls({{SYS_unlinkat, EBUSY}});
        deliver();
    }).join();
    // The second delivery has replaced the first but could not delete it. The listing below
    // includes hidden files, so nothing may be left of the old one under any name.
    restart();
    EXPECT_EQ(QDir(path("end")).entryList(QDir::Files | QDir::Hidden), QStringList("a.pdf"));
}

TEST_F(JobSteps, WhatCannotBeMeasuredNowStays)
{
    const QString copy = path("in/." + QString(32, 'f') + ".part/inner/a");
    writeFile(copy);
    writeFile(path("new/job/pages/a.pdf"));
    const IJT entered = enter("new/job");
    const QString job = entered.getActiveFileName();
    JobClaim claim = FileManager::instance().claim(entered.getJobId());
    JobStep step(claim);
    std::thread([&] {
        refuseCall(SYS_openat, 2, O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW, EIO); // Only what measures folders does this.
        EXPECT_FALSE(FileManager::instance().settleStagedCopies(path("in")));
        // The content can't be read at this moment, so there is nothing with which to compare
        // later. The commit must then fail instead of removing the folder, since nobody could say
        // whether "late.pdf" was added.
        step.keepLateAdditions();
    }).join();
    EXPECT_TRUE(QFile::exists(copy)) << "another server may be writing it";
    step.putNewJob(job + "/pages", path("out"));
    writeFile(job + "/late.pdf");
    EXPECT_FALSE(step.commit(Logging::instance()));
    EXPECT_EQ(step.failure(), JobStep::Failure::SourceChanged) << "it is tried again";
    EXPECT_TRUE(QFile::exists(job + "/late.pdf") && QFile::exists(job + "/pages/a.pdf"));
}

// The share has carried out the rename, but its answer was lost.
TEST_F(JobSteps, AnEmptyJobIsNotTakenForTheFileThatHeldItsName)
{
    const IJT job = enter("in/a.pdf", {});
    const QString from = job.getActiveFileName();
    const QString to = path("out/") + QFileInfo(from).fileName();
    std::thread([&] {
        refuseCalls({{SYS_renameat2, EINVAL}, {SYS_renameat, EIO}, {SYS_unlinkat, EIO}});
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putJob(from, path("out"));
        EXPECT_FALSE(step.commit(Logging::instance()));
    }).join();
    // Makes up for the rename that seemed to fail. The job is empty, just like the file that was
    // put there to hold the name, so neither size nor content tells them apart, and settle() must
    // go by the identity.
    ASSERT_EQ(::rename(qPrintable(from), qPrintable(to)), 0);
    Leftovers::instance().settle(to);
    EXPECT_TRUE(QFile::exists(to));
    EXPECT_EQ(identify(to), Newcomer::KnownJob);
}

// The earlier delivery, whose name was taken, has been fetched since. After a kill, a share may still show the file's old name,
// too.
TEST_F(JobSteps, AStartFindsADeliveredJobByItsIdentity)
{
    const auto showOldName = [&](const QString &staged) {
        ASSERT_EQ(::link(QFile::encodeName(path("end/a2.pdf")), QFile::encodeName(staged)), 0);
        refuseCalls({{SYS_renameat2, ENOENT}});
    };
    // In the first two cases the file was delivered as "a2.pdf" while the ticket still says
    // "a.pdf"; in the second, its old name is visible as well. In the third the job has its name,
    // and a different file lies under the staged name. That one must not be delivered over it.
    const std::tuple<QString, QString, std::function<void(QString)>> cases[] = {
        {u"Add version number"_s, u"a2.pdf"_s, [](const QString &) {}},
        {u"Add version number"_s, u"a2.pdf"_s, showOldName},
        {StepWork::overwrite, u"a.pdf"_s, [](const QString &staged) { writeFile(staged, "old"); }}};
    for (const auto &[duplicates, name, prepare] : cases) {
        const IJT job = enter("in/a.pdf", "a");
        const QString from = job.getActiveFileName();
        const QString staged = StepWork::stagedPath(path("end"), job.getJobId());
        const QString delivered = path("end/") + name;
        writeFile(delivered, "a");
        IJT decided = job;
        decided.setActiveFileName(path("end/a.pdf"));
        decided.setLeftFlow(true);
        decided.setOpenStep({.puts = {{.from = staged,
                                       .to = path("end/a.pdf"),
                                       .duplicates = duplicates,
                                       .delivered = DeliveredJob{.arrival = 7}.toText(),
                                       .identity = platform::identityOf(delivered)}},
                             .drops = {from}});
        ASSERT_TRUE(TicketStore::instance().write(decided, TicketStore::Flush::No));
        std::thread([&] {
            prepare(staged);
            restart();
        }).join();
        EXPECT_FALSE(QFile::exists(from));
        EXPECT_EQ(FileManager::instance().getFileIJTByPrefix(job.getJobId())->getActiveFileName(), delivered);
        // The note that belongs to the delivery must be recorded under the name that was really
        // given, even though the rename itself was done before the start.
        EXPECT_EQ(DeliveredJob::recordOf(delivered).arrival, 7U);
        EXPECT_EQ(contentOf(delivered), "a");
    }
}

// Its share breaks when a later result is about to take its place. Only this folder holds the job then.
TEST_F(JobSteps, AJobFolderSetAsideIsNoLeftoverOfAnEarlierOne)
{
    writeFile(path("new/Brown/a"), "a");
    const IJT entered = enter("new/Brown");
    const QString job = entered.getActiveFileName();
    const auto replaceWith = [&](const QByteArray &content) {
        writeFile(path("Brown/a"), content);
        JobClaim claim = FileManager::instance().claim(entered.getJobId());
        JobStep step(claim);
        step.putJob(path("Brown"), path("in"), QFileInfo(job).fileName());
        return step.commit(Logging::instance());
    };
    std::thread([&] {
        refuseCalls({{SYS_unlinkat, EBUSY}});
        EXPECT_TRUE(replaceWith("first"));
    }).join();
    const QString aside = QDir(path("in")).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name).last().filePath();
    ASSERT_NE(aside, job);
    // Somebody deletes the folder that could not be removed, but the entry for its path may still
    // exist. The next replacement uses the path again, this time for the folder that holds the
    // job.
    ASSERT_TRUE(QDir(aside).removeRecursively());
    std::thread([&] {
        const auto refuse = [](int error) { return sock_filter BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | unsigned(error)); };
        // A rename passes if the handles of both folders, args[0] and args[2], are equal. So the
        // job folder can be set aside within "in", but the new one can't come in from elsewhere.
        // The jump of 5 leads past the end of this list, so obeyFilter() has to add the step that
        // lets other calls through.
        std::vector<sock_filter> steps{BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                                       BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_renameat2, 0, 1),
                                       refuse(EINVAL),
                                       BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_unlinkat, 0, 1),
                                       refuse(EIO),
                                       BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_renameat, 0, 5),
                                       BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[0])),
                                       BPF_STMT(BPF_MISC | BPF_TAX, 0),
                                       BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[2])),
                                       BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_X, 0, 1, 0),
                                       refuse(EIO)};
        obeyFilter(steps);
        EXPECT_FALSE(replaceWith("second"));
    }).join();
    // The job is now where the first leftover used to be. settle() must not take this folder for
    // that leftover, as it would delete the one copy there is.
    EXPECT_EQ(contentOf(aside + "/a"), "first");
    // As the timer does.
    Leftovers::instance().settle(aside);
    EXPECT_EQ(contentOf(aside + "/a"), "first");
}

TEST_F(JobSteps, AResultWaitsWhenTheLineBreaksAsItReplacesItsJob)
{
    const IJT job = enter("in/a.pdf", "a");
    const QString file = job.getActiveFileName();
    writeFile(path("b"), "b");
    std::thread([&] {
        // Both kinds of rename fail, so there is no way around it with an empty file. The old
        // content must stay in place, and the failure says that the folder can't be reached, so
        // the step can be tried again.
        refuseCalls({{SYS_renameat2, EIO}, {SYS_renameat, EIO}});
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putJob(path("b"), path("in"), QFileInfo(file).fileName());
        EXPECT_FALSE(step.commit(Logging::instance()));
        EXPECT_EQ(step.failure(), JobStep::Failure::FolderUnreachable);
    }).join();
    EXPECT_EQ(contentOf(file), "a");
}

// By then the share answers again, so nothing is left of the empty file that has held the name.
TEST_F(JobSteps, AJobWaitsWhenTheLineBreaksOnlyAsItIsRenamed)
{
    const IJT job = enter("in/a.pdf", "a");
    for (const bool canOpenFolder : {true, false})
        std::thread([&] {
            // In the first round the folder can be opened and the line breaks at the rename; the
            // empty file can be removed, as that call is not refused. In the second the folder
            // can't even be opened. Both must end as an unreachable folder with nothing left in
            // "out".
            if (canOpenFolder) {
                refuseCalls({{SYS_renameat2, EINVAL}, {SYS_renameat, ESTALE}});
            } else {
                refuseCalls({{SYS_openat2, EIO}});
                refuseCall(SYS_openat, 2, O_PATH | O_DIRECTORY | O_CLOEXEC, EIO);
            }
            JobClaim claim = FileManager::instance().claim(job.getJobId());
            JobStep step(claim);
            step.putJob(job.getActiveFileName(), path("out"));
            EXPECT_FALSE(step.commit(Logging::instance()));
            EXPECT_EQ(step.failure(), JobStep::Failure::FolderUnreachable) << canOpenFolder;
        }).join();
    EXPECT_EQ(list("out"), QStringList());
}

// The first rename sets the earlier delivery aside.
TEST_F(JobSteps, AJobFolderWaitsWhenTheLineBreaksAsItReplacesAnEarlierDelivery)
{
    ASSERT_TRUE(QDir(m_root.path()).mkpath("end"));
    deliverBrown("new/Brown/a");
    writeFile(path("new/Brown/b"), "b");
    const IJT job = enter("new/Brown");
    const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
    std::thread([&] {
        refuseNewNames(EIO);
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putJob(job.getActiveFileName(), path("end"), {}, lastFolder(*flow));
        EXPECT_FALSE(step.commit(Logging::instance()));
        EXPECT_EQ(step.failure(), JobStep::Failure::FolderUnreachable);
    }).join();
    // The earlier delivery must be back under its name. Its content is the path from which
    // deliverBrown() made it, which tells it from the new job's file b.
    EXPECT_EQ(contentOf(path("end/Brown/a")), "new/Brown/a");
}

// Each kind of share has its own error for that, and one for a file that another machine has replaced. What isn't on a disk, such
// as "/proc", counts as one.
TEST_F(JobSteps, ACopyWaitsWhenTheLineToItsShareBreaks)
{
    using enum JobStep::Failure;
    const QString file = u"/proc/self/status"_s;
    ASSERT_EQ(FileHandler::presenceOf(file), Presence::There);
    for (const auto &[error, failure] : {std::pair(EIO, FolderUnreachable),
                                         {EHOSTDOWN, FolderUnreachable},
                                         {ENOTCONN, FolderUnreachable},
                                         {ETIMEDOUT, FolderUnreachable},
                                         {EBADF, FolderUnreachable},
                                         {ESTALE, SourceChanged}})
        std::thread([&, error = error, failure = failure] {
            // Both calls are refused, so the copy can't get the data by one when the other fails.
            // ESTALE means that the file behind the handle is no longer the same, so it counts as
            // a changed source and not as a broken line.
            refuseCalls({{SYS_copy_file_range, error}, {SYS_read, error}});
            JobStep step(u"1"_s, u"Jobs"_s);
            step.putNewJob(file, path("in"), {}, {}, JobStep::Take::Copy);
            EXPECT_FALSE(step.commit(Logging::instance()));
            EXPECT_EQ(step.failure(), failure) << error;
        }).join();
}

// On a share, access() may allow what its server then refuses. A job that can't leave its own folder is refused in the same way.
TEST_F(JobSteps, AJobWaitsForTheRightsToWriteOnAShare)
{
    using enum JobStep::Failure;
    using enum JobStep::Take;
    const IJT job = enter("in/a.pdf", "a");
    // The rename is refused in each round. If no new file can be made in the target folder either,
    // the rights are lacking there, and the job waits. If the target would accept one, the refusal
    // has another reason and is reported as "Other".
    for (const auto &[take, isTargetClosed, failure] :
         {std::tuple(Move, true, NoPermission), {Copy, true, NoPermission}, {Move, false, Other}})
        std::thread([&] {
            refuseCalls({{SYS_renameat2, EACCES}});
            if (isTargetClosed)
                refuseCall(SYS_openat, 2, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC | O_NOFOLLOW, EACCES);
            JobClaim claim = FileManager::instance().claim(job.getJobId());
            JobStep step(claim);
            step.putJob(job.getActiveFileName(), path("out"), {}, {}, take);
            EXPECT_FALSE(step.commit(Logging::instance()));
            EXPECT_EQ(step.failure(), failure) << (take == Move) << isTargetClosed;
        }).join();
    EXPECT_EQ(contentOf(job.getActiveFileName()), "a");
    EXPECT_EQ(list("out"), QStringList());
}

TEST_F(JobSteps, AJobWaitsForTheRightsToLeaveItsFolder)
{
    // This folder is in shared memory and so on another file system, where a move can't be a
    // rename. It has to copy the file and remove the original.
    const QTemporaryDir otherDisk("/dev/shm/steps-XXXXXX");
    const IJT job = enter("in/a.pdf", "a");
    const IJT other = enter("in/b.pdf", "b");
    ASSERT_TRUE(QFile::setPermissions(path("in"), QFile::ReadOwner | QFile::ExeOwner));
    std::thread([&] {
        // The thread has to obey the permissions even if the test runs as root, who could
        // otherwise change the folder regardless.
        obeyFilePermissions();
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobClaim otherClaim = FileManager::instance().claim(other.getJobId());
        // The source folder can be read but not changed. For "out" the rename is refused; for the
        // other disk the copy would succeed and the removal of the original would not. Both must
        // be found out before the job goes on, or it would be there twice.
        for (const QString &folder : {path("out"), otherDisk.path()}) {
            JobStep step(claim);
            step.putJob(job.getActiveFileName(), folder);
            step.addJob(otherClaim, other);
            step.keepJob();
            EXPECT_FALSE(step.commit(Logging::instance())) << folder;
            EXPECT_EQ(step.failure(), JobStep::Failure::NoPermission);
        }
    }).join();
}

// A server was killed as its empty file held the name; now somebody has that open, and it can't be removed.
TEST_F(JobSteps, AnEmptyFileThatCannotBeRemovedNowIsNotTheJob)
{
    const IJT job = enter("in/a.pdf", "a");
    const QString from = job.getActiveFileName();
    const QString staged = StepWork::stagedPath(path("out"), job.getJobId());
    writeFile(staged, "a");
    IJT decided = job;
    decided.setActiveFileName(path("out/" + QFileInfo(from).fileName()));
    // The decided place has an empty file, while the staged copy still holds the content. Since
    // the identity noted is that of the staged file, the empty one can be recognized as a mere
    // holder of the name.
    writeFile(decided.getActiveFileName(), {});
    decided.setOpenStep({.puts = {{.from = staged, .to = decided.getActiveFileName(), .identity = platform::identityOf(staged)}},
                         .drops = {from},
                         .copied = {{from, *Extent::of(from.toUtf8())}}});
    ASSERT_TRUE(TicketStore::instance().write(decided, TicketStore::Flush::No));
    std::thread([&] {
        refuseCalls({{SYS_unlinkat, EBUSY}});
        restart();
    }).join();
    Leftovers::instance().settle(from);
    restart();
    (void)FileManager::instance().settleStagedCopies(path("out"));
    // The empty file could not be removed in the first start. However the later attempts turn out,
    // the content "a" must exist somewhere: as the original or under the decided name.
    EXPECT_TRUE(QFile::exists(from) || contentOf(decided.getActiveFileName()) == "a");
}

TEST_F(JobSteps, AJobFolderIsNotTakenApartWhileAPieceCannotBeMeasured)
{
    writeFile(path("old.pdf"), {});
    for (const char *page : {"1", "2", "3"})
        writeFile(path("new/job/pages/") + page);
    const IJT entered = enter("new/job");
    const QString job = entered.getActiveFileName();
    JobClaim claim = FileManager::instance().claim(entered.getJobId());
    JobStep step(claim);
    step.keepLateAdditions();
    step.putNewJob(job + "/pages", path("out"));
    ASSERT_TRUE(QFile::rename(path("old.pdf"), job + "/late.pdf"));
    // The folder's content was noted before, but now it can't be compared. The late file, which is
    // empty and old, would be lost if the step went on; settle() below must not remove the folder
    // either.
    std::thread([&] {
        refuseCall(SYS_openat, 2, O_RDONLY | O_DIRECTORY | O_CLOEXEC | O_NOFOLLOW, EIO);
        EXPECT_FALSE(step.commit(Logging::instance()));
    }).join();
    Leftovers::instance().settle(job);
    EXPECT_TRUE(QFile::exists(job + "/late.pdf"));
}

TEST_F(JobSteps, AJobIsNotCopiedWhileItCannotBeMeasured)
{
    writeFile(path("new/a.pdf"));
    JobStep step(u"1"_s, u"Jobs"_s);
    step.putNewJob(path("new/a.pdf"), path("out"), {}, {}, JobStep::Take::Copy);
    // Set just before the commit, on the thread that commits. The copy could be read, but its
    // source can't be measured to see whether it stayed the same.
    faults.unmeasured = "/new/a.pdf";
    EXPECT_FALSE(step.commit(Logging::instance())) << "its source would seem to have grown, and would come again";
    faults = {};
    EXPECT_EQ(step.failure(), JobStep::Failure::SourceChanged);
}

// Until many large jobs are copied, somebody has time to rename the first.
TEST_F(JobSteps, AJobThatIsRenamedWhileAnotherIsCopiedDoesNotGoOnTwice)
{
    const QTemporaryDir otherDisk("/dev/shm/steps-XXXXXX");
    JobClaim one = FileManager::instance().claim(enter("in/a.pdf", "a").getJobId());
    JobClaim other = FileManager::instance().claim(enter("in/b.pdf", "b").getJobId());
    const QString file = one.ticket().getActiveFileName();
    JobStep step(one);
    step.putJob(file, otherDisk.path());
    step.addJob(other, other.ticket());
    step.putJob(other.ticket().getActiveFileName(), otherDisk.path());
    // The action runs when the second file is measured, after the first has been handled. The
    // first then has a name that no ticket knows, so it could not be removed, and the step must
    // give up instead of sending its copy on.
    interference = {"_b.pdf", [&] { EXPECT_TRUE(QFile::rename(file, file + ".pdf")); }};
    EXPECT_FALSE(step.commit(Logging::instance()));
    EXPECT_EQ(step.failure(), JobStep::Failure::SourceChanged);
}

// A folder stays when it has changed, and all that was copied out of it would come again.
TEST_F(JobSteps, AJobFolderThatIsChangedWhileItsPiecesAreCopiedDoesNotGoOnTwice)
{
    const QTemporaryDir otherDisk("/dev/shm/steps-XXXXXX");
    const struct
    {
        const char *when;
        // A piece already copied is changed, a file is added, or the whole folder gets another
        // name. Each happens while a later piece or the folder itself is measured, so the pieces
        // must be checked once more at the end.
        std::function<void(const QString &job)> change;
    } cases[] = {{"/b.pdf", [](const QString &job) { writeFile(job + "/a.pdf", "longer"); }},
                 {"/b.pdf", [](const QString &job) { writeFile(job + "/late.pdf"); }},
                 {"_job", [](const QString &job) { EXPECT_TRUE(QDir().rename(job, job + " 2")); }}};
    for (const auto &[when, change] : cases) {
        for (const char *name : {"/a.pdf", "/b.pdf"})
            writeFile(path("in/job") + name, "1");
        const IJT entered = enter("in/job");
        const QString job = entered.getActiveFileName();
        JobClaim claim = FileManager::instance().claim(entered.getJobId());
        JobStep step(claim);
        step.keepLateAdditions();
        for (const char *name : {"/a.pdf", "/b.pdf"})
            step.putNewJob(job + name, otherDisk.path());
        // Set after the pieces have been added to the step, so that measuring done by those calls
        // does not set it off; it waits for the commit.
        interference = {when, [&] { change(job); }};
        EXPECT_FALSE(step.commit(Logging::instance()));
        EXPECT_EQ(step.failure(), JobStep::Failure::SourceChanged);
        // The copies made so far must be gone from the other disk, because the folder stays and
        // will be sent again as a whole.
        EXPECT_TRUE(FileHandler::getFileList(otherDisk.path()).isEmpty());
    }
}

TEST_F(JobSteps, ACopyIsTakenBackAlsoWhenItsShareHasNotToldWhatItIs)
{
    for (const char *name : {"new/a.pdf", "new/b.pdf", "end/b.pdf"})
        writeFile(path(name));
    const auto flow = Flow::createEmptyFlow(u"Jobs"_s);
    const FlowObject end = lastFolder(*flow);
    end.getField(u"DuplicateLogic"_s).setValue(u"Fail"_s);
    JobStep step(u"1"_s, u"Jobs"_s);
    const IJT &job = step.putNewJob(path("new/a.pdf"), path("out"), {}, {}, JobStep::Take::Copy);
    const QString copy = job.getActiveFileName();
    step.putNewJob(path("new/b.pdf"), path("end"), {}, end, JobStep::Take::Copy);
    // The first request for the identity of the copy fails. The second job then finds its name
    // taken under the rule "Fail", so the step is undone, and the copy must be recognized as ours
    // in spite of the failed request.
    faults.unknownOnce = "_a.pdf";
    EXPECT_FALSE(step.commit(Logging::instance()));
    // Shows that the refusal really took place; statx() clears it at that moment.
    EXPECT_TRUE(faults.unknownOnce.empty());
    EXPECT_FALSE(QFile::exists(copy)) << "the next try would deliver the job again";
}

TEST_F(JobSteps, AJobStaysOneWhenItsShareBreaksAsAResultReplacesIt)
{
    const IJT job = enter("in/a.pdf", "a");
    writeFile(path("new/a.pdf"), "better");
    std::thread([&] {
        refuseCalls({{SYS_renameat2, EINVAL}, {SYS_renameat, EIO}, {SYS_unlinkat, EIO}});
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putJob(path("new/a.pdf"), path("in"));
        EXPECT_FALSE(step.commit(Logging::instance()));
    }).join();
    // After the break the folder may hold the job, the result and an empty file in any
    // combination. None of them may look like a new job, or the same work would be done twice.
    for (const QString &file : list("in"))
        EXPECT_NE(identify(path("in/" + file)), Newcomer::NewJob) << file.toStdString();
}

// The share breaks as the job is copied there, and comes back. Somebody has lost patience and moves the job by hand, perhaps over
// the copy that has arrived after all.
TEST_F(JobSteps, AJobMovedByHandWhileItsShareIsAwayStays)
{
    for (const bool hasArrived : {false, true}) {
        const IJT job = enter("in/a.pdf", "a");
        const QString from = job.getActiveFileName();
        const QString to = path("out/") + QFileInfo(from).fileName();
        copyOverBreakingLine(job);
        // In the second round the staged copy gets its name after all, so the file written by hand
        // goes over that copy. In the first it goes over the empty file that still holds the name.
        if (hasArrived)
            ASSERT_EQ(::rename(qPrintable(StepWork::stagedPath(path("out"), job.getJobId())), qPrintable(to)), 0);
        writeFile(to, "a");
        ASSERT_TRUE(QFile::remove(from));
        // As the timer does.
        Leftovers::instance().settle(to);
        EXPECT_EQ(contentOf(to), "a") << hasArrived;
    }
}

// It would go on as an empty one.
TEST_F(JobSteps, AJobRemovedByHandWhileItsShareIsAwayDoesNotComeBackEmpty)
{
    const IJT job = enter("in/a.pdf", "a");
    const QString to = path("out/") + QFileInfo(job.getActiveFileName()).fileName();
    copyOverBreakingLine(job);
    ASSERT_TRUE(QFile::remove(job.getActiveFileName()));
    // As the timer does.
    Leftovers::instance().settle(to);
    EXPECT_FALSE(QFile::exists(to));
}

// A server was killed as it put a result on a share. At the start the line breaks once more, while our empty file has the name.
TEST_F(JobSteps, AJobStaysUntilItsResultIsSeenThoughAnEmptyFileHasItsName)
{
    const IJT job = enter("in/a.pdf", "a");
    const QString from = job.getActiveFileName();
    const QString result = path("temporary/b.pdf");
    writeFile(result, "b");
    IJT decided = job;
    decided.setActiveFileName(path("out/" + QFileInfo(from).fileName()));
    // The step is open with a result from a temporary folder, and the original is to be dropped
    // once the result has its name. During the first start the empty file takes that name, but the
    // rename fails.
    decided.setOpenStep({.puts = {{.from = result, .to = decided.getActiveFileName(), .identity = platform::identityOf(result)}},
                         .drops = {from},
                         .copied = {{from, *Extent::of(from.toUtf8())}}});
    ASSERT_TRUE(TicketStore::instance().write(decided, TicketStore::Flush::No));
    std::thread([&] {
        refuseCalls({{SYS_renameat2, EINVAL}, {SYS_renameat, EIO}, {SYS_unlinkat, EIO}});
        EXPECT_TRUE(FileManager::instance().open(path("tickets")));
    }).join();
    // As the server does now.
    ASSERT_TRUE(QFile::remove(result));
    restart();
    // Either the result has arrived, or the original must still be there. An empty file under the
    // decided name is no proof that it may be dropped.
    EXPECT_TRUE(QFile::exists(from) || contentOf(decided.getActiveFileName()) == "b") << list("out").join(' ');
}

// The share breaks while our empty file holds the name there, and comes back.
TEST_F(JobSteps, OurEmptyFileGoesWhenTheShareIsBack)
{
    // In the first round settle() removes the empty file before the next attempt. In the second
    // the step meets it itself, together with the staged copy from the failed attempt, and must
    // put the job in its place and not call the name taken.
    for (const bool settles : {true, false}) {
        const IJT job = enter("in/a.pdf", "a");
        const QString from = job.getActiveFileName();
        const QString to = path("out/") + QFileInfo(from).fileName();
        copyOverBreakingLine(job);
        if (settles) {
            Leftovers::instance().settle(to);
            EXPECT_FALSE(QFile::exists(to));
        }
        JobClaim claim = FileManager::instance().claim(job.getJobId());
        JobStep step(claim);
        step.putJob(from, path("out"), {}, {}, JobStep::Take::Copy);
        EXPECT_TRUE(step.commit(Logging::instance())) << int(step.failure());
        EXPECT_EQ(contentOf(to), "a") << settles;
    }
}
