// How quick the canvas is with a large flow, and the panes with long lists: designer_benchmark [ELEMENTS [MESSAGES]]
// What it costs to switch many flows on and off: designer_benchmark --flows COUNT
#include "corekit/files/job_name.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/flow_clipboard.h"
#include "designer/canvas/flow_design_area.h"
#include "designer/canvas/flow_scene.h"
#include "designer/canvas/flow_view.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/elements/element_catalogue.h"
#include "designer/flows/flow_pane.h"
#include "designer/flows/flow_tree.h"
#include "designer/monitoring/dashboard_pane.h"
#include "designer/monitoring/files_model.h"
#include "designer/monitoring/files_view.h"
#include "designer/monitoring/log_file.h"
#include "designer/monitoring/message_pane.h"
#include "designer/shell/workspace_core.h"
#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"
#include "designer/widgets/look.h"
#include "env/env_manager.h"
#include "support/files.h"

#include <QApplication>
#include <QComboBox>
#include <QElapsedTimer>
#include <QFutureWatcher>
#include <QPushButton>
#include <QScrollBar>
#include <QTableView>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>

#include <cstdio>
#include <ctime>
#include <ranges>

using namespace Qt::StringLiterals;
using namespace Pictora;

namespace {

// By the clock and by the processor: other work on the machine counts for the first only.
template<class Work>
void measure(const char *what, int times, Work work)
{
    QElapsedTimer timer;
    timer.start();
    const std::clock_t start = std::clock();
    for (int i = 0; i < times; ++i)
        work(i);
    // clock() counts all threads of the process, so with work in the background the second figure
    // can exceed the first. Both are given for one run: 150 ms for 50 runs are printed as 3.00 ms.
    const double processor = double(std::clock() - start) * 1000 / CLOCKS_PER_SEC;
    std::printf("%-44s %7.2f ms %7.2f ms\n", what, double(timer.nsecsElapsed()) / 1e6 / times, processor / times);
}

// Lets a message pane read a log of that many entries, whose path the server gives as its answer
// to "GetDatabase", then searches the whole log twice. The answer is set before the pane exists,
// so its first question already gets it.
void measureMessages(int count)
{
    LogFile log;
    if (!log.write(count, "Moved job %1 to folder 'Done'"))
        return void(std::printf("no log\n"));
    StandIn server;
    server.setAnswer("GetDatabase", log.path());
    OstrelConnection connection;
    GuiLib::MessagePane pane(1, connection);
    pane.resize(1600, 1000);
    const auto *table = pane.findChild<QTableView *>("messages");
    const auto *button = pane.findChild<QPushButton *>("searchAll");
    const auto typeInto = [&pane](const char *field, const char *text) { pane.findChild<QComboBox *>(field)->setEditText(text); };
    std::printf("%d messages in the log\n", count);
    measure("shown from the start", 1, [&](int) {
        pane.show();
        (void)QTest::qWaitFor([&] { return table->model()->rowCount() > 0; }, 60000);
        pane.grab();
    });
    // The blank after the number matters: "job 777770 " does not contain "job 77777 ", so longer
    // numbers with the same start do not match.
    for (const auto &[field, text] : {std::pair("filter4", "\"Folder 299\""), {"filter7", "\"job 77777 \""}}) {
        typeInto(field, text);
        (void)QTest::qWaitFor([&] { return button->isEnabled() && table->model()->rowCount() < 1000; });
        measure(field == QByteArray("filter4") ? "all searched for an element" : "all searched for a message", 1, [&](int) {
            // The wait ends as soon as the button reads "Search all", so the click has to change
            // that text before it returns; otherwise nothing would be measured.
            pane.findChild<QPushButton *>("searchAll")->click();
            (void)QTest::qWaitFor([&] { return button->text() == "Search all"; }, 60000);
        });
        // The first filter is taken away and the list gets time to fill again, or the next search
        // would start from the rows of this one.
        typeInto(field, "");
        QTest::qWait(300);
    }
}

// Processor time of the calling thread alone, unlike clock(). Work on other threads is left out,
// and waiting adds next to nothing.
double threadSeconds()
{
    timespec time{};
    ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}

// The share of five seconds for which the window's thread works, while something changes each second.
void measureLoad(const char *what, const std::function<void(int)> &change)
{
    constexpr int seconds = 5;
    const double start = threadSeconds();
    for (int second = 0; second < seconds; ++second) {
        // Runs on the measured thread, so the cost of the change itself is part of the share.
        change(second);
        QEventLoop loop;
        QTimer::singleShot(std::chrono::seconds(1), &loop, &QEventLoop::quit);
        loop.exec();
    }
    // With 0.25 s of work in the five seconds this prints 5.0 %.
    std::printf("%-44s %7.1f %%\n", what, (threadSeconds() - start) * 100 / seconds);
}

// A files pane with all it needs. The order of the members matters: the requests take the
// connection and the dialog, the pane takes the requests, and the tree is looked up in the
// finished pane. Destruction runs the other way, so the server goes last.
struct FilesOfServer
{
    FilesOfServer()
    {
        pane.resize(1600, 1000);
        pane.show();
    }

