// What a print shop does to a server: power cuts, shares that come late or hang, full disks. These tests mount file systems in a
// mount namespace of their own, so they need root. To run them longer:
//   NEVARO_CUTS=20 NEVARO_KILLS=25 NEVARO_ROUND_FILES=300 server_tests --gtest_filter=Volumes.*
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/flow/script_package.h"
#include "platform/files.h"
#include "platform/regular_file.h"
#include "server/support/designer_caller.h"
#include "server/support/flow_maker.h"
#include "server/support/numbered_jobs.h"
#include "server/support/scratch_volume.h"
#include "server/support/server_process.h"
#include "server/support/silent_share.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QDirIterator>
#include <QRandomGenerator>

#include <sys/mount.h>
#include <sys/stat.h>
#include <thread>

using namespace std::chrono_literals;
using namespace ZECore;

namespace {

// The result lies between 0 and limit - 1, so limit must be above zero; waitForSomeMore adds 1 to
// its range for this reason.
int randomBelow(int limit)
{
    return QRandomGenerator::global()->bounded(limit);
}

// Hidden names are left out and subfolders are not entered. A folder that does not exist counts as
// 0, so tests may poll before the server has made it.
int visibleFilesIn(const QString &folder)
{
    return int(QDir(folder).entryList(QDir::Files, QDir::Unsorted).size());
}

// Stricter than a visible count of 0: hidden files and files in subfolders count too, so a
// half-written file under a dotted name is noticed. Empty subfolders do not count, and a missing
// folder holds no file.
bool holdsNoFile(const QString &folder)
{
    return !QDirIterator(folder, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories).hasNext();
}

class Volumes : public testing::Test
{
protected:
    // A skip here keeps the test body from running, so none of the mounts below is tried without
    // the namespace.
    void SetUp() override
    {
        if (!enterMountNamespace())
            GTEST_SKIP() << "This user may not mount file systems.";
    }

    QString path(const char *name) const { return m_server.root() + '/' + QLatin1StringView(name); }

    // The flow is saved before its id is named to the server. Several ids are joined by
    // semicolons, as in "1;2"; a test that wants to start its flows itself passes an empty text. A
    // failed ASSERT leaves only this helper, not the calling test.
    void activate(const FlowMaker &maker, const QString &flowIds = "1")
    {
        ASSERT_TRUE(maker.save(m_server.dataFolder("flows")));
        m_server.reactivate(flowIds);
    }

    // The share lies at "out". The server goes on.
    void deliverOneJobTo(ScratchVolume &share)
    {
        // Mounted before the server starts, so the server gets to know "out" as a share and not as
        // a plain folder.
        ASSERT_TRUE(share.mount());
        m_maker.connect(m_maker.folder("In", path("in")), m_maker.folder("Out", path("out")));
        activate(m_maker);
        dropJobs(path("in"), 0, 1);
        ASSERT_TRUE(m_server.start());
        // Both ends are checked: the job has arrived, and nothing of it is left in "in", not even
        // hidden. A caller can then kill the server or unmount without cutting this move in two.
        ASSERT_TRUE(waitFor([&] { return visibleFilesIn(path("out")) == 1 && holdsNoFile(path("in")); }));
    }

    // Returns in the middle of the work on this round's jobs, at any moment of a step.
    void waitForSomeMore(const QString &end, int dropped)
    {
        // Aims at a random point in the first half of what is still missing. With 20 files there
        // and 120 dropped, wanted is 20 to 70, and the wait ends at 21 to 71 files. If all have
        // arrived already, wanted + 1 is capped at dropped and the wait ends at once.
        const int before = visibleFilesIn(end);
        const int wanted = before + randomBelow((dropped - before) / 2 + 1);
        ASSERT_TRUE(waitFor([&] { return visibleFilesIn(end) >= std::min(wanted + 1, dropped); }));
    }

