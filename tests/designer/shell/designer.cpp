/*
 * Drives the designer from a test by sending mouse, key and drop events to its real widgets and by
 * triggering its actions. Results come later than the events that ask for them, so many steps poll
 * with waitFor until the state they need is there. choose and dropElement settle first, while
 * selectFlow, rename and connect click at once and rely on the caller for a settled designer. A
 * failed ASSERT leaves only the method it stands in, so the test itself goes on.
 */
#include "designer/shell/designer.h"

#include "designer/canvas/flow_design_area.h"
#include "designer/canvas/flow_scene.h"
#include "designer/elements/drag_formats.h"
#include "designer/flows/flow_pane.h"
#include "designer/wizard/flow_wizard.h"
#include "support/wait.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QDropEvent>
#include <QLineEdit>
#include <QMessageBox>
#include <QMimeData>
#include <QPushButton>
#include <QTest>
#include <QTreeWidget>

using namespace Qt::StringLiterals;
using namespace Pictora;

Designer::Designer() : m_core(std::make_unique<WorkspaceCore>())
{
    // The state is cleared before the resize, so that the size applies to an ordinary window and
    // not to a maximized one.
    window().setWindowState({});
    window().resize(1280, 800);
}

Designer::~Designer() = default;

bool Designer::start()
{
    const QFuture<bool> started = m_core->startUp();
    // The result is read only once the future has finished, since result() would block this thread
    // until then.
    if (!waitFor([&] { return started.isFinished(); }) || !started.result())
        return false;
    settle();
    return waitFor([&] { return QApplication::activeWindow() && isEnabled(u"createFlowAction"_s); });
}

FlowView *Designer::flow(const QString &name)
{
    // An unknown name gives null, which callers use in their wait conditions. Of several flows
    // with one name, the first is taken.
    if (name.isEmpty())
        return m_core->workspace().shown.current();
    for (FlowView *view : m_core->workspace().flows.flows())
        if (view->flowName() == name)
            return view;
    return nullptr;
}

bool Designer::isEnabled(const QString &action)
{
    QCoreApplication::processEvents(); // commands are brought up to date at the end of a turn
    return m_core->actions().action(action)->isEnabled();
}

// On a slow machine the wait dialog has shown, and no window manager is there to hand the focus back.
void Designer::handFocusBack()
{
    QCoreApplication::processEvents();
    // A hidden active window counts as none. A modal dialog goes before the main window, because
    // it keeps input from the others.
    if (const QWidget *active = QApplication::activeWindow(); !active || !active->isVisible()) {
        QWidget *front = QApplication::activeModalWidget();
        (front ? front : &window())->activateWindow();
        QCoreApplication::processEvents();
    }
}

// Clicks and keys rest while the server does something for us.
void Designer::settle()
{
    // The wait dialog stays for a moment, in case that more follows.
    const ServerOperationDialog &dialog = m_core->workspace().dialog;
    // Either state alone keeps us waiting. When time runs out, the assertion leaves before the
    // focus is handed back.
    ASSERT_TRUE(waitFor([&] { return !dialog.isHeld() && !dialog.isVisible(); }));
    handFocusBack();
}

void Designer::choose(const QString &action)
{
    settle();
    ASSERT_TRUE(waitFor([&] { return isEnabled(action); })) << action;
    m_core->actions().action(action)->trigger();
}

void Designer::type(const QString &text)
{
    QWidget *field = nullptr;
    // The assignment inside the condition is meant: it keeps the field and also tells whether
    // there is one. A focused widget of another kind gives null, and the wait goes on.
    ASSERT_TRUE(waitFor([&] {
        handFocusBack();
        return (field = qobject_cast<QLineEdit *>(QApplication::focusWidget()));
    }));
    // With everything selected, the typed text replaces the old one. An empty text types nothing,
    // so the old one would stay.
    QTest::keySequence(field, QKeySequence::SelectAll);
    QTest::keyClicks(field, text);
    QTest::keyClick(field, Qt::Key_Return);
    QCoreApplication::processEvents(); // views take what was typed a turn later
}

void Designer::createFlow(const QString &name)
{
    ASSERT_TRUE(waitFor([&] { return window().findChild<FlowWizard *>(); }));
    auto *wizard = window().findChild<FlowWizard *>();
    // Buttons are found by their exact caption. One that is missing clicks nothing, and this shows
    // only when the wait for the flow fails at the end.
    const auto press = [&](const QString &text) {
        for (auto *button : wizard->findChildren<QPushButton *>())
            if (button->text() == text)
                QTest::mouseClick(button, Qt::LeftButton);
    };
    press(u"Next >"_s);
    QTest::keyClicks(wizard->findChild<QLineEdit *>(u"flowName"_s), name);
    press(u"Next >"_s);
    press(u"Finish"_s);
    ASSERT_TRUE(waitFor([&] { return flow(name) && flow(name)->isEditable(); }));
}

