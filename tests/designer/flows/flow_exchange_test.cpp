#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/users/user_db.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/flow_design_area.h"
#include "designer/canvas/flow_lock.h"
#include "designer/canvas/flow_scene.h"
#include "designer/flows/flow_pane.h"
#include "designer/shell/designer.h"
#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"
#include "designer/user_input.h"
#include "designer/widgets/designer_settings.h"
#include "designer/wizard/flow_package.h"
#include "env/env_manager.h"
#include "platform/settings_store.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QClipboard>
#include <QDir>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QSettings>
#include <QTemporaryDir>
#include <QTest>
#include <QTreeWidget>

#include <cstdio>
#include <fcntl.h>
#include <thread>
#include <unistd.h>

using namespace Qt::StringLiterals;
using namespace Pictora;

namespace {

// Opens the store anew on each call. Where the object is a temporary, it is destroyed at the end
// of the statement and its change gets written; a test that keeps one for longer calls sync()
// itself.
std::unique_ptr<QSettings> serverSettings()
{
    return platform::openSettings(platform::SettingsScope::Machine, ZECore::EnvManager::serverId());
}

// As another designer would.
void renameElsewhere(StandIn &server, const QString &id, const QString &name)
{
    // A clone is changed, so that the server's version stays as it is until the submission. The
    // clone keeps the flow's id and therefore replaces that flow.
    const std::shared_ptr<ZECore::Flow> flow = server.flow(id)->clone();
    flow->setFlowName(name);
    server.submit(u"SubmitFlow"_s, flow->toXmlString(), false);
}

// The usual set-up: a folder, a server with the flows A and B, and a designer that has started on
// it. The order of the members matters, since the designer is built last and destroyed first,
// while the server and the folder still exist.
struct Exchange
{
    Exchange() : server({twoFolders(u"A"_s), twoFolders(u"B"_s)}) { EXPECT_TRUE(designer.start()); }
    FlowExchange &exchange() { return designer.core().workspace().exchange; }
    QString id(const QString &name) { return designer.flow(name)->flowId(); }
    void finish(QFuture<void> work)
    {
        EXPECT_TRUE(waitFor([&] { return work.isFinished(); }));
    }
    // Into what the server keeps for the flow below `place`, and removes with it.
    void putJob(const QString &flow, const QString &place, const QString &below = {})
    {
        // For flow A and the place "backing", the file ends up in backing, in the folder named
        // after A, as plates.pdf. The settings folder is set to a neighbour of that place, which
        // moves the server's root to this temporary folder.
        const QString jobs = folder.filePath(place + u'/' + designer.flow(flow)->flow()->getFolderName() + below);
        QFile job(jobs + u"/plates.pdf"_s);
        EXPECT_TRUE(QDir().mkpath(jobs) && job.open(QIODevice::WriteOnly));
        serverSettings()->setValue("SettingsFolder", folder.filePath(u"settings"_s));
    }

    QTemporaryDir folder;
    StandIn server;
    Designer designer;
};

} // namespace

// The new element exists in the designer alone when the export begins, so finding it in the
// imported copy shows that the export took the edit along. The import adds a third flow next to
// the original.
TEST(FlowExchange, ExportsWhatIsShownAndImportsItAgain)
{
    Exchange flows;
    edits::addElement(*flows.designer.flow(u"A"_s), u"Compress"_s, {400, 100});
    flows.finish(flows.exchange().exportFlows({flows.id(u"A"_s), flows.id(u"B"_s)}, flows.folder.path()));
    EXPECT_EQ(QDir(flows.folder.path()).entryList(QDir::Files), (QStringList{u"A.sflow"_s, u"B.sflow"_s}));

    flows.finish(flows.exchange().importFlows({flows.folder.filePath(u"A.sflow"_s)}));
    ASSERT_EQ(flows.designer.core().workspace().flows.flows().size(), 3);
    EXPECT_EQ(flows.designer.flow()->flow()->getFlowObjects(ZECore::ElementType::Compress).size(),
              1); // shown, and it came with the edit
}

// A folder that already holds a package of the same name leads to a question. It must come before
// an export is asked of the server, so that Cancel leaves the count at 0; Replace lets the export
// go on.
TEST(FlowExchange, ReplacesOldPackagesInAFolderOnlyWhenSomebodySaysSo)
{
    Exchange flows;
    QFile old(flows.folder.filePath(u"B.sflow"_s));
    ASSERT_TRUE(old.open(QIODevice::WriteOnly) && old.write("B as it was in May") > 0);
    old.close();
    // The size serves as the mark of the old content, which is a short line of text and no
    // package.
    const auto sizeBefore = old.size();
    GuiLib::writeDesignerSetting(u"General/LastExportAllPath"_s, flows.folder.path());
    const auto exportAll = [&](const QString &answer) {
        // The menu entry opens a dialog for the folder, which starts with the path stored above
        // and is accepted as it is. The question about the files follows from that.
        flows.designer.choose(u"exportAllFlowsAction"_s);
        QMetaObject::invokeMethod(user::frontDialog(), "accept");
        flows.designer.answer(u"Replace files?"_s, answer);
        flows.designer.settle();
    };
    exportAll(u"Cancel"_s);
    EXPECT_EQ(flows.server.timesAsked(u"ExportFlow"_s), 0);
    exportAll(u"Replace"_s);
    EXPECT_TRUE(waitFor([&] { return QFile(old.fileName()).size() != sizeBefore; }));
}

// A package holds passwords.
TEST(FlowExchange, AServerOfAnotherUserGetsACopyOfThePackageBehindALink)
{
    if (::geteuid() != 0)
        GTEST_SKIP() << "only root can give a folder to another user";
    Exchange flows;
    serverSettings()->setValue("SettingsFolder", flows.folder.filePath(u"settings"_s));
    const QString temporary = flows.folder.filePath(u"temp"_s);
    // The owner of this folder is what makes the server look like that of another user.
    ASSERT_TRUE(QDir().mkdir(temporary) && ::chown(QFile::encodeName(temporary), 65534, 65534) == 0);
    const QString package = flows.folder.filePath(u"A.sflow"_s);
    flows.finish(flows.exchange().exportFlows({flows.id(u"A"_s)}, package));
    // The rights are noted after the export, because that has just created the file, and compared
    // after the import: the server must get its copy without the original being opened to others.
    const QFile::Permissions rights = QFile::permissions(package);
    const QString link = flows.folder.filePath(u"link.sflow"_s);
    ASSERT_TRUE(QFile::link(package, link));
    flows.finish(flows.exchange().importFlows({link}));
    EXPECT_EQ(flows.designer.core().workspace().flows.flows().size(), 3);
    EXPECT_EQ(QFile::permissions(package), rights);
}

TEST(FlowExchange, AScriptOfTheServerCannotOpenOurFilesToOthers)
{
    if (::geteuid() != 0)
        GTEST_SKIP() << "only root can give a folder to another user";
    Exchange flows;
    serverSettings()->setValue("SettingsFolder", flows.folder.filePath(u"settings"_s));
    const QDir temporary(flows.folder.filePath(u"temp"_s));
    ASSERT_TRUE(temporary.mkpath(u"."_s) && ::chown(QFile::encodeName(temporary.path()), 65534, 65534) == 0);
    const QString package = flows.folder.filePath(u"A.sflow"_s);
    QFile ours(flows.folder.filePath(u"ours"_s));
    // The file can be read by its owner alone from the start. If the import followed the link when
    // it sets rights, this file would be opened to others, and the check at the end would see it.
    ASSERT_TRUE(ours.open(QIODevice::WriteOnly, QFile::ReadOwner));
    flows.finish(flows.exchange().exportFlows({flows.id(u"A"_s)}, package));

    // It puts a link in the place of each package that is handed to the server, as soon as that has its name.
    std::jthread script([&](const std::stop_token &stop) {
        QSet<QString> seen;
        while (!stop.stop_requested())
            for (const QString &place : temporary.entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
                if (seen.contains(place))
                    continue;
                seen.insert(place);
                const QByteArray copy = QFile::encodeName(temporary.filePath(place + u"/A.sflow"_s));
                // The link is first made under a name of its own and then exchanged with the
                // package in one step. The exchange fails as long as the package does not exist,
                // hence the tight loop, which also ends when the thread is told to stop.
                const QByteArray link = copy + ".link";
                (void)::symlink(QFile::encodeName(ours.fileName()), link);
                while (::renameat2(AT_FDCWD, link, AT_FDCWD, copy, RENAME_EXCHANGE) != 0 && !stop.stop_requested()) {
                }
            }
    });
    // Both sides race, so a single import could pass by luck. Twenty in one call give the script
    // twenty chances.
    constexpr int tries = 20;
    flows.finish(flows.exchange().importFlows(QStringList(tries, package)));
    // The script may still run here. The thread is stopped and joined at the end of the test,
    // before the objects that it refers to are destroyed, because it was declared after them.
    EXPECT_EQ(ours.permissions() & (QFile::ReadGroup | QFile::ReadOther), QFile::Permissions());
}

TEST(FlowExchange, PackagesDifferInMoreThanTheCaseOfTheirNames)
{
    // The two names would meet in one file where the file system ignores case, so the second
    // package gets a number: ads becomes ads 1.
    StandIn server({twoFolders(u"Ads"_s), twoFolders(u"ads"_s)});
    Designer designer;
    ASSERT_TRUE(designer.start());
    const QTemporaryDir folder;
    Workspace &workspace = designer.core().workspace();
    const QFuture<void> exported = workspace.exchange.exportFlows(workspace.flows.flowIds(), folder.path());
    ASSERT_TRUE(waitFor([&] { return exported.isFinished(); }));
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files, QDir::Name), (QStringList{u"Ads.sflow"_s, u"ads 1.sflow"_s}));
}

TEST(FlowExchange, AnExportTakesBackNoWorkOfAnotherDesigner)
{
    Exchange flows;
    const QString id = flows.id(u"B"_s);
    // The delay leaves time for the rename while A is still being exported and B is waiting for
    // its turn. The export must then leave B as it is on the server, instead of submitting the
    // version that was known at the start.
    flows.server.delay(u"ExportFlow"_s, 300);
    const QFuture<void> exported = flows.exchange().exportFlows({flows.id(u"A"_s), id}, flows.folder.path());
    ASSERT_TRUE(waitFor([&] { return flows.server.timesAsked(u"ExportFlow"_s) == 1; }));
    renameElsewhere(flows.server, id, u"Theirs"_s);
    flows.finish(exported);
    EXPECT_EQ(flows.server.flow(id)->getFlowName(), "Theirs");
}

