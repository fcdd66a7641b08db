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

// The canvas: one flow, or tiles of several. Ctrl and the wheel zoom, the middle button drags the ground. Commands of the main
// window (align, select all, tiles ...) reach its context menus as the widget's own actions().
class FlowDesignArea : public QGraphicsView
{
    Q_OBJECT

public:
    FlowDesignArea(ShownFlows &shown, ElementCatalogue &catalogue, OstrelConnection &connection, QWidget *parent = nullptr);

    void setCreateAction(QAction *createFlow); // offered while there is no flow to show
    void addElement(const QString &type);      // where the last context menu was opened, else in the middle
    void scaleToFit(bool fit);                 // remembered for the flow
    bool isScaledToFit() const;
    void zoom(qreal steps);
    void showTilesAnew(); // their number or size has changed
    FlowView *selectedTile() const;
    void setProblems(const QMap<std::pair<QString, QString>, QString> &problems); // flow and element id: message

signals:
    void folderChosen(const QString &path); // the folders pane goes there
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
    void scrollTo(const QPointF &point, const QPoint &place); // of the scene, to this place of the viewport
    void keepPlace();
    void showPlace();
    void showBars();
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
    QWidget *m_createButton = nullptr;
    std::unique_ptr<QObject> m_watch; // ends the connections with the flow that is shown
    QMap<std::pair<QString, QString>, QString> m_problems;
    QMap<QString, std::pair<qreal, QPointF>> m_places; // flow id: scale and corner when it was last shown
    std::optional<QPointF> m_menuAt;
    std::optional<QPoint> m_draggedFrom; // the ground, with the middle button
    QTimer *m_scrolling;                 // while something is dragged over the edge
    QPoint m_pointer;
};

} // namespace Pictora
