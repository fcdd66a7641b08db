/*
 * Tests the designer's main window as a whole: selection, actions, views, keyboard focus, messages
 * and the ways to quit. Most tests use Running, which starts a Designer against a StandIn server
 * with the flow "Jobs". The server's behaviour is then changed with calls such as setAnswer,
 * refuse, swallow and heal, and the test waits for the effect. As the designer learns of many
 * changes only from later answers or events, most results are polled with waitFor. A check without
 * it means that the effect must be immediate.
 */
#include "designer/canvas/canvas_commands.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/flow_design_area.h"
#include "designer/canvas/flow_edit.h"
#include "designer/canvas/flow_scene.h"
#include "designer/elements/elements_pane.h"
#include "designer/flows/flow_pane.h"
#include "designer/monitoring/dashboard_pane.h"
#include "designer/monitoring/files_view.h"
#include "designer/monitoring/log_line.h"
#include "designer/monitoring/message_pane.h"
#include "designer/properties/properties_explorer.h"
#include "designer/shell/designer.h"
#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"
#include "designer/user_input.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/look.h"
#include "designer/widgets/warning_message_dialog.h"
#include "designer/wizard/flow_builder.h"
#include "env/env_manager.h"
#include "env/xml_values.h"
#include "platform/settings_store.h"
#include "platform/single_instance.h"
#include "support/files.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QCheckBox>
#include <QDockWidget>
#include <QLabel>
#include <QLineEdit>
#include <QMenuBar>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QScreen>
#include <QTableView>
#include <QTest>
#include <QTreeWidget>

using namespace Qt::StringLiterals;
using namespace Pictora;
using ZECore::EnvManager;

namespace {

const QString exitKey = ZECore::XMLValues::UP_UI_WHENEXIT;

// As the first base of Running it is constructed before Designer and destroyed after it, so the
// designer has a server for its whole life.
struct Served
{
    StandIn server{{twoFolders(u"Jobs"_s)}};
};

struct Running : Served, Designer // with one flow, "Jobs"
{
    // Leaves "Jobs" loaded and selected but not active. The check is an EXPECT because ASSERT
    // cannot be used in a constructor.
    Running()
    {
        EXPECT_TRUE(start());
        selectFlow(u"Jobs"_s);
    }
    QString label(const char *name) { return window().findChild<QLabel *>(QLatin1StringView(name))->text(); }
    void activate()
    {
        choose(u"activateFlowsAction"_s);
        // Waits for the running state, so callers can rely on it in their next line.
        EXPECT_TRUE(waitFor([&] { return flow()->state() == ZECore::FlowState::Running; }));
    }
};

} // namespace

// Switching to a view without the canvas takes the focus from it, and that must not clear the
// selection in the flow.
TEST(Workspace, KeepsTheSelectionWhileTheCanvasIsAway)
{
    Running designer;
    const QString selected = designer.flow()->flow()->getFlowObjects(ZECore::ElementType::Folder).first().getId();
    designer.flow()->select({selected});
    designer.window().canvas().setFocus();
    designer.choose(u"usersViewAction"_s);
    EXPECT_EQ(designer.flow()->selectedIds(), QStringList(selected));
}

TEST(Workspace, OffersWhatCanBeDone)
{
    Running designer;
    // Three sets of actions: those that stay available, those for a flow at rest, and those for a
    // running one. Activation swaps the last two, so after it deletion and selecting all are off
    // while deactivation is on.
    const QStringList always{u"createFlowAction"_s, u"importFlowsAction"_s, u"duplicateFlowsAction"_s, u"exportAllFlowsAction"_s,
                             u"printAction"_s,      u"runViewAction"_s,     u"preferencesAction"_s,    u"usersPaneAction"_s};
    const QStringList atRest{u"activateFlowsAction"_s, u"deleteFlowsAction"_s, u"selectAllAction"_s};
    const QStringList running{u"deactivateFlowsAction"_s, u"stopProcessingAction"_s};
    const auto expect = [&](const QStringList &actions, bool enabled) {
        for (const QString &action : actions)
            EXPECT_EQ(designer.isEnabled(action), enabled) << action;
    };
    expect(always + atRest, true);
    expect(running, false);
    designer.activate();
    expect(always + running, true);
    expect(atRest, false);
}

TEST(Workspace, KnowsTheFtpProxyThatAnotherUserHasChosen)
{
    // The answer is set before the designer exists, because the value has to be taken over during
    // start(). It must then be found in the designer's own settings.
    Served served;
    served.server.setAnswer(u"GetServerSettings"_s,
                            u"<UserPreferences><Group><UserPreference QSettingsKey=\"FtpProxy/ProxyHost\">proxy.example"
                            "</UserPreference></Group></UserPreferences>"_s);
    Designer designer;
    ASSERT_TRUE(designer.start());
    EXPECT_EQ(GuiLib::readDesignerSetting(u"FtpProxy/ProxyHost"_s), u"proxy.example"_s);
}

// A search in the flows pane switches importing off. Clearing the text has to be enough to bring
// it back.
TEST(Workspace, FlowsCanBeImportedAgainOnceTheSearchIsCleared)
{
    Running designer;
    auto *search = designer.window().flowPane().findChild<QLineEdit *>();
    search->setFocus();
    search->setText(u"Jobs"_s);
    EXPECT_TRUE(waitFor([&] { return !designer.isEnabled(u"importFlowsAction"_s); }));
    search->clear();
    EXPECT_TRUE(waitFor([&] { return designer.isEnabled(u"importFlowsAction"_s); }));
}

TEST(Workspace, EachViewKeepsItsPanes)
{
    Running designer;
    const auto toggle = [&](const QString &pane) {
        for (QAction *action : designer.window().paneActions())
            if (action->text() == pane)
                action->trigger();
    };
    // Closes Elements in the design view only. Run then gets Properties opened, and back in the
    // design view Elements must still be closed and the Dashboard absent, since each view
    // remembers its own set.
    toggle(u"Elements"_s);
    designer.choose(u"runViewAction"_s);
    EXPECT_FALSE(designer.window().isOpen(u"Properties"_s));
    toggle(u"Properties"_s);
    designer.choose(u"designViewAction"_s);
    EXPECT_FALSE(designer.window().isOpen(u"Elements"_s));
    EXPECT_FALSE(designer.window().isOpen(u"Dashboard"_s));
    // Resetting concerns the current view alone: Elements returns to the design view, and Run
    // keeps the Properties pane that was opened in it.
    designer.choose(u"resetViewAction"_s);
    EXPECT_TRUE(designer.window().isOpen(u"Elements"_s));
    designer.choose(u"runViewAction"_s);
    EXPECT_TRUE(designer.window().isOpen(u"Properties"_s));
    designer.choose(u"messagesViewAction"_s);
    // Both ways of bringing the canvas into the messages view must give it a useful size, at least
    // a third of the window's height.
    for (const QString &action : {u"canvasPaneAction"_s, u"resetViewAction"_s}) {
        designer.choose(action);
        EXPECT_TRUE(designer.window().canvas().isVisible());
        EXPECT_GE(designer.window().canvas().height(), designer.window().height() / 3) << action;
    }
}

