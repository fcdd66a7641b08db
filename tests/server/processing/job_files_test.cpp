/*
 * Checks how jobs that other users can write to are brought into folders of the server's own, and
 * how they leave again without loss or a second run. The OwnFolders tests call takeOverFolders()
 * on a small tree on disk, where an empty string means success and other text a refusal. The
 * JobFilesFlow tests prepare files, start a whole server, then put a job in and wait for its
 * results. The ElementRun tests drive one JobFiles object in a fixed order: takeIn(), commit of
 * the step, putBack().
 */
#include "corekit/element/element_run.h"
#include "corekit/files/job_name.h"
#include "server/processing/job_files.h"
#include "server/processing/own_folders.h"
#include "server/support/flow_bench.h"
#include "support/files.h"
#include "support/refused_calls.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <atomic>
#include <fcntl.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

using namespace ZECore;

namespace {

// Sets the mode with chmod because the umask would take the write right for others away from a
// newly made folder.
void openToAll(const QString &folder)
{
    ASSERT_EQ(::chmod(QFile::encodeName(folder), 0777), 0) << folder;
}

// The target is stored as given and need not exist. A relative one counts from the folder that
// holds the link, not from the working directory.
void link(const QString &target, const QString &path)
{
    ASSERT_TRUE(QFile::link(target, path)) << path;
}

class OwnFolders : public testing::Test
{
protected:
    // A job folder that others may write in, with a file in a folder below.
    OwnFolders()
    {
        writeFile(job() + "/pages/1/a.pdf", "one");
        for (const char *folder : {"", "/pages", "/pages/1"})
            openToAll(job() + folder);
    }

    QString job() const { return m_place.path() + "/job"; }

    // Holds the job one level down, so that tests can also look beside it for work folders such as
    // ".new".
    QTemporaryDir m_place;
};

class JobFilesFlow : public testing::Test, protected FlowBench
{
};

} // namespace

TEST_F(OwnFolders, TakeThePlaceOfThoseOfOthers)
{
    // The descriptor stays with this very folder, whatever later takes its path. A takeover that
    // only changed modes or owners would leave it usable.
    const int held = ::open(QFile::encodeName(job() + "/pages"), O_PATH | O_DIRECTORY);
    EXPECT_FALSE(FolderRights::of(job()).isOwn);
    EXPECT_EQ(takeOverFolders(job()), QString());
    EXPECT_EQ(contentOf(job() + "/pages/1/a.pdf"), "one");
    // Hidden entries are listed too, so a work folder left inside the job would show.
    EXPECT_EQ(QDir(job()).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot), QStringList("pages"));
    // Whoever has kept the old folder open can do nothing in the new one.
    EXPECT_NE(::symlinkat("/etc", held, "new"), 0);
    ::close(held);
}

TEST_F(OwnFolders, LoseNothingWhenTheServerIsKilledOnTheWay)
{
    // Builds the state of a takeover that stopped halfway: "moved.pdf" is only in the new tree,
    // "a.pdf" and "empty" are in both. The job's own "a.pdf" must win, so "one" is expected and
    // not "written before".
    const QString fresh = m_place.path() + "/.new";
    writeFile(fresh + "/moved.pdf", "moved");
    writeFile(fresh + "/pages/1/a.pdf", "written before");
    ASSERT_TRUE(QDir().mkpath(job() + "/empty"));
    ASSERT_TRUE(QDir().mkpath(fresh + "/empty"));
    ASSERT_EQ(::chmod(QFile::encodeName(fresh + "/empty"), 0700), 0);
    openToAll(job() + "/empty");
    EXPECT_EQ(takeOverFolders(job()), QString());
    EXPECT_EQ(contentOf(job() + "/pages/1/a.pdf"), "one");
    EXPECT_EQ(contentOf(job() + "/moved.pdf"), "moved");
    // The half-made copy had mode 0700 and the job's folder 0777. Write access for others shows
    // that the mode is taken from the job's folder even when the copy already exists.
    EXPECT_TRUE(QFile::permissions(job() + "/empty").testFlag(QFile::WriteOther));
    EXPECT_FALSE(QFile::exists(fresh));
}

