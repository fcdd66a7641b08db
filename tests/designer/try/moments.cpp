/*
 * Brings a running workspace window into states that pass quickly and has an album photograph each
 * one. takeMoments() is the way in: it sets the test mode, then lets the helpers open menus,
 * lists, dialogs and a drag one after the other, and at the end stops the server for a while. The
 * helpers find widgets by type or object name and aim at fixed pixels, so they depend on the
 * layout. The first flow must have Folder, FTPSend and Uncompress elements. Each state has to be
 * closed or undone before the next photograph.
 */
#include "designer/try/moments.h"

#include "designer/canvas/flow_design_area.h"
#include "designer/elements/drag_formats.h"
#include "designer/elements/elements_pane.h"
#include "designer/flows/flow_pane.h"
#include "designer/monitoring/dashboard_pane.h"
#include "designer/monitoring/message_pane.h"
#include "designer/stand_in/stand_in.h"
#include "designer/try/album.h"
#include "designer/widgets/dialogs.h"

#include <QComboBox>
#include <QDragEnterEvent>
#include <QHeaderView>
#include <QMenu>
#include <QMenuBar>
#include <QMimeData>
#include <QTableView>
#include <QTest>
#include <QToolButton>
#include <QTreeWidget>

using namespace Pictora;
using namespace Qt::StringLiterals;

namespace {

// Gives a point 16 units right of and below the element's stored position, in the viewport's
// coordinates. An element at 64, 64 is met at scene point 80, 80. The flow must have an element of
// the type, because first() needs a list that is not empty.
QPoint placeOfType(const FlowDesignArea &area, const FlowView &view, const QString &type)
{
    const ZECore::FlowObject object = view.flow()->getFlowObjects(type).first();
    return area.mapFromScene(object.getFieldAsInt(u"Xpos"_s) + 16, object.getFieldAsInt(u"Ypos"_s) + 16);
}

void takeMenus(Album &album, WorkspaceWindow &window, const FlowView &flow)
{
    // The title gives the picture its name without the mnemonic sign: "&Edit" becomes menu-edit.
    for (QAction *entry : window.findChild<QMenuBar *>()->actions()) {
        entry->menu()->popup(window.mapToGlobal(QPoint()));
        album.takeOpenMenu(u"menu-"_s + entry->text().remove(u'&').toLower());
    }
    FlowDesignArea &canvas = window.canvas();
    album.takeMenu(*canvas.viewport(), placeOfType(canvas, flow, u"Folder"_s), u"menu-folder"_s);
    album.takeMenu(*canvas.viewport(), placeOfType(canvas, flow, u"FTPSend"_s), u"menu-ftp"_s);
    // From here on the places are fixed pixels inside each viewport. Other row heights or another
    // layout can make them hit something else.
    album.takeMenu(*canvas.viewport(), {600, 330}, u"menu-canvas"_s);
    album.takeMenu(*window.flowPane().findChild<QTreeWidget *>()->viewport(), {60, 10}, u"menu-flows-pane"_s);
    album.takeMenu(*window.elementsPane().findChild<QTreeView *>()->viewport(), {60, 40}, u"menu-elements-pane"_s);
    album.takeMenu(*window.findChild<QTreeView *>(u"files"_s)->viewport(), {80, 40}, u"menu-files"_s);
    album.takeMenu(*window.findChild<QTreeView *>(u"files"_s)->header()->viewport(), {80, 10}, u"menu-files-header"_s);
    const GuiLib::MessagePane &messages = *window.messagePanes().first();
    album.takeMenu(*messages.findChild<QTableView *>()->viewport(), {400, 40}, u"menu-message"_s);
    album.takeMenu(*messages.findChild<QComboBox *>(u"filter1"_s), {20, 10}, u"menu-filter"_s);
    album.takeMenu(*window.dashboard().viewport(), {80, 36}, u"menu-problem"_s);
}

// One property being edited, and other ways to do it.
void takeProperty(Album &album, WorkspaceWindow &window, FlowView &flow)
{
    flow.select({flow.flow()->getFlowObjects(ZECore::ElementType::Folder).first().getId()});
    // Lets the event loop run, so that the properties can follow the selection before the click.
    QTest::qWait(50);
    auto *properties = window.findChild<QTreeWidget *>(u"properties"_s);
    QTest::mouseClick(properties->viewport(), Qt::LeftButton, {}, {200, 36});
    album.take(*properties->parentWidget(), u"properties"_s);
    if (auto *ways = properties->findChild<QToolButton *>(u"editors"_s))
        ways->click();
    album.takeOpenMenu(u"menu-property"_s);
}

void takeLists(Album &album, WorkspaceWindow &window)
{
    const GuiLib::MessagePane &messages = *window.messagePanes().first();
    messages.findChild<QComboBox *>(u"filter7"_s)->showPopup();
    album.takeOpenMenu(u"list-filter"_s);
    // Looks for a visible button that sits inside a line edit. The return ends the loop after the
    // first one, so one search menu is taken at most.
    for (QToolButton *options : window.flowPane().findChildren<QToolButton *>())
        if (options->parent()->inherits("QLineEdit") && options->isVisible()) {
            options->click();
            return album.takeOpenMenu(u"menu-search"_s);
        }
}

// Sends the drag events by hand instead of starting a QDrag, which would keep control in its own
// event loop until the drop. Here control comes back while the canvas still shows the drag.
void takeDrag(Album &album, FlowDesignArea &canvas, const char *type, QPoint place, const QString &name)
{
    QMimeData data;
    data.setData(formats::elementType, type);
    QDragEnterEvent enter(place, Qt::CopyAction, &data, Qt::LeftButton, {});
    QApplication::sendEvent(canvas.viewport(), &enter);
    QDragMoveEvent over(place, Qt::CopyAction, &data, Qt::LeftButton, {});
    QApplication::sendEvent(canvas.viewport(), &over);
    album.take(canvas, name);
    // Leaves without a drop, so the flow stays as it was.
    QDragLeaveEvent leave;
    QApplication::sendEvent(canvas.viewport(), &leave);
}

void takeMessages(Album &album)
{
    GuiLib::tell(u"Flow removal failed"_s, u"Failed to remove some of the selected flows."_s, {u"Proofing"_s, u"Archive"_s});
    album.takeDialogs(u"message-warning"_s);
    GuiLib::ask({.title = u"Keep processing?"_s,
                 .text = u"Do you want to keep processing jobs after the designer has closed?"_s,
                 .buttons = {u"Keep processing"_s, u"Stop processing"_s, u"Cancel"_s},
                 .dontAskKey = u"Photos/DontAsk"_s});
    album.takeDialogs(u"message-question"_s);
    GuiLib::askPassword(u"Enter lock password"_s, u"The flow 'Proofing' is locked with a password."_s);
    album.takeDialogs(u"message-password"_s);
    GuiLib::choose(GuiLib::Choose::SaveFile, u"Export flows"_s, u"Flows (*.sflow)"_s, u"Photos/Choose"_s, u"Proofing.sflow"_s);
    album.takeDialogs(u"message-choose"_s);
}

void search(QWidget &pane, const QString &text)
{
    pane.findChild<QLineEdit *>()->setText(text);
    // Gives the pane time to follow the new text. An empty text ends the search.
    QTest::qWait(400);
}

} // namespace