// A has changed on both sides, so the export asks, and Cancel leaves it out. With B alone, the
// path given must still count as a folder and not as the name of one package.
TEST(FlowExchange, AFolderStaysTheTargetWhenOnlyOneFlowIsLeftToExport)
{
    Exchange flows;
    edits::addElement(*flows.designer.flow(u"A"_s), u"Compress"_s, {400, 100});
    renameElsewhere(flows.server, flows.id(u"A"_s), u"Theirs"_s);
    const QFuture<void> exported = flows.exchange().exportFlows({flows.id(u"A"_s), flows.id(u"B"_s)}, flows.folder.path());
    flows.designer.answer(u"Flow changed by another designer"_s, u"Cancel"_s);
    flows.finish(exported);
    EXPECT_EQ(QDir(flows.folder.path()).entryList(QDir::Files), QStringList(u"B.sflow"_s));
}

// No call is under way then that Cancel could end.
TEST(FlowExchange, CancelBetweenTwoCallsEndsAnExport)
{
    Exchange flows;
    FlowView *edited = flows.designer.flow(u"A"_s);
    edits::addElement(*edited, u"Compress"_s, {400, 100});
    const QFuture<void> exported = flows.exchange().exportFlows({edited->flowId(), flows.id(u"B"_s)}, flows.folder.path());
    // The edited flow announces a change during the export, and the click on the dialog's button
    // happens inside that signal. A is still exported, as its file shows, and B is not.
    QObject::connect(edited, &FlowView::flowChanged, edited,
                     [&] { flows.designer.core().workspace().dialog.findChild<QPushButton *>()->click(); });
    flows.finish(exported);
    EXPECT_TRUE(flows.server.timesAsked(u"SubmitFlow"_s) > 0);
    EXPECT_EQ(QDir(flows.folder.path()).entryList(QDir::Files), QStringList(u"A.sflow"_s));
}

// Goes through three failures. An edit that the server refuses stops the export before ExportFlow
// is asked; a target in a missing folder is reported with its reason; and a copy that the server
// does not take is kept as a package, from which it can be imported later.
TEST(FlowExchange, WhatTheServerRefusesIsNotExportedAndNoNewFlowIsThrownAway)
{
    Exchange flows;
    edits::addElement(*flows.designer.flow(u"A"_s), u"Compress"_s, {400, 100});
    flows.server.refuse(u"SubmitFlow"_s, {}, {}, u"Folder with the same name exists"_s);
    // Closes the message that it has checked, so that the next one can be found, and returns its
    // words, from which the last step takes a path.
    const auto reasonUnder = [&](const QString &title, const QString &reason = u"Folder with the same name exists"_s) {
        QMessageBox *message = flows.designer.message(title);
        const QString words = message ? message->text() + message->informativeText() : QString();
        if (message)
            message->close();
        EXPECT_TRUE(words.contains(reason)) << words;
        return words;
    };
    const QString package = flows.folder.filePath(u"A.sflow"_s);
    flows.finish(flows.exchange().exportFlows({flows.id(u"A"_s)}, package));
    reasonUnder(u"Flow export failed"_s);
    EXPECT_FALSE(QFileInfo::exists(package));
    EXPECT_EQ(flows.server.timesAsked(u"ExportFlow"_s), 0);

    flows.server.heal();
    serverSettings()->setValue("SettingsFolder", flows.folder.filePath(u"settings"_s));
    ASSERT_TRUE(QDir(flows.folder.path()).mkdir(u"temp"_s));
    flows.finish(flows.exchange().exportFlows({flows.id(u"A"_s)}, flows.folder.filePath(u"gone/A.sflow"_s)));
    reasonUnder(u"Flow export failed"_s, u"its folder does not exist"_s);
    flows.server.refuse(u"SubmitFlow"_s, {}, {}, u"Folder with the same name exists"_s);

    flows.finish(flows.exchange().duplicateFlows({flows.id(u"A"_s)}));
    const QString words = reasonUnder(u"Flow creation failed"_s);
    EXPECT_FALSE(flows.designer.flow(u"A [Copy]"_s));
    flows.server.heal();
    // section() takes what stands between the first two apostrophes of the message, which is the
    // path of the package that was kept.
    flows.finish(flows.exchange().importFlows({words.section(u'\'', 1, 1)}));
    EXPECT_TRUE(flows.designer.flow(u"A [Copy]"_s)) << words;
}

TEST(FlowExchange, ABrokenPackageIsNamed)
{
    Exchange flows;
    QFile package(flows.folder.filePath(u"broken.sflow"_s));
    ASSERT_TRUE(package.open(QIODevice::WriteOnly) && package.write("nonsense") > 0);
    package.close();
    // The result is not waited for: the message comes first and has to be closed by the test.
    flows.exchange().importFlows({package.fileName()});
    QMessageBox *message = flows.designer.message(u"Flow import failed"_s);
    ASSERT_TRUE(message);
    EXPECT_TRUE(message->text().contains("broken.sflow"_L1)) << message->text();
    message->close();
}

TEST(FlowManager, TakesUpTheFlowsOfAServerThatCameBack)
{
    Exchange flows;
    FlowManager &all = flows.designer.core().workspace().flows;
    flows.designer.selectFlow(u"A"_s);
    const std::shared_ptr<ZECore::Flow> other = twoFolders(u"Other"_s);
    // The flow goes to the server without the designer's knowledge, under an id of its own, so
    // that it replaces neither A nor B.
    other->setId(u"77"_s);
    flows.server.submit(u"SubmitFlow"_s, other->toXmlString(), false);
    flows.finish(all.resynchronize());
    EXPECT_EQ(all.flows().size(), 3);
    EXPECT_TRUE(flows.designer.flow(u"Other"_s));
    EXPECT_EQ(flows.designer.flow(), flows.designer.flow(u"A"_s)); // still on the canvas
}

// Goes through what others may do to the list of flows: add, rename, rename back and remove. After
// each step followOthers() makes the designer look at once instead of at its next turn.
TEST(FlowManager, FollowsWhatAnotherDesignerDoes)
{
    Exchange flows;
    FlowManager &all = flows.designer.core().workspace().flows;
    flows.designer.selectFlow(u"A"_s);
    // A flow that is opened is compared with the server's.
    ASSERT_TRUE(waitFor([&] { return flows.server.timesAsked(u"GetFlowById"_s) > 0; }));
    const QStringList made{u"New 1"_s, u"New 2"_s};
    for (const QString &name : made) {
        const std::shared_ptr<ZECore::Flow> flow = twoFolders(name);
        flow->setId(flows.server.uniqueId());
        flows.server.submit(u"SubmitFlow"_s, flow->toXmlString(), false);
    }
    flows.finish(all.followOthers());
    const auto &list = *flows.designer.window().flowPane().findChild<QTreeWidget *>();
    // A and B take the first two rows, and the new flows stand behind them in the order in which
    // they were submitted.
    EXPECT_EQ((QStringList{list.topLevelItem(2)->text(0), list.topLevelItem(3)->text(0)}), made);
    renameElsewhere(flows.server, flows.id(u"A"_s), u"Renamed"_s);
    flows.finish(all.followOthers());
    EXPECT_TRUE(waitFor([&] { return flows.designer.flow()->flowName() == "Renamed"_L1; })) << "it is on the canvas";
    renameElsewhere(flows.server, flows.designer.flow()->flowId(), u"A"_s);
    flows.finish(all.followOthers());
    EXPECT_TRUE(waitFor([&] { return flows.designer.flow(u"A"_s); }));

    renameElsewhere(flows.server, flows.id(u"B"_s), u"Theirs"_s);
    // The count is taken before the look, so that the difference tells how many flows were
    // fetched. B alone has changed since the last look, so one request is enough.
    const int texts = flows.server.timesAsked(u"GetFlowById"_s);
    flows.finish(all.followOthers());
    EXPECT_TRUE(flows.designer.flow(u"Theirs"_s));
    EXPECT_EQ(flows.server.timesAsked(u"GetFlowById"_s), texts + 1) << "only a changed flow needs its text";

    // This edit is known to the designer alone. When the flow is then removed on the server, the
    // work is kept as a package, whose folder the message names between apostrophes.
    edits::addElement(*flows.designer.flow(u"A"_s), u"Compress"_s, {400, 100});
    flows.server.remove(flows.id(u"A"_s));
    flows.finish(all.followOthers());
    EXPECT_FALSE(flows.designer.flow(u"A"_s));
    QMessageBox *message = flows.designer.message(u"Flow removed"_s);
    ASSERT_TRUE(message);
    const QDir kept(message->text().section(u'\'', 1, 1));
    EXPECT_EQ(kept.entryList(QDir::Files), QStringList(u"A.sflow"_s));
    EXPECT_EQ(GuiLib::readDesignerSetting(u"General/LastImportPath"_s).toString(), kept.path()) << "where the next import begins";
}

TEST(FlowManager, LetsANameBeTypedBeforeItShowsAnotherVersion)
{
    Exchange flows;
    flows.designer.selectFlow(u"A"_s);
    FlowView &flow = *flows.designer.flow();
    const QString folder = flow.flow()->getFlowObjects(ZECore::ElementType::Folder).first().getId();
    ASSERT_TRUE(waitFor([&] { return flows.server.timesAsked(u"GetFlowById"_s) > 0; })); // A flow that is opened is compared.
    flows.finish(flows.designer.core().workspace().connection.idle());
    FlowDesignArea &canvas = flows.designer.window().canvas();
    canvas.setFocus();
    renameElsewhere(flows.server, flow.flowId(), u"Theirs"_s);
    // The answer to this question arrives while the name is being typed, as the wait below makes
    // sure.
    const auto seen = flows.designer.core().workspace().flows.showServerVersion(flow.flowId()); // It has just been activated.
    flow.scene().editName(folder);
    QTest::keyClicks(&canvas, u"Late"_s);
    ASSERT_TRUE(waitFor([&] { return seen.isFinished(); }));
    // Three more looks at the server in the middle of the name. A new version shown now would take
    // the editor away, and the rest of the keys would be lost.
    for (int look = 0; look < 3; ++look)
        flows.finish(flows.designer.core().workspace().flows.followOthers());
    QTest::keyClicks(&canvas, u" jobs"_s);
    QTest::keyClick(&canvas, Qt::Key_Return);
    EXPECT_EQ(flow.flow()->getFlowObject(folder).getName(), "Late jobs");
}