TEST(Workspace, KeysLeadFromTheCanvasToAValueAndBack)
{
    Running designer;
    designer.flow()->select({designer.flow()->flow()->getFlowObjects(ZECore::ElementType::Folder).first().getId()});
    auto &rows = *designer.window().findChild<GuiLib::PropertiesExplorer *>();
    designer.window().canvas().setFocus();
    QTest::keyClick(&designer.window().canvas(), Qt::Key_Return);
    ASSERT_TRUE(waitFor([&] { return rows.isAncestorOf(QApplication::focusWidget()); }));
    // The row is selected anew at each poll, so the test does not depend on the rows being filled
    // at the first try.
    ASSERT_TRUE(waitFor([&] {
        rows.select(u"Path"_s);
        return rows.findChild<QWidget *>(u"cell_Path"_s);
    }));
    // F4 has two meanings. On a value with several editors it opens their list and the view stays
    // Design. On a name, which has none, it falls through to the command that changes to the Test
    // view, as the end of this test shows.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_F4);
    ASSERT_TRUE(QApplication::activePopupWidget()) << "the editors of the value";
    QApplication::activePopupWidget()->close();
    EXPECT_EQ(ViewMode::current(), ViewMode::Design);
    // Escape must lead back to the canvas, where the way began.
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Escape);
    EXPECT_EQ(QApplication::focusWidget(), &designer.window().canvas());

    rows.select(u"Name"_s);
    rows.setFocus();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_F4);
    EXPECT_EQ(ViewMode::current(), ViewMode::Test) << "a name has no other editors";
}

TEST(Workspace, AClickOnTheCanvasLeavesTheKeyboardThereAfterAValueWasEdited)
{
    Running designer;
    designer.flow()->select({designer.flow()->flow()->getFlowObjects(ZECore::ElementType::Folder).first().getId()});
    auto &rows = *designer.window().findChild<GuiLib::PropertiesExplorer *>();
    rows.select(u"Name"_s);
    ASSERT_TRUE(waitFor([&] { return rows.findChild<QWidget *>(u"cell_Name"_s); }));
    // Puts the focus into the name's cell, so that the click has something to take it from.
    rows.findChild<QWidget *>(u"cell_Name"_s)->setFocus();
    FlowDesignArea &canvas = designer.window().canvas();
    // Clicks 40 pixels left of and 80 above the lower right corner, away from the elements. The
    // explorer then shows the rows of the flow itself, among them the background image, and the
    // focus must not follow into them.
    QTest::mouseClick(canvas.viewport(), Qt::LeftButton, {}, canvas.viewport()->rect().bottomRight() - QPoint(40, 80));
    ASSERT_TRUE(waitFor([&] { return !rows.findItems(u"Background image"_s, Qt::MatchExactly).isEmpty(); }));
    EXPECT_EQ(designer.window().focusWidget(), &canvas) << "Delete would erase the name of the flow";
}

TEST(Workspace, NoViewIsArrangedWhileAPaneMayBeDragged)
{
    Running designer;
    QWindow *window = designer.window().windowHandle();
    // The press is sent to the native window instead of a widget, so the application as a whole
    // registers a button that is down.
    QTest::mousePress(window, Qt::LeftButton);
    designer.choose(u"testViewAction"_s);
    EXPECT_EQ(ViewMode::current(), ViewMode::Design);
    QTest::mouseRelease(window, Qt::LeftButton);
    // The refused command must not leave its own action checked: the menu has to show the view
    // that is really there.
    EXPECT_TRUE(designer.core().actions().action(u"designViewAction"_s)->isChecked());
    designer.choose(u"testViewAction"_s);
    EXPECT_EQ(ViewMode::current(), ViewMode::Test);
}

TEST(Workspace, APaneThatWasDraggedBackLeavesTheMouseToTheOthers)
{
    Running designer;
    auto *pane = designer.window().findChild<QDockWidget *>(u"Flows"_s);
    pane->setFloating(true);
    pane->setFloating(false);
    // Sets up by hand the grab that would keep mouse events from every other widget. It has to be
    // released without any further action of the user.
    pane->grabMouse(); // As Qt does on Wayland.
    EXPECT_TRUE(waitFor([] { return !QWidget::mouseGrabber(); }));
}

// On Wayland, it does so when a visible window is destroyed while a name is being edited.
TEST(Workspace, TheFocusMayMoveWhileTheWindowGoes)
{
    Served served;
    QWidget other;
    Designer designer;
    // The helper object is a child of the window and is therefore destroyed along with it. At that
    // moment it reports a change of focus, so the handlers are called while the window is half
    // gone. `other` is declared before the designer because it must still exist then. The test
    // passes if nothing crashes.
    QObject::connect(new QObject(&designer.window()), &QObject::destroyed, [&] { emit qApp->focusChanged(nullptr, &other); });
}

TEST(Workspace, TheViewMayChangeWhileTheMouseIsBetweenTwoPanes)
{
    Running designer;
    WorkspaceWindow &window = designer.window();
    const auto pane = [&](const QString &name) { return window.findChild<QDockWidget *>(name); };
    window.splitDockWidget(pane(u"Elements"_s), pane(u"Flows"_s), Qt::Vertical);
    window.splitDockWidget(pane(u"Flows"_s), pane(u"Properties"_s), Qt::Horizontal);
    // Lets the event loop run once, so that the panes have their new geometry before it is read.
    QTest::qWait(0);
    // topRight() is the last pixel inside the pane, so one pixel further lies on the separator.
    // The hover event there makes the window show the split cursor.
    const QPoint between = pane(u"Flows"_s)->geometry().topRight() + QPoint(1, 20);
    QHoverEvent mouse(QEvent::HoverMove, between, window.mapToGlobal(between), between);
    QApplication::sendEvent(&window, &mouse);
    ASSERT_EQ(window.cursor().shape(), Qt::SplitHCursor);
    designer.choose(u"messagesViewAction"_s);
    // The view has changed and the separator under the mouse is gone. The next event that reaches
    // the window, here a harmless key, has to find a valid state and bring the arrow cursor back.
    QKeyEvent key(QEvent::ShortcutOverride, Qt::Key_A, Qt::NoModifier);
    QApplication::sendEvent(&window, &key);
    EXPECT_EQ(window.cursor().shape(), Qt::ArrowCursor);
}