    StandIn server;
    OstrelConnection connection;
    ServerOperationDialog dialog{connection};
    RequestCollector requests{connection, dialog};
    FilesView pane{requests, connection};
    QTreeView *tree = pane.findChild<QTreeView *>("files");
};

// Lists a folder of 20,000 job files with every custom column in use, then measures how busy the
// window's thread is while one more file arrives each second.
void measureFiles()
{
    constexpr int jobs = 20000;
    const QTemporaryDir folder;
    const auto addJob = [&folder](int number) {
        // The number at the end repeats, as jobs 0 and 977 both end in "_0.pdf". The prefix has to
        // tell them apart, or the row count awaited below would never be reached.
        writeFile(folder.filePath(u"_%1_%2.pdf"_s.arg(ZECore::JobName::prefixFor(quint32(number))).arg(number % 977)));
    };
    for (int number = 0; number < jobs; ++number)
        addJob(number);
    FilesOfServer files;
    QTreeView *tree = files.tree;
    auto *model = qobject_cast<FilesModel *>(tree->model());
    files.pane.showBackingFolders({{.folderPath = folder.path(), .flowId = "1", .elementId = "2", .elementName = "In"}});
    for (int column = FilesModel::FirstCustom; column < FilesModel::columns; ++column) {
        // A value with a variable has to be worked out for each job, which makes the columns cost
        // something.
        model->setCustomValue(column, {"sltextwithvar", "[Job.Name]"});
        tree->showColumn(column);
    }
    (void)QTest::qWaitFor([&] { return model->rowCount(model->index(0, 0)) == jobs; }, 60000);
    // Lets work left over from loading come to an end, so that it does not count as load.
    QTest::qWait(2000);
    // The numbers go on where the first loop ended: second 0 adds job 20000.
    measureLoad("20,000 jobs, and one more each second", [&](int second) { addJob(jobs + second); });
}

void measureManyFolders()
{
    constexpr int count = 2000;
    const QTemporaryDir folder;
    QList<BackingFolderInfo> folders;
    for (int number = 0; number < count; ++number) {
        folders << BackingFolderInfo{folder.filePath(QString::number(number)), "1", QString::number(number), "Folder"};
        // Nothing here creates the folder itself; writeFile() has to do it.
        writeFile(folders.last().folderPath + "/a.pdf");
        writeFile(folders.last().folderPath + "/b.pdf");
    }
    FilesOfServer files;
    QTreeView *tree = files.tree;
    files.pane.showBackingFolders(folders);
    tree->expandAll();
    // A folder is listed when both its files have rows. Sorting earlier would measure the loading
    // as well.
    const auto isListed = [tree](int row) { return tree->model()->rowCount(tree->model()->index(row, 0)) == 2; };
    (void)QTest::qWaitFor([&] { return std::ranges::all_of(std::views::iota(0, count), isListed); }, 60000);
    // Columns 0 and 1 take turns, so each of the four calls has to sort by another column than the
    // one before.
    measure("2,000 open folders sorted", 4, [&](int i) { tree->sortByColumn(i % 2, Qt::DescendingOrder); });
}

// Shows 3,000 problems in the dashboard and measures the load while the list grows by one each
// second.
void measureDashboard()
{
    constexpr int jobs = 3000;
    const QString job = u"<Job ID='%1' Flow='1' FlowName='Jobs' Element='2' ElementName='Zip' Module='Compress' Job='%1.pdf' "
                        "TimeStamp='02.05.2024 10:15:30.123' JobStatus='2' Message='The archive is damaged'/>"_s;
    StandIn server;
    QString problems;
    // The server's answer is replaced by the complete list each time, so the pane gets all the old
    // problems along with the new one. Both places marked %1 are filled: problem 7 has the ID 7
    // and the job 7.pdf.
    const auto addJob = [&](int number) {
        problems += job.arg(number);
        server.setAnswer("GetDashboardData", "<DashboardData>" + problems + "</DashboardData>");
    };
    for (int number = 0; number < jobs; ++number)
        addJob(number);
    OstrelConnection connection;
    GuiLib::DashboardPane pane(connection);
    pane.resize(1600, 1000);
    pane.show();
    (void)QTest::qWaitFor([&] { return pane.topLevelItem(0)->childCount() == jobs; }, 60000);
    QTest::qWait(500);
    measureLoad("3,000 problems, and one more each second", [&](int second) { addJob(jobs + second); });
}

// Waits for the work while the window's events go on, which a blocking wait would stop. The signal
// is connected before the future is set. For work that is already done the watcher still reports
// from the event loop, so exec() returns then too.
void runUntilFinished(const QFuture<void> &work)
{
    QEventLoop loop;
    QFutureWatcher<void> watcher;
    QObject::connect(&watcher, &QFutureWatcherBase::finished, &loop, &QEventLoop::quit);
    watcher.setFuture(work);
    loop.exec();
}

// What an operator does with a long list of flows.
void measureFlowList(WorkspaceCore &core, int count)
{
    auto &tree = *core.window().flowPane().findChild<FlowTree *>();
    tree.clearSelection();
    tree.addGroup();
    // Relies on addGroup() making the new group the current item.
    QTreeWidgetItem *group = tree.currentItem();
    // Takes all rows out, the group among them, and puts them back with the group as the only top
    // row and the flows below it. Between these steps the items belong to nobody but this
    // function.
    QList<QTreeWidgetItem *> flows = tree.invisibleRootItem()->takeChildren();
    flows.removeOne(group);
    tree.addTopLevelItem(group);
    group->addChildren(flows);
    tree.clearSelection();
    const auto click = [&](QTreeWidgetItem *row, Qt::KeyboardModifiers modifiers) {
        QTest::mouseClick(tree.viewport(), Qt::LeftButton, modifiers, tree.visualItemRect(row).center());
    };
    std::printf("A group of %d flows\n", count);
    measure("selected", 1, [&](int) { click(group, {}); });
    // With Control held, the click takes one flow out of the selection made by the click on the
    // group. child(1) is the second flow, so the count has to be at least 2.
    measure("without one of them", 1, [&](int) { click(group->child(1), Qt::ControlModifier); });
    measure("all selected", 1, [&](int) { tree.selectAll(); });
    measure("marked", 1, [&](int) { core.window().flowPane().markSelectedFlows("03"); });
    measure("one selected", 1, [&](int) { click(group->child(1), {}); });
}

// The processor time of the window's thread, with all flows selected.
void measureManyFlows(int count)
{
    // Declared first, so the folder is removed only after the workspace and the server are gone.
    // The variable is set before either of them is built.
    const QTemporaryDir root;
    qputenv("NEVARO_ROOT", root.path().toUtf8());
    QList<std::shared_ptr<ZECore::Flow>> flows;
    for (int i = 0; i < count; ++i)
        flows << twoFolders(QString("Flow %1").arg(i));
    StandIn server(flows);
    WorkspaceCore core;
    FlowManager &manager = core.workspace().flows;
    // Starts something and runs events until the manager has every flow of the server in the
    // wanted state. Only processor time of the window's thread counts, so waiting for the server
    // does not show.
    const auto measureUntil = [&](const char *what, ZECore::FlowState state, const std::function<void()> &begin) {
        const double start = threadSeconds();
        begin();
        // A flow that the manager does not know yet counts as not there, which is what makes this
        // work for loading.
        const auto isReached = [&] {
            return std::ranges::all_of(server.flowIds(),
                                       [&](const QString &id) { return manager.flow(id) && manager.flow(id)->state() == state; });
        };
        QEventLoop loop;
        QObject::connect(&manager, &FlowManager::flowsChanged, &loop, [&] {
            if (isReached())
                loop.quit();
        });
        // begin() may have run events itself, as activating does, and the state may be reached by
        // now. No further flowsChanged need follow then, and the loop would wait for ever.
        if (!isReached())
            loop.exec();
        std::printf("%d flows %-12s %6.2f s\n", count, what, threadSeconds() - start);
    };
    measureUntil("loaded", ZECore::FlowState::Ready, [&] { core.startUp(); });
    manager.showFlows(server.flowIds());
    // A poll may see all flows running before the answers are taken over and stored; that work belongs to activating.
    measureUntil("activated", ZECore::FlowState::Running, [&] {
        runUntilFinished(core.workspace().activation.startFlows(server.flowIds()));
        runUntilFinished(QFuture<void>(core.workspace().store.flush()));
    });
    measureUntil("deactivated", ZECore::FlowState::Ready,
                 [&] { core.workspace().activation.stopFlows(server.flowIds(), false); });
    measureFlowList(core, count);
}

} // namespace