TEST_F(OwnFolders, TakeWhatSomebodyWritesMeanwhile)
{
    const int held = ::open(QFile::encodeName(job() + "/pages/1"), O_PATH | O_DIRECTORY);
    std::atomic<int> written = 0;
    // Keeps creating the file through the old folder, even after it has been moved away. The loop
    // ends when openat() fails, which happens once that folder is removed.
    std::jthread writer([&] {
        for (int file = 0; file >= 0; ++written) {
            file = ::openat(held, "a.pdf", O_CREAT | O_WRONLY | O_TRUNC, 0666);
            ::close(file);
        }
    });
    // Makes sure the writer is at work before the takeover begins, or the two might not overlap.
    ASSERT_TRUE(waitFor([&] { return written > 0; }));
    EXPECT_EQ(takeOverFolders(job()), QString());
    // Returns only if the old folder is really gone, as the writer would go on otherwise.
    writer.join();
    EXPECT_TRUE(QFile::exists(job() + "/pages/1/a.pdf"));
    EXPECT_EQ(QDir(m_place.path()).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot), QStringList("job"));
    ::close(held);
}

TEST_F(OwnFolders, OnlyLinksWithinTheJobAreLeft)
{
    // Targets count from the link's folder. "../../pages" in "/pages/1" climbs to the job and ends
    // in its "pages", so it may stay. "1/../../../x" in "/pages" first goes down, then passes
    // "pages" and the job and ends beside the job, so it is refused.
    const struct
    {
        const char *path;
        const char *target;
        bool isLeft;
    } cases[] = {{"/Current", "pages/1", true},         {"/pages/up", "../pages/1", true},
                 {"/pages/1/top", "../../pages", true}, {"/out", "..", false},
                 {"/pages/out", "../../x", false},      {"/absolute", "/etc/passwd", false},
                 {"/pages/back", "1/../../../x", false}};
    for (const auto &row : cases) {
        link(row.target, job() + row.path);
        EXPECT_EQ(takeOverFolders(job()).isEmpty(), row.isLeft) << row.path;
        // Removing it also proves that an accepted link came through the takeover. A refused one
        // left here would spoil the rows that follow.
        ASSERT_TRUE(QFile::remove(job() + row.path));
    }
}

// An outside program would wait at it, and all other scripts for that program.
TEST_F(OwnFolders, APipeIsNotLeftForAnElement)
{
    // Tried first as a job that is a single file, then inside a job folder.
    const QString pipe = m_place.path() + "/pipe.pdf";
    ASSERT_EQ(::mkfifo(QFile::encodeName(pipe), 0666), 0);
    EXPECT_FALSE(FolderRights::of(pipe).isOwn) << "the job would be read where it lies";
    EXPECT_NE(takeOverFolders(pipe), QString());
    ASSERT_TRUE(QFile::rename(pipe, job() + "/pages/pipe.pdf"));
    EXPECT_NE(takeOverFolders(job()), QString());
}

// A job on a share waits until the line is whole again.
TEST_F(OwnFolders, ABrokenLineIsToldFromAnUnsafeEntry)
{
    std::thread([&] {
        // Argument 2, counted from 0, holds the flags of openat(), so other opens still work. The
        // error number must come back as it is and not pass for an unsafe entry.
        refuseCall(SYS_openat, 2, O_RDONLY | O_DIRECTORY | O_CLOEXEC, EHOSTDOWN); // Only what lists folders does this.
        EXPECT_EQ(findUnsafeEntry(job()).error, EHOSTDOWN);
    }).join();
}

TEST_F(JobFilesFlow, AJobThatOthersCanChangeIsReadFromASafePlace)
{
    build("Compress");
    openToAll(in());
    writeFile(server.root() + "/secret.txt", "secret");
    writeFile(server.root() + "/job/pages/a.pdf");
    openToAll(server.root() + "/job/pages");
    const QString unfinished = "/.0123456789abcdef0123456789abcdef.part";
    // These leftovers must be in place before the start, so that the server finds them as remains
    // of an earlier run.
    writeFile(server.dataFolder("taken") + "/0000001" + unfinished);
    for (const char *folder : {"flows", "settings", "PropertySets/1"})
        writeFile(server.dataFolder(folder) + unfinished);
    const QString earlier = JobName::prefixFor(900);
    const QString cutShort = server.dataFolder("ProblemFiles/Bench/.") + earlier + ".part";
    const QString cutShortInScript = server.dataFolder("backing/Bench/internal/new jobs") + "/." + earlier + ".part";
    // The third copy needs no name of its own, since the check that "taken" is empty covers it.
    for (const QString &copy : {cutShort, cutShortInScript, server.dataFolder("taken/") + earlier + "/." + earlier + ".part"})
        writeFile(copy);
    start();
    // A rename brings the whole folder in at once, so the server can't meet it half written.
    ASSERT_TRUE(QDir().rename(server.root() + "/job", in() + "/job"));
    expectResults({"job.zip"});

    link(server.root() + "/secret.txt", in() + "/mine.txt");
    const QString message = dashboardItem().attribute("Message");
    EXPECT_TRUE(message.contains("link")) << message;
    // Still only the first job's result, so the secret behind the link was not packed.
    EXPECT_EQ(results(), QStringList("job.zip"));
    EXPECT_EQ(QDir(server.dataFolder("taken")).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot), QStringList());
    EXPECT_FALSE(QFile::exists(cutShort));
    EXPECT_FALSE(QFile::exists(cutShortInScript));
    for (const char *folder : {"flows", "settings", "PropertySets/1"})
        EXPECT_FALSE(QFile::exists(server.dataFolder(folder) + unfinished)) << folder;
}