TEST(Workspace, ThePaneInHandCanBeHiddenWhileNoOtherCanBeSeen)
{
    Running designer;
    designer.choose(u"messagesViewAction"_s);
    auto *pane = designer.window().findChild<QDockWidget *>(u"Messages"_s);
    ASSERT_TRUE(waitFor([&] { return pane->isAncestorOf(designer.window().focusWidget()); }));
    // An opaque widget over the whole window leaves no visible area of any other pane. Hiding the
    // focused pane must still work and must not leave the focus inside it.
    QWidget cover(&designer.window());
    cover.setAttribute(Qt::WA_OpaquePaintEvent);
    cover.setGeometry(designer.window().rect());
    cover.show();
    pane->hide();
    EXPECT_FALSE(pane->isAncestorOf(designer.window().focusWidget()));
}

TEST(Workspace, EveryMenuOpens)
{
    GuiLib::applyLook(*qApp);
    Running designer;
    const QList<QMenu *> menus = designer.window().menuBar()->findChildren<QMenu *>();
    EXPECT_GE(menus.size(), 5);
    for (QMenu *menu : menus) {
        // grab() makes the menu paint itself, so the drawing code of the applied look runs for
        // each menu too.
        menu->popup({});
        EXPECT_FALSE(menu->grab().isNull());
        menu->close();
    }
}

// The focus in the menu bar must not take the canvas its commands, or Copy would be off as soon as
// its menu opens. The focus in the flows pane, by contrast, does switch it off.
TEST(Workspace, AMenuOpenedByKeysStillWorksOnTheCanvas)
{
    Running designer;
    designer.window().canvas().setFocus();
    designer.choose(u"selectAllAction"_s);
    designer.window().menuBar()->setFocus();
    EXPECT_TRUE(designer.isEnabled(u"copyAction"_s));
    designer.window().flowPane().setFocus();
    EXPECT_FALSE(designer.isEnabled(u"copyAction"_s));
}

TEST(Workspace, TakesANameThatIsStillBeingTyped)
{
    Running designer;
    const QString folder = designer.flow()->flow()->getFlowObjects(ZECore::ElementType::Folder).first().getId();
    designer.window().canvas().setFocus();
    // The editor is left open: no Return follows the typing. Activating has to store the text
    // first, since the flow that is sent would otherwise have the old name.
    designer.flow()->scene().editName(folder);
    QTest::keyClicks(&designer.window().canvas(), u"Late jobs"_s);
    designer.activate();
    EXPECT_EQ(designer.flow()->flow()->getFlowObject(folder).getName(), "Late jobs");
}

TEST(Workspace, TheListKeepsTheKeyboardWhenACommandTakesTheNameOfAFlow)
{
    Running designer;
    auto *flows = designer.window().flowPane().findChild<QTreeWidget *>();
    flows->setFocus();
    designer.window().flowPane().editName(designer.flow()->flowId());
    // Confirms that an editor inside the list has the focus, so the keys below go into the name
    // and not to the list.
    ASSERT_NE(QApplication::focusWidget(), flows);
    QTest::keyClicks(QApplication::focusWidget(), u"Ads"_s);
    designer.activate();
    EXPECT_EQ(designer.flow()->flowName(), "Ads");
    // On a slow machine a dialog has told of the start, and nobody here makes the window the active one again.
    EXPECT_EQ(designer.window().focusWidget(), flows);
}

TEST(Workspace, ARefusedFlowStaysEditableAndShowsWhy)
{
    Running designer;
    // The refusal names the element "In", its field "Path" and the reason. The flow must end up as
    // invalid but editable, with the offending element selected and the message shown for that
    // field.
    designer.server.refuse(u"SubmitFlow"_s, u"In"_s, u"Path"_s, u"Folder is missing"_s);
    designer.choose(u"activateFlowsAction"_s);
    ASSERT_TRUE(waitFor([&] { return designer.flow()->shownState() == ShownState::Invalid; }));
    EXPECT_TRUE(designer.flow()->isEditable());
    const QStringList selected = designer.flow()->selectedIds(); // it leads there
    ASSERT_EQ(selected.size(), 1);
    EXPECT_EQ(designer.flow()->validator().messagesOf(selected.first()).value(u"Path"_s), u"Folder is missing"_s);
    EXPECT_TRUE(waitFor([&] { return designer.label("warning").contains("Path: Folder is missing"_L1); }));
}

// After half a second the system sends the key again and again.
TEST(Workspace, AKeyThatIsHeldDownHoldsAConnectionOnceAndZoomsOn)
{
    Running designer;
    // Connections are found as elements of the type Filter.
    const QString connection = designer.flow()->flow()->getFlowObjects(ZECore::ElementType::Filter).first().getId();
    designer.window().canvas().setFocus();
    designer.flow()->select({connection});
    ASSERT_TRUE(waitFor([&] { return designer.isEnabled(u"holdReleaseAction"_s); }));
    QList<qreal> sizes;
    // The first round is the real key press, the second an automatic repeat. If the repeat also
    // toggled Hold, the connection would be released again at the end. Zooming out, however, has
    // to go on, so the second scale is smaller than the first.
    for (const bool isRepeated : {false, true}) {
        for (const Qt::Key key : {Qt::Key_R, Qt::Key_Minus})
            QTest::simulateEvent(&designer.window().canvas(), true, key, Qt::ControlModifier, {}, isRepeated);
        sizes << designer.window().canvas().transform().m11();
    }
    EXPECT_TRUE(designer.flow()->flow()->getFlowObject(connection).getFieldAsBool(u"Hold"_s));
    EXPECT_LT(sizes.last(), sizes.first());
}

TEST(Workspace, ACommandWhoseObjectIsNoLongerSelectedDoesNothing)
{
    Running designer;
    FlowView &flow = *designer.flow();
    for (const ZECore::FlowObject &object : flow.flow()->getFlowObjects())
        if (flow.canHold(object.getId()))
            flow.select({object.getId()});
    ASSERT_TRUE(designer.isEnabled(u"holdReleaseAction"_s));
    const ZECore::FlowPtr before = flow.flow();
    // The action is triggered directly after the selection is emptied, before its enabled state
    // can be relied on. The command has to look at the selection itself.
    flow.select({});
    designer.core().actions().action(u"holdReleaseAction"_s)->trigger();
    // An edit would put another flow object in place, so the same pointer means that nothing was
    // changed.
    EXPECT_EQ(flow.flow(), before);
}

