#include "designer/shell/workspace_actions.h"

#include "designer/canvas/canvas_commands.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/flow_clipboard.h"
#include "designer/canvas/flow_design_area.h"
#include "designer/flows/flow_pane.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/icons.h"
#include "env/env_manager.h"

#include <QActionGroup>
#include <QApplication>
#include <QClipboard>
#include <QMenuBar>
#include <QMimeData>
#include <QTimer>
#include <QToolBar>
#include <QToolButton>

using namespace Qt::StringLiterals;

namespace Pictora {

namespace {

bool isElement(const ZECore::FlowObject &object)
{
    return object.getProperty(u"Class"_s) == "object"_L1;
}

struct Situation // worked out once for all actions
{
    bool isConnected, isProcessing, isCanvasVisible, isCanvasFocused, isFlowsVisible;
    const FlowView *view = nullptr;
    bool isEditable = false;
    QList<const FlowView *> flows; // selected
    bool hasFlows = false, isAnyRunning = false;

    int selectedObjects() const { return view ? int(view->selectedIds().size()) : 0; }
    ZECore::FlowObject object() const { return view->flow()->getFlowObject(view->selectedIds().value(0)); }
    bool areElementsSelected() const { return selectedObjects() > 0 && isElement(object()); }
    template<class Condition>
    bool any(Condition condition) const
    {
        return std::any_of(flows.begin(), flows.end(), condition);
    }
};

struct ActionRow
{
    const char *name, *text, *icon, *shortcut;
    bool (*isEnabled)(const Situation &); // null: always
    void (*run)(Commands &);
};

bool isConnected(const Situation &now)
{
    return now.isConnected;
}

bool canAlign(const Situation &now)
{
    return now.isCanvasVisible && now.isEditable && now.selectedObjects() > 1 && now.areElementsSelected();
}

bool hasSelectedFlows(const Situation &now)
{
    return now.isFlowsVisible && !now.flows.isEmpty();
}

template<int mode>
void showMode(Commands &commands)
{
    commands.window.applyMode(mode);
}

const ActionRow rows[] = {
    {"printAction", QT_TR_NOOP("&Print..."), "print", "Ctrl+P",
     [](const Situation &now) { return now.isCanvasVisible && now.view; }, [](Commands &c) { c.print(); }},
    {"pageSetupAction", QT_TR_NOOP("Page set&up..."), "page-setup", "Ctrl+Shift+P", nullptr, [](Commands &c) { c.setUpPage(); }},
    {"cleanupAction", QT_TR_NOOP("Clea&nup application data"), "", "", isConnected, [](Commands &c) { c.cleanUp(); }},
    {"clearLogsAction", QT_TR_NOOP("&Clear log messages"), "clear-log", "", isConnected, [](Commands &c) { c.clearLogs(); }},
    {"startProcessingAction", QT_TR_NOOP("&Start processing"), "processing-start", "Ctrl+F7",
     [](const Situation &now) { return now.isConnected && !now.isProcessing; },
     [](Commands &c) { c.workspace.flows.startProcessing(); }},
    {"stopProcessingAction", QT_TR_NOOP("S&top processing"), "processing-stop", "Ctrl+F8",
     [](const Situation &now) { return now.isConnected && now.isProcessing && now.isAnyRunning; },
     [](Commands &c) { c.workspace.flows.stopProcessing(false); }},
    {"quitAction", QT_TR_NOOP("&Quit %1"), "quit", "Ctrl+Q", nullptr, [](Commands &c) { c.window.close(); }},

    {"undoAction", QT_TR_NOOP("&Undo"), "undo", "Ctrl+Z",
     [](const Situation &now) {
         return now.isCanvasVisible && now.isEditable && const_cast<FlowView *>(now.view)->undoStack().canUndo();
     },
     [](Commands &c) { c.view()->undoStack().undo(); }},
    {"redoAction", QT_TR_NOOP("&Redo"), "redo", "Ctrl+Y",
     [](const Situation &now) {
         return now.isCanvasVisible && now.isEditable && const_cast<FlowView *>(now.view)->undoStack().canRedo();
     },
     [](Commands &c) { c.view()->undoStack().redo(); }},
    {"copyAction", QT_TR_NOOP("&Copy"), "copy", "Ctrl+C",
     [](const Situation &now) { return now.isCanvasFocused && now.areElementsSelected(); },
     [](Commands &c) { FlowClipboard::copyElements(*c.view()); }},
    {"pasteAction", QT_TR_NOOP("&Paste"), "paste", "Ctrl+V",
     [](const Situation &now) {
         const QMimeData *content = QGuiApplication::clipboard()->mimeData();
         return now.isCanvasFocused && now.view &&
                ((now.isEditable && FlowClipboard::hasElements()) || (content && content->hasUrls()));
     },
     [](Commands &c) { c.paste(); }},
    {"deleteAction", QT_TR_NOOP("&Delete"), "delete", "Del",
     [](const Situation &now) { return now.isCanvasFocused && now.isEditable && now.selectedObjects() > 0; },
     [](Commands &c) { edits::removeSelection(*c.view()); }},
    {"selectAllAction", QT_TR_NOOP("Select &all"), "select-all", "Ctrl+A",
     [](const Situation &now) { return now.isCanvasFocused && now.isEditable; },
     [](Commands &c) {
         QStringList ids;
         for (const ZECore::FlowObject &object : c.view()->flow()->getFlowObjects())
             if (isElement(object))
                 ids << object.getId();
         c.view()->select(ids);
     }},
    {"alignHorizontallyAction", QT_TR_NOOP("Align &horizontally"), "align-horizontal", "Ctrl+Shift+H", canAlign,
     [](Commands &c) { edits::alignSelection(*c.view(), Qt::Horizontal); }},
    {"alignVerticallyAction", QT_TR_NOOP("Align &vertically"), "align-vertical", "Ctrl+Shift+V", canAlign,
     [](Commands &c) { edits::alignSelection(*c.view(), Qt::Vertical); }},
    {"holdReleaseAction", QT_TR_NOOP("H&old/Release"), "hold", "Ctrl+R",
     [](const Situation &now) { return now.isCanvasVisible && now.selectedObjects() == 1 && !isElement(now.object()); },
     [](Commands &c) { c.view()->holdRelease(c.view()->selectedIds().first()); }},
    {"retryAction", QT_TR_NOOP("R&etry"), "retry", "Ctrl+Shift+R",
     [](const Situation &now) { return now.isCanvasVisible && now.selectedObjects() == 1 && hasJobsToRetry(now.object()); },
     [](Commands &c) { c.retry(); }},

    {"createFlowAction", QT_TR_NOOP("Create &new..."), "flow-new", "Ctrl+N", isConnected, [](Commands &c) { c.createFlow(); }},
    {"duplicateFlowsAction", QT_TR_NOOP("Du&plicate"), "duplicate", "Ctrl+Shift+N",
     [](const Situation &now) { return now.isConnected && hasSelectedFlows(now); },
     [](Commands &c) { c.workspace.exchange.duplicateFlows(c.selected()); }},
    {"deleteFlowsAction", QT_TR_NOOP("D&elete"), "remove", "Ctrl+W",
     [](const Situation &now) { return now.isConnected && hasSelectedFlows(now) && !now.any(std::mem_fn(&FlowView::isActive)); },
     [](Commands &c) { c.workspace.exchange.deleteFlows(c.selected()); }},
    {"lockFlowsAction", QT_TR_NOOP("L&ock"), "lock", "Ctrl+Shift+L",
     [](const Situation &now) {
         return now.any(std::not_fn(std::mem_fn(&FlowView::isLocked))) && !now.any(std::mem_fn(&FlowView::isLockedWithPassword));
     },
     [](Commands &c) { c.workspace.exchange.lockFlows(c.selected()); }},
    {"unlockFlowsAction", QT_TR_NOOP("&Unlock"), "unlock", "Ctrl+Shift+U",
     [](const Situation &now) { return now.any(std::mem_fn(&FlowView::isLocked)); },
     [](Commands &c) { c.workspace.exchange.unlockFlows(c.selected()); }},
    {"importFlowsAction", QT_TR_NOOP("&Import..."), "import", "Ctrl+O", isConnected,
     [](Commands &c) { c.workspace.exchange.chooseAndImport(); }},
    {"exportFlowsAction", QT_TR_NOOP("&Export..."), "export", "Ctrl+S", hasSelectedFlows,
     [](Commands &c) { c.workspace.exchange.chooseAndExport(c.selected()); }},
    {"exportAllFlowsAction", QT_TR_NOOP("Export a&ll..."), "", "Ctrl+Shift+S", [](const Situation &now) { return now.hasFlows; },
     [](Commands &c) {
         QStringList ids;
         for (const FlowView *view : c.workspace.flows.flows())
             ids << view->flowId();
         c.workspace.exchange.chooseAndExport(ids);
     }},
    {"activateFlowsAction", QT_TR_NOOP("&Activate"), "activate", "Ctrl+F5",
     [](const Situation &now) {
         return now.isConnected && now.isProcessing && now.any(std::not_fn(std::mem_fn(&FlowView::isActive)));
     },
     [](Commands &c) { c.workspace.flows.startFlows(c.selected()); }},
    {"deactivateFlowsAction", QT_TR_NOOP("&Deactivate"), "deactivate", "Ctrl+F6",
     [](const Situation &now) { return now.isConnected && now.isProcessing && now.any(std::mem_fn(&FlowView::isActive)); },
     [](Commands &c) { c.workspace.flows.stopFlows(c.selected(), false); }},

    {"designViewAction", QT_TR_NOOP("&Design"), "view-design", "F3", nullptr, showMode<WorkspaceWindow::Design>},
    {"testViewAction", QT_TR_NOOP("&Test"), "view-test", "F4", nullptr, showMode<WorkspaceWindow::Test>},
    {"runViewAction", QT_TR_NOOP("&Run"), "view-run", "F5", nullptr, showMode<WorkspaceWindow::Run>},
    {"messagesViewAction", QT_TR_NOOP("&Messages"), "view-messages", "F6", nullptr, showMode<WorkspaceWindow::Messages>},
    {"statisticsViewAction", QT_TR_NOOP("&Statistics"), "view-statistics", "F7", isConnected,
     showMode<WorkspaceWindow::Statistics>},
    {"usersViewAction", QT_TR_NOOP("&Users"), "view-users", "F8", isConnected, showMode<WorkspaceWindow::Users>},
    {"canvasPaneAction", QT_TR_NOOP("C&anvas"), "", "", nullptr,
     [](Commands &c) { c.window.toggleMiddle(WorkspaceWindow::Canvas); }},
    {"usersPaneAction", QT_TR_NOOP("&Users Pane"), "", "", nullptr,
     [](Commands &c) { c.window.toggleMiddle(WorkspaceWindow::UsersPane); }},
    {"resetViewAction", QT_TR_NOOP("Reset &view"), "", "", nullptr, [](Commands &c) { c.window.applyMode(0, true); }},
    {"scaleToFitAction", QT_TR_NOOP("S&cale to fit"), "scale-to-fit", "",
     [](const Situation &now) { return now.isCanvasVisible && now.view; },
     [](Commands &c) { c.window.canvas().scaleToFit(true); }},
    {"fullSizeAction", QT_TR_NOOP("Show at &full size"), "full-size", "",
     [](const Situation &now) { return now.isCanvasVisible && !now.flows.isEmpty(); },
     [](Commands &c) {
         if (FlowView *tile = c.window.canvas().selectedTile())
             return c.workspace.shown.show({tile});
         c.window.canvas().scaleToFit(false);
     }},
    {"zoomInAction", QT_TR_NOOP("&Zoom in"), "zoom-in", "Ctrl++", nullptr, [](Commands &c) { c.window.canvas().zoom(1); }},
    {"zoomOutAction", QT_TR_NOOP("Zoom &out"), "zoom-out", "Ctrl+-", nullptr, [](Commands &c) { c.window.canvas().zoom(-1); }},
};

// "-" is a separator; a name without a row has nothing to call yet.
const std::pair<const char *, const char *> menus[] = {
    {QT_TR_NOOP("&File"), "pageSetupAction printAction - cleanupAction exportLogsAction clearLogsAction - startProcessingAction "
                          "stopProcessingAction - quitAction"},
    {QT_TR_NOOP("&Edit"),
     "undoAction redoAction - copyAction pasteAction deleteAction - selectAllAction - alignHorizontallyAction "
     "alignVerticallyAction - holdReleaseAction retryAction - preferencesAction"},
    {QT_TR_NOOP("F&low"), "createFlowAction duplicateFlowsAction deleteFlowsAction - importFlowsAction exportFlowsAction "
                          "exportAllFlowsAction - lockFlowsAction unlockFlowsAction - markerMenu - activateFlowsAction "
                          "deactivateFlowsAction"},
    {QT_TR_NOOP("&View"),
     "designViewAction testViewAction runViewAction messagesViewAction statisticsViewAction usersViewAction - "
     "panesMenu - zoomInAction zoomOutAction scaleToFitAction fullSizeAction tilesInRowMenu maximumTilesMenu - "
     "refreshStatisticsAction resetStatisticsAction"},
};

const char tools[] =
    "undoAction redoAction - copyAction pasteAction deleteAction - alignHorizontallyAction alignVerticallyAction - "
    "createFlowAction duplicateFlowsAction deleteFlowsAction importFlowsAction exportFlowsAction - "
    "lockFlowsAction unlockFlowsAction - retryAction - activateFlowsAction deactivateFlowsAction";

const char modes[] = "designViewAction testViewAction runViewAction messagesViewAction statisticsViewAction usersViewAction";

QStringList parted(const char *names)
{
    return QString::fromLatin1(names).split(u' ', Qt::SkipEmptyParts);
}

Situation situationOf(const Commands &commands)
{
    const Workspace &workspace = commands.workspace;
    Situation now{};
    now.isConnected = workspace.watch.isConnected();
    now.isProcessing = FlowManager::isProcessing();
    now.isCanvasVisible = commands.window.canvas().isVisible();
    now.isCanvasFocused = now.isCanvasVisible && commands.window.canvas().hasFocus();
    now.isFlowsVisible = commands.window.isPaneVisible(u"Flows"_s);
    now.view = commands.view();
    now.isEditable = now.view && now.view->isEditable();
    for (const QString &id : commands.selected())
        if (const FlowView *view = workspace.flows.flow(id))
            now.flows << view;
    now.hasFlows = !workspace.flows.flows().isEmpty();
    now.isAnyRunning = workspace.flows.isAnyFlowRunning();
    return now;
}

} // namespace

WorkspaceActions::WorkspaceActions(Commands &commands) : m_commands(commands)
{
    const QString product = ZECore::EnvManager::appName(2, 1);
    for (const ActionRow &row : rows) {
        auto *action = new QAction(GuiLib::icon(QLatin1String(row.icon)), tr(row.text), this);
        if (action->text().contains("%1"_L1))
            action->setText(action->text().arg(product));
        action->setObjectName(QLatin1String(row.name));
        action->setShortcut(QKeySequence(QLatin1String(row.shortcut)));
        connect(action, &QAction::triggered, this, [this, &row] {
            row.run(m_commands);
            updateActions();
        });
        m_actions.insert(action->objectName(), action);
    }
    auto *group = new QActionGroup(this);
    for (const QString &name : parted(modes)) {
        action(name)->setCheckable(true);
        group->addAction(action(name));
    }
    action(u"canvasPaneAction"_s)->setCheckable(true);
    action(u"usersPaneAction"_s)->setCheckable(true);
    WorkspaceWindow &window = commands.window;
    Workspace &workspace = commands.workspace;
    QMenuBar *bar = makeMenus();
    window.setCommands(bar, makeToolBar());

    for (const char *name :
         {"selectAllAction", "alignHorizontallyAction", "alignVerticallyAction", "scaleToFitAction", "fullSizeAction",
          "tilesInRowMenu", "maximumTilesMenu", "activateFlowsAction", "deactivateFlowsAction"})
        window.canvas().addAction(action(QLatin1String(name)));
    window.canvas().setCreateAction(action(u"createFlowAction"_s));
    for (QAction *entry : bar->findChild<QMenu *>(u"flowMenu"_s)->actions())
        if (entry != action(u"markerMenu"_s))
            window.flowPane().addAction(entry);
    window.flowPane().setCreateAction(action(u"createFlowAction"_s));

    connect(&window, &WorkspaceWindow::panesChanged, this, &WorkspaceActions::updateActions);
    connect(&workspace.flows, &FlowManager::flowsChanged, this, &WorkspaceActions::updateActions);
    connect(&workspace.watch, &ServerWatch::connectedChanged, this, &WorkspaceActions::updateActions);
    connect(&workspace.shown, &ShownFlows::changed, this, &WorkspaceActions::watchView);
    connect(qApp, &QApplication::focusChanged, this, &WorkspaceActions::updateActions);
    connect(QGuiApplication::clipboard(), &QClipboard::dataChanged, this, &WorkspaceActions::updateActions);
    updateActions();
}

QAction *WorkspaceActions::action(const QString &name) const
{
    return m_actions.value(name);
}

QMenuBar *WorkspaceActions::makeMenus()
{
    auto *bar = new QMenuBar;
    for (const auto &[title, names] : menus) {
        QMenu *menu = bar->addMenu(tr(title));
        menu->setObjectName(QString::fromLatin1(title).remove(u'&').toLower() + u"Menu"_s);
        fill(*menu, names);
    }
    return bar;
}

QToolBar *WorkspaceActions::makeToolBar()
{
    auto *bar = new QToolBar;
    bar->setObjectName(u"tools"_s);
    bar->setIconSize(QSize(16, 16));
    for (const QString &name : parted(modes)) {
        bar->addAction(action(name));
        qobject_cast<QToolButton *>(bar->widgetForAction(action(name)))->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    }
    bar->addSeparator();
    for (const QString &name : parted(tools)) {
        if (name == "-"_L1)
            bar->addSeparator();
        else
            bar->addAction(action(name));
    }
    return bar;
}

void WorkspaceActions::fill(QMenu &menu, const char *names)
{
    for (const QString &name : parted(names)) {
        if (name == "-"_L1)
            menu.addSeparator();
        else if (QAction *known = action(name))
            menu.addAction(known);
        else if (QMenu *submenu = makeSubmenu(name, &menu)) {
            submenu->menuAction()->setObjectName(name);
            m_actions.insert(name, menu.addMenu(submenu));
        }
    }
}

QMenu *WorkspaceActions::makeSubmenu(const QString &name, QWidget *parent)
{
    if (name == "markerMenu"_L1)
        return m_commands.window.flowPane().makeMarkerMenu(parent);
    if (name == "tilesInRowMenu"_L1)
        return makeNumbers(name, tr("Tiles in a row"), u"Workspace/Canvas/TilesInARow"_s, 3, {1, 2, 3, 4, 5, 6, 7, 8, 9}, parent);
    if (name == "maximumTilesMenu"_L1)
        return makeNumbers(name, tr("Maximum tiles"), u"Workspace/Canvas/MaximumTiles"_s, 16, {4, 8, 16, 24, 32, 48, 64, -1},
                           parent);
    if (name != "panesMenu"_L1)
        return nullptr;
    auto *menu = new QMenu(tr("Show panes"), parent);
    menu->addAction(action(u"canvasPaneAction"_s));
    menu->addActions(m_commands.window.paneSwitches());
    menu->addAction(action(u"usersPaneAction"_s));
    menu->addSeparator();
    menu->addAction(action(u"resetViewAction"_s));
    return menu;
}

QMenu *WorkspaceActions::makeNumbers(const QString &name, const QString &title, const QString &key, int usual,
                                     const QList<int> &numbers, QWidget *parent)
{
    auto *menu = new QMenu(title, parent);
    auto *group = new QActionGroup(this);
    const int chosen = GuiLib::readDesignerSetting(key, usual).toInt();
    for (const int number : numbers) {
        QAction *entry = menu->addAction(number < 0 ? tr("Unlimited") : QString::number(number), this, [this, key, number] {
            GuiLib::writeDesignerSetting(key, number);
            m_commands.window.canvas().showTilesAnew();
        });
        entry->setObjectName(name + QString::number(number));
        entry->setCheckable(true);
        entry->setChecked(number == chosen);
        group->addAction(entry);
    }
    return menu;
}

void WorkspaceActions::watchView()
{
    m_view.reset();
    updateActions();
    FlowView *view = m_commands.view();
    if (!view)
        return;
    m_view = std::make_unique<QObject>();
    connect(view, &FlowView::selectionChanged, m_view.get(), [this] { updateActions(); });
    connect(view, &FlowView::stateChanged, m_view.get(), [this] { updateActions(); });
    connect(&view->undoStack(), &QUndoStack::indexChanged, m_view.get(), [this] { updateActions(); });
}

void WorkspaceActions::updateActions()
{
    if (!m_isDue)
        QTimer::singleShot(0, this, &WorkspaceActions::refresh);
    m_isDue = true;
}

void WorkspaceActions::refresh()
{
    m_isDue = false;
    const Situation now = situationOf(m_commands);
    for (const ActionRow &row : rows)
        if (row.isEnabled)
            action(QLatin1String(row.name))->setEnabled(row.isEnabled(now));
    action(u"markerMenu"_s)->setEnabled(!now.flows.isEmpty());
    const QUndoStack *steps = now.view ? &m_commands.view()->undoStack() : nullptr;
    action(u"undoAction"_s)->setText((tr("&Undo") + u' ' + (steps ? steps->undoText() : QString())).trimmed());
    action(u"redoAction"_s)->setText((tr("&Redo") + u' ' + (steps ? steps->redoText() : QString())).trimmed());

    action(parted(modes).at(WorkspaceWindow::mode() - 1))->setChecked(true);
    action(u"canvasPaneAction"_s)->setChecked(WorkspaceWindow::middle() == WorkspaceWindow::Canvas);
    action(u"usersPaneAction"_s)->setChecked(WorkspaceWindow::middle() == WorkspaceWindow::UsersPane);
    m_commands.window.showState(!now.isConnected    ? tr("No connection")
                                : !now.isProcessing ? tr("Processing is stopped")
                                : now.isAnyRunning  ? tr("Processing")
                                                    : tr("Ready"),
                                now.isConnected && now.isProcessing);
}

} // namespace Pictora
