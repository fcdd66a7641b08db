/*
 * Checks what is told about the folders of a flow that are missing, can't be used or lie on a
 * share that has fallen silent, and that whoever asks gets an answer in time. The first test leads
 * one checker through several states and reads the result from the process-wide ElementProblems.
 * The other two mount a SilentShare in a mount namespace and are skipped where that can't be done.
 * The flow manager is process-wide too, so a test that sets it takes it back before its own
 * registry is destroyed.
 */
#include "server/processing/folder_check.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/known_mounts.h"
#include "corekit/flow/script_package.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/problems/element_problems.h"
#include "server/flows/chosen_folders.h"
#include "server/settings/settings_values.h"
#include "server/support/flow_maker.h"
#include "server/support/idle_server.h"
#include "server/support/scratch_volume.h"
#include "server/support/silent_share.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QScopeGuard>

#include <future>
#include <sys/mount.h>
#include <thread>

using namespace ZECore;
using namespace std::chrono_literals;

TEST(FolderCheck, TheDashboardNamesWhatIsAway)
{
    const QTemporaryDir root;
    const QString share = root.filePath("share");
    const QString list = root.filePath("mounts.list");
    writeFile(list, QString("<Mounts><Mount Folder=\"%1\" Point=\"%1\"/></Mounts>").arg(share).toUtf8());
    FlowRegistry flows;
    FlowMaker maker("1", "Ads");
    maker.connect(maker.folder("In", share + "/in"), maker.folder("Out", share + "/out"));
    flows.put(maker.flow().freeze());
    IFlowManager::setInstance(&flows);

    FolderCheck folders;
    // Both folders of the flow are missing, yet one problem is expected, which names the share.
    // The pass without a list of mounts comes second and expects none, so it also shows that the
    // first problem is withdrawn once it no longer holds.
    for (const int named : {1, 0}) {
        KnownMounts::open(named ? list : QString());
        folders.check({"1"}, {});
        const QList<ElementProblem> problems = ElementProblems::instance().all();
        ASSERT_EQ(problems.size(), named);
        if (named)
            EXPECT_TRUE(problems.first().message.contains(share)) << problems.first().message;
    }
    // The text has %1 where the path of the In folder goes. Exactly one problem may exist, so each
    // new state has to replace the problem of the state before, not stand beside it.
    const auto expectProblem = [&](const QString &text) {
        const QList<ElementProblem> problems = ElementProblems::instance().all();
        ASSERT_EQ(problems.size(), 1);
        EXPECT_TRUE(problems.first().message.contains(text.arg(share + "/in"))) << problems.first().message;
    };
    const auto expectMissing = [&] {
        ASSERT_TRUE(QDir(share + "/in").removeRecursively());
        folders.check({"1"}, {});
        expectProblem("'%1' does not exist");
    };
    expectMissing();
    // mkdir makes only the last folder of a path, and the test never creates the share's folder
    // itself, so this relies on the checks above having left one there.
    ASSERT_TRUE(QDir().mkdir(share + "/in"));
    folders.check({"1"}, {share + "/in"});
    expectProblem("can't take jobs from folder '%1'");
    EXPECT_EQ(ElementProblems::instance().all().first().kind, ProblemKind::Server) << "otherwise no log and no mail tells it";
    expectMissing();
    ElementProblems::instance().remove({}, share + "/in");
    IFlowManager::setInstance(nullptr);
}

// A job that seems gone leaves its flow.
TEST(FolderCheck, NothingIsGoneBecauseALineIsBrokenOrSomebodyElseHasLittleTime)
{
    if (!enterMountNamespace())
        GTEST_SKIP() << "This user may not mount file systems.";
    const QTemporaryDir root;
    const QString point = root.path();
    std::optional<SilentShare> share(std::in_place, point, 20);
    if (!share->isMounted() || platform::mountOf(point, platform::MountsAsOf::Now).isLocal)
        GTEST_SKIP() << "This machine can't do it, or an earlier test of this process has opened the list of mounts";
    EXPECT_EQ(FileHandler::exists(point + "/in"), true);
    // The third state, nullopt, keeps what can't be found out apart from false, which would mean
    // that the file is surely absent.
    EXPECT_EQ(FileHandler::exists(point + "/lost"), std::nullopt);
    EXPECT_EQ(KnownMounts::awayShareOf(point + "/lost"), point) << "the dashboard would ask to create the folder again";
    share.reset();

    share.emplace(point);
    std::thread([&] {
        FileHandler::setPatience(1ms);
        EXPECT_EQ(FileHandler::exists(point + "/in"), std::nullopt);
        FileHandler::setPatience(1s); // A busy machine takes some of it.
        const auto begin = std::chrono::steady_clock::now();
        EXPECT_EQ(FileHandler::exists(point + "/in"), std::nullopt);
        // The first call has given up on this share after 1 ms. The second must still use its own
        // patience of 1 s, and 100 ms is a bound low enough for a busy machine.
        EXPECT_GE(std::chrono::steady_clock::now() - begin, 100ms);

        // Nobody ends the calls to a file server that has been replaced.
        ASSERT_EQ(::umount2(QFile::encodeName(point), MNT_DETACH), 0);
        const SilentShare replacement(point, 20);
        EXPECT_EQ(FileHandler::exists(point + "/in"), true);
    }).join();
}