TEST(Workspace, TakesNoEditBackWhileTheServerHasTheFlow)
{
    Running designer;
    FlowView &flow = *designer.flow();
    flow.select({flow.flow()->getFlowObjects().first().getId()});
    edits::removeSelection(flow);
    ASSERT_TRUE(designer.isEnabled(u"undoAction"_s));
    const ZECore::FlowPtr sent = flow.flow();
    {
        // While the lease lives, the flow counts as handed over and undo must leave it alone. The
        // lease ends with the block, after which the same command takes the removal back.
        const ZECore::Lease handedOver = flow.handOver();
        designer.core().actions().action(u"undoAction"_s)->trigger();
        EXPECT_EQ(flow.flow(), sent);
    }
    designer.choose(u"undoAction"_s);
    EXPECT_NE(flow.flow(), sent);
}

TEST(Workspace, SaysWhyAFlowCannotBeChanged)
{
    Running designer;
    const auto *badge = designer.window().findChild<QWidget *>(u"stateBadge"_s);
    EXPECT_FALSE(badge->isVisible());
    // A locked flow shows "Locked", but once it runs the label must say "Running", and the badge
    // has to tell the user that deactivating is the way to change it.
    designer.flow()->lock({});
    EXPECT_TRUE(waitFor([&] { return designer.label("selectedKind") == "Locked"_L1; }));
    designer.activate();
    EXPECT_TRUE(waitFor([&] { return designer.label("selectedKind") == "Running"_L1; }));
    EXPECT_TRUE(badge->isVisible() && badge->accessibleName().contains("Deactivate"_L1));
}

TEST(Workspace, WarnsOfValuesThatAScriptRefuses)
{
    Running designer;
    // Declares a script element to the catalogue, so that one can be added to the flow.
    designer.core().workspace().catalogue.addServerDeclarations(
        u"<FlowElements><Group Name='Scripting'><Object Name='Script'><ObjectId>ScriptElement</ObjectId></Object></Group></FlowElements>"_s);
    const QString id = edits::addElement(*designer.flow(), u"ScriptElement"_s, {400, 100});
    // Creates a field with the given validation and editor, and commits each as an edit of its
    // own.
    const auto setField = [&](const QString &name, const QString &validation, const QString &editor, const QString &value) {
        FlowEdit edit(*designer.flow(), name);
        ZECore::FlowObjectField field = edit.flow().getFlowObject(id).createField(name);
        field.setProperty(u"Validation"_s, validation);
        field.setProperty(u"Subtype"_s, editor);
        field.setValue(value);
        edit.commit();
    };
    // keys() of the map come in ascending order, so the expected names must be listed
    // alphabetically.
    const auto refusedAre = [&](const QStringList &fields) {
        return waitFor([&] { return designer.flow()->validator().messagesOf(id).keys() == fields; });
    };
    designer.server.refuse(u"IsPropertyValid"_s);
    // Two different reasons to ask the script: a custom validation, and a value picked from a list
    // that the script offers. Both must be reported.
    setField(u"Copies"_s, u"Custom"_s, u"inline"_s, u"-1"_s);
    setField(u"Preset"_s, u"Standard"_s, u"askplugin"_s, u"No longer offered"_s);
    EXPECT_TRUE(refusedAre({u"Copies"_s, u"Preset"_s}));
    designer.server.heal();
    // Only Preset is set again, yet the message for Copies has to go as well. One edit thus has to
    // bring the other field of the element up to date too.
    setField(u"Preset"_s, u"Standard"_s, u"askplugin"_s, u"Second choice"_s);
    EXPECT_TRUE(refusedAre({}));
}

TEST(Workspace, AFlowMayGoWhileItsScriptsAreAsked)
{
    Running designer;
    designer.core().workspace().catalogue.addServerDeclarations(
        u"<FlowElements><Group Name='Scripting'><Object Name='Script'><ObjectId>ScriptElement</ObjectId></Object></Group></FlowElements>"_s);
    designer.server.refuse(u"IsPropertyValid"_s);
    const QPointer<FlowView> flow = designer.flow();
    FlowEdit edit(*flow, u"Two scripts"_s);
    // Two elements, so that one question is still to be settled when the first has been answered.
    for (const int x : {400, 600}) {
        ZECore::FlowObjectField field = placeElement(edit.flow(), u"ScriptElement"_s, {x, 100}).createField(u"Copies"_s);
        field.setProperty(u"Validation"_s, u"Custom"_s);
        field.setValue(u"-1"_s);
    }
    edit.commit();
    // Another designer removes it just when the first script has answered.
    FlowManager &flows = designer.core().workspace().flows;
    // The removal is queued, because the flow would otherwise be destroyed inside its own signal.
    // Its id is copied into the call for the same reason: the flow may be gone when the call runs.
    QObject::connect(flow, &FlowView::flowChanged, &flows, [&flows, flow] {
        if (!flow->validator().fieldMessages.isEmpty())
            QMetaObject::invokeMethod(&flows, [&flows, id = flow->flowId()] { flows.forget({id}); }, Qt::QueuedConnection);
    });
    EXPECT_TRUE(waitFor([&] { return !flow; }));
    // Gives pending events one more chance to run after the flow is gone. They must not touch it.
    QCoreApplication::processEvents();
}

TEST(Workspace, TheElementSearchWorksByKeys)
{
    Running designer;
    auto *search = designer.window().elementsPane().findChild<QLineEdit *>();
    QTest::keyClicks(search, u"uncompress"_s);
    QTest::keyClick(search, Qt::Key_Return);
    EXPECT_EQ(designer.flow()->flow()->getFlowObjects(ZECore::ElementType::Uncompress).size(), 1);
    // setText replaces the earlier search, whereas more typed keys would be appended to it.
    search->setText(u"mail send"_s); // "FTP send" stands above it
    QTest::keyClick(search, Qt::Key_Return);
    EXPECT_EQ(designer.flow()->flow()->getFlowObjects(ZECore::ElementType::MailSend).size(), 1);
    // Down leads from the search field into the tree of elements.
    QTest::keyClick(search, Qt::Key_Down);
    EXPECT_EQ(designer.window().focusWidget()->objectName(), "elementTree");
}

