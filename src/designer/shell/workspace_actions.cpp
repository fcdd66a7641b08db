/*
 * Turns the rows of the action table into the main window's menus, shortcuts, tool bar and pane
 * actions, and keeps their state and texts current. The constructor makes the actions first,
 * because the tool bar and the panes look them up by name. After that, signals from the flows,
 * panes, server watch, clipboard and keyboard focus end in updateActions(), which gathers them
 * into one later update(). That takes a single Situation and derives enabled states, tool tips,
 * undo texts, the server display and the tool groups from it. A triggered command takes a fresh
 * Situation before it runs.
 */
#include "designer/shell/workspace_actions.h"

#include "designer/canvas/flow_clipboard.h"
#include "designer/canvas/flow_design_area.h"
#include "designer/canvas/flow_scene.h"
#include "designer/canvas/flow_tiles.h"
#include "designer/elements/new_objects.h"
#include "designer/flows/flow_pane.h"
#include "designer/monitoring/dashboard_pane.h"
#include "designer/monitoring/message_pane.h"
#include "designer/shell/action_table.h"
#include "designer/shell/help_menu.h"
#include "designer/users/users_pane.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/icons.h"
#include "env/env_manager.h"

#include <QApplication>
#include <QClipboard>
#include <QLineEdit>
#include <QMenuBar>
#include <QMimeData>
#include <QScrollBar>
#include <QTimer>
#include <QToolBar>
#include <QToolButton>

using namespace Qt::StringLiterals;

