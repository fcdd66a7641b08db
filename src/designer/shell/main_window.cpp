#include "designer/shell/main_window.h"

#include "designer/canvas/flow_design_area.h"
#include "designer/canvas/properties_pane.h"
#include "designer/elements/elements_pane.h"
#include "designer/flows/flow_pane.h"
#include "designer/monitoring/dashboard_pane.h"
#include "designer/monitoring/files_view.h"
#include "designer/monitoring/folders_explorer.h"
#include "designer/monitoring/message_pane.h"
#include "designer/monitoring/progress_pane.h"
#include "designer/monitoring/statistics_pane.h"
#include "designer/properties/properties_explorer.h"
#include "designer/shell/workspace.h"
#include "designer/users/users_pane.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/screen_room.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"

#include <QApplication>
#include <QCloseEvent>
#include <QDialog>
#include <QDockWidget>
#include <QLabel>
#include <QMenu>
#include <QMenuBar>
#include <QScopedValueRollback>
#include <QScreen>
#include <QSet>
#include <QTimer>

using namespace Qt::StringLiterals;
using GuiLib::readDesignerSetting;
using GuiLib::writeDesignerSetting;

namespace Pictora {

namespace {

constexpr QSize leastWindowSize(800, 600);
constexpr QSize firstWindowSize(1440, 900);
constexpr int leastCanvasWidth = 200;
constexpr int panesOfAKind = 3;

// How far a pane moves when it leaves the window.
constexpr int floatingSteps = 8;

const QString positionKey = u"Workspace/WindowPosition"_s;
const QString sizeKey = u"Workspace/WindowSize"_s;
const QString stateKey = u"Workspace/WindowState"_s;

// In the order in which Tab reaches them: the panes at the sides of the canvas, then those below it.
const char *const paneNames[] = {
    QT_TRANSLATE_NOOP("Pictora::WorkspaceWindow", "Elements"),     QT_TRANSLATE_NOOP("Pictora::WorkspaceWindow", "Flows"),
    QT_TRANSLATE_NOOP("Pictora::WorkspaceWindow", "Properties"),   QT_TRANSLATE_NOOP("Pictora::WorkspaceWindow", "Folders"),
    QT_TRANSLATE_NOOP("Pictora::WorkspaceWindow", "Files"),        QT_TRANSLATE_NOOP("Pictora::WorkspaceWindow", "Messages"),
    QT_TRANSLATE_NOOP("Pictora::WorkspaceWindow", "Messages 2"),   QT_TRANSLATE_NOOP("Pictora::WorkspaceWindow", "Messages 3"),
    QT_TRANSLATE_NOOP("Pictora::WorkspaceWindow", "Dashboard"),    QT_TRANSLATE_NOOP("Pictora::WorkspaceWindow", "Progress"),
    QT_TRANSLATE_NOOP("Pictora::WorkspaceWindow", "Statistics"),   QT_TRANSLATE_NOOP("Pictora::WorkspaceWindow", "Statistics 2"),
    QT_TRANSLATE_NOOP("Pictora::WorkspaceWindow", "Statistics 3"),
};

} // namespace

WorkspaceWindow::WorkspaceWindow(Workspace &workspace)
    : m_workspace(workspace), m_canvas(new FlowDesignArea(workspace.shown, workspace.catalogue, workspace.connection, this)),
      m_elements(new ElementsPane(workspace.catalogue, workspace.connection, workspace.dialog)),
      m_flows(new FlowPane(workspace.flows, workspace.exchange, workspace.shown)),
      m_dashboard(new GuiLib::DashboardPane(workspace.connection)),
      m_users(new UsersPane(workspace.flows, workspace.connection, this)), m_server(new QLabel)
{
    setMinimumSize(leastWindowSize.boundedTo(GuiLib::roomOnScreen(*this)));
    setDockNestingEnabled(true);
    // A pane that is still gliding to its place cannot be rearranged.
    setAnimated(false);
    setCorner(Qt::BottomLeftCorner, Qt::BottomDockWidgetArea);
    setCorner(Qt::BottomRightCorner, Qt::RightDockWidgetArea);
    m_canvas->setMinimumWidth(leastCanvasWidth);
    m_users->hide();
    setCentralWidget(m_canvas);

    const QHash<QString, QWidget *> panes = makePanes();
    for (const char *name : paneNames)
        addPane(name, panes.value(QLatin1StringView(name)));
    std::ranges::sort(m_paneActions, {}, &QAction::text);

    m_server->setContentsMargins(GuiLib::space(2), 0, GuiLib::space(3), 0);
    m_server->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    m_server->setObjectName(u"serverState"_s);
    menuBar()->setCornerWidget(m_server);

    connect(qApp, &QApplication::focusChanged, &m_whileWhole, [this](QWidget *, QWidget *now) {
        if (now && now != menuBar() && !qobject_cast<QMenu *>(now) && !qobject_cast<QDialog *>(now->window()))
            m_inHand = now;
    });
    connect(m_elements, &ElementsPane::elementChosen, m_canvas, &FlowDesignArea::addElement);
    connect(&workspace.shown, &ShownFlows::changed, this, &WorkspaceWindow::showTitle);
    connect(&workspace.flows, &FlowManager::flowsChanged, this, &WorkspaceWindow::showTitle);
    showTitle();
}

GuiLib::MessagePane &WorkspaceWindow::messagesInHand() const
{
    const auto nearness = [this](const GuiLib::MessagePane *pane) {
        return std::pair(pane->isAncestorOf(inHand()), pane->isVisible());
    };
    return **std::ranges::max_element(m_messages, {}, nearness);
}

// Returns the panes by name, and connects those that do not know each other.
QHash<QString, QWidget *> WorkspaceWindow::makePanes()
{
    OstrelConnection &connection = m_workspace.connection;
    auto *files = new FilesView(m_workspace.requests, connection);
    auto *folders = new FoldersExplorer;
    auto *properties = new PropertiesPane(m_workspace.shown, [this] { return m_flows->groupProperties(); });
    QHash<QString, QWidget *> panes{
        {u"Dashboard"_s, m_dashboard}, {u"Elements"_s, m_elements}, {u"Files"_s, files},
        {u"Flows"_s, m_flows},         {u"Folders"_s, folders},     {u"Progress"_s, new ProgressPane(connection)},
        {u"Properties"_s, properties},
    };
    for (int number = 1; number <= panesOfAKind; ++number) {
        const QString suffix = number > 1 ? u' ' + QString::number(number) : QString();
        m_messages << new GuiLib::MessagePane(number, connection);
        m_statistics << new StatisticsPane(number, connection);
        panes.insert(u"Messages"_s + suffix, m_messages.last());
        panes.insert(u"Statistics"_s + suffix, m_statistics.last());
    }

    connect(m_flows, &FlowPane::groupChanged, properties, &PropertiesPane::update);
    connect(m_canvas, &FlowDesignArea::folderChosen, folders, &FoldersExplorer::selectPath);
    connect(m_canvas, &FlowDesignArea::propertiesWanted, properties, [properties] {
        properties->parentWidget()->raise();
        properties->explorer().setFocus(Qt::TabFocusReason);
    });
    connect(properties, &PropertiesPane::left, m_canvas, [this] { m_canvas->setFocus(Qt::TabFocusReason); });
    connect(files, &FilesView::folderChosen, folders, &FoldersExplorer::selectPath);
    connect(folders, &FoldersExplorer::folderSelected, files, &FilesView::showFolder);
    connect(m_canvas, &FlowDesignArea::retryProcess, m_dashboard, &GuiLib::DashboardPane::retryProcess);
    connect(m_dashboard, &GuiLib::DashboardPane::problemsChanged, this,
            [this] { m_canvas->setProblems(m_dashboard->processProblems()); });
    connect(m_dashboard, &GuiLib::DashboardPane::showFlowElement, &m_workspace.flows, &FlowManager::showFlowElement);
    connect(m_dashboard, &GuiLib::DashboardPane::showJob, this,
            [this, files](const QString &flowId, const QString &elementId, const QString &path) {
                m_workspace.flows.showProblemJob(flowId, elementId);
                files->parentWidget()->raise(); // it may lie behind the dashboard
                files->showJob(path);
                // The next key may delete or open the job. In the Run view nobody would see which one.
                if (files->isVisible())
                    files->setFocus(Qt::TabFocusReason);
            });
    // A plain folder may have taken the place of the jobs of an element that is still selected.
    connect(m_canvas, &FlowDesignArea::folderChosen, files, [this, files] {
        if (const FlowView *view = m_workspace.shown.current())
            files->showBackingFolders(view->selectedBackingFolders());
    });
    connect(&m_workspace.shown, &ShownFlows::changed, files, [this, files] {
        m_shownFolders.reset();
        const FlowView *view = m_workspace.shown.current();
        files->showBackingFolders(view ? view->selectedBackingFolders() : QList<BackingFolderInfo>());
        if (!view)
            return;
        m_shownFolders = std::make_unique<QObject>();
        connect(view, &FlowView::selectedBackingFoldersChanged, m_shownFolders.get(),
                [files](const QString &, const QList<BackingFolderInfo> &folders) { files->showBackingFolders(folders); });
    });
    return panes;
}

void WorkspaceWindow::addPane(const char *name, QWidget *pane)
{
    auto *dock = new QDockWidget(tr(name), this);
    dock->setObjectName(QLatin1StringView(name));
    dock->setWidget(pane);
    dock->hide();
    // Screen readers name a list by what it holds.
    for (QAbstractItemView *list : dock->findChildren<QAbstractItemView *>())
        if (list->accessibleName().isEmpty())
            list->setAccessibleName(tr(name));
    m_paneActions << dock->toggleViewAction();
    connect(dock->toggleViewAction(), &QAction::toggled, &m_whileWhole, [this] {
        if (!m_isArranging)
            emit panesChanged();
    });
    connect(dock, &QDockWidget::topLevelChanged, &m_whileWhole, [this, dock](bool isFloating) {
        // On Wayland, Qt leaves the mouse to a pane that was dragged back, and no click reaches anything else.
        if (!isFloating)
            QTimer::singleShot(0, dock, &QDockWidget::releaseMouse);
        // Where it was, it would look as if it still belonged to the window, and cover what has moved there. One that is dragged
        // follows the pointer anyway.
        if (!isFloating || m_isArranging)
            return;
        const QPoint toMiddle = geometry().center() - dock->geometry().center();
        const auto step = [](int way) { return way < 0 ? -GuiLib::space(floatingSteps) : GuiLib::space(floatingSteps); };
        dock->move(dock->pos() + QPoint(step(toMiddle.x()), step(toMiddle.y())));
    });
}

// Some window managers keep a pane that floats in front of this window only when it comes after it.
void WorkspaceWindow::showEvent(QShowEvent *event)
{
    QMainWindow::showEvent(event);
    QTimer::singleShot(0, this, [this] {
        const QScopedValueRollback arranging(m_isArranging, true);
        for (QDockWidget *dock : findChildren<QDockWidget *>())
            if (dock->isFloating() && dock->isVisible()) {
                dock->hide();
                dock->show();
            }
    });
}

void WorkspaceWindow::showTitle()
{
    const FlowView *flow = m_workspace.shown.current();
    const QString name = ZECore::EnvManager::displayName();
    setWindowTitle(flow ? name + u" - "_s + flow->flowName() : name);
}

void WorkspaceWindow::showServer(const QString &state, bool isWell)
{
    const QColor colour = GuiLib::tone(isWell ? GuiLib::Tone::Success : GuiLib::Tone::Problem);
    // Aligns the text with the menu titles.
    m_server->setFixedHeight(menuBar()->actionGeometry(menuBar()->actions().first()).height());
    m_server->setText(u"<span style='color:%1'>●</span>&nbsp; %2"_s.arg(colour.name(), state.toHtmlEscaped()));
    menuBar()->setCornerWidget(m_server); // makes room for the new text
}

bool WorkspaceWindow::isOpen(const QString &pane) const
{
    const QList<QDockWidget *> docks = findChildren<QDockWidget *>();
    return std::any_of(docks.begin(), docks.end(), [&](const QDockWidget *dock) {
        return dock->objectName().startsWith(pane) && dock->toggleViewAction()->isChecked();
    });
}

void WorkspaceWindow::showMiddle(Middle middle)
{
    if (QWidget *before = takeCentralWidget()) {
        before->setParent(this);
        before->hide();
    }
    if (middle == Middle::Nothing)
        return;
    setCentralWidget(middle == Middle::Canvas ? static_cast<QWidget *>(m_canvas) : m_users);
    centralWidget()->show();
}

// Panes that have had the whole window would leave the middle a strip of it.
void WorkspaceWindow::makeRoomForMiddle()
{
    if (!centralWidget())
        return;
    const QSize least = centralWidget()->minimumSize();
    const QSize comfortable(width() / 2, height() / 3);
    centralWidget()->setMinimumSize(comfortable);
    layout()->activate();
    centralWidget()->setMinimumSize(least);
}

// Qt crashes when the panes are rearranged while one of them is being dragged.
bool WorkspaceWindow::canArrange()
{
    if (!isVisible() || QGuiApplication::mouseButtons() == Qt::NoButton)
        return true;
    emit panesChanged(); // The command has to show the present state again.
    return false;
}

void WorkspaceWindow::setViewMode(int mode)
{
    if (!canArrange())
        return;
    if (isVisible() && mode != ViewMode::current())
        ViewMode::save(*this, ViewMode::current());
    m_isArranging = true;
    showMiddle(ViewMode::middle(mode));
    if (!ViewMode::restore(*this, mode))
        ViewMode::arrangeAnew(*this, mode);
    ViewMode::setCurrent(mode);
    focusFirstField();
    m_isArranging = false;
    emit panesChanged();
}

// In the middle or, where that is empty, in the first pane. Otherwise the focus would stay in a pane that is hidden now.
void WorkspaceWindow::focusFirstField()
{
    if (centralWidget())
        return centralWidget()->setFocus();
    const QList<QDockWidget *> docks = findChildren<QDockWidget *>();
    const auto first = std::ranges::find_if(docks, &QDockWidget::isVisible);
    if (first == docks.end())
        return;
    const auto takesFocus = [&](const QWidget *field) {
        return (*first)->isAncestorOf(field) && field->isVisible() && (field->focusPolicy() & Qt::TabFocus);
    };
    QWidget *field = (*first)->widget();
    while (!takesFocus(field) && field != *first)
        field = field->nextInFocusChain();
    field->setFocus();
}

// Passes over the panes that lie behind others, where nobody would see the focus. Their tabs lead to them.
bool WorkspaceWindow::focusNextPrevChild(bool next)
{
    const QList<QDockWidget *> docks = findChildren<QDockWidget *>();
    const auto isBehind = [this](const QDockWidget *dock) {
        return dock->isAncestorOf(focusWidget()) && dock->visibleRegion().isEmpty();
    };
    // While panes are rearranged, none may be in sight, and the field that is being hidden is not reached again.
    QSet<const QWidget *> passed{focusWidget()};
    bool hasMoved = QMainWindow::focusNextPrevChild(next);
    while (hasMoved && !passed.contains(focusWidget()) && std::ranges::any_of(docks, isBehind)) {
        passed.insert(focusWidget());
        hasMoved = QMainWindow::focusNextPrevChild(next);
    }
    return hasMoved;
}

void WorkspaceWindow::resetView()
{
    if (!canArrange())
        return;
    const int mode = ViewMode::current();
    m_isArranging = true;
    // A view that begins without a middle keeps the one that it was given.
    if (const Middle first = ViewMode::firstMiddle(mode); first != Middle::Nothing)
        ViewMode::setMiddle(mode, first);
    showMiddle(ViewMode::middle(mode));
    ViewMode::arrangeAnew(*this, mode);
    makeRoomForMiddle();
    ViewMode::save(*this, mode);
    m_isArranging = false;
    emit panesChanged();
}

void WorkspaceWindow::toggleMiddle(Middle middle)
{
    if (!canArrange())
        return;
    const int mode = ViewMode::current();
    const Middle next = ViewMode::middle(mode) == middle ? Middle::Nothing : middle;
    ViewMode::setMiddle(mode, next);
    showMiddle(next);
    makeRoomForMiddle();
    emit panesChanged();
}

void WorkspaceWindow::restorePlacement()
{
    const QVariant position = readDesignerSetting(positionKey);
    const QSize size = readDesignerSetting(sizeKey).toSize();
    Qt::WindowStates state(readDesignerSetting(stateKey).toInt());
    state.setFlag(Qt::WindowMinimized, false);
    // The corner of a window that fills its screen lies just outside it.
    const QPoint middleOfTop = position.toPoint() + QPoint(size.width() / 2, GuiLib::space(4));
    const QScreen *first = QGuiApplication::primaryScreen();
    // Above a window as high as the screen, nobody could reach the title bar. One beside another fills all but that bar.
    const QSize mostSize = first->availableVirtualSize() - QSize(0, 1);
    if (position.isValid() && QGuiApplication::screenAt(middleOfTop) && size == size.boundedTo(mostSize)) {
        setGeometry({position.toPoint(), size});
    } else {
        const int titleBar = first->availableSize().height() - GuiLib::roomOnScreen(*this).height();
        const QRect screen = first->availableGeometry().adjusted(0, titleBar, 0, 0);
        const QSize comfortable = firstWindowSize.boundedTo(screen.size());
        setGeometry(QRect(screen.center() - QPoint(comfortable.width() / 2, comfortable.height() / 2), comfortable));
        state.setFlag(Qt::WindowMaximized, state.testFlag(Qt::WindowMaximized) || comfortable == screen.size());
    }
    setWindowState(state);
}

void WorkspaceWindow::savePlacement() const
{
    writeDesignerSetting(positionKey, normalGeometry().topLeft());
    writeDesignerSetting(sizeKey, normalGeometry().size());
    writeDesignerSetting(stateKey, int(windowState()));
    ViewMode::save(*this, ViewMode::current());
}

void WorkspaceWindow::bringToFront()
{
    setWindowState(windowState() & ~Qt::WindowMinimized);
    show();
    raise();
    // An open dialog takes the keys, which this window would not get.
    QWidget *dialog = QApplication::activeModalWidget();
    (dialog ? dialog : this)->activateWindow();
}

QMenu *WorkspaceWindow::createPopupMenu()
{
    auto *menu = new QMenu(this);
    menu->addActions(m_paneMenu->actions());
    return menu;
}

void WorkspaceWindow::closeForGood()
{
    m_mayClose = true;
    close();
}

void WorkspaceWindow::closeEvent(QCloseEvent *event)
{
    event->setAccepted(m_mayClose);
    if (!m_mayClose)
        emit closeWanted();
}

} // namespace Pictora
