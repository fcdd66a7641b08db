#pragma once

#include "designer/canvas/shown_flows.h"

#include <QGraphicsView>
#include <QMap>

class OstrelConnection;
class QMenu;

namespace Pictora {

class ElementCatalogue;
class FlowScene;
class FlowTiles;
class StateBadge;

// The canvas: one flow, or tiles of several. Ctrl and the wheel zoom, the middle button drags the ground. Commands of the main
// window (align, select all, tiles ...) reach its context menus as the widget's own actions().
class FlowDesignArea : public QGraphicsView
{
    Q_OBJECT

public:
    FlowDesignArea(ShownFlows &shown, ElementCatalogue &catalogue, OstrelConnection &connection, QWidget *parent = nullptr);

    // The action that is offered while there is no flow to show.
    void setCreateAction(QAction *createFlow);

    // Adds an element in the middle of the visible area, or draws a connection from the selected one.
    void addElement(const QString &type);

    // The choice is remembered for the flow.
    void scaleToFit(bool fit);

    bool isScaledToFit() const;
    void zoom(qreal steps);

    // Lays the tiles out again after their number or size has changed.
    void showTilesAnew();

    FlowView *selectedTile() const;

    // The dashboard's messages, keyed by flow id and element id.
    void setProblems(const QMap<std::pair<QString, QString>, QString> &problems);

signals:
    // Asks the folders pane to show this folder.
    void folderChosen(const QString &path);

    // Asks the properties pane to take the keyboard.
    void propertiesWanted();

    void retryProcess(const QString &flowId, const QString &elementId);

protected:
    bool viewportEvent(QEvent *event) override;
    bool event(QEvent *event) override;
    bool focusNextPrevChild(bool next) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void wheelEvent(QWheelEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    void focusOutEvent(QFocusEvent *event) override;
    void leaveEvent(QEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;
    void drawForeground(QPainter *painter, const QRectF &rect) override;

private:
    void showFlows();
    void watch(FlowScene &scene);
    void speakOf(const FlowView &flow, const QStringList &ids);

    // Scrolls so that a point of the scene lies at a place of the viewport.
    void scrollTo(const QPointF &point, const QPoint &place);

    void keepPlace();
    void showPlace();
    void revealFlow();
    void showBars();
    void showBadge();
    void showScale();
    void countJobs();
    void scrollOn();
    QString sentence() const;
    FlowScene *flowScene() const;

    ShownFlows &m_shown;
    ElementCatalogue &m_catalogue;
    OstrelConnection &m_connection;
    QGraphicsScene *m_empty;
    FlowTiles *m_tiles;
    StateBadge *m_badge;
    QWidget *m_createButton = nullptr;

    // The context of the signal connections to the flow that is shown.
    std::unique_ptr<QObject> m_watch;

    QMap<std::pair<QString, QString>, QString> m_problems;

    // The scale and the top left corner of each flow when it was last shown, by flow id.
    QMap<QString, std::pair<qreal, QPointF>> m_places;

    // Set while the ground is dragged with the middle button.
    std::optional<QPoint> m_draggedFrom;

    // Runs while something is dragged beyond the edge.
    QTimer *m_scrolling;

    QPoint m_pointer;
};

} // namespace Pictora