TEST(FlowManager, ShowsAConnectionThatAnotherDesignerHolds)
{
    Exchange flows;
    Workspace &workspace = flows.designer.core().workspace();
    flows.designer.selectFlow(u"A"_s);
    const FlowView &flow = *flows.designer.flow();
    workspace.activation.startFlows({flow.flowId()});
    ASSERT_TRUE(waitFor([&] { return flow.state() == ZECore::FlowState::Running; }));
    flows.finish(workspace.flows.followOthers());
    // Fetches the connection anew on each call, because the view may hold a flow with new objects
    // after it has followed the server.
    const auto connection = [&] { return flow.flow()->getFlowObjects(ZECore::ElementType::Filter).first(); };
    // Tells the server directly that the connection is held, so the designer has to learn of it by
    // asking.
    flows.server.hold(
        u"<HoldReleaseDescription FlowId='%1' ConnectionId='%2' Hold='Yes'/>"_s.arg(flow.flowId(), connection().getId()));
    flows.finish(workspace.flows.followOthers());
    EXPECT_TRUE(waitFor([&] { return connection().getFieldAsBool(u"Hold"_s); }));
}

// Otherwise the next edit would seem to compete with another designer's.
TEST(FlowManager, AConnectionThatIsHeldWhileItsFlowRunsIsNoEdit)
{
    Exchange flows;
    Workspace &workspace = flows.designer.core().workspace();
    FlowView &view = *flows.designer.flow(u"A"_s);
    flows.finish(workspace.activation.startFlows({view.flowId()}));
    ASSERT_TRUE(waitFor([&] { return view.state() == ZECore::FlowState::Running; }));
    flows.finish(view.holdRelease(view.flow()->getFlowObjects(ZECore::ElementType::Filter).first().getId()));
    // The limit is short on purpose: the mark of an edit has to go as a result of the hold itself
    // and must not depend on the periodic look.
    constexpr int sooner = 3000; // than the next look at what others do
    EXPECT_TRUE(QTest::qWaitFor([&] { return !workspace.flows.isEdited(view.flowId()); }, sooner));
}

// Both servers count their flows from 1.
TEST(FlowManager, AFlowOfAnotherServerTakesNoFlowsPlace)
{
    {
        // The first designer leaves an edit of its flow behind, which the next one finds in its
        // store under the id that now belongs to Jobs.
        StandIn first({twoFolders(u"Trial"_s)});
        Designer designer;
        ASSERT_TRUE(designer.start());
        edits::addElement(*designer.flow(u"Trial"_s), u"Compress"_s, {400, 100});
    }
    // Written after that designer has ended, so that the settings speak of another server and of
    // flow 1 as running there.
    GuiLib::writeDesignerSetting(u"General/LastServer"_s, u"The first"_s);
    GuiLib::writeDesignerSetting(u"General/LastActiveFlows"_s, u"1"_s);
    StandIn second({twoFolders(u"Jobs"_s)});
    Designer designer;
    ASSERT_TRUE(designer.start());
    EXPECT_EQ(designer.core().workspace().flows.flowNameById(u"1"_s), "Jobs"_L1);
    QMessageBox *message = designer.message(u"Failed to load flow"_s);
    ASSERT_TRUE(message);
    EXPECT_TRUE(QFileInfo::exists(message->text().section(u'\'', 1, 1) + u"/Trial.sflow"_s));
    const QFuture<void> started = designer.core().workspace().activation.startProcessing();
    ASSERT_TRUE(waitFor([&] { return started.isFinished(); }));
    // Flow 1 ran on the other server. Jobs has the same id here and must not be started in its
    // place.
    EXPECT_EQ(second.timesAsked(u"SendDesignerRequest"_s), 0);
}

// Both have changed a flow since they agreed. The edit here may come from an earlier session.
TEST(FlowManager, AsksBeforeItReplacesWhatAnotherDesignerHasDone)
{
    // Each row gives the button to press, the name that the flow then has on the server and the
    // number of Compress elements in it. Theirs drops the edit, Mine puts it on the server under
    // the name A, and Cancel changes nothing and starts nothing.
    for (const auto &[button, name, elements] : {std::tuple("Theirs", "Theirs", 0), {"Mine", "A", 1}, {"Cancel", "Theirs", 0}}) {
        StandIn server({twoFolders(u"A"_s)});
        const QString id = server.flowIds().first();
        const auto compressors = [](const ZECore::Flow &flow) {
            return flow.getFlowObjects(ZECore::ElementType::Compress).size();
        };
        {
            Designer designer;
            ASSERT_TRUE(designer.start());
            // The first designer makes the edit and is destroyed before the rename, so the second
            // one has to find it in what was stored.
            edits::addElement(*designer.flow(u"A"_s), u"Compress"_s, {400, 100});
        }
        renameElsewhere(server, id, u"Theirs"_s);
        Designer designer;
        ASSERT_TRUE(designer.start());
        ASSERT_EQ(compressors(*designer.flow(u"A"_s)->flow()), 1);
        const QFuture<void> started = designer.core().workspace().activation.startFlows({id});
        designer.answer(u"Flow changed by another designer"_s, QString::fromLatin1(button));
        ASSERT_TRUE(waitFor([&] { return started.isFinished(); }));
        EXPECT_EQ(server.flow(id)->getFlowName(), QLatin1StringView(name)) << button;
        EXPECT_EQ(compressors(*server.flow(id)), elements) << button;
        EXPECT_EQ(server.timesAsked(u"SendDesignerRequest"_s) > 0, button != std::string("Cancel"));
    }
}

// The file here is newer, but nobody has changed the flow here since.
TEST(FlowManager, AsksBeforeItReplacesAnOlderVersionThatWasPutBack)
{
    StandIn server({twoFolders(u"A"_s)});
    const QString id = server.flowIds().first();
    // The text of the flow before the edit. It is submitted once more below, which brings back a
    // version older than the one that the designer and the server last agreed on.
    const QString before = server.flow(id)->toXmlString();
    {
        Designer designer;
        ASSERT_TRUE(designer.start());
        edits::addElement(*designer.flow(u"A"_s), u"Compress"_s, {400, 100});
    }
    {
        Designer designer;
        ASSERT_TRUE(designer.start());
        designer.core().workspace().activation.startFlows({id});
        ASSERT_TRUE(waitFor([&] { return designer.flow(u"A"_s)->state() == ZECore::FlowState::Running; }));
    }
    // The flow has to be off first, since the server refuses another version while one runs.
    server.setState(id, u"Ready"_s);
    server.submit(u"SubmitFlow"_s, before, false);
    Designer designer;
    ASSERT_TRUE(designer.start());
    const QFuture<void> started = designer.core().workspace().activation.startFlows({id});
    designer.answer(u"Flow changed by another designer"_s, u"Theirs"_s);
    ASSERT_TRUE(waitFor([&] { return started.isFinished(); }));
    EXPECT_TRUE(server.flow(id)->getFlowObjects(ZECore::ElementType::Compress).isEmpty());
}

// The server had stored and started the flow when the connection broke.
TEST(FlowManager, OurOwnFlowIsNoWorkOfAnotherDesignerWhenTheAnswerWasLost)
{
    Exchange flows;
    FlowView &view = *flows.designer.flow(u"A"_s);
    edits::addElement(view, u"Folder"_s, {400, 100});
    // Plays the lost answer: the server gets exactly what the view holds, but the designer hears
    // nothing of it and still takes the flow for edited.
    flows.server.submit(u"SubmitFlow"_s, view.flow()->toXmlString(), true);
    FlowManager &all = flows.designer.core().workspace().flows;
    // The comparison finds the same flow on both sides, so the mark of the edit goes without a
    // question. The texts must be equal in the end too, down to the path of the folder.
    const auto compared = all.showServerVersion(view.flowId());
    ASSERT_TRUE(waitFor([&] { return compared.isFinished(); }));
    EXPECT_FALSE(all.isEdited(view.flowId()));
    EXPECT_EQ(view.flow()->toXmlString(), flows.server.flow(view.flowId())->toXmlString()) << "where the folder is";
}

TEST(FlowManager, AMendedFlowIsNoWorkOfAnotherDesigner)
{
    const std::shared_ptr<ZECore::Flow> corrupt = twoFolders(u"A"_s);
    // The id is meant to belong to no element, so the connection leads nowhere and the designer
    // reports the flow as corrupt when it loads it.
    corrupt->getFlowObjects(ZECore::ElementType::Filter).first().setDestinationId(u"99"_s);
    StandIn server({corrupt});
    {
        Designer designer;
        ASSERT_TRUE(designer.start());
        designer.answer(u"Corrupt flow definition"_s, u"OK"_s);
    }
    Designer designer;
    ASSERT_TRUE(designer.start());
    const QFuture<void> started = designer.core().workspace().activation.startFlows(server.flowIds());
    // The second designer gets no answer from the test, so a question here would keep the future
    // from finishing and the wait would run out.
    EXPECT_TRUE(waitFor([&] { return started.isFinished(); })) << "asks whose version to keep";
}

// The server makes the same change to its version.
TEST(FlowManager, AConnectionHeldHereBringsNoOldVersionBack)
{
    GuiLib::writeDesignerSetting(u"General/EditedFlows"_s, {}); // those of another server
    StandIn server({twoFolders(u"A"_s)});
    const QString id = server.flowIds().first();
    {
        Designer designer;
        ASSERT_TRUE(designer.start());
        designer.selectFlow(u"A"_s);
        FlowView &flow = *designer.flow();
        Workspace &workspace = designer.core().workspace();
        workspace.activation.startFlows({id});
        ASSERT_TRUE(waitFor([&] { return flow.state() == ZECore::FlowState::Running; }));
        const QFuture<void> held = flow.holdRelease(flow.flow()->getFlowObjects(ZECore::ElementType::Filter).first().getId());
        ASSERT_TRUE(waitFor([&] { return held.isFinished(); }));
        // The look at the server lets the designer see that its hold has arrived there too. If the
        // flow were still marked as edited afterwards, the next designer would have reason to keep
        // its own version.
        workspace.flows.followOthers();
        ASSERT_TRUE(waitFor([&] { return !workspace.flows.isEdited(id); }));
    }
    // Once the flow is off, it is renamed by somebody else. Since nothing here counts as edited,
    // the new designer takes that version over.
    server.setState(id, u"Ready"_s);
    renameElsewhere(server, id, u"Theirs"_s);
    Designer designer;
    ASSERT_TRUE(designer.start());
    EXPECT_TRUE(designer.flow(u"Theirs"_s));
}

