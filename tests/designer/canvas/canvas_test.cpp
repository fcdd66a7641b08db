// What people do on the canvas: clicks, drags, drops, keys and menu entries on a flow of the stand-in.
#include "corekit/files/file_handler.h"
#include "designer/canvas/backing_folders.h"
#include "designer/canvas/canvas_commands.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/canvas_menu.h"
#include "designer/canvas/connection_rules.h"
#include "designer/canvas/flow_clipboard.h"
#include "designer/canvas/flow_design_area.h"
#include "designer/canvas/flow_picture.h"
#include "designer/canvas/flow_scene.h"
#include "designer/canvas/flow_view.h"
#include "designer/elements/element_catalogue.h"
#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"
#include "designer/user_input.h"
#include "designer/widgets/background.h"
#include "designer/widgets/menu_key.h"
#include "designer/wizard/flow_builder.h"
#include "env/env_manager.h"
#include "platform/settings_store.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QClipboard>
#include <QMenu>
#include <QMimeData>
#include <QPrinter>
#include <QProcess>
#include <QScrollBar>
#include <QSignalSpy>
#include <QTest>

#include <sched.h>
#include <sys/mount.h>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;
using namespace Pictora;
using ZECore::FlowObject;

namespace {

// Joins a server, one view of its flow and the area that shows it. The members are declared in the
// order in which they depend on each other: the view takes its flow from the server, and the area
// needs what is listed before it. Names are looked up again on each call, so find, id and place
// follow the latest edit.
class Canvas
{
public:
    explicit Canvas(const std::shared_ptr<ZECore::Flow> &flow)
        : server({flow}), view(server.flow(u"1"_s), {}, connection), area(shown, catalogue, connection)
    {
        area.resize(1000, 600);
        area.show();
        shown.show({&view});
        // Counts the edits that the view reports, to be compared with the number of undo steps.
        QObject::connect(&view, &FlowView::edited, [this] { ++saved; });
    }

    // Gives the first object of that name, or a null object, which tests use to see that a name is
    // gone.
    FlowObject find(const QString &name) const
    {
        for (const FlowObject &object : view.flow()->getFlowObjects())
            if (object.getName() == name)
                return object;
        return {};
    }
    QString id(const QString &name) const { return find(name).getId(); }
    int count(const QString &type) const { return int(view.flow()->getFlowObjects(type).size()); }
    // Gives a point of the element in viewport coordinates, 16 right of and below its stored
    // position. It changes with scrolling and scale as well as with the element, so comparing two
    // results also shows whether the view has moved.
    QPoint place(const QString &name) const
    {
        const FlowObject object = find(name);
        return area.mapFromScene(object.getFieldAsInt(u"Xpos"_s) + 16, object.getFieldAsInt(u"Ypos"_s) + 16);
    }
    // Looks at direct connections only: once an element is put between two others, this is false
    // for those two.
    bool leads(const QString &from, const QString &to) const
    {
        for (const FlowObject &connection : view.flow()->getOutgoingConnections(id(from)))
            if (connection.destinationId() == id(to))
                return true;
        return false;
    }

    void click(QPoint at, Qt::KeyboardModifiers modifiers = {})
    {
        QTest::mouseClick(area.viewport(), Qt::LeftButton, modifiers, at);
    }
    void drag(QPoint from, QPoint to, Qt::KeyboardModifiers modifiers = {})
    {
        QTest::mousePress(area.viewport(), Qt::LeftButton, modifiers, from);
        // Several moves are sent so that the drag is recognised and passes over what lies between.
        // The last one ends exactly where the button is released.
        for (const double part : {0.3, 0.7, 1.0}) // as a hand does
            move(from + (to - from) * part, Qt::LeftButton, modifiers);
        QTest::mouseRelease(area.viewport(), Qt::LeftButton, modifiers, to);
    }
    void move(QPoint to, Qt::MouseButtons buttons = {}, Qt::KeyboardModifiers modifiers = {})
    {
        // The event is built by hand because QTest::mouseMove takes neither buttons nor modifiers.
        // Without a button this is mere hovering.
        QMouseEvent event(QEvent::MouseMove, to, area.viewport()->mapToGlobal(to), Qt::NoButton, buttons, modifiers);
        QApplication::sendEvent(area.viewport(), &event);
    }
    void key(Qt::Key key) { QTest::keyClick(&area, key); }
    void undo() { view.undoStack().undo(); }
    void redo() { view.undoStack().redo(); }

