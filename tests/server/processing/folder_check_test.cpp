#include "server/processing/folder_check.h"

#include "corekit/files/known_mounts.h"
#include "corekit/problems/element_problems.h"
#include "server/support/flow_maker.h"
#include "server/support/idle_server.h"
#include "support/files.h"
#include "support/refused_calls.h"

#include <gtest/gtest.h>

#include <thread>

using namespace ZECore;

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