TEST(Workspace, ADismissedMenuDoesNotPlaceTheNextElement)
{
    Running designer;
    auto *search = designer.window().elementsPane().findChild<QLineEdit *>();
    QTest::keyClicks(search, u"uncompress"_s);
    // Adds an element, notes its place and undoes the addition, so that both calls start from the
    // same flow and their places can be compared.
    const auto addedAt = [&] {
        QTest::keyClick(search, Qt::Key_Return);
        const ZECore::FlowObject added = designer.flow()->flow()->getFlowObjects(ZECore::ElementType::Uncompress).value(0);
        const QPoint place(added.getFieldAsInt(u"Xpos"_s), added.getFieldAsInt(u"Ypos"_s));
        designer.flow()->undoStack().undo();
        return place;
    };
    const QPoint usual = addedAt();
    // Rules out the point (0, 0), which could also stand for an element that was not added.
    ASSERT_FALSE(usual.isNull());
    // Opens the canvas's context menu and picks nothing, as the entry does not exist. The place
    // where the menu was opened must not be kept for the next element.
    user::chooseFromMenu(*designer.window().canvas().viewport(), u"no such entry"_s);
    EXPECT_EQ(addedAt(), usual);
}

TEST(Workspace, TheQuestionBeforeDeletingAFlowIsAnsweredByKeys)
{
    Running designer;
    // N comes first and must leave the flow alone, which the check at the top of the second round
    // proves. Then Y has to remove it.
    for (const Qt::Key key : {Qt::Key_N, Qt::Key_Y}) {
        ASSERT_TRUE(designer.flow(u"Jobs"_s));
        designer.choose(u"deleteFlowsAction"_s);
        const QPointer<QMessageBox> question = designer.message(u"Confirm flow removal"_s);
        ASSERT_TRUE(question);
        QTest::keyClick(question, key);
        // The pointer becomes null when the question is destroyed, so the next round cannot take
        // the old box for a new one.
        ASSERT_TRUE(waitFor([&] { return !question; }));
    }
    EXPECT_TRUE(waitFor([&] { return !designer.flow(u"Jobs"_s); }));
}

TEST(Workspace, ShowJobSelectsTheProblemJobsElement)
{
    FlowBuilder flow(u"Jobs"_s);
    // The job names the first folder as the element where it failed, but its file waits in the
    // problem folder. "Show job" has to select that second element.
    const QString failed = flow.add(u"Folder"_s, {64, 96}).getId();
    const QString problems = flow.add(u"ProblemFilesFolder"_s, {320, 96}).getId();
    StandIn server({flow.flow()});
    server.setAnswer(
        u"GetDashboardData"_s,
        u"<DashboardData><Job ID='J1' Flow='1' Element='%1' Job='a.pdf' JobStatus='2'/></DashboardData>"_s.arg(failed));
    Designer designer;
    ASSERT_TRUE(designer.start());
    designer.choose(u"runViewAction"_s);
    GuiLib::DashboardPane &dashboard = designer.window().dashboard();
    ASSERT_TRUE(waitFor([&] { return dashboard.topLevelItem(0)->childCount() == 1; }));
    QTreeWidgetItem *row = dashboard.topLevelItem(0)->child(0);
    dashboard.setCurrentItem(row);
    ASSERT_TRUE(user::chooseFromMenu(*dashboard.viewport(), u"Show job"_s, dashboard.visualItemRect(row).center()));
    EXPECT_EQ(designer.flow(u"Jobs"_s)->selectedIds(), QStringList(problems));
    // A key would delete the job in a pane that this view doesn't show.
    EXPECT_FALSE(designer.window().findChild<FilesView *>()->isAncestorOf(designer.window().focusWidget()));
}

TEST(Workspace, AClickOnASelectedElementBringsItsJobsBack)
{
    Running designer;
    const ZECore::FlowObject folder = designer.flow()->flow()->getFlowObjects(ZECore::ElementType::Folder).first();
    const FlowDesignArea &canvas = designer.window().canvas();
    // The element's position plus 16 in both directions gives a point on its picture, in the
    // coordinates of the viewport.
    const QPoint picture = canvas.mapFromScene(folder.getFieldAsInt(u"Xpos"_s) + 16, folder.getFieldAsInt(u"Ypos"_s) + 16);
    auto &files = *designer.window().findChild<FilesView *>();
    const auto heading = [&files] { return files.findChild<QTreeView *>(u"files"_s)->model()->index(0, 0).data().toString(); };
    QTest::mouseClick(canvas.viewport(), Qt::LeftButton, {}, picture);
    ASSERT_TRUE(heading().startsWith(folder.getName()));
    // Shows some other folder while the element stays selected. The second click thus changes no
    // selection, and the files must come back from the click alone.
    files.showFolder(QDir::tempPath());
    ASSERT_FALSE(heading().startsWith(folder.getName()));
    QTest::mouseClick(canvas.viewport(), Qt::LeftButton, {}, picture);
    EXPECT_TRUE(heading().startsWith(folder.getName()));
}

TEST(Workspace, RetriesWhatFailsAtTheSelectedElement)
{
    Running designer;
    const QString element = designer.flow()->flow()->getFlowObjects().first().getId();
    designer.activate();
    designer.flow()->select({element});
    // Nothing has failed yet, so there is nothing to retry.
    EXPECT_FALSE(designer.isEnabled(u"retryAction"_s));
    // The id of the failed process is put together from the element's id, and %1 is filled in at
    // both places. The request for a retry must carry exactly this id.
    designer.server.setAnswer(u"GetDashboardData"_s,
                              u"<DashboardData><Process ID='Process_1_%1' Flow='%2' Element='%1' Message='No licence'/>"
                              "</DashboardData>"_s.arg(element, designer.flow()->flowId()));
    designer.choose(u"retryAction"_s);
    EXPECT_TRUE(waitFor([&] { return designer.server.wasAsked(u"RetryDashboardItems Process_1_"_s + element); }));
}

TEST(Workspace, ASecondClickOnRetryDoesNothing)
{
    Running designer;
    designer.server.setAnswer(u"GetDashboardData"_s, u"<DashboardData><Job ID='a' Job='a.pdf'/></DashboardData>"_s);
    designer.choose(u"runViewAction"_s);
    GuiLib::DashboardPane &dashboard = designer.window().dashboard();
    ASSERT_TRUE(waitFor([&] { return dashboard.topLevelItem(0)->childCount() == 1; }));
    designer.server.setAnswer(u"GetDashboardData"_s, u"no more news"_s);
    dashboard.setFocus();
    // Selects the heading above the jobs, not the job itself.
    dashboard.setCurrentItem(dashboard.topLevelItem(0));
    designer.choose(u"retryAction"_s);
    // Checked without waiting: the action must be off as soon as the first click has been handled,
    // or a second one would send the request again.
    EXPECT_FALSE(designer.isEnabled(u"retryAction"_s));
}

