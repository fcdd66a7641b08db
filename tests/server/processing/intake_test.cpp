#include "server/processing/intake.h"

#include "corekit/element/delivery.h"
#include "corekit/log/log_manager.h"
#include "corekit/tickets/count_manager.h"
#include "server/flows/flow_registry.h"
#include "server/settings/ostrel_settings.h"
#include "server/support/flow_maker.h"
#include "server/watch/watch_folder.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

using namespace ZECore;

// An element's work is done once, also when the folder behind its connection is away for a while.
TEST(Intake, QueuesResultsThatWaitForTheirFolder)
{
    const QTemporaryDir root;
    ASSERT_TRUE(root.isValid());
    ASSERT_TRUE(CountManager::instance().setFileName(root.filePath("CountSettings.xml")));
    ASSERT_TRUE(FileManager::instance().open(root.filePath("tickets")));
    FlowMaker maker("1", "Jobs");
    const FlowObject in = maker.folder("In", root.filePath("in")), out = maker.folder("Out", root.filePath("out"));
    const FlowObject tool = maker.element("Compress", "Zip");
    maker.connect(in, tool);
    maker.connect(tool, out, "Move");
    FlowRegistry flows;
    flows.put(maker.flow().freeze());
    IFlowManager::setInstance(&flows);
    IJTQueue queue;
    queue.addFlowIJT("1");

    QFile file(root.filePath("a.pdf"));
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.close();
    JobStep entry("1", "Jobs");
    entry.putNewJob(file.fileName(), root.filePath("in"), {});
    ASSERT_TRUE(entry.commit(Logging::instance()));
    IJT job = entry.tickets().first();
    job.setNextAction(in.getId(), tool.getId(), "Compress");
    queue.addIJT(job);
    const auto run = queue.getExecutableIJTs({"Compress"}).at(0);
    run->prepare(flows.getFlow("1"), LogManager::instance().createLogInterface("Test"), std::chrono::hours(1), root.path());
    ASSERT_TRUE(QDir().rmdir(root.filePath("out")));
    QFile result(run->workFolder() + "/a.pdf");
    ASSERT_TRUE(result.open(QIODevice::WriteOnly) && result.write("result") > 0);
    result.close();
    EXPECT_EQ(deliver(*run, {.inputPath = run->jobPath(), .element = run->element(), .dataPaths = {result.fileName()}}),
              JobResult::Finalize);
    ASSERT_TRUE(run->close(JobResult::Finalize));
    EXPECT_TRUE(queue.getExecutableIJTs({"Folder"}).empty());

    const QString waiting = FileManager::instance().getFileIJTByPrefix(job.getJobId())->getActiveFileName();
    EXPECT_TRUE(waiting.startsWith(root.filePath("in/")));
    EXPECT_EQ(QFileInfo(waiting).size(), 6);
    const OstrelSettings settings;
    WatchFolder folder(root.filePath("in"), 10);
    folder.setFlowObject("1", in.getId());
    EXPECT_TRUE(WatchFolderObserver(queue, settings).update(folder, FolderEvent::Found, waiting));
    const auto moves = queue.getExecutableIJTs({"Folder"});
    ASSERT_EQ(moves.size(), 1u);
    EXPECT_EQ(moves[0]->elementId(), out.getId());

    IFlowManager::setInstance(nullptr);
    FileManager::finalize();
}