// The hold is made in one session and the flow stopped, compared and edited in the next, once with
// a lock and once without. The start at the end has to pass without a question, as nobody else has
// touched the flow.
TEST(FlowManager, AConnectionHeldHereIsNoWorkOfAnotherDesigner)
{
    for (const bool locks : {false, true}) {
        GuiLib::writeDesignerSetting(u"General/EditedFlows"_s, {}); // those of another server
        StandIn server({twoFolders(u"A"_s)});
        const QString id = server.flowIds().first();
        {
            Designer designer;
            ASSERT_TRUE(designer.start());
            FlowView &flow = *designer.flow(u"A"_s);
            designer.core().workspace().activation.startFlows({id});
            ASSERT_TRUE(waitFor([&] { return flow.state() == ZECore::FlowState::Running; }));
            if (locks)
                flow.lock({});
            const QFuture<void> held = flow.holdRelease(flow.flow()->getFlowObjects(ZECore::ElementType::Filter).first().getId());
            ASSERT_TRUE(waitFor([&] { return held.isFinished(); }));
        }
        Designer designer;
        ASSERT_TRUE(designer.start());
        FlowView &flow = *designer.flow(u"A"_s);
        Workspace &workspace = designer.core().workspace();
        ASSERT_TRUE(waitFor([&] { return flow.state() == ZECore::FlowState::Running; }));
        workspace.activation.stopFlows({id}, false);
        ASSERT_TRUE(waitFor([&] { return flow.state() == ZECore::FlowState::Ready; }));
        const auto compared = workspace.flows.showServerVersion(id);
        ASSERT_TRUE(waitFor([&] { return compared.isFinished(); }));
        flow.unlock({});
        edits::addElement(flow, u"Folder"_s, {400, 100});
        const QFuture<void> started = workspace.activation.startFlows({id});
        EXPECT_TRUE(waitFor([&] { return started.isFinished(); })) << "asks whose version to keep; locked: " << locks;
    }
}

// Two ways to be refused: an activation submits the whole flow, a rename submits the name. In both
// cases the edit made before must still be there for the next designer, which starts after the
// server has become willing again.
TEST(FlowManager, EditsOutliveARefusalAndTheDesigner)
{
    for (const auto &[operation, title] :
         {std::pair(u"SubmitFlow"_s, u"Flow activation failed"_s), std::pair(u"SubmitFlowName"_s, u"Flow name rejected"_s)}) {
        GuiLib::writeDesignerSetting(u"General/EditedFlows"_s, {}); // those of another server
        StandIn server({twoFolders(u"Jobs"_s)});
        {
            Designer designer;
            ASSERT_TRUE(designer.start());
            FlowManager &flows = designer.core().workspace().flows;
            FlowView &flow = *designer.flow(u"Jobs"_s);
            edits::addElement(flow, u"Compress"_s, {400, 100});
            server.refuse(operation, {}, {}, u"Folder is missing"_s);
            if (operation == "SubmitFlow"_L1)
                designer.core().workspace().activation.startFlows({flow.flowId()});
            else
                flows.renameFlow(flow.flowId(), u"Other"_s);
            QMessageBox *refusal = designer.message(title);
            ASSERT_TRUE(refusal) << title;
            refusal->close();
        }
        server.heal();
        Designer again;
        ASSERT_TRUE(again.start());
        EXPECT_EQ(again.flow(u"Jobs"_s)->flow()->getFlowObjects(ZECore::ElementType::Compress).size(), 1) << title;
    }
}

TEST(FlowManager, RestoresANameThatNobodyCouldCheck)
{
    Exchange flows;
    const QString id = flows.designer.flow(u"A"_s)->flowId();
    // Without a listening server the new name cannot be checked. The old name has to come back,
    // and the flow must not stay marked as edited, since nothing differs from the server any more.
    flows.server.stopListening();
    flows.designer.core().workspace().flows.renameFlow(id, u"Other"_s);
    QMessageBox *notice = flows.designer.message(u"Flow not renamed"_s);
    ASSERT_TRUE(notice);
    notice->close();
    EXPECT_EQ(flows.designer.core().workspace().flows.flowNameById(id), u"A"_s);
    EXPECT_TRUE(waitFor([&] { return !flows.designer.core().workspace().flows.isEdited(id); }));
}

TEST(FlowManager, TakesANameThatFollowsAnotherAtOnce)
{
    Exchange flows;
    const QString id = flows.id(u"A"_s);
    FlowView &view = *flows.designer.flow(u"A"_s);
    FlowManager &all = flows.designer.core().workspace().flows;
    // The second name is set while the first may still be on its way. An answer about the first
    // must neither bring it back nor leave a question open.
    for (const QString &name : {u"First"_s, u"Second"_s})
        edits::changeHeader(view, ZECore::XMLKey::NAME, name);
    const auto isStored = [&] { return flows.server.flow(id)->getFlowName() == "Second"_L1 && !all.isEdited(id); };
    EXPECT_TRUE(waitFor(isStored));
    flows.finish(flows.designer.core().workspace().connection.idle());
    EXPECT_EQ(all.flowNameById(id), "Second");
    // Asked again after the connection has gone quiet, to catch a late answer that would undo the
    // name.
    EXPECT_TRUE(isStored());
    EXPECT_FALSE(QApplication::activeModalWidget());
}

TEST(FlowManager, KeepsEditsUntilTheDiskTakesThem)
{
    StandIn server({twoFolders(u"Jobs"_s), twoFolders(u"Deleted"_s)});
    {
        Designer designer;
        ASSERT_TRUE(designer.start());
        FlowManager &flows = designer.core().workspace().flows;
        const QString folder = QFileInfo(designer.flow(u"Jobs"_s)->flowPath()).path();
        const QString away = folder + u".away"_s;
        // The folder of the stored flows is moved away and replaced by a link to a place where
        // files cannot be created, even by root. Both edits then stay unsaved.
        ASSERT_TRUE(QDir().rename(folder, away) && QFile::link(u"/proc"_s, folder)); // where nobody can write
        for (const QString &name : {u"Jobs"_s, u"Deleted"_s})
            edits::addElement(*designer.flow(name), u"Compress"_s, {400, 100});
        EXPECT_TRUE(waitFor([&] { return flows.unsavedFlows().size() == 2; }));
        // A flow that is forgotten needs no saving any more, so just Jobs remains on the list.
        flows.forget({designer.flow(u"Deleted"_s)->flowId()});
        EXPECT_EQ(flows.unsavedFlows(), QStringList(u"Jobs"_s));
        ASSERT_TRUE(QFile::remove(folder) && QDir().rename(away, folder));
        // The disk is back, but the edit may not be on it yet. Loading the server's version now
        // must not replace the edit, which is then saved.
        flows.loadFlows({server.flow(designer.flow(u"Jobs"_s)->flowId())->toXmlString()}); // as after a restart of the server
        EXPECT_TRUE(waitFor([&] { return flows.unsavedFlows().isEmpty(); }));
    }
    Designer again;
    ASSERT_TRUE(again.start());
    EXPECT_EQ(again.flow(u"Jobs"_s)->flow()->getFlowObjects(ZECore::ElementType::Compress).size(), 1);
}

// Locks through the dialog and opens with the password, first a wrong one and then the right one.
// A locked flow is not editable, and a failed attempt must leave it locked.
TEST(FlowExchange, OnlyThePasswordOpensALock)
{
    Exchange flows;
    FlowView &flow = *flows.designer.flow(u"A"_s);
    flows.exchange().lockFlows({flow.flowId()});
    ASSERT_TRUE(waitFor([&] { return qobject_cast<QLineEdit *>(QApplication::focusWidget()); })); // begins with the password
    // The line end that comes with a copied line must not become part of the password, as the
    // second field gets the word without it.
    QGuiApplication::clipboard()->setText(u"secret\n"_s);                                         // as a whole line is copied
    QApplication::activeWindow()->findChild<QLineEdit *>(u"password"_s)->paste();
    QTest::keyClicks(QApplication::activeWindow()->findChild<QLineEdit *>(u"again"_s), u"secret"_s);
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    ASSERT_TRUE(waitFor([&] { return flow.isLocked() && !flow.isEditable(); }));
    flows.exchange().unlockFlows({flow.flowId()});
    flows.designer.type(u"wrong"_s);
    QMessageBox *message = flows.designer.message(u"Unlock failed"_s);
    ASSERT_TRUE(message);
    message->close();
    EXPECT_TRUE(flow.isLocked());
    flows.exchange().unlockFlows({flow.flowId()});
    flows.designer.type(u"secret"_s);
    EXPECT_TRUE(waitFor([&] { return flow.isEditable(); }));

    flow.lock(u"secret\n"_s); // by an earlier version
    flows.exchange().unlockFlows({flow.flowId()});
    flows.designer.type(u"secret"_s);
    EXPECT_TRUE(waitFor([&] { return flow.isEditable(); }));
}

TEST(FlowExchange, ALockOutlastsTheServersAnswer)
{
    Exchange flows;
    FlowView &flow = *flows.designer.flow(u"A"_s);
    flows.server.delay(u"SubmitFlow"_s, 300);
    const QFuture<void> started = flows.designer.core().workspace().activation.startFlows({flow.flowId()});
    // From here until the answer comes, the flow is with the server. The lock falls into that time
    // and must not be overwritten by what comes back.
    ASSERT_TRUE(waitFor([&] { return flow.isHandedOver(); }));
    const QFuture<void> locked = flows.exchange().lockFlows({flow.flowId()});
    flows.designer.type({});
    flows.finish(locked);
    flows.finish(started);
    EXPECT_TRUE(flow.isLocked());

    // Many flows take seconds to lock, and one of them can be renamed meanwhile.
    FlowView &renamed = *flows.designer.flow(u"B"_s);
    flows.server.delay(u"SubmitFlowName"_s, 300);
    const QFuture<void> lockedToo = flows.exchange().lockFlows({renamed.flowId()});
    // The rename starts while the question for the password is open. Its delayed answer may come
    // after the lock, which has to survive it.
    edits::changeHeader(renamed, u"Name"_s, u"C"_s);
    ASSERT_TRUE(waitFor([&] { return flows.server.timesAsked(u"SubmitFlowName"_s) > 0; }));
    flows.designer.type({});
    flows.finish(lockedToo);
    flows.designer.settle();
    EXPECT_TRUE(renamed.isLocked());
}