    void expectAllArrive(int jobs, const QStringList &ends, const QStringList &ways)
    {
        // The count of filesIn and the visible count must both match, so an end is not full while
        // the two disagree.
        const auto isFull = [&](const QString &end) { return filesIn(end).size() == jobs && visibleFilesIn(end) == jobs; };
        // These are EXPECTs, so after a timeout the server is still stopped and the checks of each
        // end and way still run. Stopping comes first, so that nothing moves while the folders are
        // compared.
        EXPECT_TRUE(waitFor([&] { return std::ranges::all_of(ends, isFull) && std::ranges::all_of(ways, holdsNoFile); }, 120s));
        EXPECT_TRUE(m_server.stop());
        for (const QString &end : ends)
            expectEachJobOnce(end, jobs);
        for (const QString &way : ways)
            EXPECT_EQ(filesIn(way), QStringList()) << way;
    }

    const int m_filesOfRound = numberFromEnvironment("NEVARO_ROUND_FILES", 60);
    ServerProcess m_server;
    // The id is the one that activate names by default, and "Shop" appears again in the paths
    // below "backing" that some tests build by hand.
    FlowMaker m_maker{"1", "Shop"};
};

} // namespace

// The server's own installation and the folders of the flow lie on three disks that lose their
// power together while jobs are under way. After the last cut each job must lie exactly once at
// each of the two ends.
TEST_F(Volumes, APowerCutLosesAndDoublesNoJob)
{
    // Mounting hides what lies below the mount point, so the installation is moved aside first and
    // copied onto the new disk afterwards. The "/." copies the content of the folder and not the
    // folder itself.
    ASSERT_TRUE(QDir().rename(path("machine"), path("installed")));
    // The order matters: disks[1] is flushed below after each drop, and it must be the volume that
    // holds "a/in".
    ScratchVolume disks[] = {ScratchVolume::disk(path("machine")), ScratchVolume::disk(path("a")),
                             ScratchVolume::disk(path("b"))};
    if (!std::ranges::all_of(disks, &ScratchVolume::mount))
        GTEST_SKIP() << "This machine has no loop devices.";
    ASSERT_EQ(QProcess::execute("cp", {"-a", path("installed/."), path("machine")}), 0);

    // Others may write where the jobs come in, so these are taken in for the script. Then one branch stays on its volume; the
    // other leaves it, comes back, and ends on the volume of the tickets.
    const QString declaration = "<Object><ElementFields><Name>Own</Name></ElementFields></Object>";
    ASSERT_TRUE(ScriptPackageManager::create(m_server.dataFolder("third-party-plugins/Own") + "/Own.sscript", declaration,
                                             "function jobArrived(s, job) { job.sendToSingle(job.getPath()); }", true, {}));
    ASSERT_TRUE(FlowStaticInfoManager::instance().setStaticPlugin(declaration, {}));
    auto script = m_maker.element("Own", "Script");
    script.createField("OutgoingConnections").setProperty("Editor", "hide");
    ASSERT_TRUE(QDir().mkpath(path("a/in")));
    // The mode is 01707: others may write here, and the sticky bit keeps them from removing or
    // renaming files that belong to somebody else.
    ASSERT_EQ(::chmod(QFile::encodeName(path("a/in")), S_ISVTX | S_IRWXU | S_IRWXO), 0);
    const auto branch = m_maker.folder("Branch", path("a/branch"));
    const auto near = m_maker.folder("Near", path("a/near"));
    const auto away = m_maker.folder("Away", path("b/away"));
    const auto back = m_maker.folder("Back", path("a/back"));
    m_maker.connect(m_maker.folder("In", path("a/in")), script);
    m_maker.connect(script, branch, "Move");
    // From here each job goes two ways, by "near" to "a/copies" and by "away" and "back" to
    // "machine/out", so each end must hold the full number of jobs.
    m_maker.connect(branch, near);
    m_maker.connect(near, m_maker.folder("Copies", path("a/copies")));
    m_maker.connect(branch, away);
    m_maker.connect(away, back);
    m_maker.connect(back, m_maker.folder("Out", path("machine/out")));
    activate(m_maker);
    // The installation, the script and the flow must be on the disks before the first cut, or the
    // server would have nothing to start from.
    std::ranges::for_each(disks, &ScratchVolume::flush);

    int jobs = 0;
    for (int cuts = numberFromEnvironment("NEVARO_CUTS", 4); cuts > 0; --cuts) {
        dropJobs(path("a/in"), jobs, jobs + m_filesOfRound);
        jobs += m_filesOfRound;
        // The drop itself must survive the cut. Without this, jobs could vanish before the server
        // has seen them, and the final count would blame the server.
        disks[1].flush();
        ASSERT_TRUE(m_server.start());
        // Odd rounds watch the end of the short branch, even rounds that of the long one, so the
        // cuts fall at different stages of the work.
        waitForSomeMore(path(cuts % 2 ? "a/copies" : "machine/out"), jobs);
        m_server.kill();
        // One volume happens to have written all, the others only what they were told to.
        disks[randomBelow(3)].flush();
        // All disks lose their power before any is unmounted, because an unmount writes out what
        // is still cached and would undo the cut.
        std::ranges::for_each(disks, &ScratchVolume::cutPower);
        std::ranges::for_each(disks, &ScratchVolume::unmount);
        ASSERT_TRUE(std::ranges::all_of(disks, &ScratchVolume::mount));
    }
    ASSERT_TRUE(m_server.start());
    expectAllArrive(jobs, {path("a/copies"), path("machine/out")},
                    {path("a/in"), path("a/branch"), path("a/near"), path("b/away"), path("a/back")});
}

