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
    QWidget &canvas; // its actions() are the commands of the main window
    QPointF point;   // in the scene
    QString problem; // of the element, from the dashboard
};

// The context menu for what is at the place; null when there is nothing to offer. Selects what it is about. The entries are
// named by their commands ("CNT_COPY").
QMenu *makeCanvasMenu(const MenuPlace &place);
QMenu *makeTilesMenu(FlowView *tile, OstrelConnection &connection, const QWidget &canvas); // null: beside them

} // namespace Pictora