// A renewal exports a flow, removes it and imports it again, which gives it a new id. This test
// follows what hangs on the old id, namely the permission of a remote group and the running state,
// and does so twice: with a server that imports and with one that refuses ImportFlow.
TEST(FlowExchange, NoFlowIsLostAfterAChangeOfVersion)
{
    for (const bool importWorks : {true, false}) {
        // Starts as true and is changed by the signal alone, so at the end it holds what listeners
        // were last told about processing.
        bool isShownAsProcessing = true;
        Exchange flows;
        const FlowActivation &activation = flows.designer.core().workspace().activation;
        QObject::connect(&activation, &FlowActivation::processingChanged,
                         [&] { isShownAsProcessing = FlowActivation::isProcessing(); });
        const auto settings = serverSettings();
        settings->setValue("VersionChanged", u"Yes"_s);
        // This object lives through the whole round, so its change is written out explicitly
        // before the renewal begins.
        settings->sync();
        if (!importWorks)
            flows.server.refuse(u"ImportFlow"_s);
        const QString before = flows.id(u"A"_s);
        ZECore::ClientUserDBManager users;
        ASSERT_TRUE(users.openDatabase(flows.server.answer(u"GetUserDatabase"_s)));
        auto remote = users.createGroup(u"Remote %1"_s.arg(importWorks));
        ASSERT_TRUE(remote);
        remote->setPermissionPoint({before, u"7"_s, ZECore::QuillonPoint::SubmitPoint});
        const auto runs = [&] { return flows.designer.flow(u"A"_s)->state() == ZECore::FlowState::Running; };
        flows.finish(flows.designer.core().workspace().activation.startFlows({before}));
        ASSERT_TRUE(waitFor(runs));
        const QFuture<bool> done = flows.designer.core().workspace().renewal.backupFlowsAfterVersionChange();
        flows.designer.answer(u"Nevaro version change detected - adjust existing flows"_s, u"Proceed"_s);
        ASSERT_TRUE(waitFor([&] { return flows.server.timesAsked(u"ExportFlow"_s) > 0; }));
        EXPECT_TRUE(flows.designer.core().workspace().dialog.isHeld()) << "an edit now would go with the old flow";
        flows.designer.window().close(); // not in the middle of it
        ASSERT_TRUE(waitFor([&] { return done.isFinished(); }));
        EXPECT_TRUE(flows.designer.window().isVisible());
        ASSERT_TRUE(flows.designer.flow(u"A"_s) && flows.designer.flow(u"B"_s));
        EXPECT_TRUE(isShownAsProcessing);
        EXPECT_NE(flows.id(u"A"_s), before);
        ASSERT_EQ(remote->getPermissionPoints().size(), 1);
        // The point was set with the old id, and the renewal has to carry it over to the new one.
        EXPECT_EQ(remote->getPermissionPoints().first().getFlowId(), flows.id(u"A"_s));
        EXPECT_TRUE(waitFor(runs));
        EXPECT_EQ(flows.designer.flow(u"A"_s)->flow()->getFlowObjects(ZECore::ElementType::Folder).size(), 2);
        settings->sync();
        EXPECT_EQ(settings->value("VersionChanged"), u"No"_s);
    }
}

TEST(FlowExchange, AFlowComesBackWhenTheDesignerWasKilledBeforeItsImport)
{
    Exchange flows;
    const QString before = flows.id(u"A"_s);
    const QString package = flows.folder.filePath(u"A.sflow"_s);
    flows.finish(flows.exchange().exportFlows({before}, package));
    const QFuture<bool> removed = flows.designer.core().workspace().connection.removeFlow(before);
    ASSERT_TRUE(waitFor([&] { return removed.isFinished(); }));
    flows.designer.core().workspace().flows.forget({before});
    // The stored note on a renewal that was under way: the flow is gone from the server and its
    // package is still there. This is the state that a designer leaves behind when it is killed
    // between the removal and the import.
    GuiLib::writeDesignerSetting(u"General/FlowRenewal"_s, QVariantMap{{u"Flow"_s, before}, {u"Package"_s, package}});
    // The first round imports the flow. The second must find nothing left to do, or there would be
    // three flows.
    for (int start = 1; start <= 2; ++start) {
        const QFuture<bool> done = flows.designer.core().workspace().renewal.backupFlowsAfterVersionChange();
        ASSERT_TRUE(waitFor([&] { return done.isFinished(); }));
        EXPECT_TRUE(flows.designer.flow(u"A"_s));
        EXPECT_EQ(flows.server.flowIds().size(), 2);
    }
}

TEST(FlowExchange, FlowsRunAgainAfterAChangeOfVersionThatWasCutShort)
{
    Exchange flows;
    serverSettings()->setValue("VersionChanged", u"Yes"_s);
    // The note says that B was running when the renewal was cut short. After the renewal B must
    // run again, and A must stay off.
    GuiLib::writeDesignerSetting(u"General/FlowRenewal"_s, QVariantMap{{u"Running"_s, QStringList(u"B"_s)}});
    const QFuture<bool> done = flows.designer.core().workspace().renewal.backupFlowsAfterVersionChange();
    flows.designer.answer(u"Nevaro version change detected - adjust existing flows"_s, u"Proceed"_s);
    ASSERT_TRUE(waitFor([&] { return done.isFinished(); }));
    EXPECT_TRUE(waitFor([&] { return flows.designer.flow(u"B"_s)->state() == ZECore::FlowState::Running; }));
    EXPECT_FALSE(flows.designer.flow(u"A"_s)->isActive());
}

TEST(FlowExchange, CancelDuringAChangeOfVersionLosesNoFlow)
{
    Exchange flows;
    serverSettings()->setValue("VersionChanged", u"Yes"_s);
    const QString before = flows.id(u"A"_s);
    // Holds the removal of A long enough for the click to fall into it.
    flows.server.delay(u"RemoveFlow"_s, 200);
    const QFuture<bool> done = flows.designer.core().workspace().renewal.backupFlowsAfterVersionChange();
    flows.designer.answer(u"Nevaro version change detected - adjust existing flows"_s, u"Proceed"_s);
    ASSERT_TRUE(waitFor([&] { return flows.server.timesAsked(u"RemoveFlow"_s) > 0; }));
    flows.designer.core().workspace().dialog.findChild<QPushButton *>()->click();
    ASSERT_TRUE(waitFor([&] { return done.isFinished(); }));
    // The cancel comes too late for A, which is imported under a new id, but early enough for B,
    // whose removal is not asked for.
    EXPECT_EQ(flows.server.timesAsked(u"RemoveFlow"_s), 1);
    EXPECT_NE(flows.id(u"A"_s), before) << "the server removed it, so it has to be imported";
    EXPECT_EQ(flows.server.flowIds().size(), 2);
}

TEST(FlowExchange, OnlyOneDesignerRenewsTheFlows)
{
    Exchange flows;
    FlowRenewal &renewal = flows.designer.core().workspace().renewal;
    serverSettings()->setValue("VersionChanged", u"Yes"_s);
    const QFuture<bool> first = renewal.backupFlowsAfterVersionChange();
    // The second call comes while the first is still under way. It ends at once with true and
    // leaves the work to the first, so there are two removals for two flows, and not four.
    const QFuture<bool> second = renewal.backupFlowsAfterVersionChange();
    EXPECT_TRUE(second.isFinished() && second.result());
    flows.designer.answer(u"Nevaro version change detected - adjust existing flows"_s, u"Proceed"_s);
    ASSERT_TRUE(waitFor([&] { return first.isFinished(); }));
    EXPECT_EQ(flows.server.timesAsked(u"RemoveFlow"_s), 2);
}

TEST(FlowExchange, AChangeOfVersionSparesJobsThatNoElementShows)
{
    Exchange flows;
    // Neither job lies in a folder that an element of the flow shows: one is under ProblemFiles,
    // one in an internal folder below backing. Removing the flows would delete the jobs, so
    // neither is removed, while the export goes ahead.
    flows.putJob(u"A"_s, u"ProblemFiles"_s);
    flows.putJob(u"B"_s, u"backing"_s, u"/internal/Mail receive"_s);
    serverSettings()->setValue("VersionChanged", u"Yes"_s);
    const QFuture<bool> done = flows.designer.core().workspace().renewal.backupFlowsAfterVersionChange();
    flows.designer.answer(u"Nevaro version change detected - adjust existing flows"_s, u"Proceed"_s);
    ASSERT_TRUE(waitFor([&] { return done.isFinished(); }));
    EXPECT_EQ(flows.server.timesAsked(u"RemoveFlow"_s), 0);
    EXPECT_EQ(flows.server.timesAsked(u"ExportFlow"_s), 2) << "the backup holds all flows";
}

TEST(FlowExchange, AChangeOfVersionSparesElementsWhoseToolIsMissing)
{
    Exchange flows;
    const QString before = flows.id(u"A"_s);
    // Changes the type of the first element on the server itself, so the designer learns of it at
    // the next synchronization.
    const auto setType = [&](const QString &flow, const QString &type) {
        const std::shared_ptr<ZECore::Flow> stored = flows.server.flow(flows.id(flow))->clone();
        stored->getFlowObjects().first().getField(u"Type"_s).setValue(type);
        flows.server.submit(u"SubmitFlow"_s, stored->toXmlString(), false);
    };
    setType(u"A"_s, u"Ticker"_s);
    setType(u"B"_s, u"Rename"_s);
    // Rename job is known from here on, while Ticker stays unknown. So A, with its Ticker, is left
    // as it is, and B, whose Rename has a successor, is the one that is removed and imported
    // again.
    ASSERT_TRUE(ZECore::FlowStaticInfoManager::instance().setStaticPlugin(
        u"<Object Class='object'><Fields><Type>Rename job</Type></Fields></Object>"_s, {}));
    flows.finish(flows.designer.core().workspace().flows.resynchronize());
    serverSettings()->setValue("VersionChanged", u"Yes"_s);
    const QFuture<bool> done = flows.designer.core().workspace().renewal.backupFlowsAfterVersionChange();
    flows.designer.answer(u"Nevaro version change detected - adjust existing flows"_s, u"Proceed"_s);
    ASSERT_TRUE(waitFor([&] { return done.isFinished(); }));
    EXPECT_EQ(flows.id(u"A"_s), before);
    EXPECT_EQ(flows.server.timesAsked(u"RemoveFlow"_s), 1) << "The import replaces an element of an older type.";
}