// When the machine shuts down, the server is killed in the end. But nobody has turned the flow off.
TEST_F(Volumes, AFlowWhoseCopyHoldsUpTheShutdownRunsAgain)
{
    ScratchVolume disk = ScratchVolume::disk(path("out"));
    if (!disk.mount())
        GTEST_SKIP() << "This machine has no loop devices.";
    m_maker.connect(m_maker.folder("In", path("in")), m_maker.folder("Out", path("out")));
    activate(m_maker);
    ASSERT_TRUE(m_server.start());
    // The freeze may come only after this: the flow has to be running when the shutdown begins,
    // since the test is about its coming back.
    ASSERT_TRUE(waitFor([&] { return m_server.logHolds("Flow '%1' was activated"); }));
    // From now on writes to "out" block, so the copy of the job dropped next can't end and holds
    // up the shutdown.
    disk.setFrozen(true);
    dropJobs(path("in"), 0, 1);
    EXPECT_TRUE(waitFor([&] { return m_server.logHolds("Moving job..."); }));
    m_server.askToStop();
    // The status is asked of the server while it is stopping, so it has to go on answering during
    // the shutdown.
    const auto isHeldUp = [&] {
        std::string status;
        Designer{m_server}(ostrelservice::soap_call_ostrelservice__GetServerStatus, status);
        return status.starts_with("forcequit");
    };
    EXPECT_TRUE(waitFor(isHeldUp, 20s));
    ::kill(pid_t(m_server.processId()), SIGKILL);
    // The disk thaws only after SIGKILL has been sent, so the server can't use the thaw to finish
    // the copy and shut down in order. The second kill then finds a disk that answers again.
    disk.setFrozen(false);
    m_server.kill();
    // The flow is not activated again here. The job can only arrive if the server itself remembers
    // that the flow was on.
    ASSERT_TRUE(m_server.start());
    expectAllArrive(1, {path("out")}, {path("in")});
}

// A bind mount puts "in" into the list of mounts although it is the same folder on the same disk.
// The second round runs with the mount gone; if the server had remembered a share there, it would
// wait for it and job 1 would never arrive.
TEST_F(Volumes, AFolderMountedOntoItselfIsNoShare)
{
    m_maker.connect(m_maker.folder("In", path("in")), m_maker.folder("Out", path("out")));
    activate(m_maker);
    ASSERT_TRUE(QDir().mkpath(path("in")));
    const QByteArray in = QFile::encodeName(path("in"));
    ASSERT_EQ(::mount(in, in, nullptr, MS_BIND, nullptr), 0);
    for (const int jobs : {1, 2}) {
        dropJobs(path("in"), jobs - 1, jobs);
        ASSERT_TRUE(m_server.start());
        EXPECT_TRUE(waitFor([&] { return visibleFilesIn(path("out")) == jobs; }));
        EXPECT_TRUE(m_server.stop());
        ::umount2(in, MNT_DETACH);
    }
}

