#include "designer/shell/view_modes.h"

#include "designer/widgets/designer_settings.h"

#include <QCoreApplication>
#include <QDockWidget>
#include <QHoverEvent>
#include <QMainWindow>

using namespace Qt::StringLiterals;
using GuiLib::readDesignerSetting;
using GuiLib::writeDesignerSetting;

namespace Pictora {

namespace {

const QString modeKey = u"Workspace/View"_s;

QString middleKey(int mode)
{
    return u"Workspace/ViewCentralWidgets"_s + QString::number(mode);
}

QString layoutKey(int mode)
{
    return u"Workspace/ViewLayout"_s + QString::number(mode);
}

// Below this height of the window, two rows of panes under the canvas would leave it too little.
constexpr int leastTallHeight = 840;

// The panes of each mode, in the order of placing: each one first in its area, or beside, below or behind the one before it.
struct Place
{
    enum How { First, Beside, Below, Behind };
    enum Window { Any, Tall, Short };

    int mode;
    const char *pane;
    Qt::DockWidgetArea area;
    How how;

    // Shares of the window.
    double width;
    double height;

    Window window = Any;

    // The pane that it is placed by, when that is not the one before it.
    const char *neighbour = nullptr;
};

constexpr Qt::DockWidgetArea left = Qt::LeftDockWidgetArea;
constexpr Qt::DockWidgetArea right = Qt::RightDockWidgetArea;
constexpr Qt::DockWidgetArea bottom = Qt::BottomDockWidgetArea;

constexpr Place places[] = {
    {ViewMode::Design, "Elements", left, Place::First, 0.17, 0},
    {ViewMode::Design, "Flows", right, Place::First, 0.22, 0.3, Place::Tall},
    {ViewMode::Design, "Flows", right, Place::First, 0.22, 0.42, Place::Short},
    {ViewMode::Design, "Properties", right, Place::Below, 0.22, 0.7},
    {ViewMode::Design, "Folders", bottom, Place::First, 0.22, 0.25},
    {ViewMode::Design, "Files", bottom, Place::Beside, 0.56, 0.25},

    {ViewMode::Test, "Elements", left, Place::First, 0.17, 0},
    {ViewMode::Test, "Folders", left, Place::Behind, 0, 0},
    {ViewMode::Test, "Flows", right, Place::First, 0.22, 0.3, Place::Tall},
    {ViewMode::Test, "Flows", right, Place::First, 0.22, 0.42, Place::Short},
    {ViewMode::Test, "Properties", right, Place::Below, 0.22, 0.7},
    {ViewMode::Test, "Files", bottom, Place::First, 0.78, 0.17, Place::Tall},
    {ViewMode::Test, "Messages", bottom, Place::Below, 0.78, 0.3, Place::Tall},
    {ViewMode::Test, "Messages", bottom, Place::First, 0.78, 0.34, Place::Short},
    {ViewMode::Test, "Files", bottom, Place::Behind, 0, 0, Place::Short},
    {ViewMode::Test, "Progress", bottom, Place::Behind, 0, 0},
    {ViewMode::Test, "Dashboard", bottom, Place::Behind, 0, 0},

    {ViewMode::Run, "Flows", left, Place::First, 0.18, 0},
    {ViewMode::Run, "Dashboard", bottom, Place::First, 0.38, 0.22, Place::Tall},
    {ViewMode::Run, "Messages", bottom, Place::Below, 1, 0.26, Place::Tall},
    {ViewMode::Run, "Progress", bottom, Place::Beside, 0.62, 0.22, Place::Tall, "Dashboard"},
    {ViewMode::Run, "Messages", bottom, Place::First, 1, 0.38, Place::Short},
    {ViewMode::Run, "Dashboard", bottom, Place::Behind, 0, 0, Place::Short},
    {ViewMode::Run, "Progress", bottom, Place::Behind, 0, 0, Place::Short},

    {ViewMode::Messages, "Messages", bottom, Place::First, 0, 0.5, Place::Tall},
    {ViewMode::Messages, "Messages", bottom, Place::First, 0, 0.25, Place::Short},
    {ViewMode::Messages, "Messages 2", bottom, Place::Below, 0, 0.25},
    {ViewMode::Messages, "Messages 3", bottom, Place::Below, 0, 0.25},

    {ViewMode::Statistics, "Statistics", bottom, Place::First, 0.5, 0},
    {ViewMode::Statistics, "Statistics 2", bottom, Place::Beside, 0.5, 0.5},
    {ViewMode::Statistics, "Statistics 3", bottom, Place::Below, 0.5, 0.5},
};

void placeDock(QMainWindow &window, QDockWidget &dock, const Place &place, QDockWidget *before)
{
    if (!before || place.how == Place::First)
        window.addDockWidget(place.area, &dock, place.area == bottom ? Qt::Horizontal : Qt::Vertical);
    else if (place.how == Place::Behind)
        window.tabifyDockWidget(before, &dock);
    else
        window.splitDockWidget(before, &dock, place.how == Place::Beside ? Qt::Horizontal : Qt::Vertical);
    dock.show();
}

// Docks every pane and hides it. A pane outside the window would be missing from the stored state, and restoring a
// state leaves the panes that it does not know unchanged.
void putAway(QMainWindow &window)
{
    // Qt looks up the edge that the mouse was over at the next key, by a place that the new layout may not have.
    QHoverEvent leaving(QEvent::HoverLeave, QPointF(), QPointF(), QPointF());
    QCoreApplication::sendEvent(&window, &leaving);
    for (QDockWidget *dock : window.findChildren<QDockWidget *>(Qt::FindDirectChildrenOnly)) {
        dock->setFloating(false);
        window.removeDockWidget(dock);
        window.addDockWidget(bottom, dock);
        dock->hide();
    }
}

} // namespace

int ViewMode::current()
{
    const int stored = readDesignerSetting(modeKey, int(Design)).toInt();
    return stored >= Design && stored <= Users ? stored : int(Design);
}

void ViewMode::setCurrent(int mode)
{
    writeDesignerSetting(modeKey, mode);
}

Middle ViewMode::firstMiddle(int mode)
{
    if (mode <= Run)
        return Middle::Canvas;
    return mode == Users ? Middle::Users : Middle::Nothing;
}

Middle ViewMode::middle(int mode)
{
    return Middle(readDesignerSetting(middleKey(mode), int(firstMiddle(mode))).toInt());
}

void ViewMode::setMiddle(int mode, Middle middle)
{
    writeDesignerSetting(middleKey(mode), int(middle));
}

void ViewMode::save(const QMainWindow &window, int mode)
{
    writeDesignerSetting(layoutKey(mode), window.saveState());
}

bool ViewMode::restore(QMainWindow &window, int mode)
{
    const QByteArray state = readDesignerSetting(layoutKey(mode)).toByteArray();
    if (state.isEmpty())
        return false;
    putAway(window);
    // While Qt makes the tab bars of a hidden window, it forgets how wide the panes are to be. The second time they are there.
    if (!window.isVisible())
        window.restoreState(state);
    return window.restoreState(state);
}

void ViewMode::arrangeAnew(QMainWindow &window, int mode)
{
    putAway(window);
    const Place::Window size = window.height() >= leastTallHeight ? Place::Tall : Place::Short;
    QList<QDockWidget *> placed;
    QList<int> widths;
    QList<int> heights;
    QDockWidget *before = nullptr;
    Qt::DockWidgetArea area = Qt::NoDockWidgetArea;
    for (const Place &place : places) {
        auto *dock = window.findChild<QDockWidget *>(QLatin1StringView(place.pane), Qt::FindDirectChildrenOnly);
        if (place.mode != mode || !dock || (place.window != Place::Any && place.window != size))
            continue;
        if (place.neighbour)
            before = window.findChild<QDockWidget *>(QLatin1StringView(place.neighbour), Qt::FindDirectChildrenOnly);
        placeDock(window, *dock, place, place.area == area ? before : nullptr);
        before = dock;
        area = place.area;
        if (place.how == Place::Behind)
            continue;
        placed << dock;
        widths << std::max(1, int(place.width * window.width()));
        heights << std::max(1, int(place.height * window.height()));
    }
    for (QDockWidget *dock : std::as_const(placed))
        dock->raise();
    // All are resized in one call, so that each can use the room that the others leave.
    window.resizeDocks(placed, widths, Qt::Horizontal);
    window.resizeDocks(placed, heights, Qt::Vertical);
}

} // namespace Pictora