TEST(Workspace, CancelEndsTheRetryingOfJobs)
{
    Running designer;
    Workspace &workspace = designer.core().workspace();
    // The request gets no answer, so the first of the two jobs hangs and the progress dialog stays
    // open until Escape.
    designer.server.swallow(u"RetryJob"_s);
    const QFuture<bool> retried = retryJobsInTurn(workspace.connection, {u"/a.pdf"_s, u"/b.pdf"_s});
    ASSERT_TRUE(waitFor([&] { return workspace.dialog.isVisible() && designer.server.timesAsked(u"RetryJob"_s) > 0; }));
    QTest::keyClick(&workspace.dialog, Qt::Key_Escape);
    ASSERT_TRUE(waitFor([&] { return retried.isFinished(); }));
    EXPECT_FALSE(retried.result());
    // The count must stay at one: after the cancellation the second job may not be sent.
    EXPECT_EQ(designer.server.timesAsked(u"RetryJob"_s), 1);
}

TEST(Workspace, AsksBeforeItProcessesOriginalsAgain)
{
    Running designer;
    const QString folder = designer.flow()->flow()->getFlowObjects(ZECore::ElementType::Folder).first().getId();
    // The server counts over both rounds, so Cancel has to come first: 0 requests after it, 1
    // after "Reprocess".
    for (const auto &[button, times] : {std::pair("Cancel", 0), {"Reprocess", 1}}) {
        const QFuture<void> done = designer.flow()->scene().commands().reprocessOriginals(folder);
        designer.answer(u"Reprocess originals"_s, QString::fromLatin1(button));
        ASSERT_TRUE(waitFor([&] { return done.isFinished(); }));
        EXPECT_EQ(designer.server.timesAsked(u"ClearLeaveOriginalsList"_s), times) << button;
    }
}

TEST(Workspace, AsksBeforeItDeletesTheStatistics)
{
    Running designer;
    designer.choose(u"statisticsViewAction"_s);
    for (const auto &[button, times] : {std::pair("Cancel", 0), {"OK", 1}}) {
        designer.choose(u"resetStatisticsAction"_s);
        designer.answer(u"Reset statistics?"_s, QString::fromLatin1(button));
        // Lets outstanding work finish before counting. In the Cancel round the count is 0 from
        // the start, and the wait below would succeed before a wrongly sent request could arrive.
        designer.settle();
        EXPECT_TRUE(waitFor([&] { return designer.server.timesAsked(u"ResetStatistics"_s) == times; })) << button;
    }
}

TEST(Workspace, ReportsADuplicateElementIdAtTheFirstEdit)
{
    FlowBuilder flow(u"Jobs"_s);
    const QString first = flow.add(u"Folder"_s, {64, 96}).getId();
    const QString second = flow.add(u"Folder"_s, {320, 96}).getId();
    const QString attribute = u"Id=\"%1\""_s;
    // Rewrites the second folder's Id attribute in the XML, so that both folders carry the id of
    // the first.
    StandIn server(
        {ZECore::Flow::openFromString(flow.flow()->toXmlString().replace(attribute.arg(second), attribute.arg(first)))});
    Designer designer;
    ASSERT_TRUE(designer.start());
    designer.selectFlow(u"Jobs"_s);
    // The first edit is what brings the warning up. It has to name the id that occurs twice.
    designer.window().canvas().addElement(u"Folder"_s);
    const QMessageBox *warning = designer.message(u"Internal Error"_s);
    ASSERT_TRUE(warning);
    EXPECT_TRUE(warning->text().endsWith(u"duplicate element ID, %1."_s.arg(first)));
}

TEST(ImportProblems, AllOfThemUnfoldAsPlainText)
{
    // The markup must appear as typed characters and all thirty lines must be there, which the
    // comparison with toPlainText() shows. The details start folded and can be folded again.
    const QString problems = u"<b>Problem</b>\n"_s.repeated(30);
    GuiLib::WarningMessageDialog dialog(problems, nullptr);
    dialog.show();
    const auto *details = dialog.findChild<QPlainTextEdit *>();
    EXPECT_FALSE(details->isVisible());
    user::press(dialog, u"Show >>"_s);
    EXPECT_TRUE(details->isVisible());
    EXPECT_EQ(details->toPlainText(), problems);
    user::press(dialog, u"Hide <<"_s);
    EXPECT_FALSE(details->isVisible());
}

TEST(Workspace, AWindowFromALargerScreenFillsASmallOne)
{
    Served served;
    Designer designer;
    const QRect screen = QGuiApplication::primaryScreen()->availableGeometry();
    GuiLib::writeDesignerSetting(u"Workspace/WindowPosition"_s, screen.topLeft() + QPoint(20, 20));
    // One and a half times the screen's size cannot fit, so the window is maximised. Its normal
    // geometry must still begin below the top of the screen.
    GuiLib::writeDesignerSetting(u"Workspace/WindowSize"_s, screen.size() * 1.5);
    designer.window().restorePlacement();
    EXPECT_TRUE(designer.window().isMaximized());
    EXPECT_GT(designer.window().normalGeometry().top(), screen.top()) << "the title bar would be out of reach";

    // Starts 20 pixels lower and is 20 pixels shorter, so it just ends at the edge of the screen.
    // This fits and has to be restored unchanged.
    const QRect underItsBar = screen.adjusted(0, 20, 0, 0);
    GuiLib::writeDesignerSetting(u"Workspace/WindowPosition"_s, underItsBar.topLeft());
    GuiLib::writeDesignerSetting(u"Workspace/WindowSize"_s, underItsBar.size());
    designer.window().restorePlacement();
    EXPECT_EQ(designer.window().geometry(), underItsBar) << "so does a window manager place a window beside another";
}

TEST(Workspace, PanesAreAsWideAsBeforeAfterARestart)
{
    constexpr int chosenWidth = 400;
    Served served;
    const auto elements = [](Designer &designer) { return designer.window().findChild<QDockWidget *>(u"Elements"_s); };
    {
        Designer designer;
        ASSERT_TRUE(designer.start());
        designer.choose(u"testViewAction"_s);
        designer.window().resizeDocks({elements(designer)}, {chosenWidth}, Qt::Horizontal);
        designer.window().savePlacement();
    }
    Designer designer;
    ASSERT_TRUE(designer.start());
    EXPECT_EQ(elements(designer)->width(), chosenWidth);
}

TEST(Workspace, MessagesCanBeReadOnASmallScreen)
{
    Running designer;
    designer.window().resize(1366, 700);
    for (const QString &view : {u"testViewAction"_s, u"runViewAction"_s}) {
        designer.choose(view);
        const auto *table = designer.window().messagePanes().first()->findChild<QTableView *>(u"messages"_s);
        // Demands space for about 40 characters of average width. The room is what remains from
        // the left edge of the message column to the right edge of the table.
        const int needed = table->fontMetrics().averageCharWidth() * 40;
        const auto room = [&] {
            return table->viewport()->width() - table->columnViewportPosition(int(GuiLib::LogColumn::Message));
        };
        EXPECT_TRUE(waitFor([&] { return table->isVisible() && room() >= needed; })) << view << room();
    }
}