// In each round the server is killed while it works and starts again with one share missing. What
// it then sees is the empty mount point, and it must neither write there nor take the jobs for
// gone.
TEST_F(Volumes, AShareThatComesAfterTheServerIsNoEmptyFolder)
{
    ScratchVolume shares[] = {ScratchVolume::share(path("in")), ScratchVolume::share(path("out"))};
    ASSERT_TRUE(std::ranges::all_of(shares, &ScratchVolume::mount));
    const auto in = m_maker.folder("In", path("in"));
    m_maker.connect(in, m_maker.folder("Out", path("out")));
    m_maker.connect(in, m_maker.folder("Copies", path("copies")));
    activate(m_maker);

    int jobs = 0;
    for (int kills = numberFromEnvironment("NEVARO_KILLS", 4); kills > 0; --kills) {
        dropJobs(path("in"), jobs, jobs + m_filesOfRound);
        jobs += m_filesOfRound;
        ASSERT_TRUE(m_server.start());
        waitForSomeMore(path("out"), jobs);
        m_server.kill();
        // With the default of 4 rounds the late share is "in", "out", "in", "out".
        ScratchVolume &late = shares[kills % 2];
        late.unmount();
        ASSERT_TRUE(m_server.start());
        ASSERT_TRUE(waitFor([&] { return m_server.answers(); }));
        // This wait is meant to fail: for half a second nothing may appear below the mount point.
        // Such a file would be hidden as soon as the share is mounted over it.
        EXPECT_FALSE(waitFor([&] { return !holdsNoFile(late.path()); }, 500ms)) << "written below " << late.path();
        ASSERT_TRUE(late.mount());
        // After the last round the server stays up, because expectAllArrive does not start one.
        // The share has then come back under a running server, which must notice it without a
        // restart.
        if (kills > 1)
            m_server.kill();
    }
    expectAllArrive(jobs, {path("out"), path("copies")}, {path("in")});
}

// An unmounted share leaves an ordinary empty folder, and the server can't tell whether the share
// will return. It holds the jobs back until a folder with an agreed name tells it that "out" is a
// plain folder now.
TEST_F(Volumes, JobsWaitForAShareThatGoesUntilTheOperatorSaysThatItIsNoneAnyMore)
{
    ScratchVolume share = ScratchVolume::share(path("out"));
    deliverOneJobTo(share);

    share.unmount();
    // Job 0 is dropped again, since its first delivery has gone with the share. The plain folder
    // must therefore end with exactly these three.
    dropJobs(path("in"), 0, 3);
    EXPECT_TRUE(waitFor([&] { return m_server.logHolds("create a folder named 'Not a share'"); }));
    EXPECT_TRUE(m_server.stop());
    EXPECT_TRUE(holdsNoFile(path("out")));

    // Plays the operator, who follows the advice in the log. The server has to remove this folder
    // itself, as the last line checks.
    ASSERT_TRUE(QDir().mkdir(path("out/Not a share")));
    ASSERT_TRUE(m_server.start());
    expectAllArrive(3, {path("out")}, {path("in")});
    EXPECT_FALSE(QFile::exists(path("out/Not a share")));
}

// Each customer may have one of his own there, or a link to it.
TEST_F(Volumes, JobsWaitForAShareThatIsMountedBelowTheArchive)
{
    // The first customer's share is mounted right below the archive; the second is mounted
    // elsewhere and reached by the link made next.
    ScratchVolume shares[] = {ScratchVolume::share(path("out/Anna")), ScratchVolume::share(path("share"))};
    ASSERT_TRUE(std::ranges::all_of(shares, &ScratchVolume::mount));
    ASSERT_TRUE(QFile::link(path("share"), path("out/Bert")));
    const auto in = m_maker.element("SubmitHierarchy", "In", path("in"));
    setFields(in, {{"SubfolderLevels", "1"}});
    m_maker.connect(in, m_maker.element("ArchiveHierarchy", "Out", path("out")));
    activate(m_maker);
    const QStringList ways{path("in/Anna"), path("in/Bert")};
    const QStringList ends{path("out/Anna"), path("out/Bert")};
    const auto drop = [&](int first, int last) {
        for (const QString &way : ways)
            dropJobs(way, first, last);
    };
    for (const QString &way : ways)
        ASSERT_TRUE(QDir().mkpath(way));
    drop(0, 1);
    ASSERT_TRUE(m_server.start());
    ASSERT_TRUE(waitFor([&] { return std::ranges::all_of(ends, [](const QString &end) { return visibleFilesIn(end) == 1; }); }));

    std::ranges::for_each(shares, &ScratchVolume::unmount);
    drop(1, 3);
    EXPECT_TRUE(waitFor([&] { return m_server.logHolds("Failed to move job to folder"); }));
    // Watches for a second that nothing is written. For the second customer the link now leads to
    // the empty mount point, so that is where a stray file would show.
    EXPECT_FALSE(waitFor([&] { return !std::ranges::all_of(ends, holdsNoFile); }, 1s)) << "written below a mount point";
    EXPECT_TRUE(m_server.stop());
    // The shares come back with the job each of them got before; with the two dropped meanwhile
    // that makes three at each end.
    ASSERT_TRUE(std::ranges::all_of(shares, &ScratchVolume::mount));
    ASSERT_TRUE(m_server.start());
    expectAllArrive(3, ends, ways);
}