void takeMoments(Album &album, WorkspaceCore &core, StandIn &server)
{
    WorkspaceWindow &window = core.window();
    FlowView &flow = *core.workspace().flows.flows().first();
    window.setViewMode(int(ViewMode::Test));
    window.resetView();
    QTest::qWait(300);
    takeMenus(album, window, flow);
    takeProperty(album, window, flow);
    takeLists(album, window);
    album.takeToolTip(*window.canvas().viewport(), placeOfType(window.canvas(), flow, u"FTPSend"_s), u"tip-element"_s);
    album.takeToolTip(*window.elementsPane().findChild<QTreeView *>()->viewport(), {60, 100}, u"tip-type"_s);
    // The element goes halfway between these two, where a straight connection would pass: 100, 60
    // and 300, 60 give 200, 60.
    const QPoint before = placeOfType(window.canvas(), flow, u"Folder"_s);
    const QPoint after = placeOfType(window.canvas(), flow, u"Uncompress"_s);
    takeDrag(album, window.canvas(), "Folder", (before + after) / 2, u"drag-into-connection"_s);
    takeMessages(album);

    search(window.flowPane(), u"elephant"_s);
    search(window.elementsPane(), u"elephant"_s);
    album.take(window, u"window-nothing-found"_s);
    search(window.flowPane(), {});
    search(window.elementsPane(), {});
    {
        // The hold lasts until the end of this block, so the photograph must be taken inside it.
        const auto hold = core.workspace().dialog.hold(u"deleting flow 2 of 7"_s);
        QTest::qWait(1800);
        album.take(core.workspace().dialog, u"message-wait"_s);
    }
    server.stopListening();
    // The program needs this time to notice that the server no longer answers.
    QTest::qWait(14000);
    album.take(window, u"window-server-lost"_s);
    album.takeDialogs(u"message-server-lost"_s);
    // Callers go on using the same server afterwards, so it must listen again before the return.
    server.listenAgain();
}