TEST(Workspace, WhatIsTypedChangesNoFlowThatComesOnItsOwn)
{
    StandIn server({twoFolders(u"A"_s), twoFolders(u"B"_s)});
    Designer designer;
    ASSERT_TRUE(designer.start());
    designer.selectFlow(u"A"_s);
    FlowView &flow = *designer.flow();
    const QString folder = flow.flow()->getFlowObjects().first().getId();
    flow.select({folder});
    auto &rows = *designer.window().findChild<GuiLib::PropertiesExplorer *>();
    ASSERT_TRUE(waitFor([&] {
        rows.select(u"Name"_s);
        return rows.findChild<QWidget *>(u"cell_Name"_s);
    }));
    designer.settle();
    rows.findChild<QWidget *>(u"cell_Name"_s)->setFocus();
    const auto type = [](const QString &text) { QTest::keyClicks(QApplication::focusWidget(), text); };
    // Half a name is typed, then flow B comes to the front on its own. The half must be stored in
    // flow A, and the remaining keys must not get into a field of B.
    type(u"Pro"_s);
    designer.core().workspace().flows.showFlows({designer.flow(u"B"_s)->flowId()}); // as an import does
    ASSERT_TRUE(waitFor([&] { return flow.flow()->getFlowObject(folder).getName().startsWith("Pro"_L1); }));
    QCoreApplication::processEvents();
    type(u"ofs\r"_s);
    // If the rest had been typed over the name of B, no flow of that name would be found.
    EXPECT_TRUE(designer.flow(u"B"_s));
}

TEST(Workspace, NamesALogThatCannotBeOpened)
{
    StandIn server({twoFolders(u"Jobs"_s)});
    const QString path = qEnvironmentVariable("NEVARO_ROOT") + u"/broken.db"_s;
    // 2000 letters are enough for a file that exists and can be read but has no database header.
    // The message must give both the path and the reason.
    writeFile(path, QByteArray(2000, 'x'));
    server.setAnswer(u"GetDatabase"_s, path);
    Designer designer;
    ASSERT_TRUE(designer.start());
    const QMessageBox *message = designer.message(u"Database error"_s);
    ASSERT_TRUE(message);
    EXPECT_TRUE(message->text().contains(path) && message->text().contains("not a database"_L1)) << message->text();
}

TEST(Workspace, SaysWhenAnAcceptedFlowDoesNotStart)
{
    Running designer;
    // The submission succeeds and only the start fails, so this takes another way than a refused
    // flow. The user must be told and be able to edit again.
    designer.server.refuse(u"StartFlow"_s); // for lack of disk space, for example
    designer.choose(u"activateFlowsAction"_s);
    EXPECT_TRUE(designer.message(u"Flow activation failed"_s));
    EXPECT_TRUE(designer.flow()->isEditable());
}

TEST(Workspace, LeavesAWorkingServerOnlyAsTheUserWants)
{
    Running designer;
    designer.activate();
    // Calls close() directly, because its result tells when the cancelled attempt is over. The
    // window must remain and the server must not have been told to end.
    const QFuture<bool> closed = designer.core().close();
    designer.answer(u"Keep processing?"_s, u"Cancel"_s);
    ASSERT_TRUE(waitFor([&] { return closed.isFinished(); }));
    EXPECT_TRUE(designer.window().isVisible());
    EXPECT_FALSE(designer.server.wasAsked(u"ShutdownServer"_s));

    designer.window().close();
    QMessageBox *question = designer.message(u"Keep processing?"_s);
    ASSERT_TRUE(question);
    // With the box ticked, the answer is also stored as the preference for quitting, which the
    // last line reads back. Yes lets the server go on, so the designer leaves without a shutdown
    // request.
    question->checkBox()->setChecked(true);
    designer.answer(u"Keep processing?"_s, u"Yes"_s);
    EXPECT_TRUE(waitFor([&] { return !designer.window().isVisible(); }));
    EXPECT_FALSE(designer.server.wasAsked(u"ShutdownServer"_s));
    EXPECT_TRUE(designer.server.wasAsked(u"ResetRestartCounts"_s));
    EXPECT_EQ(GuiLib::readDesignerSetting(exitKey), u"Ensure processing is started"_s);
}

TEST(Workspace, AnActivationIsNotCancelledByQuitting)
{
    Running designer;
    const ServerOperationDialog &progress = designer.core().workspace().dialog;
    // The submission is never answered, so the activation is still going on when the window is
    // closed.
    designer.server.swallow(u"SubmitFlow"_s);
    designer.choose(u"activateFlowsAction"_s);
    ASSERT_TRUE(waitFor([&] { return progress.isVisible() && !progress.isHeld(); }));
    designer.window().close();
    designer.answer(u"Keep processing?"_s, u"Yes"_s);
    ASSERT_TRUE(waitFor([&] { return !designer.window().isVisible(); }));
    // This also closes the progress dialog. A dialog closed in this way must not be taken for a
    // cancellation by the user.
    QApplication::closeAllWindows(); // as Qt does when the program ends
    EXPECT_FALSE(progress.wasCancelled());
}

TEST(Workspace, AsksBeforeItStopsAFlowThatHasStartedSinceTheLastPoll)
{
    Running designer;
    ASSERT_TRUE(waitFor([&] { return designer.flow()->state() == ZECore::FlowState::Ready; }));
    // Changes the state on the server only, after the designer has seen the flow as ready. Before
    // quitting, the designer has to ask for the current state instead of trusting what it knows.
    designer.server.setState(designer.flow()->flowId(), u"Running"_s);
    designer.window().close();
    designer.answer(u"Keep processing?"_s, u"Yes"_s);
    EXPECT_TRUE(waitFor([&] { return !designer.window().isVisible(); }));
    EXPECT_FALSE(designer.server.wasAsked(u"ShutdownServer"_s));
}

TEST(Workspace, AsksBeforeItStopsTheNewFlowOfAnotherDesigner)
{
    Running designer;
    const auto theirs = twoFolders(u"Theirs"_s);
    theirs->setId(u"77"_s);
    // Hands the flow to the server directly, past this designer. A running flow that the designer
    // has never shown still has to bring up the question.
    designer.server.submit(u"SubmitFlow"_s, theirs->toXmlString(), false);
    designer.server.setState(u"77"_s, u"Running"_s);
    designer.window().close();
    designer.answer(u"Keep processing?"_s, u"Yes"_s);
    EXPECT_TRUE(waitFor([&] { return !designer.window().isVisible(); }));
    EXPECT_FALSE(designer.server.wasAsked(u"ShutdownServer"_s));
}