TEST_F(JobFilesFlow, AJobThatWasTakenApartIsNotMissed)
{
    build("JobDismantler", {{"InjectedPath", server.dataFolder("backing/Bench/internal/Pieces")}});
    openToAll(in());
    writeFile(server.root() + "/job/a.pdf");
    // It leads nowhere without its folder, and what it leads to there is a job anyway.
    link("a.pdf", server.root() + "/job/current.pdf");
    start();
    ASSERT_TRUE(QDir().rename(server.root() + "/job", in() + "/job"));
    expectResults({"a.pdf"});
    // The log is searched after the stop, so that messages from the end of the job count too.
    ASSERT_TRUE(server.stop());
    EXPECT_FALSE(server.logHolds("Failed to copy"));
}

// It does not return to its folder before it fails, since that would take another copy.
TEST_F(JobFilesFlow, AJobFromAnotherDiskCanBeRetried)
{
    // This is a file system in memory, apart from the data folder's disk, so a plain rename can't
    // bring the job over. The flow is wired by hand because its input folder has to be there.
    const QTemporaryDir disk("/dev/shm/nevaro-XXXXXX");
    const FlowObject element = maker.element("Uncompress", "Uncompress");
    maker.connect(maker.folder("In", disk.filePath("in")), element);
    maker.connect(element, maker.folder("Out", out()));
    openToAll(disk.filePath("in"));
    start();
    // The mail has an empty body and is expected to fail. Once the problem file has been given the
    // text "500 more", the retry must bring one result.
    writeFile(disk.filePath("in/mail.eml"), "Subject: Plates\n\n");
    const QString item = dashboardItem().attribute("ID");
    ASSERT_EQ(problemFiles().size(), 1);
    writeFile(server.dataFolder("ProblemFiles/") + problemFiles().first(), "Subject: Plates\n\n500 more");
    EXPECT_TRUE(retry(item));
    EXPECT_TRUE(waitFor([&] { return results().size() == 1; })) << dashboard().toXml().constData();
}

// Somebody on another machine may still have it open. At home it would be processed once more.
TEST_F(ElementRun, AJobThatHasEndedStaysAwayWhenItsFileCannotBeRemoved)
{
    addElement("Compress");
    openToAll(in.getFolderPath());
    startRun();
    JobFiles files(*run, root.filePath("taken"));
    ASSERT_FALSE(files.takeIn([] {}));
    ASSERT_TRUE(run->ticket().isTakenIn());
    std::thread([&] {
        // Only the removal fails. The commit must still succeed, and putBack() must not return the
        // file to the input folder.
        refuseCalls({{SYS_unlinkat, EBUSY}});
        EXPECT_TRUE(run->step().commit(run->log()));
        files.putBack(JobResult::Finalize);
    }).join();
    EXPECT_TRUE(QDir(in.getFolderPath()).isEmpty());
}

// Somebody has written to it after the step had measured it.
TEST_F(ElementRun, AJobThatHasChangedWhileItEndedComesHome)
{
    addElement("Compress");
    openToAll(in.getFolderPath());
    startRun();
    JobFiles files(*run, root.filePath("taken"));
    ASSERT_FALSE(files.takeIn([] {}));
    JobStep step = run->step();
    step.keepLateAdditions();
    // Has to come between keepLateAdditions() and commit(). The new text also differs in length,
    // and putBack() must bring it home although the job is finalized.
    write(run->jobPath(), "a longer job");
    EXPECT_TRUE(step.commit(run->log()));
    files.putBack(JobResult::Finalize);
    EXPECT_EQ(filesIn("In"), (Files{{"a.pdf", "a longer job"}}));
}