namespace Pictora {

namespace {

// This value goes into the settings like any other limit; only the menu shows it as a word.
constexpr int noTileLimit = -1;
const QList<int> rowLengths{1, 2, 3, 4, 5, 6, 7, 8, 9};
const QList<int> tileLimits{4, 8, 16, 24, 32, 48, 64, noTileLimit};

// Only the ending of the name decides, so a plain command must not have a name that ends like
// this.
bool isSubmenu(const ActionRow &row)
{
    return QLatin1StringView(row.name).endsWith("Menu"_L1);
}

// An empty text falls back on the action's own tool tip, which Qt takes from the action's text if
// none is set. "Save" with the shortcut Ctrl+S becomes "Save (Ctrl+S)", and without a shortcut it
// stays "Save".
QString toolTip(const QAction &action, const QString &text)
{
    const QString words = text.isEmpty() ? action.toolTip() : text;
    const QString keys = action.shortcut().toString(QKeySequence::NativeText);
    return keys.isEmpty() ? words : u"%1 (%2)"_s.arg(words, keys);
}

QString serverStateText(const Situation &now)
{
    if (!now.connected)
        return WorkspaceActions::tr("No connection");
    if (now.anyRunning) // Another designer may have started one since we have stopped all.
        return WorkspaceActions::tr("Processing");
    return now.processing ? WorkspaceActions::tr("Ready") : WorkspaceActions::tr("Processing is stopped");
}

// Commits text that is still being typed, so that the command works on it. A line does that when it loses the keyboard, and gets
// it back.
void finishTyping()
{
    // Losing the keyboard can delete an editor inside a list, hence the guarded pointers. The
    // parent is fetched beforehand, since the line may not be there to be asked afterwards.
    if (const QPointer<QLineEdit> line = qobject_cast<QLineEdit *>(QApplication::focusWidget())) {
        const QPointer<QWidget> around = line->parentWidget();
        line->clearFocus();
        // In a list it has gone now.
        if (QWidget *next = line && line->isVisible() ? line.data() : around.data())
            next->setFocus();
    } else if (auto *canvas = qobject_cast<QGraphicsView *>(QApplication::focusWidget()); canvas && canvas->scene()) {
        // This takes the focus from the text item inside the scene, while the view itself remains
        // the focus widget.
        canvas->scene()->clearFocus();
    }
}

} // namespace

WorkspaceActions::WorkspaceActions(Workspace &workspace, WorkspaceWindow &window)
    : m_workspace(workspace), m_window(window), m_commands(workspace, window), m_viewModes(this)
{
    makeActions();
    makeToolBar();
    giveToPanes();
    watch();
}

void WorkspaceActions::makeActions()
{
    // The keys are the untranslated titles without the ampersand, so the table finds its menus in
    // every language. "F&low" gives the key "Flow" and the object name "flowMenu".
    QHash<QString, QMenu *> menus;
    for (const char *title : {QT_TR_NOOP("&File"), QT_TR_NOOP("&Edit"), QT_TR_NOOP("F&low"), QT_TR_NOOP("&View")}) {
        const QString name = QString::fromLatin1(title).remove(u'&');
        menus[name] = m_window.menuBar()->addMenu(tr(title));
        menus[name]->setObjectName(name.toLower() + u"Menu"_s);
    }
    m_window.menuBar()->addMenu(new GuiLib::HelpMenuActions(&m_window));

    for (const ActionRow &row : rows()) {
        // A name that is not among the four menus gives null here. A command copes with that and
        // goes to the window itself, but a separator row must name one of the four.
        QMenu *menu = menus.value(QLatin1StringView(row.menu));
        if (!row.name) {
            menu->addSeparator();
            continue;
        }
        const QString name = QLatin1StringView(row.name);
        // A submenu is represented by its menu action, so it can be looked up, enabled and put
        // into a tool bar like a plain command.
        QAction *action = isSubmenu(row) ? makeSubmenu(name)->menuAction() : new QAction(this);
        m_actions.insert(name, action);
        action->setObjectName(name);
        // Qt reads a single ampersand in a menu text as the mark of an access key, so one in the
        // program's name is doubled.
        action->setText(tr(row.text).replace(u"%1"_s, ZECore::EnvManager::displayName().replace(u'&', "&&"_L1)));
        action->setIcon(GuiLib::icon(QLatin1StringView(row.icon)));
        action->setShortcuts(QKeySequence::listFromString(QLatin1StringView(row.shortcut)));
        // A key that is held down would hold a connection, release it, and so on. Undo and zoom go on step by step.
        action->setAutoRepeat(QLatin1StringView(row.tools) == "Undo"_L1 || name.startsWith(u"zoom"));
        // Outside its menu a command needs the longer text: "Create new flow" for "Create new...".
        if (*row.toolTip)
            action->setIconText(tr(row.toolTip));
        // Text and shortcuts must be set by now, since toolTip() reads both from the action.
        action->setToolTip(toolTip(*action, tr(row.toolTip)));
        // The lambda holds a reference to the row, so the table behind rows() has to outlive the
        // actions.
        if (row.run)
            connect(action, &QAction::triggered, &m_commands, [this, &row] {
                finishTyping();
                // What it is for may have gone since the command was enabled.
                if (!row.enabled || row.enabled(situation()))
                    row.run(m_commands);
            });
        if (row.viewMode) {
            action->setCheckable(true);
            // The order in this group counts: updateViewActions() finds a mode by its position, so
            // the table must list the modes in the order of their numbers.
            m_viewModes.addAction(action);
            connect(action, &QAction::triggered, &m_window, [this, mode = row.viewMode] { m_window.setViewMode(mode); });
        }
        if (menu)
            menu->addAction(action);
        else
            // A command in no menu still needs its shortcut.
            m_window.addAction(action);
    }
    for (const QString &name : {u"canvasPaneAction"_s, u"usersPaneAction"_s})
        action(name)->setCheckable(true);
    m_window.setPaneMenu(makePaneMenu());
}

// Menus are told apart by name. A new submenu needs a case here, or it comes out empty, as the
// pane menu does until it is filled.
QMenu *WorkspaceActions::makeSubmenu(const QString &name)
{
    if (name == "markerMenu"_L1)
        return m_window.flowPane().makeMarkerMenu(&m_window);
    if (name == "tilesInRowMenu"_L1)
        return makeTilesMenu(QT_TR_NOOP("Tiles in a row"), FlowTiles::inARowKey, FlowTiles::defaultInARow, rowLengths);
    if (name == "maximumTilesMenu"_L1)
        return makeTilesMenu(QT_TR_NOOP("Maximum tiles"), FlowTiles::maximumKey, FlowTiles::defaultMaximum, tileLimits);
    // makePaneMenu() fills this one when all actions exist.
    return new QMenu(&m_window);
}

QMenu *WorkspaceActions::makeTilesMenu(const char *title, const QString &key, int standard, const QList<int> &numbers)
{
    auto *menu = new QMenu(tr(title), &m_window);
    auto *group = new QActionGroup(menu);
    for (const int number : numbers) {
        QAction *action = menu->addAction(number == noTileLimit ? tr("Unlimited") : QString::number(number));
        action->setCheckable(true);
        // The stored number is read only once, and from then on the exclusive group moves the
        // tick. A stored number that is not offered, such as 10 tiles in a row, leaves every entry
        // without a tick.
        action->setChecked(number == GuiLib::readDesignerSetting(key, standard).toInt());
        group->addAction(action);
        connect(action, &QAction::triggered, &m_window, [this, key, number] {
            // The number is stored before the canvas shows its tiles anew, so that the new tiles
            // can go by it.
            GuiLib::writeDesignerSetting(key, number);
            m_window.canvas().showTilesAnew();
        });
    }
    return menu;
}

QMenu *WorkspaceActions::makePaneMenu()
{
    // The action found here is the menu's own menu action, so menu() gives back the object that
    // makeSubmenu() created.
    QMenu *menu = action(u"paneMenu"_s)->menu();
    menu->addAction(action(u"canvasPaneAction"_s));
    menu->addActions(m_window.paneActions());
    menu->addAction(action(u"usersPaneAction"_s));
    menu->addSeparator();
    menu->addAction(action(u"resetViewAction"_s));
    return menu;
}

void WorkspaceActions::makeToolBar()
{
    m_toolBar = m_window.addToolBar(tr("Tools"));
    // QMainWindow::saveState() recognises tool bars by their object name, so the stored layouts of
    // the view modes depend on it.
    m_toolBar->setObjectName(u"tools"_s);
    m_toolBar->setMovable(false);
    // Otherwise the window's context menu would offer to hide the tool bar.
    m_toolBar->toggleViewAction()->setEnabled(false);
}

// The tool bar shows only the commands of the visible panes.
void WorkspaceActions::showTools(const Situation &now)
{
    QStringList shown;
    for (const ToolGroup &group : toolGroups())
        if (group.shown(now))
            shown << QLatin1StringView(group.name);
    // The new list is remembered in any case, but the bar is rebuilt only if the groups differ.
    // Clearing it discards its buttons, which should not happen at every change of focus or
    // selection.
    if (shown == std::exchange(m_tools, shown))
        return;
    m_toolBar->clear();
    for (const QString &group : shown) {
        if (group != shown.first())
            m_toolBar->addSeparator();
        // Groups follow the order of toolGroups(), and commands within a group follow the order of
        // the table.
        for (const ActionRow &row : rows())
            if (row.name && QLatin1StringView(row.tools) == group)
                m_toolBar->addAction(action(QLatin1StringView(row.name)));
    }
    // The view modes show their names.
    for (QAction *mode : m_viewModes.actions())
        if (auto *button = qobject_cast<QToolButton *>(m_toolBar->widgetForAction(mode)))
            button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
}

// Context menus of the panes find their commands among the pane's own actions.
void WorkspaceActions::giveToPanes()
{
    FlowDesignArea &canvas = m_window.canvas();
    for (const QString &name : {u"selectAllAction"_s, u"alignVerticallyAction"_s, u"alignHorizontallyAction"_s,
                                u"scaleToFitAction"_s, u"fullSizeAction"_s, u"tilesInRowMenu"_s, u"maximumTilesMenu"_s})
        canvas.addAction(action(name));
    canvas.setCreateAction(action(u"createFlowAction"_s));

    FlowPane &flows = m_window.flowPane();
    const QStringList groups[] = {
        {u"activateFlowsAction"_s, u"deactivateFlowsAction"_s},
        {u"createFlowAction"_s, u"duplicateFlowsAction"_s, u"deleteFlowsAction"_s},
        {u"importFlowsAction"_s, u"exportFlowsAction"_s},
        {u"lockFlowsAction"_s, u"unlockFlowsAction"_s},
    };
    for (const QStringList &group : groups) {
        for (const QString &name : group)
            flows.addAction(action(name));
        // Each group needs a line of its own, because a widget holds an action only once and
        // adding the same one again would just move it.
        auto *line = new QAction(&flows);
        line->setSeparator(true);
        flows.addAction(line);
    }
    flows.setCreateAction(action(u"createFlowAction"_s));

    // All message panes share these two actions; the tool tip set in updateViewActions() tells
    // which pane is in hand.
    for (GuiLib::MessagePane *messages : m_window.messagePanes())
        messages->addActions({action(u"exportLogsAction"_s), action(u"clearLogsAction"_s)});
}

// Each signal stands for a change in something that situation() reads. A new condition there needs
// its signal here, or commands keep their old state until something else happens to change.
void WorkspaceActions::watch()
{
    connect(&m_window, &WorkspaceWindow::panesChanged, this, &WorkspaceActions::updateActions);
    connect(&m_workspace.flows, &FlowManager::flowsChanged, this, &WorkspaceActions::updateActions);
    connect(&m_workspace.activation, &FlowActivation::processingChanged, this, &WorkspaceActions::updateActions);
    connect(&m_window.flowPane(), &FlowPane::groupChanged, this, &WorkspaceActions::updateActions);
    connect(&m_window.flowPane(), &FlowPane::searched, this, &WorkspaceActions::updateActions);
    connect(&m_workspace.watch, &ServerWatch::connectedChanged, this, &WorkspaceActions::updateActions);
    connect(&m_workspace.shown, &ShownFlows::changed, this, &WorkspaceActions::watchFlow);
    connect(&m_workspace.shown, &ShownFlows::picked, this, &WorkspaceActions::updateActions);
    connect(QGuiApplication::clipboard(), &QClipboard::dataChanged, this, &WorkspaceActions::updateActions);
    connect(qApp, &QApplication::focusChanged, this, &WorkspaceActions::updateActions);
    connect(&m_window.dashboard(), &QTreeWidget::itemSelectionChanged, this, &WorkspaceActions::updateActions);
    connect(&m_window.dashboard(), &GuiLib::DashboardPane::problemsChanged, this, &WorkspaceActions::updateActions);
    // The range of a scroll bar changes with zoom, window size and content, and situation()
    // derives from it whether the canvas scrolls.
    for (const QScrollBar *bar : {m_window.canvas().horizontalScrollBar(), m_window.canvas().verticalScrollBar()})
        connect(bar, &QScrollBar::rangeChanged, this, &WorkspaceActions::updateActions);
    updateActions();
}

void WorkspaceActions::watchFlow()
{
    // Without this the flow left behind would go on causing updates, and coming back to it would
    // connect everything twice. The undo stack is a sender of its own and has to be disconnected
    // separately.
    if (m_watched) {
        disconnect(m_watched, nullptr, this, nullptr);
        disconnect(&m_watched->undoStack(), nullptr, this, nullptr);
    }
    m_watched = m_workspace.shown.current();
    if (m_watched) {
        connect(m_watched, &FlowView::selectionChanged, this, &WorkspaceActions::updateActions);
        connect(m_watched, &FlowView::flowChanged, this, &WorkspaceActions::updateActions);
        connect(&m_watched->undoStack(), &QUndoStack::indexChanged, this, &WorkspaceActions::updateActions);
    }
    updateActions();
}

// The first call sets the flag and starts the timer, and further calls return until it fires.
// Three signals in a row thus lead to one update, which runs from the event loop when the senders
// have finished their work.
void WorkspaceActions::updateActions()
{
    if (std::exchange(m_isWaiting, true))
        return;
    QTimer::singleShot(0, this, [this] {
        // The flag is cleared before the update, so that a signal caused by the update itself asks
        // for another pass instead of getting lost.
        m_isWaiting = false;
        update();
    });
}

// Everything is read anew at each call and nothing is kept, so the result holds only for the
// moment.
Situation WorkspaceActions::situation() const
{
    Situation now;
    const FlowDesignArea &canvas = m_window.canvas();
    now.connected = m_workspace.watch.isConnected();
    now.processing = FlowActivation::isProcessing();
    // isHidden() tells whether the canvas itself was hidden. isVisible() would also be false while
    // the main window is not shown yet.
    now.canvasOpen = !canvas.isHidden();
    now.canvasFocused = m_window.inHand() == &canvas;
    now.flowsOpen = m_window.isOpen(u"Flows"_s);
    now.messagesOpen = m_window.isOpen(u"Messages"_s);
    now.statisticsOpen = m_window.isOpen(u"Statistics"_s);
    now.usersOpen = !m_window.usersPane().isHidden();
    now.canRetry = m_window.inHand() == &m_window.dashboard() && m_window.dashboard().canRetrySelection();
    now.dashboardOpen = m_window.isOpen(u"Dashboard"_s);
    now.placeForNew = m_window.flowPane().hasPlaceForNew();
    now.flowRowSelected = m_window.flowPane().hasSelection();
    now.searchesFlows = m_window.flowPane().isSearching();
    now.anyFlow = !m_workspace.flows.flows().isEmpty();
    now.anyRunning = m_workspace.activation.isAnyFlowRunning();
    now.scrolls = canvas.horizontalScrollBar()->maximum() > canvas.horizontalScrollBar()->minimum() ||
                  canvas.verticalScrollBar()->maximum() > canvas.verticalScrollBar()->minimum();
    now.isTile = canvas.selectedTile();
    // An id whose flow no longer exists is left out, so this list can be shorter than the
    // selection.
    for (const QString &id : m_window.flowPane().selectedFlowIds())
        if (const FlowView *flow = m_workspace.flows.flow(id))
            now.flows << flow;

    now.view = m_workspace.shown.current();
    // Without a shown flow, the fields below keep their defaults, and canRetry keeps what the
    // dashboard has given.
    if (!now.view)
        return now;
    const QStringList selection = now.view->selectedIds();
    // value(0) copes with an empty selection, where first() must not be called. If several objects
    // are selected, the first one alone decides whether they count as elements.
    const ZECore::FlowObject first = now.view->flow()->getFlowObject(selection.value(0));
    now.selected = selection.size();
    now.areElements = isElement(first);
    now.canHold = selection.size() == 1 && now.view->canHold(selection.first());
    // Retrying is possible from the dashboard or from the canvas, so the earlier answer is kept
    // and not overwritten.
    now.canRetry = now.canRetry ||
                   (now.canvasOpen && selection.size() == 1 && m_workspace.shown.current()->scene().canRetry(selection.first()));
    const QMimeData *clipboard = QGuiApplication::clipboard()->mimeData();
    // Besides copied elements, URLs can be pasted, such as files copied in a file manager. The
    // clipboard may have no data object at all, hence the test for null.
    now.canPaste = now.view->isEditable() && (FlowClipboard::hasElements() || (clipboard && clipboard->hasUrls()));
    return now;
}

// All parts work from the same snapshot, so that texts, states and tool bar agree with each other.
// Rows without a condition are skipped and keep their state.
void WorkspaceActions::update()
{
    const Situation now = situation();
    for (const ActionRow &row : rows())
        if (row.name && row.enabled)
            action(QLatin1StringView(row.name))->setEnabled(row.enabled(now));
    explainSearch(now);
    updateUndoTexts(now);
    updateViewActions();
    // The flag is true just when the text is "Processing" or "Ready", and false without a
    // connection or with processing stopped.
    m_window.showServer(serverStateText(now), now.connected && (now.processing || now.anyRunning));
    showTools(now);
}

// These need the whole list of flows.
void WorkspaceActions::explainSearch(const Situation &now)
{
    // The tool tip is built from the icon text each time, not from the previous tool tip. So the
    // reason is not added twice and goes away with the search.
    for (const char *name : {"createFlowAction", "importFlowsAction", "duplicateFlowsAction"}) {
        QAction &command = *action(QLatin1StringView(name));
        const QString why = now.searchesFlows ? u'\n' + tr("Clear the search in the flows pane first.") : QString();
        command.setToolTip(toolTip(command, command.iconText()) + why);
    }
}

void WorkspaceActions::updateUndoTexts(const Situation &now)
{
    // The snapshot knows the flow shown now, while m_watched follows by signal and is unset until
    // the first one arrives, so both are tested.
    const bool names = now.isEditable() && m_watched;
    action(u"undoAction"_s)->setText(names ? tr("&Undo ") + m_watched->undoStack().undoText() : tr("&Undo"));
    action(u"redoAction"_s)->setText(names ? tr("&Redo ") + m_watched->undoStack().redoText() : tr("&Redo"));
}

void WorkspaceActions::updateViewActions()
{
    const int mode = ViewMode::current();
    // Mode numbers start at 1 and positions at 0, so Test, which is 2, is found at position 1.
    // setChecked() does not emit triggered, so this does not switch the mode again.
    m_viewModes.actions().at(mode - 1)->setChecked(true);
    action(u"canvasPaneAction"_s)->setChecked(ViewMode::middle(mode) == Middle::Canvas);
    // Counted from 1, with 0 for a pane that is not in the list. The first pane gets no number,
    // and the second one, at index 1, gives "Messages 2".
    const qsizetype messages = m_window.messagePanes().indexOf(&m_window.messagesInHand()) + 1;
    action(u"exportLogsAction"_s)
        ->setToolTip(tr("Export log messages from Messages") + (messages > 1 ? u" %1"_s.arg(messages) : QString()));
    action(u"usersPaneAction"_s)->setChecked(ViewMode::middle(mode) == Middle::Users);
}

} // namespace Pictora
