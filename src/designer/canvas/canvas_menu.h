#pragma once

#include <QPointF>
#include <QString>

class OstrelConnection;
class QMenu;
class QWidget;

namespace Pictora {

class ElementCatalogue;
class FlowScene;
class FlowView;

struct MenuPlace
{
    FlowScene &scene;
    ElementCatalogue &catalogue;
    OstrelConnection &connection;

    // Its actions() are the commands of the main window.
    QWidget &canvas;

    // The clicked point, in scene coordinates.
    QPointF point;
};

// The context menu for what is at the place; null when there is nothing to offer. Selects what it is about. The entries are
// named by their commands ("CNT_COPY").
QMenu *makeCanvasMenu(const MenuPlace &place);

// The context menu of a tile, or of the ground between the tiles when `tile` is null.
QMenu *makeTilesMenu(FlowView *tile, OstrelConnection &connection, const QWidget &canvas);

} // namespace Pictora