void Designer::selectFlow(const QString &name)
{
    auto *tree = window().flowPane().findChild<QTreeWidget *>();
    // The search also finds flows nested below other items. The click needs the row to be
    // unfolded, as an item in a collapsed parent has no rectangle.
    const QList<QTreeWidgetItem *> found = tree->findItems(name, Qt::MatchExactly | Qt::MatchRecursive);
    ASSERT_FALSE(found.isEmpty()) << name;
    QTest::mouseClick(tree->viewport(), Qt::LeftButton, {}, tree->visualItemRect(found.first()).center());
}

void Designer::dropElement(const QString &type, QPoint place)
{
    settle();
    // Drag events are handled at the viewport of a graphics view. The three events are sent in the
    // order of a real drag, and they only point to the data, which must outlive them.
    QWidget *ground = window().canvas().viewport();
    QMimeData data;
    data.setData(formats::elementType, type.toUtf8());
    QDragEnterEvent enter(place, Qt::CopyAction, &data, Qt::LeftButton, {});
    QApplication::sendEvent(ground, &enter);
    QDragMoveEvent over(place, Qt::CopyAction, &data, Qt::LeftButton, {});
    QApplication::sendEvent(ground, &over);
    // Qt drops only where the last move was accepted, so a refused place ends here.
    ASSERT_TRUE(over.isAccepted());
    QDropEvent drop(place, Qt::CopyAction, &data, Qt::LeftButton, {});
    QApplication::sendEvent(ground, &drop);
}

QPoint Designer::place(const QString &element)
{
    // The positions are scene coordinates, and 16 more leads from the corner into the picture: an
    // element at 100, 60 gives the scene point 116, 76, which is then mapped to viewport pixels.
    for (const ZECore::FlowObject &object : flow()->flow()->getFlowObjects())
        if (object.getName() == element)
            return window().canvas().mapFromScene(object.getFieldAsInt(u"Xpos"_s) + 16, object.getFieldAsInt(u"Ypos"_s) + 16);
    // This does not stop the caller, which goes on with the point 0, 0.
    ADD_FAILURE() << "no element " << element;
    return {};
}

void Designer::rename(const QString &element, const QString &name)
{
    QWidget *ground = window().canvas().viewport();
    const QPoint picture = place(element);
    QTest::mouseClick(ground, Qt::LeftButton, {}, picture);
    // This click lands 28 pixels below the first, at 116, 104 for a picture at 116, 76. The delay
    // outlasts the double-click interval, as a double click would begin a connection instead.
    QTest::mouseClick(ground, Qt::LeftButton, {}, picture + QPoint(0, 28), QApplication::doubleClickInterval() + 10);
    const auto isNaming = [&] { return flow()->scene().isNaming(); };
    ASSERT_TRUE(waitFor(isNaming));
    QTest::keySequence(&window().canvas(), QKeySequence::SelectAll);
    QTest::keyClicks(&window().canvas(), name);
    QTest::keyClick(&window().canvas(), Qt::Key_Return);
}

void Designer::connect(const QString &from, const QString &to)
{
    QWidget *ground = window().canvas().viewport();
    // The double click begins the connection at one element, and the single click ends it at the
    // other.
    QTest::mouseDClick(ground, Qt::LeftButton, {}, place(from));
    QTest::mouseClick(ground, Qt::LeftButton, {}, place(to));
}

QMessageBox *Designer::message(const QString &title)
{
    QMessageBox *found = nullptr;
    (void)waitFor([&] {
        // Running out of time is a valid answer here, so the wait's result is dropped and null
        // returned. The title must match exactly.
        for (QWidget *widget : QApplication::topLevelWidgets())
            if (auto *box = qobject_cast<QMessageBox *>(widget); box && box->isVisible() && box->windowTitle() == title)
                found = box;
        return found;
    });
    return found;
}

void Designer::answer(const QString &title, const QString &button)
{
    QMessageBox *box = message(title);
    ASSERT_TRUE(box) << title;
    // Captions may hold an ampersand for the shortcut key, so that "&Yes" is found as "Yes". The
    // return after the click matters, since going on would reach FAIL.
    for (QAbstractButton *choice : box->buttons())
        if (choice->text().remove(u'&') == button)
            return QTest::mouseClick(choice, Qt::LeftButton);
    FAIL() << "no button " << button;
}