// The housekeeping checks folders, and also starts flows again and cleans up. Everybody waits for the start of a flow, and for
// the dashboard, which looks for problem jobs.
TEST(FolderCheck, NobodyWaitsForAShareThatFallsSilent)
{
    if (!enterMountNamespace())
        GTEST_SKIP() << "This user may not mount file systems.";
    const QTemporaryDir root;
    const QString point = root.filePath("share");
    const QString link = root.filePath("link");
    QDir().mkpath(point);
    QFile::link(point, link);
    FlowRegistry flows;
    FlowMaker maker("1", "Ads");
    maker.connect(maker.folder("In", point + "/in"), maker.folder("Out", point + "/out"));
    flows.put(maker.flow().freeze());
    IFlowManager::setInstance(&flows);
    KnownMounts::open(root.filePath("mounts.list"));
    // The test can end early by a skip within the loop, so the reset can't stand at its end. The
    // guard is declared after the registry and thus runs before that is destroyed.
    const auto cleanUp = qScopeGuard([&] {
        KnownMounts::open({});
        IFlowManager::setInstance(nullptr);
    });

    IJT job = IJT::createIJT(point + "/job", "1", "Ads");
    job.setFileOwner("1000");
    const struct
    {
        const char *name;
        int calls;
        std::function<void()> look;
    } looks[] = {
        {"a check of folders", 40, [] { FolderCheck().check({"1"}, {}); }},
        {"a flow that is submitted", 30, [&] { (void)findFoldersOfPeople(maker.flow()); }},
        {"a look for a job", 10, [&] { (void)FileManager::instance().hasVanished(job); }},
        {"a look for an application", 10, [&] { (void)FileHandler::infoOf(point + "/app"); }},
        {"a look for a lost one", 10, [&] { (void)FileHandler::infoOf(point + "/lost"); }},
        {"a script package", 10, [&] { (void)ScriptPackageDeclaration::fromPackage(point + "/a.sscript"); }},
        {"a flow package", 12,
         [&] {
             (void)FileHandler::fetch(point + "/replaced", root.filePath("copy"));
             std::this_thread::sleep_for(150ms); // By now it is closed, after a late answer, and the share was asked for that.
             (void)FileHandler::exists(point);
         }},
        {"one behind a link", 10, [&] { (void)ScriptPackageDeclaration::fromPackage(link + "/a.sscript"); }},
    };
    for (const auto &[name, calls, look] : looks) {
        // The share falls silent after one answer, then after two, and so on, so that each call a
        // look makes is once the one that hangs. The table gives 40 + 30 + 5 * 10 + 12 = 132
        // shares, each mounted anew.
        for (int answers = 1; answers <= calls; ++answers) {
            std::optional<SilentShare> share(std::in_place, point, answers);
            if (!share->isMounted() || platform::mountOf(point, platform::MountsAsOf::Now).isLocal)
                GTEST_SKIP() << "This machine can't do it, or an earlier test of this process has opened the list of mounts";
            const auto answer = std::async(std::launch::async, [&look] {
                FileHandler::setPatience(50ms);
                look();
            });
            // This must not be an ASSERT. Leaving here would destroy the future first, whose
            // destructor waits for the thread, while the silent share that may hold the thread is
            // still mounted. After the failure is noted, the share is ended, and only then the
            // thread is awaited.
            EXPECT_EQ(answer.wait_for(10s), std::future_status::ready) << name << ' ' << answers;
            share.reset();
            answer.wait();
        }
    }
}