// Removing a flow removes its own folders too, but the removal must not reach into a volume that
// somebody has mounted inside one of them.
TEST_F(Volumes, AShareThatIsMountedInAFlowsFolderOutlivesTheFlow)
{
    m_maker.connect(m_maker.folder("In", path("in")), m_maker.element("Folder", "Out"));
    activate(m_maker);
    dropJobs(path("in"), 0, 1);
    ASSERT_TRUE(m_server.start());
    const QString out = m_server.dataFolder("backing") + "/Shop/automanaged/Out";
    ASSERT_TRUE(waitFor([&] { return visibleFilesIn(out) == 1; }));
    ScratchVolume share = ScratchVolume::memory(out + "/Anna", "size=1m");
    ASSERT_TRUE(share.mount());
    dropJobs(share.path(), 0, 1);
    // Asks the same of the file handler directly, in the process of the test: it must refuse a
    // folder with a mount below it.
    EXPECT_FALSE(FileHandler::remove(out));

    bool isDone = false;
    Designer{m_server}(soap_call_ostrelservice__StopFlow, "1", isDone);
    // The flow may still be stopping when it is first asked to go, so the request is repeated
    // until the server reports that it is done.
    ASSERT_TRUE(waitFor([&] {
        Designer{m_server}(soap_call_ostrelservice__RemoveFlow, "1", isDone);
        return isDone;
    }));
    EXPECT_EQ(visibleFilesIn(share.path()), 1);
}

// Both flows deliver one job before the share falls silent, so a later failure can't come from the
// setup.
TEST_F(Volumes, AShareThatHangsHoldsUpNoOtherFlow)
{
    m_maker.connect(m_maker.folder("In", path("in")), m_maker.folder("Out", path("share")));
    activate(m_maker);
    FlowMaker local("2", "Local");
    local.connect(local.folder("In", path("local in")), local.folder("Out", path("local out")));
    activate(local, "1;2");
    dropJobs(path("in"), 0, 1);
    dropJobs(path("local in"), 0, 1);
    ASSERT_TRUE(m_server.start());
    ASSERT_TRUE(waitFor([&] { return visibleFilesIn(path("share")) == 1 && visibleFilesIn(path("local out")) == 1; }));

    const SilentShare share(path("share"));
    if (!share.isMounted())
        GTEST_SKIP() << "This machine has no FUSE.";
    dropJobs(path("in"), 1, 40);
    // All 39 jobs must have left "in" first. Then the moves to the silent share are under way, and
    // the local job really has to compete with them.
    EXPECT_TRUE(waitFor([&] { return QDir(path("in")).entryList({"job*"}).isEmpty(); }));

    // The jobs for the share give up after ten seconds; this one must not wait for that.
    dropJobs(path("local in"), 1, 2);
    EXPECT_TRUE(waitFor([&] { return visibleFilesIn(path("local out")) == 2; }, 7s));
}