int main(int argc, char **argv)
{
    QApplication application(argc, argv);
    ZECore::EnvManager::initialize();
    GuiLib::applyLook(application);
    if (argc == 3 && qstrcmp(argv[1], "--flows") == 0) {
        measureManyFlows(atoi(argv[2]));
        return 0;
    }
    const ZECore::FlowPtr flow = largeFlow("Large", argc > 1 ? atoi(argv[1]) : 2000)->freeze();
    const QString xml = flow->toXmlString();
    std::printf("%lld objects, %lld KB\n", static_cast<long long>(flow->getFlowObjects().size()),
                static_cast<long long>(xml.size() / 1024));
    measure("read from text", 3, [&](int) { ZECore::Flow::openFromString(xml); });
    measure("written as text", 3, [&](int) { flow->toXmlString(); });

    OstrelConnection connection;
    ElementCatalogue catalogue;
    FlowView view(flow, {}, connection);
    ShownFlows shown;
    FlowDesignArea area(shown, catalogue, connection);
    area.resize(1600, 1000);
    area.show();
    // grab() paints at once; show() alone would leave the painting for later, outside the
    // measurement.
    measure("opened and painted", 1, [&](int) {
        shown.show({&view});
        area.grab();
    });
    QImage screen(1600, 1000, QImage::Format_RGB32);
    // Rendering into an image draws the whole viewport each time and does not depend on the
    // screen.
    const auto paint = [&] { area.viewport()->render(&screen); };
    measure("a frame while scrolling", 50, [&](int i) {
        // Each frame is 17 pixels further on, up to 833 for the last, so no two frames ask for the
        // same place.
        area.horizontalScrollBar()->setValue(i * 17);
        paint();
    });
    area.horizontalScrollBar()->setValue(0);
    const QString id = flow->getFlowObjects().first().getId();
    // The ten runs go to ten different places, x from 40 to 49, so that none is an edit without a
    // change. The undo below runs as often.
    measure("one element moved: an edit", 10, [&](int i) { edits::moveElements(view, {{id, QPoint(40 + i, 40)}}); });
    measure("undo", 10, [&](int) { view.undoStack().undo(); });
    // Sends a mouse event straight to the viewport. A move names no button as its cause, but the
    // left one as held down, which is how Qt describes a drag.
    const auto send = [&](QEvent::Type type, QPoint at) {
        QMouseEvent event(type, at, area.viewport()->mapToGlobal(at), type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton,
                          Qt::LeftButton, {});
        QApplication::sendEvent(area.viewport(), &event);
    };
    send(QEvent::MouseButtonPress, {48, 48});
    measure("one step of a drag, without painting", 50, [&](int i) { send(QEvent::MouseMove, {60 + i, 60 + i}); });
    // Breaks the drag off without a release, so that the next press does not meet a drag still
    // under way.
    view.scene().leaveMode();
    // At a fifth of the size the viewport of 1600 by 1000 covers 8000 by 5000 of the flow, enough
    // for the frame to take in far more elements.
    area.scale(0.2, 0.2);
    send(QEvent::MouseButtonPress, {2, 2});
    measure("one step of a frame that selects all", 20, [&](int i) {
        send(QEvent::MouseMove, {1500 + i, 900});
        paint();
    });
    measure("all selected", 1, [&](int) { send(QEvent::MouseButtonRelease, {1520, 900}); });
    // This press has to land on a selected element: the whole selection then follows the moves,
    // where a press beside it would begin a new frame.
    send(QEvent::MouseButtonPress, {12, 12});
    measure("one step of a drag of all", 20, [&](int i) {
        send(QEvent::MouseMove, {30 + i, 30});
        paint();
    });
    view.scene().leaveMode();
    measure("a frame with the whole flow in sight", 10, [&](int) { paint(); });
    measure("all copied", 1, [&](int) { FlowClipboard::copyElements(view); });
    measure("all pasted", 1, [&](int) { FlowClipboard::pasteElements(view); });
    measure("the copies deleted", 1, [&](int) { edits::removeSelection(view); });
    // Two steps, latest first: the deletion of the copies, then the pasting.
    measure("undo of both", 1, [&](int) {
        view.undoStack().undo();
        view.undoStack().undo();
    });
    measure("all reset", 1, [&](int) { edits::resetSelection(view); });
    measure("locked with a password", 1, [&](int) { view.lock(u"secret"_s); });
    // Read from the text written before all edits, so it is a separate object and lacks the reset
    // and the lock that the view's flow has by now.
    const auto other = ZECore::Flow::openFromString(xml)->freeze();
    measure("another designer's version taken over", 1, [&](int) { view.replaceFlow(other); });
    measureMessages(argc > 2 ? atoi(argv[2]) : 1'000'000);
    measureFiles();
    measureManyFolders();
    measureDashboard();
    return 0;
}