TEST(FlowExchange, AChangeOfVersionKeepsTheVersionThatRuns)
{
    Exchange flows;
    FlowView &view = *flows.designer.flow(u"A"_s);
    ASSERT_TRUE(waitFor([&] { return view.state() == ZECore::FlowState::Ready; }));
    edits::addElement(view, u"Compress"_s, {400, 100});
    // The edit was not sent, so the server runs the flow without the Compress element.
    flows.server.start(view.flowId()); // by another designer
    flows.finish(flows.designer.core().workspace().flows.resynchronize());
    ASSERT_TRUE(waitFor([&] { return view.state() == ZECore::FlowState::Running; }));
    serverSettings()->setValue("VersionChanged", u"Yes"_s);
    const QFuture<bool> done = flows.designer.core().workspace().renewal.backupFlowsAfterVersionChange();
    flows.designer.answer(u"Nevaro version change detected - adjust existing flows"_s, u"Proceed"_s);
    ASSERT_TRUE(waitFor([&] { return done.isFinished(); }));
    const ZECore::FlowPtr running = flows.server.flow(flows.id(u"A"_s));
    // The renewed flow on the server is still the one without the edit, so the count is 0, and the
    // view still has the edit, so it counts 1.
    EXPECT_EQ(running->getFlowObjects(ZECore::ElementType::Compress).size(), 0);
    EXPECT_EQ(flows.designer.flow(u"A"_s)->flow()->getFlowObjects(ZECore::ElementType::Compress).size(), 1);
}

// The server takes no lock of a running flow, but that is no other version.
TEST(FlowExchange, AChangeOfVersionRenewsARunningFlowThatIsLocked)
{
    Exchange flows;
    const QString before = flows.id(u"A"_s);
    FlowView &view = *flows.designer.flow(u"A"_s);
    flows.designer.core().workspace().activation.startFlows({before});
    ASSERT_TRUE(waitFor([&] { return view.state() == ZECore::FlowState::Running; }));
    // The lock is set while the flow runs, so the server does not have it. The two versions differ
    // in nothing else, and the renewal must not take that for a competing change.
    view.lock({});
    flows.server.delay(u"SubmitFlow"_s, 500); // While it checks the flow, it must not get that once more.
    serverSettings()->setValue("VersionChanged", u"Yes"_s);
    const QFuture<bool> done = flows.designer.core().workspace().renewal.backupFlowsAfterVersionChange();
    flows.designer.answer(u"Nevaro version change detected - adjust existing flows"_s, u"Proceed"_s);
    ASSERT_TRUE(waitFor([&] { return done.isFinished(); }));
    EXPECT_NE(flows.id(u"A"_s), before);
}

TEST(FlowExchange, AChangeOfVersionAsksBeforeItReplacesWhatOthersHaveDrawn)
{
    Exchange flows;
    edits::addElement(*flows.designer.flow(u"A"_s), u"Compress"_s, {400, 100});
    // Both sides change A: an element here, a description on the server. After the answer Theirs,
    // the description must be found in the flow that the server then has under the name A.
    const std::shared_ptr<ZECore::Flow> theirs = flows.server.flow(flows.id(u"A"_s))->clone();
    theirs->getHeader().createField(u"Description"_s).setValue(u"Theirs"_s);
    flows.server.submit(u"SubmitFlow"_s, theirs->toXmlString(), false);
    serverSettings()->setValue("VersionChanged", u"Yes"_s);
    const QFuture<bool> done = flows.designer.core().workspace().renewal.backupFlowsAfterVersionChange();
    flows.designer.answer(u"Nevaro version change detected - adjust existing flows"_s, u"Proceed"_s);
    flows.designer.answer(u"Flow changed by another designer"_s, u"Theirs"_s);
    ASSERT_TRUE(waitFor([&] { return done.isFinished(); }));
    EXPECT_EQ(flows.server.flow(flows.id(u"A"_s))->getHeader().getFieldAsString(u"Description"_s), "Theirs");
}

TEST(FlowExchange, AFlowFromWhichAnotherTakesItsJobsStaysAsItIs)
{
    Exchange flows;
    const QString before = flows.id(u"A"_s);
    const auto foldersOf = [&](const QString &name) {
        return flows.designer.flow(name)->flow()->getFlowObjects(ZECore::ElementType::Folder);
    };
    // The first folder of B now points to the last folder of A. Since B depends on that folder, A
    // keeps its id, and the one removal is that of B.
    edits::changeFields(*flows.designer.flow(u"B"_s), {foldersOf(u"B"_s).first().getId()},
                        {{u"Path"_s, foldersOf(u"A"_s).last().getFolderPath(), {}}});
    serverSettings()->setValue("VersionChanged", u"Yes"_s);
    const QFuture<bool> done = flows.designer.core().workspace().renewal.backupFlowsAfterVersionChange();
    flows.designer.answer(u"Nevaro version change detected - adjust existing flows"_s, u"Proceed"_s);
    ASSERT_TRUE(waitFor([&] { return done.isFinished(); }));
    EXPECT_EQ(flows.id(u"A"_s), before);
    EXPECT_EQ(flows.server.timesAsked(u"RemoveFlow"_s), 1);

    edits::changeHeader(*flows.designer.flow(u"A"_s), u"Name"_s, u"C"_s);
    EXPECT_EQ(flows.designer.core().workspace().flows.uniqueFlowName(u"A"_s), u"A 1"_s) << "its folder is still named A";
}

TEST(FlowExchange, TellsBeforeFilesAreDeletedWithTheirFlow)
{
    Exchange flows;
    // One file lies in the folder that goes with the flow, and the question ends with that count.
    // The test closes the question without an answer.
    flows.putJob(u"A"_s, u"backing"_s);
    flows.exchange().deleteFlows({flows.id(u"A"_s)});
    QMessageBox *question = flows.designer.message(u"Confirm flow removal"_s);
    ASSERT_TRUE(question);
    EXPECT_TRUE(question->text().endsWith(u": 1"_s)) << question->text();
    question->close();
}

TEST(FlowExchange, AFlowThatIsDeletedElsewhereDuringTheQuestionIsNoFailure)
{
    Exchange flows;
    const QString id = flows.id(u"A"_s);
    const QFuture<void> deletion = flows.exchange().deleteFlows({id});
    QMessageBox *question = flows.designer.message(u"Confirm flow removal"_s);
    // The flow vanishes while the question is open, and the designer hears of it before the
    // answer. Y must then lead to no request.
    ASSERT_TRUE(question && flows.server.remove(id));
    flows.finish(flows.designer.core().workspace().flows.resynchronize());
    ASSERT_FALSE(flows.designer.flow(u"A"_s));
    QTest::keyClick(question, Qt::Key_Y);
    flows.finish(deletion);
    EXPECT_EQ(flows.server.timesAsked(u"RemoveFlow"_s), 0) << "It would be refused";
}

// Nor is one of which this designer has not heard yet.
TEST(FlowExchange, AFlowThatHasJustBeenDeletedElsewhereIsNoFailure)
{
    Exchange flows;
    const QFuture<void> deletion = flows.exchange().deleteFlows({flows.id(u"A"_s)});
    QMessageBox *question = flows.designer.message(u"Confirm flow removal"_s);
    // Here the designer still shows the flow when Y is pressed, since nothing has told it of the
    // removal. The view has to go all the same, and no message may be left open.
    ASSERT_TRUE(question && flows.server.remove(flows.id(u"A"_s)));
    QTest::keyClick(question, Qt::Key_Y);
    flows.finish(deletion);
    EXPECT_FALSE(flows.designer.flow(u"A"_s));
    EXPECT_FALSE(QApplication::activeModalWidget());
}

TEST(FlowExchange, ARunningFlowIsExportedWithTheLockThatIsShown)
{
    Exchange flows;
    FlowView &view = *flows.designer.flow(u"A"_s);
    flows.finish(flows.designer.core().workspace().activation.startFlows({view.flowId()}));
    ASSERT_TRUE(view.isActive());
    // The lock is set after the start, so the version that the server runs does not have it. The
    // package must bear it nevertheless, and open with the same password.
    view.lock(u"secret"_s);
    const QString package = flows.folder.filePath(u"A.sflow"_s);
    flows.finish(flows.exchange().exportFlows({view.flowId()}, package));
    const auto packed = flowInPackage(package);
    ASSERT_TRUE(packed);
    EXPECT_TRUE(FlowLock::hasPassword(packed->getHeader()));
    EXPECT_TRUE(FlowLock::unlock(packed->getHeader(), u"secret"_s));
    EXPECT_EQ(QFile::permissions(package) & QFile::ReadOther, 0) << "it holds passwords";
}

// The server may move its root folder, and the paths in its flows move along. An edit that was not
// sent yet has to be kept on top of the new data.
TEST(FlowManager, EditsThatTheServerHasNotSeenFollowItsData)
{
    Exchange flows;
    FlowManager &manager = flows.designer.core().workspace().flows;
    const QStringList fromServer{flows.server.flow(flows.id(u"A"_s))->toXmlString(),
                                 flows.server.flow(flows.id(u"B"_s))->toXmlString()};
    const auto loadWithRoot = [&](const QString &root) {
        serverSettings()->setValue("SettingsFolder", root + u"/settings"_s);
        flows.finish(QFuture<void>(manager.loadFlows(fromServer)));
        flows.finish(QFuture<void>(flows.designer.core().workspace().store.flush()));
    };
    const auto firstFolder = [&] { return flows.designer.flow(u"A"_s)->backingFolders().first().folderPath; };
    const QString oldRoot = qEnvironmentVariable("NEVARO_ROOT");
    // Cuts the root off the path of the first folder. The rest is the same before and after the
    // move, so the expected path is the new root plus this.
    const QString below = firstFolder().mid(oldRoot.size());
    loadWithRoot(oldRoot);
    edits::addElement(*flows.designer.flow(u"A"_s), u"Compress"_s, {400, 100});
    flows.finish(QFuture<void>(flows.designer.core().workspace().store.flush()));

    ASSERT_TRUE(QDir(flows.folder.path()).mkdir(u"backing"_s)); // as the server moves it
    loadWithRoot(flows.folder.path());
    EXPECT_EQ(firstFolder(), flows.folder.path() + below);
    EXPECT_EQ(flows.designer.flow(u"A"_s)->flow()->getFlowObjects(ZECore::ElementType::Compress).size(), 1);
}