// The job goes to the archive itself and not to a customer, so it has no need of the shares. The
// limit of nine seconds lies below the ten that jobs wait for a share.
TEST_F(Volumes, CustomersSharesThatHangBelowAnArchiveHoldUpNoStart)
{
    m_maker.connect(m_maker.folder("In", path("in")), m_maker.element("ArchiveHierarchy", "Out", path("out")));
    activate(m_maker);
    for (const char *name : {"out/Anna", "out/Bert"})
        ASSERT_TRUE(QDir().mkpath(path(name)));
    const SilentShare shares[]{SilentShare(path("out/Anna")), SilentShare(path("out/Bert"))};
    if (!std::ranges::all_of(shares, &SilentShare::isMounted))
        GTEST_SKIP() << "This machine has no FUSE.";
    dropJobs(path("in"), 0, 1);
    ASSERT_TRUE(m_server.start());
    EXPECT_TRUE(waitFor([&] { return visibleFilesIn(path("out")) == 1; }, 9s));
}

// If each scan that hangs kept a worker, 201 folders would use them all up and none would be left
// for "Local".
TEST_F(Volumes, HotFoldersThatHangHoldUpNoOtherFlow)
{
    constexpr int moreThanThereAreWorkers = 201;
    const auto out = m_maker.folder("Out", path("out"));
    for (int i = 0; i < moreThanThereAreWorkers; ++i) {
        const QString number = QString::number(i);
        m_maker.connect(m_maker.folder(number, path("share/") + number), out);
    }
    m_maker.connect(m_maker.folder("Local", path("in")), out);
    activate(m_maker);
    dropJobs(path("in"), 0, 1);
    ASSERT_TRUE(m_server.start());
    ASSERT_TRUE(waitFor([&] { return visibleFilesIn(path("out")) == 1; }));
    // One mount over the common parent silences all the numbered folders at once.
    const SilentShare share(path("share"));
    if (!share.isMounted())
        GTEST_SKIP() << "This machine has no FUSE.";
    // Each folder has met the share by the time that it is scanned again.
    std::this_thread::sleep_for(2s);
    dropJobs(path("in"), 1, 2);
    EXPECT_TRUE(waitFor([&] { return visibleFilesIn(path("out")) == 2; }));
}

// Both flows are saved but left off, so that the share can fall silent before either starts. The
// one with folders on the share is started first, and the local one must still get its turn.
TEST_F(Volumes, FoldersThatHangKeepNoOtherFlowFromStarting)
{
    const auto in = m_maker.folder("In", path("in"));
    m_maker.connect(in, m_maker.element("RecycleBin", "Bin", path("share")));
    m_maker.connect(in, m_maker.element("Checkpoint", "Check", path("share/check")));
    activate(m_maker, {});
    FlowMaker local("2", "Local");
    local.connect(local.folder("In", path("local in")), local.folder("Out", path("local out")));
    activate(local, {});
    ASSERT_TRUE(m_server.start() && waitFor([&] { return m_server.answers(); }));
    const SilentShare share(path("share"));
    if (!share.isMounted())
        GTEST_SKIP() << "This machine has no FUSE.";
    bool isAccepted = false;
    for (const std::string id : {"1", "2"})
        EXPECT_EQ(Designer{m_server}(ostrelservice::soap_call_ostrelservice__StartFlow, id, isAccepted), 0);
    dropJobs(path("local in"), 0, 1);
    EXPECT_TRUE(waitFor([&] { return visibleFilesIn(path("local out")) == 1; }));
}

TEST_F(Volumes, AFileIsReadThatAnotherMachineHasReplaced)
{
    ASSERT_TRUE(QDir().mkdir(path("share")));
    const SilentShare share(path("share"), 20);
    if (!share.isMounted())
        GTEST_SKIP() << "This machine has no FUSE.";
    EXPECT_TRUE(platform::RegularFile(path("share/replaced")).open(QIODevice::ReadOnly));
}

// A disk with errors becomes read-only. The server then waits for it, as for a full one.
TEST_F(Volumes, AReadOnlyDiskCountsAsFull)
{
    // Nothing here is short of space; only the mount option forbids writing.
    ScratchVolume disk = ScratchVolume::memory(path("disk"), "ro");
    ASSERT_TRUE(disk.mount());
    EXPECT_TRUE(platform::isDiskFull(path("disk")));
}

