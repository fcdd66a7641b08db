#include "designer/shell/view_modes.h"

#include "designer/widgets/designer_settings.h"

#include <QDockWidget>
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

// The panes of each mode, in the order of placing: each one first in its area, or beside, below or behind the one before it.
struct Place
{
    int mode;
    const char *pane;
    Qt::DockWidgetArea area;
    enum How { First, Beside, Below, Behind } how;
    double width, height; // shares of the window
};

constexpr Qt::DockWidgetArea left = Qt::LeftDockWidgetArea, right = Qt::RightDockWidgetArea, bottom = Qt::BottomDockWidgetArea;

constexpr Place places[] = {
    {ViewMode::Design, "Elements", left, Place::First, 0.17, 0},
    {ViewMode::Design, "Flows", right, Place::First, 0.22, 0.35},
    {ViewMode::Design, "Properties", right, Place::Below, 0.22, 0.65},
    {ViewMode::Design, "Folders", bottom, Place::First, 0.25, 0.25},
    {ViewMode::Design, "Files", bottom, Place::Beside, 0.53, 0.25},

    {ViewMode::Test, "Elements", left, Place::First, 0.17, 0},
    {ViewMode::Test, "Flows", right, Place::First, 0.22, 0.35},
    {ViewMode::Test, "Properties", right, Place::Below, 0.22, 0.65},
    {ViewMode::Test, "Folders", bottom, Place::First, 0.25, 0.4},
    {ViewMode::Test, "Files", bottom, Place::Beside, 0.53, 0.2},
    {ViewMode::Test, "Messages", bottom, Place::Below, 0.53, 0.3},
    {ViewMode::Test, "Progress", bottom, Place::Behind, 0, 0},
    {ViewMode::Test, "Dashboard", bottom, Place::Behind, 0, 0},

    {ViewMode::Run, "Flows", left, Place::First, 0.2, 0},
    {ViewMode::Run, "Dashboard", bottom, Place::First, 0.35, 0.4},
    {ViewMode::Run, "Progress", bottom, Place::Beside, 0.65, 0.2},
    {ViewMode::Run, "Messages", bottom, Place::Below, 0.53, 0.3},

    {ViewMode::Messages, "Messages", bottom, Place::First, 0, 0.5},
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

// Into the window, but out of sight: what isn't in it is not in its stored state either, and what a state doesn't know stays as
// it is.
void putAway(QMainWindow &window)
{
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
    return mode <= Run ? Middle::Canvas : mode == Users ? Middle::Users : Middle::Nothing;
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
    return window.restoreState(state);
}

void ViewMode::arrangeAnew(QMainWindow &window, int mode)
{
    putAway(window);
    QList<QDockWidget *> placed;
    QList<int> widths, heights;
    QDockWidget *before = nullptr;
    Qt::DockWidgetArea area = Qt::NoDockWidgetArea;
    for (const Place &place : places) {
        auto *dock = window.findChild<QDockWidget *>(QLatin1StringView(place.pane), Qt::FindDirectChildrenOnly);
        if (place.mode != mode || !dock)
            continue;
        placeDock(window, *dock, place, place.area == area ? before : nullptr);
        before = dock;
        area = place.area;
        if (place.how == Place::Behind)
            continue;
        placed << dock;
        widths << std::max(1, int(place.width * window.width()));
        heights << std::max(1, int(place.height * window.height()));
    }
    window.resizeDocks(placed, widths, Qt::Horizontal); // together: each one gives the others what it doesn't take
    window.resizeDocks(placed, heights, Qt::Vertical);
}

} // namespace Pictora