TEST(FlowActivation, ProcessingStartsOnlyWithAServer)
{
    Exchange flows;
    FlowActivation &activation = flows.designer.core().workspace().activation;
    FlowView &view = *flows.designer.flow(u"A"_s);
    flows.finish(activation.startFlows({view.flowId()}));
    // startProcessing() is to start again what ran before, so the flow is first started and then
    // stopped together with all processing.
    flows.finish(activation.stopProcessing(false));
    ASSERT_TRUE(waitFor([&] { return !view.isActive(); }));

    flows.server.stopListening();
    flows.finish(activation.startProcessing());
    flows.designer.answer(u"Processing is stopped"_s, u"OK"_s);
    // A start without a server leaves processing off, and the command works once the server
    // listens again.
    EXPECT_FALSE(FlowActivation::isProcessing());

    flows.server.listenAgain();
    flows.designer.choose(u"startProcessingAction"_s);
    EXPECT_TRUE(waitFor([&] { return view.isActive(); }));
}

// A flow stops when its last jobs have finished, and the designer hears of that a moment later.
TEST(FlowActivation, StartsWhatHasJustStoppedAndTellsOfWhatIsStillStopping)
{
    Exchange flows;
    FlowActivation &activation = flows.designer.core().workspace().activation;
    FlowView &view = *flows.designer.flow(u"A"_s);
    flows.finish(activation.startFlows({view.flowId()}));
    ASSERT_TRUE(waitFor([&] { return view.state() == ZECore::FlowState::Running; }));
    flows.finish(activation.stopProcessing(false));
    // The server still reports the flow as stopping, so the start fails with a message. When the
    // flow is Ready a moment later, that failure must be gone from the list of problems.
    flows.server.setState(view.flowId(), u"Stopping"_s);
    flows.finish(activation.startProcessing());
    flows.designer.answer(u"Flow activation failed"_s, u"OK"_s);
    ASSERT_TRUE(waitFor([&] { return view.state() == ZECore::FlowState::Stopping; }));
    flows.server.setState(view.flowId(), u"Ready"_s);
    ASSERT_TRUE(waitFor([&] { return view.state() == ZECore::FlowState::Ready; }));
    EXPECT_EQ(problemLines(*view.flow(), view.validator()), QStringList());

    // The view is out of date on purpose, while the server has the flow as Ready. The start has to
    // find out the present state instead of going by the view.
    view.setState(ZECore::FlowState::Stopping); // as it was at the last look
    flows.finish(activation.startFlows({view.flowId()}));
    EXPECT_TRUE(waitFor([&] { return view.state() == ZECore::FlowState::Running; }));
}

TEST(FlowActivation, AFlowOfAnotherDesignerRunsAfterWeHaveStoppedAll)
{
    Exchange flows;
    Workspace &workspace = flows.designer.core().workspace();
    const auto *state = flows.designer.window().findChild<QLabel *>(u"serverState"_s);
    flows.finish(workspace.activation.stopProcessing(false));
    EXPECT_TRUE(waitFor([&] { return state->text().contains("Processing is stopped"_L1); })) << state->text();
    // The start comes from outside, and the designer notices it at the look that follows. Its
    // label must no longer speak of stopped processing then.
    flows.server.start(flows.id(u"B"_s));
    flows.finish(workspace.flows.resynchronize());
    EXPECT_TRUE(waitFor([&] { return !state->text().contains("stopped"_L1); })) << state->text();
    // Whether processing is on is asked of the class, not of an object, so it is set back for the
    // tests that follow.
    workspace.activation.setProcessing(true);
}

TEST(FlowActivation, ProcessingGoesOnWhenTheServerHasNotStoppedIt)
{
    Exchange flows;
    FlowActivation &activation = flows.designer.core().workspace().activation;
    flows.finish(activation.startFlows({flows.id(u"A"_s)}));
    ASSERT_TRUE(waitFor([&] { return flows.designer.flow(u"A"_s)->state() == ZECore::FlowState::Running; }));
    // The flow stays running when the server refuses to stop it, so to show processing as stopped
    // would be untrue.
    flows.server.refuse(u"StopFlow"_s);
    flows.finish(activation.stopProcessing(false));
    EXPECT_TRUE(FlowActivation::isProcessing());
}

TEST(FlowActivation, StopsAFlowThatIsStillStarting)
{
    Exchange flows;
    FlowActivation &activation = flows.designer.core().workspace().activation;
    const QString id = flows.id(u"A"_s);
    flows.finish(activation.startFlows({id}));
    // The stop follows at once, without a wait for Running, so it meets a flow that may still be
    // starting.
    flows.finish(activation.stopFlows({id}, false));
    EXPECT_TRUE(waitFor([&] { return flows.server.state(id) == "Ready"_L1; }));
}

TEST(FlowActivation, StopsAFlowAsSoonAsTheServerIsBack)
{
    Exchange flows;
    Workspace &workspace = flows.designer.core().workspace();
    const QString id = flows.id(u"A"_s);
    flows.finish(workspace.activation.startFlows({id}));
    ASSERT_TRUE(waitFor([&] { return flows.designer.flow(u"A"_s)->state() == ZECore::FlowState::Running; }));
    flows.server.stopListening();
    const QFuture<void> stopped = workspace.activation.stopFlows({id}, false);
    // The dialog shows that the stop is waiting for the server. It must not be given up: it goes
    // through when the server listens again.
    ASSERT_TRUE(waitFor([&] { return workspace.dialog.isVisible(); }));
    flows.server.listenAgain();
    flows.finish(stopped);
    EXPECT_TRUE(waitFor([&] { return flows.server.state(id) == "Ready"_L1; }));
}

TEST(FlowActivation, CancelBeforeFlowsAreSentStartsNone)
{
    // Both questions come before a flow is sent. The server swallows one of them, which leaves the
    // start waiting at that point until the test cancels it.
    for (const auto *question : {"GetFlowsStatus", "GetFlowById"}) {
        Exchange flows;
        Workspace &workspace = flows.designer.core().workspace();
        ASSERT_TRUE(waitFor([&] { return flows.designer.flow(u"A"_s)->state() == ZECore::FlowState::Ready; }));
        flows.server.swallow(QLatin1StringView(question));
        const QFuture<void> started = workspace.activation.startFlows({flows.id(u"A"_s)});
        ASSERT_TRUE(waitFor([&] { return workspace.dialog.isVisible(); }));
        workspace.dialog.findChild<QPushButton *>()->click();
        flows.finish(started);
        EXPECT_EQ(flows.server.timesAsked(u"SendDesignerRequest"_s), 0) << question;
    }
}

TEST(FlowActivation, CancelWhileAFlowIsStartingStopsNoOther)
{
    Exchange flows;
    Workspace &workspace = flows.designer.core().workspace();
    flows.finish(workspace.activation.startFlows({flows.id(u"A"_s), flows.id(u"B"_s)}));
    ASSERT_TRUE(waitFor([&] { return flows.designer.flow(u"B"_s)->state() == ZECore::FlowState::Running; }));
    // A is put back into Starting, so the call that is to stop both flows waits with its dialog.
    // Cancel then has to leave B running.
    flows.server.setState(flows.id(u"A"_s), u"Starting"_s);
    const QFuture<void> stopped = workspace.activation.stopFlows({flows.id(u"A"_s), flows.id(u"B"_s)}, false);
    ASSERT_TRUE(waitFor([&] { return workspace.dialog.isVisible(); }));
    workspace.dialog.findChild<QPushButton *>()->click();
    flows.finish(stopped);
    EXPECT_EQ(flows.server.state(flows.id(u"B"_s)), "Running");
}

// Another designer activates both flows with a change of its own. A has no edit here and takes
// over their version; B has one and keeps it, and says that another version is running. An export
// of B while it runs cannot include the edit and has to say so.
TEST(FlowActivation, ShowsWhatAnotherDesignerHasActivated)
{
    Exchange flows;
    edits::addElement(*flows.designer.flow(u"B"_s), u"Compress"_s, {400, 100}); // ours, and not activated yet
    for (const QString &name : {u"A"_s, u"B"_s}) {
        ASSERT_TRUE(waitFor([&] { return flows.designer.flow(name)->state() == ZECore::FlowState::Ready; }));
        const std::shared_ptr<ZECore::Flow> theirs = flows.server.flow(flows.id(name))->clone();
        theirs->getHeader().createField(u"Description"_s).setValue(u"Theirs"_s);
        flows.server.submit(u"SubmitFlow"_s, theirs->toXmlString(), false);
        flows.server.start(theirs->getId());
    }
    const auto description = [&](const QString &name) {
        return flows.designer.flow(name)->flow()->getHeader().getFieldAsString(u"Description"_s);
    };
    flows.finish(flows.designer.core().workspace().flows.resynchronize()); // instead of waiting for the next poll
    EXPECT_TRUE(waitFor([&] { return flows.designer.flow(u"A"_s)->isActive() && description(u"A"_s) == "Theirs"_L1; }));
    EXPECT_TRUE(waitFor([&] { return flows.designer.flow(u"B"_s)->isActive(); }));
    EXPECT_EQ(flows.designer.flow(u"B"_s)->flow()->getFlowObjects(ZECore::ElementType::Compress).size(), 1);
    EXPECT_TRUE(
        waitFor([&] { return flows.designer.flow(u"B"_s)->whyNotEditable().startsWith("Another version is running"_L1); }));
    EXPECT_TRUE(flows.designer.flow(u"A"_s)->whyNotEditable().startsWith("Running"_L1));
    flows.exchange().exportFlows({flows.id(u"B"_s)}, flows.folder.filePath(u"B.sflow"_s));
    flows.designer.answer(u"Flow changed by another designer"_s, u"Mine"_s);
    const QMessageBox *message = flows.designer.message(u"Flow export problems"_s);
    ASSERT_TRUE(message);
    EXPECT_TRUE(message->informativeText().contains("without what was changed here"_L1)) << message->informativeText();
}