    void drop(const QByteArray &format, const QByteArray &content, QPoint at)
    {
        QMimeData data;
        data.setData(QString::fromLatin1(format), content);
        drop(data, at);
    }
    // Sends enter and move before the drop, as Qt does, and drops only if the move was accepted.
    // The result therefore tells whether the place takes the data.
    bool drop(const QMimeData &data, QPoint at)
    {
        QDragEnterEvent enter(at, Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(area.viewport(), &enter);
        QDragMoveEvent over(at, Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(area.viewport(), &over);
        if (!over.isAccepted())
            return false;
        QDropEvent drop(at, Qt::CopyAction, &data, Qt::LeftButton, {});
        QApplication::sendEvent(area.viewport(), &drop);
        return true;
    }

    StandIn server;
    OstrelConnection connection;
    ElementCatalogue catalogue;
    FlowView view;
    ShownFlows shown;
    FlowDesignArea area;
    int saved = 0;
};

std::shared_ptr<ZECore::Flow> threeFolders()
{
    // In and Out stand side by side, Other below Out. The connection is made last, so the flow has
    // four objects and the connection is the last of them.
    FlowBuilder flow(u"Jobs"_s);
    const FlowObject in = flow.add(u"Folder"_s, {64, 96}, {{u"Name"_s, u"In"_s}});
    const FlowObject out = flow.add(u"Folder"_s, {320, 96}, {{u"Name"_s, u"Out"_s}});
    flow.add(u"Folder"_s, {320, 256}, {{u"Name"_s, u"Other"_s}});
    flow.connect(in, out);
    return flow.flow();
}

// Puts what was copied on the clipboard as another designer would have.
void copyFromElsewhere()
{
    // The copy is complete before setMimeData replaces the clipboard's content and takes ownership
    // of it. What remains is a plain QMimeData with the same bytes, so pasting cannot depend on
    // the object that copying put there.
    auto *data = new QMimeData;
    for (const QString &format : QGuiApplication::clipboard()->mimeData()->formats())
        data->setData(format, QGuiApplication::clipboard()->mimeData()->data(format));
    QGuiApplication::clipboard()->setMimeData(data);
}

} // namespace

TEST(Canvas, ElementsAreDroppedConnectedMovedAndDeletedWithOneStepEach)
{
    Canvas canvas(threeFolders());
    canvas.drop("tidewell.designer/flowelementid", "Compress", {600, 300});
    ASSERT_EQ(canvas.count(u"Compress"_s), 1);
    EXPECT_EQ(canvas.view.selectedIds(), QStringList(canvas.id(u"Compress"_s)));

    // A double click on an element starts a connection, and the next click on another element ends
    // it.
    QTest::mouseDClick(canvas.area.viewport(), Qt::LeftButton, {}, canvas.place(u"Out"_s));
    canvas.click(canvas.place(u"Compress"_s));
    EXPECT_TRUE(canvas.leads(u"Out"_s, u"Compress"_s));

    const QPoint before = canvas.place(u"Compress"_s);
    canvas.drag(before, before + QPoint(-50, 40));
    // The element follows the mouse exactly and does not snap to a grid.
    EXPECT_EQ(canvas.place(u"Compress"_s), before + QPoint(-50, 40));

    canvas.key(Qt::Key_Delete);
    EXPECT_EQ(canvas.count(u"Compress"_s), 0);
    // Deleting an element takes its connections along in the same step.
    EXPECT_FALSE(canvas.leads(u"Out"_s, u"Compress"_s));
    // The four steps are the drop, the connection, the move and the deletion, and each was
    // reported once.
    EXPECT_EQ(canvas.view.undoStack().count(), 4);
    EXPECT_EQ(canvas.saved, 4);

    const QString after = canvas.view.flow()->toXmlString();
    for (int i = 0; i < 4; ++i)
        canvas.undo();
    // What remains is the flow as it began: three folders and one connection.
    EXPECT_EQ(canvas.view.flow()->getFlowObjects().size(), 4);
    for (int i = 0; i < 3; ++i)
        canvas.redo();
    // Three of four steps are done again, so the element is back, connected and moved but not yet
    // deleted.
    EXPECT_TRUE(canvas.leads(u"Out"_s, u"Compress"_s));
    EXPECT_EQ(canvas.place(u"Compress"_s), before + QPoint(-50, 40));
    canvas.redo();
    // Comparing the whole XML shows that the repeated steps give the same ids and fields as the
    // first time, not just a similar flow.
    EXPECT_EQ(canvas.view.flow()->toXmlString(), after);
}

TEST(Canvas, AnElementDroppedOnAConnectionGoesIntoIt)
{
    Canvas canvas(threeFolders());
    // Half way between the two folders lies their connection. Dropping something there replaces it
    // by two, and a single undo brings it back.
    const QPoint middle = (canvas.place(u"In"_s) + canvas.place(u"Out"_s)) / 2;
    canvas.drop("tidewell.designer/flowelementid", "Uncompress", middle);
    EXPECT_TRUE(canvas.leads(u"In"_s, u"Uncompress"_s) && canvas.leads(u"Uncompress"_s, u"Out"_s));
    EXPECT_FALSE(canvas.leads(u"In"_s, u"Out"_s));
    canvas.undo();
    EXPECT_TRUE(canvas.leads(u"In"_s, u"Out"_s));

    // Dragging an element that is already in the flow onto a connection has the same effect as
    // dropping a new one.
    canvas.drag(canvas.place(u"Other"_s), middle);
    EXPECT_TRUE(canvas.leads(u"In"_s, u"Other"_s) && canvas.leads(u"Other"_s, u"Out"_s));
}

TEST(Canvas, EndsAndCornersOfASelectedConnectionCanBeDragged)
{
    Canvas canvas(threeFolders());
    const QPoint in = canvas.place(u"In"_s);
    const QPoint out = canvas.place(u"Out"_s);
    const QPoint other = canvas.place(u"Other"_s);
    const QPoint middle = (in + out) / 2;
    // The handles can be dragged only on a selected connection, so the click must hit the line
    // first.
    canvas.click(middle + QPoint(30, 0));
    ASSERT_EQ(canvas.view.selectedIds().size(), 1);
    canvas.drag(out - QPoint(45, 0), other); // the pin near the end
    EXPECT_TRUE(canvas.leads(u"In"_s, u"Other"_s));
    EXPECT_FALSE(canvas.leads(u"In"_s, u"Out"_s));

    // The middle of the line is pulled to the corner straight below In and level with Other, which
    // bends the connection by -90.
    canvas.drag((in + other) / 2, {in.x(), other.y()});
    EXPECT_EQ(canvas.view.flow()->getFlowObject(canvas.view.selectedIds().value(0)).getFieldAsInt(u"CorneringFactor"_s), -90);

    // One undo for the bend, one for the moved end. The connection leads to Out again, and its
    // handles are where they were.
    canvas.undo();
    canvas.undo();
    canvas.click(middle + QPoint(30, 0));
    canvas.drag(out - QPoint(45, 0), other, Qt::ControlModifier);
    EXPECT_TRUE(canvas.leads(u"In"_s, u"Other"_s) && canvas.leads(u"In"_s, u"Out"_s)) << "with Ctrl it is copied";
}

// A second connection would look right and never carry a job.
TEST(Canvas, AnElementWithOneWayOutGetsNoSecondByCopyingIt)
{
    FlowBuilder flow(u"Jobs"_s);
    const FlowObject zip = flow.add(u"Compress"_s, {64, 96}, {{u"Name"_s, u"Zip"_s}});
    flow.connect(zip, flow.add(u"Folder"_s, {320, 96}, {{u"Name"_s, u"Out"_s}}));
    flow.add(u"Folder"_s, {320, 256}, {{u"Name"_s, u"Other"_s}});
    Canvas canvas(flow.flow());
    const QPoint out = canvas.place(u"Out"_s);
    canvas.click((canvas.place(u"Zip"_s) + out) / 2 + QPoint(30, 0));
    // With Ctrl the end would become a second connection, which Compress does not allow, so
    // nothing changes. Without Ctrl, further down, the only connection is moved, and that is
    // allowed.
    canvas.drag(out - QPoint(45, 0), canvas.place(u"Other"_s), Qt::ControlModifier);
    EXPECT_TRUE(canvas.leads(u"Zip"_s, u"Out"_s));
    EXPECT_FALSE(canvas.leads(u"Zip"_s, u"Other"_s));
    canvas.drag(out - QPoint(45, 0), canvas.place(u"Other"_s));
    EXPECT_TRUE(canvas.leads(u"Zip"_s, u"Other"_s));
}

TEST(Canvas, NamesAreEditedInPlace)
{
    Canvas canvas(threeFolders());
    // The name stands below the picture. The first click on it selects the element, the second
    // opens the editor.
    const QPoint name = canvas.place(u"Other"_s) + QPoint(0, 28);
    canvas.click(name);
    canvas.click(name);
    ASSERT_TRUE(canvas.view.scene().isNaming());
    // The blanks at both ends must go. The checks below compare the name with its simplified form
    // and leave open what becomes of the slash.
    QTest::keyClicks(&canvas.area, u" a/b "_s);
    canvas.key(Qt::Key_Return);
    EXPECT_FALSE(canvas.view.scene().isNaming());
    EXPECT_TRUE(canvas.find(u"Other"_s).isNull());
    EXPECT_EQ(canvas.view.flow()->getFlowObjects(ZECore::ElementType::Folder).last().getName().simplified(),
              canvas.view.flow()->getFlowObjects(ZECore::ElementType::Folder).last().getName());
    canvas.undo();
    EXPECT_FALSE(canvas.find(u"Other"_s).isNull());
    canvas.click(name);
    canvas.click(name);
    // Qt sends ShortcutOverride before it runs a shortcut, and a widget that accepts it keeps the
    // key for itself. The event starts out ignored, so acceptance can only come from the canvas.
    // While a name is typed, Delete belongs to the text, but Ctrl+F5 still reaches its action.
    const auto isForTheName = [&](Qt::Key key, Qt::KeyboardModifiers modifiers) {
        QKeyEvent event(QEvent::ShortcutOverride, key, modifiers);
        event.ignore();
        QApplication::sendEvent(&canvas.area, &event);
        return event.isAccepted();
    };
    EXPECT_TRUE(isForTheName(Qt::Key_Delete, {}));
    EXPECT_FALSE(isForTheName(Qt::Key_F5, Qt::ControlModifier)) << "whoever activates the flow has typed the name to its end";
    // Escape throws away what was typed, and the element keeps its name.
    QTest::keyClicks(&canvas.area, u"Gone"_s);
    canvas.key(Qt::Key_Escape);
    EXPECT_FALSE(canvas.find(u"Other"_s).isNull());
}

TEST(Canvas, ANameIsTakenWhenTheMenuBarKeepsTheKeyboard)
{
    Canvas canvas(threeFolders());
    canvas.view.scene().editName(canvas.id(u"Other"_s));
    QTest::keyClicks(&canvas.area, u"Proofs"_s);
    // Losing the focus to a popup leaves the editor open, as the check at the start of the second
    // round shows. Losing it to the menu bar ends the editing and takes the name.
    for (const Qt::FocusReason reason : {Qt::PopupFocusReason, Qt::MenuBarFocusReason}) {
        EXPECT_TRUE(canvas.view.scene().isNaming());
        QFocusEvent event(QEvent::FocusOut, reason);
        QApplication::sendEvent(&canvas.area, &event);
    }
    EXPECT_FALSE(canvas.find(u"Proofs"_s).isNull());
}

TEST(Canvas, ANameIsGivenUpWhenTheFlowChangesUnderIt)
{
    Canvas canvas(threeFolders());
    canvas.click(canvas.place(u"Other"_s));
    // One press moves the element from 320 to 321. Undoing it leaves a step that can be done again
    // while the name is being typed.
    canvas.key(Qt::Key_Right);
    canvas.undo();
    canvas.view.scene().editName(canvas.id(u"Other"_s));
    QTest::keyClicks(&canvas.area, u"Late"_s);
    canvas.redo(); // from the menu bar: the editor stays open meanwhile
    EXPECT_FALSE(canvas.view.scene().isNaming());
    EXPECT_EQ(canvas.find(u"Other"_s).getFieldAsInt(u"Xpos"_s), 321);
    // The half-typed name was dropped without a step of its own; otherwise there would be two, or
    // the repeated one would be gone.
    EXPECT_EQ(canvas.view.undoStack().count(), 1);
}

TEST(Canvas, ANameIsTypedToItsEndWhenTheServerAnswersAgainMeanwhile)
{
    Canvas canvas(threeFolders());
    // Doubt about the server begins before the typing and ends in the middle of it. The editor
    // must live through that change, or the second half of the name would be lost.
    canvas.view.setInDoubt(true);
    canvas.view.scene().editName(canvas.id(u"Other"_s));
    QTest::keyClicks(&canvas.area, u"Late"_s);
    canvas.view.setInDoubt(false);
    QTest::keyClicks(&canvas.area, u" jobs"_s);
    canvas.key(Qt::Key_Return);
    EXPECT_FALSE(canvas.find(u"Late jobs"_s).isNull());
}

// The notice that the server is lost opens at any time.
TEST(Canvas, ADragIsGivenUpWhenADialogHasGotItsRelease)
{
    Canvas canvas(threeFolders());
    const QPoint other = canvas.place(u"Other"_s);
    QTest::mousePress(canvas.area.viewport(), Qt::LeftButton, {}, other);
    canvas.move(other + QPoint(50, 50), Qt::LeftButton);
    EXPECT_TRUE(canvas.view.isInHand());
    // A move without a button means that the release went to another window. The drag is given up
    // and leaves no step to undo.
    canvas.move(other + QPoint(90, 90));
    EXPECT_FALSE(canvas.view.isInHand());
    EXPECT_EQ(canvas.view.undoStack().count(), 0);
}

TEST(Canvas, ARefusedValueInterruptsNoTyping)
{
    Canvas canvas(threeFolders());
    const QString id = canvas.id(u"Other"_s);
    canvas.view.scene().editName(id);
    QTest::keyClicks(&canvas.area, u"Late"_s);
    // The view takes note of the refused field at once, but showing it must not rebuild the item
    // whose name is being edited.
    canvas.view.setRefusedFields(id, {u"Path"_s});
    EXPECT_EQ(canvas.view.validator().objectIds, QStringList(id));
    EXPECT_TRUE(canvas.view.scene().isNaming());
}

TEST(Canvas, AFlowIsDrawnWithTheKeyboardAlone)
{
    Canvas canvas(threeFolders());
    canvas.area.setFocus();
    for (int count = 0; count < 3; ++count) // from left to right: In, its connection, Out
        canvas.key(Qt::Key_Tab);
    ASSERT_EQ(canvas.view.selectedIds(), QStringList(canvas.id(u"Out"_s)));
    // Needed for Shift+F10 to open the context menu; it works for as long as this object lives.
    const GuiLib::MenuKey menuKey(qApp);
    QTest::keyClick(&canvas.area, Qt::Key_F10, Qt::ShiftModifier);
    ASSERT_TRUE(user::chooseEntry(u"Start connection"_s));
    // While a connection is being drawn, Tab goes to the next element that could be its end, and
    // Return connects to it.
    canvas.key(Qt::Key_Tab);
    canvas.key(Qt::Key_Return);
    EXPECT_TRUE(canvas.leads(u"Out"_s, u"Other"_s));
    const QSignalSpy properties(&canvas.area, &FlowDesignArea::propertiesWanted);
    // With no connection under way, Return asks for the properties of the selected element
    // instead.
    canvas.key(Qt::Key_Return);
    EXPECT_EQ(properties.count(), 1);
    canvas.key(Qt::Key_F2);
    QTest::keyClicks(&canvas.area, u"Late"_s);
    // The blank at the start stays because it lands in the middle of the name, and so does the
    // no-break space, but the line break at the end is dropped.
    QGuiApplication::clipboard()->setText(u" jobs\u00a0!\n"_s); // as from a mail
    QTest::keyClick(&canvas.area, Qt::Key_V, Qt::ControlModifier);
    canvas.key(Qt::Key_Return);
    EXPECT_FALSE(canvas.find(u"Late jobs\u00a0!"_s).isNull());

    canvas.click((canvas.place(u"Out"_s) + canvas.place(u"Other"_s)) / 2 + QPoint(-12, 0)); // the name, turned with its line
    EXPECT_TRUE(canvas.view.scene().isNaming());
    canvas.key(Qt::Key_Escape);
    canvas.key(Qt::Key_Delete);
    EXPECT_FALSE(canvas.leads(u"Out"_s, u"Other"_s));
    // After a deletion Tab starts again at the left: first In, then the connection that leaves it.
    canvas.key(Qt::Key_Tab); // In
    canvas.key(Qt::Key_Tab);
    canvas.key(Qt::Key_Delete);
    EXPECT_FALSE(canvas.leads(u"In"_s, u"Out"_s));

    canvas.key(Qt::Key_Tab);                 // In
    // A connection is no element that could be placed. With In selected, adding one starts a
    // connection there, which Tab and Return finish.
    canvas.area.addElement(u"Connection"_s); // as with Enter in the elements pane
    canvas.key(Qt::Key_Tab);
    canvas.key(Qt::Key_Return);
    EXPECT_TRUE(canvas.leads(u"In"_s, u"Out"_s));
}

TEST(Canvas, WhatIsInSightStaysWhereItIs)
{
    Canvas canvas(threeFolders());
    const QPoint in = canvas.place(u"In"_s);
    const QPoint other = canvas.place(u"Other"_s);
    // As place lies 16 inside the element, its corner ends at -14, -14, beyond the corner of the
    // view. The room gained there must not push the rest of the flow aside.
    canvas.drag(in, QPoint(2, 2)); // over the corner of the flow
    EXPECT_EQ(canvas.place(u"Other"_s), other);
    EXPECT_EQ(canvas.place(u"In"_s), QPoint(2, 2));
    // The undo happens at a smaller scale, so it must not scroll either. Scaling back and forth
    // rounds, hence the tolerance of 2.
    canvas.area.zoom(-3);
    canvas.undo();
    canvas.area.zoom(3);
    EXPECT_LE((canvas.place(u"Other"_s) - other).manhattanLength(), 2);

    FlowView second(canvas.server.flow(u"1"_s), {}, canvas.connection);
    // Showing the flow among tiles and then alone again must bring back the same part of it.
    canvas.shown.show({&second, &canvas.view});
    canvas.shown.show({&canvas.view});
    EXPECT_LE((canvas.place(u"Other"_s) - other).manhattanLength(), 2) << "also for who comes back";
}

TEST(Canvas, AConnectionIsInSightWhenItsMiddleIs)
{
    Canvas canvas(threeFolders());
    const QString connection = canvas.view.flow()->getOutgoingConnections(canvas.id(u"In"_s)).first().getId();
    // In lies at 80 and Out at 336, so in a width of 280 only the connection's middle, at 208, is
    // visible. That has to be enough for the undo not to scroll towards the connection it changes.
    canvas.area.resize(280, 400); // "Out" is beyond the edge
    canvas.view.select({connection});
    edits::changeFields(canvas.view, {connection}, {{u"Hold"_s, u"Yes"_s, {}}});
    const QPoint in = canvas.place(u"In"_s);
    canvas.undo();
    EXPECT_EQ(canvas.place(u"In"_s), in);
}

TEST(Canvas, AFlowBeginsAtItsUpperLeftCorner)
{
    Canvas canvas(threeFolders());
    // As when the program starts in a view that has no canvas.
    canvas.area.hide();
    canvas.area.resize(60, 60);
    // Taking the view away and showing it again in a tiny window makes it choose its position when
    // there is hardly any room. Growing afterwards must not leave it scrolled.
    canvas.shown.show({});
    canvas.shown.show({&canvas.view});
    canvas.area.resize(300, 200);
    canvas.area.show();
    EXPECT_EQ(canvas.area.mapToScene(QPoint()), QPointF());

    // As when a view with a canvas takes the place of one without.
    canvas.area.hide();
    canvas.area.resize(300, 40);
    canvas.area.show();
    canvas.area.resize(300, 200);
    // Lets work that was put off until after the resize take place before the position is checked.
    QApplication::processEvents();
    EXPECT_EQ(canvas.area.mapToScene(QPoint()), QPointF());

    // The first flow is scrolled to its end so that the next one would show it if it inherited the
    // position.
    canvas.area.verticalScrollBar()->setValue(canvas.area.verticalScrollBar()->maximum());
    EXPECT_NE(canvas.area.mapToScene(QPoint()), QPointF());
    const std::shared_ptr<ZECore::Flow> next = twoFolders(u"Next"_s);
    // An id of its own makes it another flow rather than a second view of the first.
    next->setId(u"2"_s);
    FlowView second(next->freeze(), {}, canvas.connection);
    canvas.shown.show({&second});
    EXPECT_EQ(canvas.area.mapToScene(QPoint()), QPointF());
}

TEST(Canvas, AFittedFlowIsWholeAtAnySizeOfTheWindow)
{
    Canvas canvas(threeFolders());
    canvas.area.scaleToFit(true);
    for (int height = 150; height < 400; height += 5) {
        // The height grows in steps of 5, from 150 to 395, so that it passes the sizes where a
        // scroll bar would come or go. At each of them the whole content has to lie within the
        // viewport.
        canvas.area.resize(300, height);
        QApplication::sendPostedEvents(); // never came back while scroll bars and scale chased each other
        const QRect flow = canvas.area.mapFromScene(canvas.view.scene().contentRect()).boundingRect();
        EXPECT_TRUE(canvas.area.viewport()->rect().contains(flow)) << height;
    }
    canvas.area.scaleToFit(false); // It is remembered for the flow's id.
}

TEST(Canvas, WhatIsNewAndWhatIsOpenedIsSeen)
{
    Canvas canvas(threeFolders());
    // The area is too small to hold six more elements side by side, so new ones have to be placed
    // or scrolled into sight.
    canvas.area.resize(430, 300);
    for (int i = 0; i < 6; ++i) {
        canvas.area.addElement(u"Compress"_s);
        // A new element is the selected one, which is how it is found here.
        const FlowObject added = canvas.view.flow()->getFlowObject(canvas.view.selectedIds().value(0));
        const QPoint corner(added.getFieldAsInt(u"Xpos"_s), added.getFieldAsInt(u"Ypos"_s));
        EXPECT_TRUE(canvas.area.viewport()->rect().contains(canvas.area.mapFromScene(corner + QPoint(32, 32)))) << i;
    }
    canvas.view.select({});
    // The view is scrolled to an element far from the others, and the undo then removes it.
    // Staying there would show an empty canvas, so In must come back into sight.
    edits::addElement(canvas.view, u"Compress"_s, {2000, 1500});
    canvas.view.reveal();
    canvas.undo();
    EXPECT_TRUE(canvas.area.viewport()->rect().contains(canvas.place(u"In"_s))) << "an empty canvas looks like a lost flow";

    // This flow has its only element far from the corner, so opening it at the corner would show
    // nothing.
    FlowBuilder drawnElsewhere(u"Large"_s);
    drawnElsewhere.add(u"Folder"_s, {1500, 900}, {{u"Name"_s, u"In"_s}});
    FlowView large(drawnElsewhere.flow()->freeze(), {}, canvas.connection);
    canvas.shown.show({&large});
    EXPECT_TRUE(canvas.area.viewport()->rect().contains(canvas.area.mapFromScene(1516, 916)));
}

TEST(Canvas, ScrollBarsTakeTheSameRoomAtAnyHeight)
{
    Canvas canvas(threeFolders());
    std::vector<std::unique_ptr<FlowView>> others;
    QList<FlowView *> tiles{&canvas.view};
    while (tiles.size() < 4) {
        // All tiles show the same flow, each through a view of its own.
        others.push_back(std::make_unique<FlowView>(canvas.view.flow(), QString(), canvas.connection));
        tiles << others.back().get();
    }
    for (const QList<FlowView *> &flows : {QList<FlowView *>{&canvas.view}, tiles}) {
        canvas.shown.show(flows);
        // The difference between the area and its viewport is the room that the scroll bars and
        // the frame take. It must be the same at each height, with one flow as well as with four
        // tiles, or the content would jump while the window is resized.
        const QSize bars = canvas.area.size() - canvas.area.viewport()->size();
        for (int height = 150; height <= 600; ++height) {
            canvas.area.resize(1000, height);
            QCoreApplication::processEvents();
            // ASSERT stops at the first height that differs instead of reporting hundreds of them.
            ASSERT_EQ(canvas.area.size() - canvas.area.viewport()->size(), bars) << height;
        }
    }
}

TEST(Canvas, ATileThatIsSelectedByKeyComesIntoSight)
{
    Canvas canvas(threeFolders());
    FlowView second(canvas.view.flow(), {}, canvas.connection);
    // There is no room for both tiles, so selecting the second must scroll down to it.
    canvas.area.resize(200, 200);
    canvas.shown.show({&canvas.view, &second});
    canvas.key(Qt::Key_Right);
    canvas.key(Qt::Key_Right);
    EXPECT_EQ(canvas.shown.inHand(), &second);
    EXPECT_GT(canvas.area.verticalScrollBar()->value(), 0);
}

TEST(Canvas, AFlowIsPrintedOnOnePageOrTheFailureIsTold)
{
    Canvas canvas(largeFlow(u"Large"_s, 200));
    const QTemporaryDir folder;
    QPrinter printer(QPrinter::HighResolution);
    printer.setOutputFileName(folder.filePath(u"flow.pdf"_s));
    EXPECT_TRUE(printFlow(canvas.view, printer));
    QFile page(folder.filePath(u"flow.pdf"_s));
    ASSERT_TRUE(page.open(QIODevice::ReadOnly));
    // The page tree of a PDF holds its number of pages under Count, so a large flow has to be
    // scaled down to one page.
    EXPECT_TRUE(page.readAll().contains("/Count 1\n"));
    // Here the file cannot even be created, because its folder does not exist.
    printer.setOutputFileName(folder.filePath(u"missing/flow.pdf"_s));
    EXPECT_FALSE(printFlow(canvas.view, printer));
    // This device can be opened, but writing to it fails for lack of space, so the failure shows
    // only while the pages are written.
    printer.setOutputFileName(u"/dev/full"_s);
    EXPECT_FALSE(printFlow(canvas.view, printer)) << "the disk is full";
}

TEST(FlowValidator, TellsRemarksAboutTheFlowFromThoseAboutItsObjects)
{
    // A result without an object id is about the flow and goes to messages. One with an id and a
    // field is stored under both, as 3_Path, and one without a field is found through its object.
    const FlowValidator refused =
        FlowValidator::fromXml(u"<Data><SubmitResult Success='false' Message='Same ID twice' ObjectId='' FieldName=''/>"
                               "<SubmitResult Success='false' Message='Folder is missing' ObjectId='3' FieldName='Path'/>"
                               "<Alert Success='false' Message='Application is missing' ObjectId='4' FieldName=''/></Data>"_s);
    EXPECT_FALSE(refused.accepted);
    EXPECT_EQ(refused.messages, QStringList(u"Same ID twice"_s));
    EXPECT_EQ(refused.fieldMessages.value(u"3_Path"_s), u"Folder is missing"_s);
    EXPECT_EQ(refused.messagesOf(u"4"_s).values(), QStringList(u"Application is missing"_s));
    // An alert alone does not refuse the flow and adds no message, even when it names no object.
    const FlowValidator settled =
        FlowValidator::fromXml(u"<Data><Alert Success='false' Message='Name already exists'/></Data>"_s);
    EXPECT_TRUE(settled.accepted && settled.messages.isEmpty());
}

TEST(Canvas, SelectionIsOfOneKind)
{
    Canvas canvas(threeFolders());
    // The drag starts on free ground and draws a frame around Out and Other. The connection to Out
    // is touched as well but is left out, because a selection holds either elements or
    // connections.
    canvas.drag({300, 60}, {500, 400});
    EXPECT_EQ(canvas.view.selectedIds().size(), 2) << "what the frame touches";
    canvas.click((canvas.place(u"In"_s) + canvas.place(u"Out"_s)) / 2 + QPoint(20, 0), Qt::ControlModifier);
    EXPECT_EQ(canvas.view.selectedIds().size(), 2) << "a connection cannot join";
    canvas.click(canvas.place(u"In"_s), Qt::ControlModifier);
    EXPECT_EQ(canvas.view.selectedIds().size(), 3);
    // Three presses in a row move the selection and merge into one step: In goes from 64 to 66,
    // and a single undo takes it back to 64.
    canvas.key(Qt::Key_Right);
    canvas.key(Qt::Key_Right);
    canvas.key(Qt::Key_Down);
    EXPECT_EQ(canvas.view.undoStack().count(), 1);
    EXPECT_EQ(canvas.find(u"In"_s).getFieldAsInt(u"Xpos"_s), 66);
    canvas.undo();
    EXPECT_EQ(canvas.find(u"In"_s).getFieldAsInt(u"Xpos"_s), 64);
}

TEST(Canvas, AClickWithCtrlDeselectsAlsoWithAnUnsteadyHand)
{
    Canvas canvas(threeFolders());
    canvas.view.select({canvas.id(u"In"_s), canvas.id(u"Out"_s)});
    const QPoint out = canvas.place(u"Out"_s);
    // A movement this short counts as a click, so Ctrl takes Out from the selection instead of
    // dragging it.
    canvas.drag(out, out + QPoint(2, 1), Qt::ControlModifier);
    EXPECT_EQ(canvas.view.selectedIds(), QStringList(canvas.id(u"In"_s)));
    // A real drag with Ctrl works as a frame: Out and Other join In, and nothing is moved.
    canvas.drag(out, canvas.place(u"Other"_s), Qt::ControlModifier);
    EXPECT_EQ(canvas.view.selectedIds().size(), 3) << "a drag adds what it passes over";
}

TEST(Canvas, ArrowKeysScrollWhatTheyCannotMove)
{
    Canvas canvas(largeFlow(u"Large"_s, 200));
    const QScrollBar *bar = canvas.area.horizontalScrollBar();
    canvas.view.select({canvas.view.flow()->getFlowObjects().first().getId()});
    // While the flow can be edited, the key moves the element and the view stays where it is.
    canvas.key(Qt::Key_Right);
    EXPECT_EQ(bar->value(), bar->minimum());
    // A running flow cannot be edited, so from here on the same key scrolls.
    canvas.view.setState(ZECore::FlowState::Running);
    canvas.key(Qt::Key_Right);
    EXPECT_GT(bar->value(), bar->minimum());
}

TEST(Canvas, ARunningFlowOffersNoHandleForConnections)
{
    Canvas canvas(threeFolders());
    // The cast relies on In being an element; connections have items too.
    const auto *in = static_cast<ElementItem *>(canvas.view.scene().flowItem(canvas.id(u"In"_s)));
    const QPointF handle = in->center() + QPointF(31, 0);
    // The handle appears only under the mouse, so the mouse must be there before the flow starts.
    // The handle then has to go without another move.
    canvas.move(canvas.place(u"In"_s));
    EXPECT_TRUE(in->hasHandleAt(handle));
    canvas.view.setState(ZECore::FlowState::Running);
    EXPECT_FALSE(in->hasHandleAt(handle));
}

TEST(Canvas, WhatCannotBeEditedStaysAsItIs)
{
    Canvas canvas(threeFolders());
    const QString before = canvas.view.flow()->toXmlString();
    // Tries to add, move, rename and delete. Each attempt has to come to nothing without leaving
    // an undo step, whatever the reason why the flow cannot be edited.
    const auto tryEverything = [&] {
        canvas.drop("tidewell.designer/flowelementid", "Compress", {600, 300});
        canvas.drag(canvas.place(u"Other"_s), {700, 400});
        canvas.click(canvas.place(u"Other"_s) + QPoint(0, 28));
        canvas.click(canvas.place(u"Other"_s) + QPoint(0, 28));
        EXPECT_FALSE(canvas.view.scene().isNaming());
        canvas.key(Qt::Key_Delete);
        EXPECT_EQ(canvas.view.undoStack().count(), 0);
    };
    canvas.view.setState(ZECore::FlowState::Running);
    tryEverything();
    canvas.view.setState(ZECore::FlowState::Ready);
    {
        // While this lease exists the flow is handed over and cannot be changed. The block ends it
        // before the next check.
        const auto lease = canvas.view.handOver();
        tryEverything();
    }
    // Compared before the flow is locked, so that only the attempts so far could have made a
    // difference.
    EXPECT_EQ(canvas.view.flow()->toXmlString(), before);
    canvas.view.lock(u"geheim \u4e2d"_s);
    tryEverything();
    EXPECT_EQ(canvas.view.shownState(), ShownState::Locked);
    // The password must not be readable in the flow's XML.
    EXPECT_FALSE(canvas.view.flow()->toXmlString().contains(u"geheim"_s));
    // The first word alone does not unlock the flow, so the character outside Latin-1 counts and
    // is not dropped.
    EXPECT_FALSE(canvas.view.unlock(u"geheim"_s));
    EXPECT_TRUE(canvas.view.unlock(u"geheim \u4e2d"_s) && canvas.view.isEditable());
}

TEST(Canvas, UndoKeepsWhatTheServerAndARunningFlowHaveChanged)
{
    Canvas canvas(threeFolders());
    canvas.drop("tidewell.designer/flowelementid", "Folder", {600, 300});
    const QString added = canvas.view.selectedIds().value(0);
    // The second step moves an element other than the new folder, so there are two steps to undo
    // later.
    canvas.click(canvas.place(u"Other"_s));
    canvas.key(Qt::Key_Right);
    canvas.server.submit(u"SubmitFlow"_s, canvas.view.flow()->toXmlString(), false); // folders are made
    // The server has given the new folder a path that the undo steps know nothing of, and the view
    // takes over the flow with it.
    canvas.view.replaceFlow(canvas.server.flow(canvas.view.flowId()));
    const QString folder = canvas.view.flow()->getFlowObject(added).getFolderPath();
    ASSERT_FALSE(folder.isEmpty());

    canvas.view.setState(ZECore::FlowState::Running);
    const QString connection = canvas.view.flow()->getOutgoingConnections(canvas.id(u"In"_s)).first().getId();
    // Holding a connection of a running flow is no edit on the canvas, so it must not become a
    // step and must outlast the undoing of older ones.
    canvas.view.holdRelease(connection);
    ASSERT_TRUE(waitFor([&] { return canvas.view.flow()->getFlowObject(connection).getFieldAsBool(u"Hold"_s); }));
    canvas.view.setState(ZECore::FlowState::Ready);

    canvas.undo();
    // The first undo takes back the move, the second the new folder.
    canvas.undo();
    EXPECT_TRUE(canvas.view.flow()->getFlowObject(added).isNull());
    EXPECT_TRUE(canvas.view.flow()->getFlowObject(connection).getFieldAsBool(u"Hold"_s));
    canvas.redo();
    // The folder returns with the path from the server, not with the empty one it had when it was
    // dropped.
    EXPECT_EQ(canvas.view.flow()->getFlowObject(added).getFolderPath(), folder);
    // The counter must not fall behind the id that came back, or a later element could get the
    // same one.
    EXPECT_GE(canvas.view.flow()->getHeader().getFieldAsInt(u"LastObjId"_s), added.toInt());
}

TEST(Canvas, CopiesAreElementsOfTheirOwn)
{
    Canvas canvas(threeFolders());
    canvas.view.select({canvas.id(u"In"_s), canvas.id(u"Out"_s)});
    FlowClipboard::copyElements(canvas.view);
    EXPECT_TRUE(QGuiApplication::clipboard()->text().isEmpty()) << "it would go into text fields";
    // The first round pastes what this program copied, the second the same bytes as a foreign
    // object. Both must give the same result.
    for (const bool isFromElsewhere : {false, true}) {
        if (isFromElsewhere)
            copyFromElsewhere();
        FlowClipboard::pasteElements(canvas.view, QPoint(400, 300));
        const FlowObject copy = canvas.find(u"In (Copy)"_s);
        ASSERT_FALSE(copy.isNull());
        // The element furthest to the left lands on the point asked for, and Out keeps its
        // distance from it.
        EXPECT_EQ(copy.getFieldAsInt(u"Xpos"_s), 400);
        EXPECT_TRUE(copy.getFolderPath().isEmpty()) << "the server makes it a folder";
        // The connection was not selected, yet it is copied because both its ends were.
        EXPECT_TRUE(canvas.leads(u"In (Copy)"_s, u"Out (Copy)"_s));
        EXPECT_EQ(canvas.view.selectedIds().size(), 2);
        canvas.undo();
        EXPECT_EQ(canvas.count(u"Folder"_s), 3);
    }
}

TEST(Canvas, CopiedFoldersStripNamesByTheirOwnConnections)
{
    Canvas canvas(threeFolders());
    const auto strips = [&](const QString &name) { return canvas.find(name).getFieldAsBool(u"StripUnikName"_s); };
    canvas.view.select({canvas.id(u"In"_s)});
    FlowClipboard::copyElements(canvas.view);
    FlowClipboard::pasteElements(canvas.view);
    // In itself leads to Out, but its copy has no way out, so the value has to follow the copy's
    // own connections.
    EXPECT_TRUE(strips(u"In (Copy)"_s)) << "nothing leaves it";

    ASSERT_TRUE(strips(u"Other"_s));
    FlowClipboard::copyValues(canvas.view, canvas.id(u"In"_s));
    // The id is taken beforehand because pasting values also replaces the name, after which Other
    // could not be found by it.
    const QString other = canvas.id(u"Other"_s);
    FlowClipboard::pasteValues(canvas.view, {other});
    EXPECT_TRUE(canvas.view.flow()->getFlowObject(other).getFieldAsBool(u"StripUnikName"_s));
}

TEST(Canvas, CopiedValuesAreThoseThatCount)
{
    Canvas canvas(threeFolders());
    const QString in = canvas.id(u"In"_s);
    edits::changeFields(canvas.view, {in}, {{u"LeaveOriginals"_s, u"Yes"_s, {}}, {u"AllowFromHour"_s, u"07:00"_s, {}}});
    // Jobs come to Out through its connection, so these two fields mean nothing there. Pasting
    // must leave them as they are in the target and take over only what counts, such as the name.
    FlowClipboard::copyValues(canvas.view, canvas.id(u"Out"_s)); // jobs come to it through a connection only
    FlowClipboard::pasteValues(canvas.view, {in});
    const FlowObject pasted = canvas.view.flow()->getFlowObject(in);
    EXPECT_EQ(pasted.getName(), u"Out"_s);
    EXPECT_TRUE(pasted.getFieldAsBool(u"LeaveOriginals"_s)) << "or the originals would go";
    EXPECT_EQ(pasted.getFieldAsString(u"AllowFromHour"_s), u"07:00"_s);
}

TEST(Canvas, ATrafficLightsMenuOffersWhatItCanCarry)
{
    FlowBuilder flow(u"Jobs"_s);
    const QString id =
        flow.connect(flow.add(u"MailSend"_s, {64, 96}), flow.add(u"Folder"_s, {320, 96}), {{u"Success"_s, u"No"_s}}).getId();
    Canvas canvas(flow.flow());
    // The menu is built anew for each use, so its entries match the connection as it is at that
    // moment. It is destroyed at the end of the statement, after the entry has been triggered.
    const auto openMenu = [&] {
        const QPointF place = canvas.view.scene().flowItem(id)->center();
        return std::unique_ptr<QMenu>(
            makeCanvasMenu({canvas.view.scene(), canvas.catalogue, canvas.connection, canvas.area, place}));
    };
    // Choosing the kind that the connection already has must not reset which results it carries.
    openMenu()->findChild<QAction *>(u"Data"_s)->trigger();
    EXPECT_EQ(canvas.view.flow()->getFlowObject(id).getFieldAsString(u"Success"_s), u"No"_s) << "it carried data before";
    // A connection for logs cannot be limited to errors, so the entry is disabled the next time
    // the menu opens.
    openMenu()->findChild<QAction *>(u"Log"_s)->trigger();
    EXPECT_FALSE(openMenu()->findChild<QAction *>(u"Error"_s)->isEnabled()) << "only for data";
}

TEST(Canvas, ConnectionsThatLeadNowhereAreLeftOut)
{
    const std::shared_ptr<ZECore::Flow> flow = threeFolders();
    // The last object is the connection. The loop adds two more like it, one leading to a
    // connection instead of an element, the other to an id that does not exist. Of six objects,
    // four may be left.
    const FlowObject connection = flow->getFlowObjects().last();
    for (const QString &end : {connection.getId(), u"99"_s})
        flow->createFlowObject(connection).getField(u"Destobject"_s).setValue(end);
    Canvas canvas(flow);
    EXPECT_EQ(canvas.view.flow()->getFlowObjects().size(), 4);
    EXPECT_TRUE(canvas.leads(u"In"_s, u"Out"_s));
}

TEST(Canvas, FilesGoIntoFoldersAndAreScanned)
{
    Canvas canvas(threeFolders());
    QTemporaryDir outside;
    QFile job(outside.filePath(u"job.pdf"_s));
    ASSERT_TRUE(job.open(QIODevice::WriteOnly) && job.write("%PDF") == 4);
    job.close();
    ASSERT_TRUE(QDir(outside.path()).mkdir(u"pages"_s));
    QMimeData data;
    // The folder's address ends with a slash, so its name is not simply what follows the last one.
    // It still has to arrive as pages.
    data.setUrls({QUrl::fromLocalFile(job.fileName()), QUrl::fromLocalFile(outside.filePath(u"pages/"_s))});
    edits::addElement(canvas.view, u"ProblemFilesFolder"_s, {500, 300});
    // The folder for problem jobs lies below the settings folder, which must therefore point into
    // the temporary one before the path is asked for.
    platform::openSettings(platform::SettingsScope::Machine, ZECore::EnvManager::serverId())
        ->setValue("SettingsFolder", outside.filePath(u"settings"_s));
    ASSERT_TRUE(QDir().mkpath(problemJobsFolder(canvas.find(u"Problem jobs"_s))));
    canvas.view.setState(ZECore::FlowState::Running);
    // On free ground a drop would add an element, which a running flow does not allow. Dropping
    // into an existing folder only delivers jobs and stays possible.
    EXPECT_FALSE(canvas.drop(data, {700, 500})) << "not on free ground";
    EXPECT_FALSE(canvas.drop(data, canvas.place(u"Problem jobs"_s))) << "nobody could retry them";
    EXPECT_TRUE(canvas.drop(data, canvas.place(u"In"_s)));
    // The server is asked in the background to look into the folder, hence the waiting.
    EXPECT_TRUE(waitFor([&] { return canvas.server.wasAsked(u"ScanNow 1 "_s + canvas.id(u"In"_s)); }));
    for (const QString &name : {u"job.pdf"_s, u"pages"_s})
        EXPECT_TRUE(QFileInfo::exists(canvas.find(u"In"_s).getFolderPath() + u'/' + name));

    // Once the flow is stopped, a folder dropped on free ground becomes a new element that uses
    // that very folder.
    canvas.view.setState(ZECore::FlowState::Ready);
    data.setUrls({QUrl::fromLocalFile(outside.path())});
    EXPECT_TRUE(canvas.drop(data, {700, 500}));
    EXPECT_EQ(canvas.view.flow()->getFlowObjects(ZECore::ElementType::Folder).last().getFolderPath(),
              QFileInfo(outside.path()).canonicalFilePath());
}

// The window has no time to wait for it, and it takes longer than anybody waits for one answer.
TEST(Canvas, APictureOnASlowShareShowsWhenItHasCome)
{
    // Gives this process mounts of its own and keeps them from spreading to the rest of the
    // system. Skips the test where that is not allowed.
    if (!QFile(u"/dev/fuse"_s).open(QIODevice::ReadOnly) || ::unshare(CLONE_NEWNS) != 0 ||
        ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0)
        GTEST_SKIP() << "only root can mount something, and only with FUSE";
    // Threads of earlier tests would not see the share.
    GuiLib::completeBackgroundWork();
    const QTemporaryDir disk;
    const QTemporaryDir share;
    // A bitmap is not compressed: 1000 by 500 pixels take at least 1.5 million bytes. At the read
    // rate set below that lasts longer than the one second granted in the background.
    QImage picture(1000, 500, QImage::Format_RGB32);
    picture.fill(Qt::red);
    ASSERT_TRUE(picture.save(disk.filePath(u"plan.bmp"_s)));
    ASSERT_EQ(QProcess::execute(u"bindfs"_s, {u"--read-rate=1M"_s, disk.path(), share.path()}), 0);
    Canvas canvas(threeFolders());
    ZECore::FileHandler::setPatience(0ms);
    // The patience is set here and once more from the background, and both calls are done before
    // the picture is asked for.
    GuiLib::inBackground(ZECore::FileHandler::setPatience, 1s).waitForFinished();
    edits::changeHeader(canvas.view, u"HeaderImagePath"_s, share.filePath(u"plan.bmp"_s));
    // The content grows to the size of the picture when it has been read, which is how its arrival
    // is seen.
    EXPECT_TRUE(waitFor([&] { return canvas.view.scene().contentRect().contains(picture.rect()); }));
    // Sets a longer patience again and lets background work finish before the share is taken away.
    ZECore::FileHandler::setPatience(10s);
    GuiLib::completeBackgroundWork();
    ::umount2(QFile::encodeName(share.path()), MNT_DETACH);
}

TEST(Canvas, AnApplicationGetsAFolderOfItsOwnBeforeIt)
{
    FlowBuilder flow(u"Jobs"_s);
    const QString from = flow.add(u"Compress"_s, {64, 96}).getId();
    const QString application = flow.add(u"Application"_s, {320, 96}).getId();
    Canvas canvas(flow.flow());
    // The id returned is that of the last connection, the one that enters the application. Its
    // source is the folder that was put in between.
    const QString last = edits::connectElements(canvas.view, from, application);
    const FlowObject between = canvas.view.flow()->getFlowObject(canvas.view.flow()->getFlowObject(last).sourceId());
    EXPECT_EQ(between.getType(), u"Folder"_s);
    EXPECT_TRUE(canvas.leads(u"Compress"_s, between.getName()));
    // The folder belongs to the application alone, so it takes no second way out.
    EXPECT_FALSE(ConnectionRules::acceptsOutgoingConnection(*canvas.view.flow(), between.getId()));
}

TEST(Canvas, WaysOutOfACheckpointAreHeldOneByOneAndThoseThatShareAJobTogether)
{
    // The flag tells whether holding the first way out holds the second as well. It does for
    // FTPReceive, but not for the folder and the checkpoint.
    const std::pair<QString, bool> cases[] = {{u"Folder"_s, false}, {u"Checkpoint"_s, false}, {u"FTPReceive"_s, true}};
    for (const auto &[type, areHeldTogether] : cases) {
        FlowBuilder flow(u"Jobs"_s);
        const FlowObject from = flow.add(type, {64, 96});
        const QString first = flow.connect(from, flow.add(u"Folder"_s, {320, 96})).getId();
        const QString second = flow.connect(from, flow.add(u"Folder"_s, {320, 256})).getId();
        Canvas canvas(flow.flow());
        canvas.view.holdRelease(first);
        EXPECT_TRUE(canvas.view.flow()->getFlowObject(first).getFieldAsBool(u"Hold"_s));
        EXPECT_EQ(canvas.view.flow()->getFlowObject(second).getFieldAsBool(u"Hold"_s), areHeldTogether) << type.toStdString();
    }
}

// Its jobs would wait unseen in the folder that it had before, and no property could bring that back.
TEST(Canvas, ACheckpointKeepsTheFolderInWhichItsJobsWait)
{
    FlowBuilder flow(u"Jobs"_s);
    flow.add(u"Checkpoint"_s, {64, 96}, {{u"Name"_s, u"Proof"_s}});
    Canvas canvas(flow.flow());
    const QTemporaryDir outside;
    QMimeData data;
    data.setUrls({QUrl::fromLocalFile(outside.path())});
    // Dropping a folder on an ordinary folder element is possible, but here it must be refused and
    // leave the path as it was.
    EXPECT_FALSE(canvas.drop(data, canvas.place(u"Proof"_s)));
    EXPECT_EQ(canvas.find(u"Proof"_s).getFieldAsString(u"Path"_s), automanaged);
}

TEST(Canvas, ARecreatedFolderIsSeenAtOnce)
{
    Canvas canvas(threeFolders());
    const QTemporaryDir outside;
    const QString in = canvas.id(u"In"_s);
    const QString path = outside.filePath(u"hot"_s);
    // The path names a folder that does not exist yet, which makes the element incomplete.
    edits::changeFields(canvas.view, {in}, {{u"Path"_s, path, u"choosefolder"_s}});
    canvas.view.select({in});
    EXPECT_TRUE(canvas.view.scene().flowItem(in)->isIncomplete());
    QString announced;
    // Remembers the path from the last announcement; the element was selected before, so it is
    // among the folders announced.
    QObject::connect(&canvas.view, &FlowView::selectedBackingFoldersChanged,
                     [&](const QString &, const QList<BackingFolderInfo> &folders) { announced = folders.first().folderPath; });
    // There is no waiting afterwards: the folder, the mark on the element and the signal must all
    // be settled when the call returns.
    canvas.view.scene().commands().recreateFolder(in);
    EXPECT_FALSE(canvas.view.scene().flowItem(in)->isIncomplete());
    EXPECT_EQ(announced, path);
}

TEST(Canvas, CountsJobsWhileItIsInSight)
{
    const auto flow = threeFolders();
    // From when it led to an application. The property is hidden now.
    for (const FlowObject &folder : flow->getFlowObjects(ZECore::ElementType::Folder))
        folder.getField(u"SkipTheseFolders"_s).setValue(u"two"_s);
    Canvas canvas(flow);
    canvas.view.setState(ZECore::FlowState::Running);
    const auto *in = static_cast<ElementItem *>(canvas.view.scene().flowItem(canvas.id(u"In"_s)));
    // Puts an empty file into the folder of In, as a job that arrives, and tells whether that
    // worked.
    const auto arrive = [&](const QString &name) {
        return QFile(canvas.find(u"In"_s).getFolderPath() + u'/' + name).open(QIODevice::WriteOnly);
    };
    const auto picture = [&canvas] { return thumbnailOf(canvas.view, {400, 200}, 1).toImage(); };
    // Taken before anything arrives, to show later that a thumbnail carries no number.
    const QImage empty = picture();
    ASSERT_TRUE(arrive(u"Thumbs.db"_s)); // The server doesn't take it either.
    ASSERT_TRUE(arrive(u"one.pdf"_s));
    // Two files are there, but only one is a job.
    EXPECT_TRUE(waitFor([&] { return in->jobs() == 1; }));
    EXPECT_EQ(picture(), empty) << "Nobody counts for a tile, which would go on showing this number";
    canvas.area.hide();
    // The state is announced while the canvas is hidden. Counting has to resume when it is shown
    // again, whatever that signal did meanwhile.
    emit canvas.view.stateChanged();
    ASSERT_TRUE(QDir(canvas.find(u"In"_s).getFolderPath()).mkdir(u"two"_s));
    canvas.area.show();
    // One file and one folder make two. The folder has the name that the hidden property lists,
    // and it is counted all the same.
    EXPECT_TRUE(waitFor([&] { return in->jobs() == 2; }));

    const QTemporaryDir folder;
    FlowBuilder another(u"Next"_s);
    const QString id = another.add(u"Folder"_s, {64, 96}, {{u"Path"_s, folder.path()}}).getId();
    FlowView next(another.flow()->freeze(), {}, canvas.connection);
    next.setState(ZECore::FlowState::Running);
    // The new flow takes the place of the first, which must stop counting: the job that now
    // arrives in its folder may not change its number.
    canvas.shown.show({&next});
    ASSERT_TRUE(arrive(u"three.pdf"_s));
    // The second round shows that the count keeps following the folder and was not made just once
    // when the flow appeared.
    for (const int round : {1, 2}) {
        ASSERT_TRUE(QFile(folder.filePath(QString::number(round))).open(QIODevice::WriteOnly));
        EXPECT_TRUE(waitFor([&] { return static_cast<ElementItem *>(next.scene().flowItem(id))->jobs() == round; }));
    }
    EXPECT_EQ(in->jobs(), 2) << "Nobody sees that flow any more";
}

TEST(Canvas, AConnectionsMenuOffersTheMasksOfItsFiles)
{
    Canvas canvas(threeFolders());
    const QString connection = canvas.view.flow()->getOutgoingConnections(canvas.id(u"In"_s)).first().getId();
    // The names of the editors on offer are stored with the field, as its Editor property.
    const QString editors = canvas.view.flow()->getFlowObject(connection).getField(u"IncludeMask"_s).getProperty(u"Editor"_s);
    ASSERT_TRUE(editors.contains("allotherfiles"_L1)) << editors;
    // This editor needs no dialog: choosing it writes the value at once, as a step that can be
    // undone.
    canvas.view.scene().commands().editField(connection, u"IncludeMask"_s, u"allotherfiles"_s);
    EXPECT_EQ(canvas.view.flow()->getFlowObject(connection).getFieldAsString(u"IncludeMask"_s), "All Other Files");
    canvas.undo();
    EXPECT_NE(canvas.view.flow()->getFlowObject(connection).getFieldAsString(u"IncludeMask"_s), "All Other Files");
}