// If the server ended, the watchdog would give up on it after ten attempts.
TEST_F(Volumes, AServerThatCannotWriteItsLogsWaitsUntilItCan)
{
    ASSERT_TRUE(m_server.start());
    ASSERT_TRUE(m_server.stop());
    ScratchVolume logs = ScratchVolume::memory(m_server.dataFolder("logs"), "ro");
    ASSERT_TRUE(logs.mount());
    // Declared after the volume, so it is joined before the volume it refers to is destroyed. The
    // start below has to outlast the second in which the logs can't be written.
    const std::jthread administrator([&] {
        std::this_thread::sleep_for(1s);
        logs.unmount();
    });
    EXPECT_TRUE(m_server.start());
}

// Two shortages, each in its own flow: the target has no room for another file, and the temporary
// folder is too small to pack in. Both jobs must stay where they came in instead of becoming
// problem jobs.
TEST_F(Volumes, AFullDiskMakesNoProblemJobs)
{
    // The root folder takes the only inode, so no file can be created although there are free
    // bytes.
    ScratchVolume target = ScratchVolume::memory(path("out"), "nr_inodes=1");
    ScratchVolume temporary = ScratchVolume::memory(m_server.dataFolder("temp"), "size=4k");
    ASSERT_TRUE(target.mount() && temporary.mount());
    const auto compress = m_maker.element("Compress", "Pack");
    m_maker.connect(m_maker.folder("In", path("in")), m_maker.folder("Out", path("out")));
    m_maker.connect(m_maker.folder("To pack", path("to pack")), compress);
    m_maker.connect(compress, m_maker.folder("Packed", path("packed")), "Move");
    activate(m_maker);
    QByteArray noise(100'000, 0);
    // Random bytes don't shrink when packed, so the result stays far above the 4k of the temporary
    // volume. A file of zeros would fit.
    std::ranges::generate(noise, [] { return char(randomBelow(256)); });
    writeFile(path("in/a.pdf"));
    writeFile(path("to pack/b.pdf"), noise);

    ASSERT_TRUE(m_server.start());
    EXPECT_TRUE(waitFor([&] {
        return m_server.logHolds("Failed to move job to folder '%1'; insufficient disk space") &&
               m_server.logHolds("not enough free disk");
    }));
    EXPECT_TRUE(m_server.stop());
    EXPECT_EQ(filesIn(path("in")).size(), 1);
    EXPECT_EQ(filesIn(path("to pack")).size(), 1);
}

TEST_F(Volumes, AJobWaitsWhenThereIsNoRoomToTakeItApart)
{
    const QString pieces = m_server.dataFolder("backing/Shop/internal/pieces");
    // The volume lies where the element puts its pieces and, with its single inode taken by the
    // root folder, can't hold even one of them.
    ScratchVolume hidden = ScratchVolume::memory(pieces, "nr_inodes=1");
    ASSERT_TRUE(hidden.mount());
    const auto takeApart = m_maker.element("JobDismantler", "Take apart");
    setFields(takeApart, {{"InjectedPath", pieces}});
    m_maker.connect(m_maker.folder("In", path("in")), takeApart);
    m_maker.connect(takeApart, m_maker.folder("Out", path("out")));
    activate(m_maker);
    writeFile(path("in/a.pdf"));
    ASSERT_TRUE(m_server.start());
    EXPECT_TRUE(waitFor([&] { return m_server.logHolds("Can't rename file %1 from the job"); }));
    EXPECT_TRUE(m_server.stop());
    EXPECT_EQ(filesIn(path("in")).size(), 1);
}

// A server was killed while an empty file held a name on a share, and the share comes after the next start.
TEST_F(Volumes, WhatIsToBeRemovedFromAShareIsRememberedUntilThatIsMounted)
{
    ScratchVolume share = ScratchVolume::share(path("out"));
    deliverOneJobTo(share);
    m_server.kill();
    const QString record = m_server.dataFolder("settings") + "/leftovers";
    // Written after the kill, so no running server can overwrite it: a record that names one file
    // on the share, ended by two zero bytes.
    writeFile(record, path("out/customer.pdf").toUtf8() + '\0' + '\0');
    share.unmount();
    ASSERT_TRUE(m_server.start());
    ASSERT_TRUE(waitFor([&] { return m_server.answers(); }));
    // The file can't be reached while the share is away, and its absence must not be taken as
    // proof that it was removed.
    EXPECT_TRUE(contentOf(record).contains("customer.pdf"));
    EXPECT_TRUE(m_server.stop());
}
