#include "designer/shell/main_window.h"

#include "designer/canvas/flow_design_area.h"
#include "designer/canvas/properties_pane.h"
#include "designer/elements/elements_pane.h"
#include "designer/flows/flow_pane.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/dialogs.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"

#include <QCloseEvent>
#include <QDockWidget>
#include <QFrame>
#include <QGuiApplication>
#include <QHBoxLayout>
#include <QLabel>
#include <QMenuBar>
#include <QScreen>
#include <QToolBar>
#include <QToolButton>

using namespace Qt::StringLiterals;
using GuiLib::readDesignerSetting, GuiLib::writeDesignerSetting, GuiLib::space;
using ZECore::EnvManager;

namespace Pictora {

namespace {

const QString modeKey = u"Workspace/View"_s;

QString layoutKey(int mode)
{
    return u"Workspace/ViewLayout"_s + QString::number(mode);
}

QString middleKey(int mode)
{
    return u"Workspace/ViewCentralWidgets"_s + QString::number(mode);
}

WorkspaceWindow::Middle usualMiddle(int mode)
{
    return mode <= WorkspaceWindow::Run
               ? WorkspaceWindow::Canvas
               : (mode == WorkspaceWindow::Users ? WorkspaceWindow::UsersPane : WorkspaceWindow::Nothing);
}

} // namespace

WorkspaceWindow::WorkspaceWindow(Workspace &workspace)
    : m_workspace(workspace), m_canvas(new FlowDesignArea(workspace.shown, workspace.catalogue, workspace.connection, this)),
      m_flowPane(new FlowPane(workspace.flows, workspace.exchange, workspace.shown)), m_notice(new QFrame),
      m_noticeText(new QLabel), m_state(new QLabel)
{
    setObjectName(u"workspace"_s);
    setDockNestingEnabled(true);
    setDockOptions(dockOptions() | GroupedDragging);
    setTabPosition(Qt::AllDockWidgetAreas, QTabWidget::North);
    setContextMenuPolicy(Qt::NoContextMenu);
    m_canvas->setObjectName(u"canvas"_s);
    m_canvas->setFrameShape(QFrame::NoFrame);
    m_canvas->hide();

    auto *elements = new ElementsPane(workspace.catalogue, workspace.connection, workspace.dialog);
    connect(elements, &ElementsPane::elementChosen, m_canvas, &FlowDesignArea::addElement);
    addPane(u"Elements"_s, tr("Elements"), elements);
    addPane(u"Flows"_s, tr("Flows"), m_flowPane);
    addPane(u"Properties"_s, tr("Properties"), new PropertiesPane(workspace.shown));

    m_noticeText->setTextFormat(Qt::PlainText);
    m_noticeText->setText(
        tr("%1 has lost connection to %2. It is likely that jobs are no longer being processed. The watchdog starts it again.")
            .arg(EnvManager::designerName(2, 1), EnvManager::serverName(2, 1)));
    auto *hide = new QToolButton;
    hide->setIcon(GuiLib::icon(u"close"_s));
    hide->setToolTip(tr("Close"));
    hide->setAutoRaise(true);
    connect(hide, &QToolButton::clicked, m_notice, &QWidget::hide);
    m_notice->setObjectName(u"connectionNotice"_s);
    m_notice->setAutoFillBackground(true);
    auto *row = new QHBoxLayout(m_notice);
    row->setContentsMargins(space(3), space(), space(), space());
    row->addWidget(m_noticeText, 1);
    row->addWidget(hide);
    m_notice->hide();
    m_state->setContentsMargins(space(2), 0, space(3), 0);
    m_state->setObjectName(u"serverState"_s);

    connect(&workspace.watch, &ServerWatch::connectedChanged, this, &WorkspaceWindow::showConnection);
    connect(&workspace.shown, &ShownFlows::changed, this, &WorkspaceWindow::showTitle);
    connect(&workspace.flows, &FlowManager::flowsChanged, this, &WorkspaceWindow::showTitle);
    showTitle();
    GuiLib::setMainWindow(this);
}

WorkspaceWindow::~WorkspaceWindow()
{
    m_isArranging = true; // docks that go away tell nobody
    GuiLib::setMainWindow(nullptr);
    if (centralWidget() != m_canvas)
        delete m_canvas;
}

void WorkspaceWindow::setCommands(QMenuBar *menus, QToolBar *tools)
{
    menus->setCornerWidget(m_state);
    auto *top = new QWidget;
    auto *column = new QVBoxLayout(top);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(menus);
    column->addWidget(tools);
    column->addWidget(m_notice);
    setMenuWidget(top);
}

QDockWidget *WorkspaceWindow::addPane(const QString &name, const QString &title, QWidget *pane)
{
    auto *dock = new QDockWidget(title, this);
    dock->setObjectName(name);
    dock->setWidget(pane);
    pane->setObjectName(name.toLower() + u"Pane"_s);
    addDockWidget(Qt::BottomDockWidgetArea, dock);
    dock->hide();
    connect(dock, &QDockWidget::visibilityChanged, this, [this] {
        if (!m_isArranging)
            emit panesChanged();
    });
    m_docks << dock;
    return dock;
}

QDockWidget *WorkspaceWindow::dock(const QString &name) const
{
    for (QDockWidget *dock : m_docks)
        if (dock->objectName() == name)
            return dock;
    return nullptr;
}

bool WorkspaceWindow::isPaneVisible(const QString &name) const
{
    const QDockWidget *found = dock(name);
    return found && found->isVisible();
}

QList<QAction *> WorkspaceWindow::paneSwitches() const
{
    QList<QAction *> switches;
    for (const QDockWidget *dock : m_docks)
        switches << dock->toggleViewAction();
    std::sort(switches.begin(), switches.end(),
              [](const QAction *one, const QAction *other) { return one->text().localeAwareCompare(other->text()) < 0; });
    return switches;
}

void WorkspaceWindow::restorePlacement()
{
    const QPoint place = readDesignerSetting(u"Workspace/WindowPosition"_s, QPoint(100, 100)).toPoint();
    const QSize size = readDesignerSetting(u"Workspace/WindowSize"_s).toSize();
    setMinimumSize(800, 600);
    if (size.isValid() && QGuiApplication::screenAt(place)) {
        move(place);
        resize(size);
        const int state = readDesignerSetting(u"Workspace/WindowState"_s, 0).toInt();
        setWindowState(Qt::WindowStates(state) & Qt::WindowMaximized);
        return;
    }
    resize(screen()->availableSize() * 0.9);
    setWindowState(Qt::WindowMaximized);
}

void WorkspaceWindow::savePlacement() const
{
    writeDesignerSetting(u"Workspace/WindowPosition"_s, pos());
    writeDesignerSetting(u"Workspace/WindowSize"_s, normalGeometry().size());
    writeDesignerSetting(u"Workspace/WindowState"_s, int(windowState()));
    writeDesignerSetting(layoutKey(mode()), saveState());
}

int WorkspaceWindow::mode()
{
    return std::clamp(readDesignerSetting(modeKey, Design).toInt(), int(Design), int(Users));
}

WorkspaceWindow::Middle WorkspaceWindow::middle()
{
    return Middle(readDesignerSetting(middleKey(mode()), usualMiddle(mode())).toInt());
}

void WorkspaceWindow::toggleMiddle(Middle wanted)
{
    const Middle next = middle() == wanted ? Nothing : wanted;
    writeDesignerSetting(middleKey(mode()), next);
    setMiddle(next);
    emit panesChanged();
}

void WorkspaceWindow::setMiddle(Middle middle)
{
    QWidget *wanted = middle == Canvas ? m_canvas : nullptr;
    if (centralWidget() == wanted)
        return;
    if (QWidget *before = takeCentralWidget()) {
        before->setParent(this);
        before->hide();
    }
    if (!wanted)
        return;
    setCentralWidget(wanted);
    wanted->show();
}

void WorkspaceWindow::applyMode(int wanted, bool reset)
{
    m_isArranging = true;
    const int before = mode(), next = wanted ? wanted : before;
    if (before != next)
        writeDesignerSetting(layoutKey(before), saveState());
    writeDesignerSetting(modeKey, next);
    if (reset)
        writeDesignerSetting(middleKey(next), usualMiddle(next));
    setMiddle(middle());
    const QByteArray layout = reset ? QByteArray() : readDesignerSetting(layoutKey(next)).toByteArray();
    if (layout.isEmpty() || !restoreState(layout))
        arrange(next);
    m_isArranging = false;
    emit panesChanged();
}

void WorkspaceWindow::arrange(int mode)
{
    for (QDockWidget *dock : m_docks) {
        dock->setFloating(false);
        removeDockWidget(dock);
    }
    setCorner(Qt::BottomLeftCorner, Qt::BottomDockWidgetArea);
    setCorner(Qt::BottomRightCorner, mode == Run ? Qt::BottomDockWidgetArea : Qt::RightDockWidgetArea);

    // Left of, right of or below the canvas, or beside, below or on top of another pane; with its share of the window.
    struct Place
    {
        const char *pane, *where, *other;
        double width, height;
    };
    const std::initializer_list<Place> design = {
        {"Elements", "left", "", 0.17, 0},           {"Flows", "right", "", 0.2, 0.35},
        {"Properties", "below", "Flows", 0.2, 0.65}, {"Folders", "bottom", "", 0.2, 0.24},
        {"Files", "beside", "Folders", 0.6, 0.24},
    };
    const std::initializer_list<Place> test = {
        {"Messages", "on", "Files", 0, 0},
        {"Progress", "on", "Messages", 0, 0},
        {"Dashboard", "on", "Progress", 0, 0},
    };
    const std::initializer_list<Place> run = {
        {"Flows", "left", "", 0.2, 0},
        {"Dashboard", "bottom", "", 0.4, 0.4},
        {"Progress", "beside", "Dashboard", 0.6, 0.2},
        {"Messages", "below", "Progress", 0.6, 0.2},
    };
    const std::initializer_list<Place> messages = {
        {"Messages", "bottom", "", 1, 0.4},
        {"Messages 2", "below", "Messages", 1, 0.3},
        {"Messages 3", "below", "Messages 2", 1, 0.3},
    };
    const std::initializer_list<Place> statistics = {
        {"Statistics", "bottom", "", 0.5, 1},
        {"Statistics 2", "beside", "Statistics", 0.5, 0.5},
        {"Statistics 3", "below", "Statistics 2", 0.5, 0.5},
    };
    QList<Place> places;
    if (mode == Design || mode == Test)
        places = design;
    if (mode == Test)
        places += QList<Place>(test);
    else if (mode == Run)
        places = run;
    else if (mode == Messages)
        places = messages;
    else if (mode == Statistics)
        places = statistics;

    QList<QDockWidget *> placed;
    QList<int> widths, heights;
    for (const Place &place : places) {
        QDockWidget *pane = dock(QLatin1String(place.pane)), *other = dock(QLatin1String(place.other));
        if (!pane)
            continue;
        const QLatin1String where(place.where);
        if (where == "below"_L1 && other)
            splitDockWidget(other, pane, Qt::Vertical);
        else if (where == "beside"_L1 && other)
            splitDockWidget(other, pane, Qt::Horizontal);
        else if (where == "on"_L1 && other)
            tabifyDockWidget(other, pane);
        else
            addDockWidget(where == "left"_L1    ? Qt::LeftDockWidgetArea
                          : where == "right"_L1 ? Qt::RightDockWidgetArea
                                                : Qt::BottomDockWidgetArea,
                          pane);
        pane->show();
        if (place.height <= 0 && place.width <= 0)
            continue;
        placed << pane;
        widths << std::max(1, int(place.width * width()));
        heights << std::max(1, int(place.height * height()));
    }
    resizeDocks(placed, widths, Qt::Horizontal);
    resizeDocks(placed, heights, Qt::Vertical);
    if (mode == Test && dock(u"Files"_s))
        dock(u"Files"_s)->raise();
}

void WorkspaceWindow::showTitle()
{
    const FlowView *view = m_workspace.shown.current();
    const QString product = EnvManager::appName(2, 1);
    setWindowTitle(view ? view->flowName() + u" - "_s + product : product);
}

void WorkspaceWindow::showConnection(bool connected)
{
    QPalette colours = palette();
    colours.setColor(QPalette::Window, GuiLib::tone(GuiLib::Tone::ProblemGround));
    m_notice->setPalette(colours);
    m_notice->setVisible(!connected);
}

void WorkspaceWindow::showState(const QString &text, bool isGood)
{
    const QColor colour = GuiLib::tone(isGood ? GuiLib::Tone::Success : GuiLib::Tone::Problem);
    m_state->setText(u"<span style='color:%1'>●</span>&nbsp; %2"_s.arg(colour.name(), text.toHtmlEscaped()));
}

void WorkspaceWindow::bringToFront()
{
    if (isMinimized())
        setWindowState(windowState() & ~Qt::WindowMinimized);
    show();
    raise();
    activateWindow();
}

void WorkspaceWindow::closeEvent(QCloseEvent *event)
{
    event->ignore(); // the core decides, after its questions
    emit closeAsked();
}

} // namespace Pictora