// They wait for disk space or a share, so none is active.
TEST(Workspace, AsksBeforeItStopsAServerThatWillStartFlows)
{
    Running designer;
    // The flow is entered in the settings kept for this server as one to be activated again, and
    // sync() writes it out so that another reader finds it. The entry is removed at the end, as it
    // would otherwise reach later tests.
    const auto memory = platform::openSettings(platform::SettingsScope::User, EnvManager::serverId());
    memory->setValue("FlowsToReactivate", designer.flow()->flowId());
    memory->sync();
    designer.window().close();
    designer.answer(u"Keep processing?"_s, u"Yes"_s);
    EXPECT_TRUE(waitFor([&] { return !designer.window().isVisible(); }));
    EXPECT_FALSE(designer.server.wasAsked(u"ShutdownServer"_s));
    memory->remove("FlowsToReactivate");
}

// With no flow at work, the window must go without any answer being given here, and the server is
// told to end.
TEST(Workspace, EndsAnIdleServerWithoutAsking)
{
    Running designer;
    designer.window().close();
    EXPECT_TRUE(waitFor([&] { return !designer.window().isVisible(); }));
    EXPECT_TRUE(designer.server.wasAsked(u"ShutdownServer"_s));
}

TEST(Workspace, ClosesAlsoWhenThereIsNothingToWaitFor)
{
    Designer designer; // It has not reached the server yet.
    // start() is never called, so the window is shown by hand and closing cannot count on any
    // answer from a server.
    designer.window().show();
    designer.window().close();
    EXPECT_TRUE(waitFor([&] { return !designer.window().isVisible(); }));
}

TEST(Workspace, AnImportGoesOnAfterQuitting)
{
    Running designer;
    // The delay of 500 ms leaves time to close the window between the request and its answer. The
    // server must not be shut down then, since the import would be lost.
    designer.server.delay(u"ImportFlow"_s, 500);
    designer.core().workspace().exchange.importFlows({u"/Jobs.sflow"_s});
    ASSERT_TRUE(waitFor([&] { return designer.server.wasAsked(u"ImportFlow"_s); }));
    designer.window().close();
    EXPECT_TRUE(waitFor([&] { return !designer.window().isVisible(); }));
    EXPECT_FALSE(designer.server.wasAsked(u"ShutdownServer"_s));
}

TEST(Workspace, SaysWhatHoldsUpTheServerAndStaysWhenThatShallGoOn)
{
    Running designer;
    // While this object lives, this process is the owner that the designer finds, so the server
    // seems to go on running after the request to end.
    const platform::SingleInstance server( // this process plays the server that doesn't end
        EnvManager::getServiceName(),
        platform::specialFolderPath(platform::SpecialFolder::MachineData) + u'/' + EnvManager::storageCompany());
    designer.server.setAnswer(u"GetServerStatus"_s, u"forcequit:<Data><FlowElements FlowName='Jobs'><Action Plugin='Compress' "
                                                    "Object='Zip' FileName='a.pdf'/></FlowElements></Data>"_s);
    designer.window().close();
    QDialog *dialog = nullptr;
    // The assignment is intended: it keeps the dialog for later and ends the wait once the pointer
    // is not null.
    ASSERT_TRUE(waitFor([&] { return dialog = designer.window().findChild<QDialog *>(u"forceQuit"_s); }));
    const QTreeWidgetItem *busy = dialog->findChild<QTreeWidget *>()->topLevelItem(0)->child(0);
    // The first level of the tree is the flow, the second what is busy in it. The three columns
    // are joined to be compared at once: "Zip", "Compress" and "a.pdf".
    EXPECT_EQ(busy->text(0) + busy->text(1) + busy->text(2), "ZipCompressa.pdf"_L1);
    QTest::keyClick(dialog, Qt::Key_Return); // ends no server
    EXPECT_TRUE(waitFor([&] { return !designer.core().workspace().dialog.isHeld(); }));
    EXPECT_TRUE(designer.window().isVisible());
}

TEST(Workspace, AFailedFirstLoadTouchesNoFlow)
{
    StandIn server({twoFolders(u"Jobs"_s)});
    {
        Designer designer;
        ASSERT_TRUE(designer.start());
    }
    // Loading the elements fails in the second designer. It must report this and give up, and a
    // third one, with the server healed, has to find the flow still there.
    server.refuse(u"GetUIXml"_s);
    Designer designer;
    const QFuture<bool> started = designer.core().startUp();
    designer.answer(u"Error Running Nevaro"_s, u"OK"_s);
    ASSERT_TRUE(waitFor([&] { return started.isFinished(); }));
    EXPECT_FALSE(started.result());
    server.heal();
    Designer again;
    ASSERT_TRUE(again.start());
    EXPECT_TRUE(again.flow(u"Jobs"_s));
}

TEST(Workspace, SaysWhenTheServerIsLostAndBack)
{
    Running designer;
    designer.server.stopListening();
    QMessageBox *notice = nullptr;
    EXPECT_TRUE(waitFor([&] { return !designer.core().workspace().watch.isConnected(); }));
    notice = designer.message(u"Nevaro notification"_s);
    EXPECT_TRUE(notice);
    EXPECT_FALSE(designer.isEnabled(u"activateFlowsAction"_s));
    // The same view is looked at before and after the interruption. While the server is away its
    // state is undefined, and it has to get a real one again after the return.
    const FlowView &flow = *designer.core().workspace().flows.flows().first();
    EXPECT_EQ(flow.shownState(), ShownState::Undefined);
    // The new element is declared while the connection is down. Finding it later shows that the
    // designer loads the catalogue again when it reconnects.
    designer.server.setAnswer(u"GetUIXml"_s, u"<FlowElements><Group Name='Custom'><Object Name='Sort orders'>"
                                             "<ObjectId>SortOrders</ObjectId></Object></Group></FlowElements>"_s);
    designer.server.listenAgain();
    EXPECT_TRUE(waitFor([&] { return designer.isEnabled(u"activateFlowsAction"_s); }));
    EXPECT_NE(flow.shownState(), ShownState::Undefined);
    EXPECT_TRUE(waitFor([&] { return designer.server.wasAsked(u"SendDesignerRequest"_s); })); // both times, for the log
    EXPECT_TRUE(waitFor([&] { return designer.core().workspace().catalogue.find(u"SortOrders"_s); }));
}
