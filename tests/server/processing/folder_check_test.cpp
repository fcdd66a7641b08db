#include "server/processing/folder_check.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/known_mounts.h"
#include "corekit/problems/element_problems.h"
#include "server/support/flow_maker.h"
#include "server/support/idle_server.h"
#include "server/support/scratch_volume.h"
#include "server/support/silent_share.h"
#include "support/files.h"
#include "support/refused_calls.h"

#include <gtest/gtest.h>

#include <QScopeGuard>

#include <future>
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
    for (const int named : {1, 0}) {
        KnownMounts::open(named ? list : QString());
        folders.check({"1"});
        const QList<ElementProblem> problems = ElementProblems::instance().all();
        ASSERT_EQ(problems.size(), named);
        if (named)
            EXPECT_TRUE(problems.first().message.contains(share)) << problems.first().message;
    }
    const auto expectProblem = [&](const QString &text) {
        const QList<ElementProblem> problems = ElementProblems::instance().all();
        ASSERT_EQ(problems.size(), 1);
        EXPECT_TRUE(problems.first().message.contains(text.arg(share + "/in"))) << problems.first().message;
    };
    std::thread([&] {
        refuseReading();
        folders.check({"1"});
    }).join();
    expectProblem("can't take jobs from folder '%1'");
    ASSERT_TRUE(QDir(share + "/in").removeRecursively());
    folders.check({"1"});
    expectProblem("'%1' does not exist");
    ElementProblems::instance().remove({}, share + "/in");
    IFlowManager::setInstance(nullptr);
}

// The housekeeping does it, which also starts flows again and cleans up.
TEST(FolderCheck, ReturnsWheneverAShareFallsSilent)
{
    if (!enterMountNamespace())
        GTEST_SKIP() << "This user may not mount file systems.";
    const QTemporaryDir root;
    const QString point = root.filePath("share");
    QDir().mkpath(point);
    FlowRegistry flows;
    FlowMaker maker("1", "Ads");
    maker.connect(maker.folder("In", point + "/in"), maker.folder("Out", point + "/out"));
    flows.put(maker.flow().freeze());
    IFlowManager::setInstance(&flows);
    KnownMounts::open(root.filePath("mounts.list"));
    const auto cleanUp = qScopeGuard([] {
        KnownMounts::open({});
        IFlowManager::setInstance(nullptr);
    });

    constexpr int callsOfACheck = 40;
    for (int answers = 1; answers <= callsOfACheck; ++answers) {
        std::optional<SilentShare> share(std::in_place, point, answers);
        if (!share->isMounted() || platform::mountOf(point, platform::MountsAsOf::Now).isLocal)
            GTEST_SKIP() << "This machine can't do it, or an earlier test of this process has opened the list of mounts";
        const auto check = std::async(std::launch::async, [] {
            FileHandler::setPatience(50ms);
            FolderCheck().check({"1"});
        });
        EXPECT_EQ(check.wait_for(10s), std::future_status::ready) << answers;
        share.reset();
        check.wait();
    }
}