// The states are asked only now and then. The server refuses any version while another one runs.
TEST(FlowActivation, AsksForOurVersionWhenTheOneThatAnotherDesignerHasJustActivatedIsOff)
{
    Exchange flows;
    FlowActivation &activation = flows.designer.core().workspace().activation;
    FlowView &view = *flows.designer.flow(u"A"_s);
    ASSERT_TRUE(waitFor([&] { return view.state() == ZECore::FlowState::Ready; }));
    edits::addElement(view, u"Compress"_s, {400, 100});
    renameElsewhere(flows.server, view.flowId(), u"Theirs"_s);
    flows.server.start(view.flowId());
    // The designer may not know yet that the flow runs. The start has to find that out, show it as
    // running and explain that it is another version, without putting ours in its place.
    flows.finish(activation.startFlows({view.flowId()}));
    EXPECT_TRUE(QTest::qWaitFor([&] { return view.state() == ZECore::FlowState::Running; }))
        << "or only at the next look at all flows";
    EXPECT_TRUE(waitFor([&] { return view.whyNotEditable().startsWith("Another version is running"_L1); }));

    flows.finish(activation.stopFlows({view.flowId()}, false));
    ASSERT_TRUE(waitFor([&] { return !view.isActive(); }));
    // With the other version off, ours can be submitted, and the question comes. Mine puts our
    // version with its one Compress element on the server.
    const QFuture<void> started = activation.startFlows({view.flowId()});
    flows.designer.answer(u"Flow changed by another designer"_s, u"Mine"_s);
    flows.finish(started);
    EXPECT_EQ(flows.server.flow(view.flowId())->getFlowObjects(ZECore::ElementType::Compress).size(), 1);
}

TEST(FlowActivation, ProcessingStartsWithTheVersionsThatRanBefore)
{
    Exchange flows;
    FlowActivation &activation = flows.designer.core().workspace().activation;
    FlowView &view = *flows.designer.flow(u"A"_s);
    const auto countCompress = [](const ZECore::FlowPtr &flow) {
        return flow->getFlowObjects(ZECore::ElementType::Compress).size();
    };
    ASSERT_TRUE(waitFor([&] { return view.state() == ZECore::FlowState::Ready; }));
    edits::addElement(view, u"Compress"_s, {400, 100});
    flows.server.start(view.flowId()); // by another designer
    flows.finish(flows.designer.core().workspace().flows.resynchronize());
    ASSERT_TRUE(waitFor([&] { return view.isActive(); }));

    flows.finish(activation.stopProcessing(false));
    ASSERT_TRUE(waitFor([&] { return !view.isActive(); }));
    // The server ran the flow without our edit. Stopping and starting again must not slip the edit
    // in, so the count stays at 0 on the server and at 1 here.
    flows.finish(activation.startProcessing());
    EXPECT_TRUE(waitFor([&] { return view.state() == ZECore::FlowState::Running; }));
    EXPECT_EQ(countCompress(flows.server.flow(view.flowId())), 0);
    EXPECT_EQ(countCompress(view.flow()), 1) << "our changes are still there";

    flows.finish(activation.stopProcessing(false));
    ASSERT_TRUE(waitFor([&] { return !view.isActive(); }));
    // A further edit after the stop changes that: the flow has been worked on since, so the start
    // sends our version with both elements.
    edits::addElement(view, u"Compress"_s, {400, 200});
    flows.finish(activation.startProcessing());
    EXPECT_EQ(countCompress(flows.server.flow(view.flowId())), 2) << "we have gone on with them";
}

TEST(FlowActivation, ARefusalIsForgottenWhenTheFlowRunsAfterAll)
{
    // The refusal concerns the flow as a whole in the first round and the field Path of the
    // element In in the second. Either way it makes one line among the problems, and that line
    // goes when the server reports the flow as running.
    for (const QString &element : {QString(), u"In"_s}) {
        Exchange flows;
        FlowView &view = *flows.designer.flow(u"A"_s);
        Workspace &workspace = flows.designer.core().workspace();
        ASSERT_TRUE(waitFor([&] { return view.state() == ZECore::FlowState::Ready; }));
        flows.server.refuse(u"SubmitFlow"_s, element, element.isEmpty() ? QString() : u"Path"_s, u"Folder is missing"_s);
        flows.finish(workspace.activation.startFlows({view.flowId()}));
        EXPECT_EQ(problemLines(*view.flow(), view.validator()).size(), 1);
        flows.server.heal();
        flows.server.setState(view.flowId(), u"Running"_s); // by another designer
        flows.finish(workspace.flows.resynchronize());
        ASSERT_TRUE(waitFor([&] { return view.state() == ZECore::FlowState::Running; }));
        EXPECT_EQ(problemLines(*view.flow(), view.validator()), QStringList());
    }
}

TEST(FlowActivation, ARefusedElementStaysMarkedWhenTheFlowHasJustStopped)
{
    Exchange flows;
    FlowView &view = *flows.designer.flow(u"A"_s);
    ASSERT_TRUE(waitFor([&] { return view.state() == ZECore::FlowState::Ready; }));
    view.setState(ZECore::FlowState::Stopping); // as at the last look
    flows.server.refuse(u"SubmitFlow"_s, u"In"_s, u"Path"_s, u"Folder is missing"_s);
    // The start meets a refusal and a change from Stopping to Ready together. The new state must
    // not wipe the mark of the refused element.
    flows.finish(flows.designer.core().workspace().activation.startFlows({view.flowId()}));
    ASSERT_TRUE(waitFor([&] { return view.state() == ZECore::FlowState::Ready; }));
    EXPECT_EQ(problemLines(*view.flow(), view.validator()).size(), 1);
}

TEST(FlowActivation, AFlowThatWaitsForItsFoldersCanBeKeptOff)
{
    Exchange flows;
    FlowView &view = *flows.designer.flow(u"A"_s);
    ASSERT_TRUE(waitFor([&] { return view.state() == ZECore::FlowState::Ready; }));
    flows.server.setState(view.flowId(), u"Waiting"_s);
    flows.finish(flows.designer.core().workspace().flows.resynchronize());
    ASSERT_TRUE(waitFor([&] { return view.isActive(); }));
    EXPECT_TRUE(view.whyNotEditable().startsWith("Waiting"_L1));
    flows.designer.selectFlow(u"A"_s);
    flows.designer.settle();
    const auto &list = *flows.designer.window().flowPane().findChild<QTreeWidget *>();
    // A waiting flow counts as active and cannot be edited. A double click on its row switches it
    // off, after which it can be edited again.
    QTest::mouseDClick(list.viewport(), Qt::LeftButton, {}, list.visualItemRect(list.topLevelItem(0)).center());
    EXPECT_TRUE(waitFor([&] { return view.isEditable(); }));
}

TEST(FlowActivation, TheSlowerOfTwoDesignersReplacesNothing)
{
    Exchange flows;
    const QString id = flows.id(u"A"_s);
    edits::addElement(*flows.designer.flow(u"A"_s), u"Compress"_s, {400, 100});
    // The request is held back until heal(), which gives the other designer time to change the
    // flow after ours was sent. The version that ours was based on is no longer there, so the
    // activation fails and their name stays on the server.
    flows.server.swallow(u"SendDesignerRequest"_s);
    flows.designer.core().workspace().activation.startFlows({id});
    ASSERT_TRUE(waitFor([&] { return flows.server.timesAsked(u"SendDesignerRequest"_s) == 1; }));
    renameElsewhere(flows.server, id, u"Theirs"_s);
    flows.server.heal(); // The request goes on.
    const QMessageBox *message = flows.designer.message(u"Flow activation failed"_s);
    ASSERT_TRUE(message);
    EXPECT_TRUE(message->informativeText().contains("Another designer"_L1)) << message->informativeText();
    EXPECT_EQ(flows.server.flow(id)->getFlowName(), "Theirs");
}

// Its scripts may take their time to check it, and the window goes on meanwhile.
TEST(FlowActivation, AFlowThatIsBeingActivatedIsNotActivatedOnceMore)
{
    Exchange flows;
    FlowActivation &activation = flows.designer.core().workspace().activation;
    const QString id = flows.id(u"A"_s);
    flows.server.delay(u"SubmitFlow"_s, 500);
    const QFuture<void> first = activation.startFlows({id});
    ASSERT_TRUE(
        waitFor([&] { return flows.designer.flow(u"A"_s)->isHandedOver() && flows.server.wasAsked(u"SendDesignerRequest"_s); }));
    // The second start meets a flow that is already handed over and has to leave it alone, which
    // shows in the single request at the end.
    flows.finish(activation.startFlows({id}));
    flows.finish(first);
    EXPECT_TRUE(waitFor([&] { return flows.designer.flow(u"A"_s)->state() == ZECore::FlowState::Running; }));
    EXPECT_EQ(flows.server.timesAsked(u"SendDesignerRequest"_s), 1) << "the second one would be refused, because the flow runs";
}

TEST(FlowActivation, SaysWhenNoAnswerHasCome)
{
    Exchange flows;
    flows.server.refuse(u"SendDesignerRequest"_s);
    flows.designer.core().workspace().activation.startFlows({flows.id(u"A"_s)});
    const QMessageBox *message = flows.designer.message(u"Flow activation failed"_s);
    ASSERT_TRUE(message);
    EXPECT_TRUE(message->text().startsWith("The server does not answer"_L1)) << message->text();
}

// Keys that are meant for the other flow would change this one.
TEST(FlowActivation, ARefusedFlowDoesNotTakeTheCanvasFromAnother)
{
    Exchange flows;
    flows.designer.selectFlow(u"A"_s);
    flows.server.refuse(u"SubmitFlow"_s, u"In"_s, u"Path"_s, u"Folder is missing"_s);
    // The delay lets the test change to B before the refusal of A arrives. The message then names
    // A, while B stays on the canvas.
    flows.server.delay(u"SubmitFlow"_s, 500);
    flows.designer.core().workspace().activation.startFlows({flows.id(u"A"_s)});
    ASSERT_TRUE(waitFor([&] { return flows.server.wasAsked(u"SendDesignerRequest"_s); }));
    flows.designer.selectFlow(u"B"_s);
    const QMessageBox *message = flows.designer.message(u"Flow activation failed"_s);
    EXPECT_EQ(flows.designer.flow()->flowName(), u"B"_s);
    ASSERT_TRUE(message);
    // The name of the flow comes first, then an indented line with the element, the field and the
    // reason.
    EXPECT_EQ(message->informativeText(), "A\n - In: Path: Folder is missing");
}

TEST(FlowActivation, NamesTheFlowsThatStayedOff)
{
    Exchange flows;
    flows.server.refuse(u"SubmitFlow"_s, u"In"_s, u"Path"_s, u"Folder is missing"_s);
    flows.designer.core().workspace().activation.startFlows({flows.id(u"A"_s), flows.id(u"B"_s)});
    const QMessageBox *message = flows.designer.message(u"Flow activation failed"_s);
    ASSERT_TRUE(message);
    // Both flows were started in one call, and each is listed with its own problem, in the order
    // of that call.
    EXPECT_EQ(message->informativeText(), "A\n - In: Path: Folder is missing\nB\n - In: Path: Folder is missing");
}
