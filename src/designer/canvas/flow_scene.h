#pragma once

#include "designer/canvas/connection_item.h"

#include <QGraphicsScene>
#include <QPointer>

class OstrelConnection;

namespace Pictora {

class CanvasCommands;
class FlowView;
class JobCounter;
class NameEditor;

// Shows one flow and lets people draw in it. showFlow() compares with what is shown, by id: it serves the first look, every
// edit, undo, redo and the server's answers. Mouse and keys go by the mode that the scene is in.
class FlowScene : public QGraphicsScene
{
    Q_OBJECT

public:
    FlowScene(FlowView &view, OstrelConnection &connection);
    ~FlowScene() override;

    void showFlow();
    void showSelection();
    void countJobs(const QRectF &visible);                     // at the elements in sight; none: it rests
    void showProblems(const QMap<QString, QString> &problems); // element id: message, from the dashboard
    void setActiveLook(bool active);                           // the keyboard is here
    QRectF contentRect() const;                                // what is drawn; empty without elements
    bool isEmpty() const { return m_elements.isEmpty() && m_header.isNull(); }

    FlowView &view() const { return m_view; }
    CanvasCommands &commands() { return *m_commands; }
    FlowItem *flowItem(const QString &id) const;
    FlowItem *flowItemAt(const QPointF &point) const;
    QString elementAt(const QPointF &point) const;
    QStringList connectionsUnder(const QString &element) const;

    bool isNaming() const { return m_mode == Mode::Naming; }
    void editName(const QString &id);
    void startConnection(const QString &source); // ends with a click on a target or free ground
    bool stepOn(bool forward);                   // to the next element; false: there is none
    void leaveMode();
    void pointerLeft();
    QPoint freePlace(QPointF middle) const; // for a new element: there, or to the right of what lies there
    void reveal(const QStringList &ids);    // unless one of them is in sight
    bool followsPointer() const { return m_mode > Mode::Pressed && m_mode != Mode::Naming; }
    void makeRoomFor(const QRectF &rect);
    void fitSceneRect(); // to the flow, and to what is in sight: nothing jumps
    void showToolTip(const QPointF &point, const QPoint &globalPlace, QWidget *over) const;

signals:
    void folderChosen(const QString &path);
    void retryProcess(const QString &element);         // what the dashboard told about it
    void trafficTypeWanted(const QString &connection); // a new one that could carry data or logs

protected:
    void drawBackground(QPainter *painter, const QRectF &rect) override;
    void mousePressEvent(QGraphicsSceneMouseEvent *event) override;
    void mouseMoveEvent(QGraphicsSceneMouseEvent *event) override;
    void mouseReleaseEvent(QGraphicsSceneMouseEvent *event) override;
    void mouseDoubleClickEvent(QGraphicsSceneMouseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void keyReleaseEvent(QKeyEvent *event) override;
    void dragEnterEvent(QGraphicsSceneDragDropEvent *event) override;
    void dragMoveEvent(QGraphicsSceneDragDropEvent *event) override;
    void dragLeaveEvent(QGraphicsSceneDragDropEvent *event) override;
    void dropEvent(QGraphicsSceneDragDropEvent *event) override;

private:
    enum class Mode { Resting, Pressed, Framing, Moving, Connecting, MovingEnd, Bending, Naming };
    class Band;

    void showElements();
    void showConnections();
    void showBackground();
    void forgetJobs();
    bool isCounted(const ZECore::FlowObject &element) const;
    void setRoom(const QRectF &room);
    void hover(const QPointF &point);
    void followTarget(const QPointF &point);
    void showCopying(bool copies);

    void press(QGraphicsSceneMouseEvent *event);
    void pressItem(FlowItem &item, QGraphicsSceneMouseEvent *event);
    void drag(QGraphicsSceneMouseEvent *event);
    void beginMoving();
    void moveBy(const QPointF &distance);
    void frame(const QPointF &point);
    void release(QGraphicsSceneMouseEvent *event);
    void clicked(const QPointF &point, Qt::KeyboardModifiers modifiers);
    void finishMoving();
    void finishConnecting(const QPointF &point);
    void finishMovingEnd(const QPointF &point, bool copy);
    void showAllowed();
    void showCursor(Qt::CursorShape shape);
    QString connectionFor(const QString &newType, const QPointF &point) const;

    FlowView &m_view;
    CanvasCommands *const m_commands;
    QMap<QString, ElementItem *> m_elements;
    QMap<QString, ConnectionItem *> m_connections;
    QMap<QString, QString> m_problems;
    std::unique_ptr<JobCounter> m_jobCounter;
    std::unique_ptr<Band> m_band;
    QPointer<NameEditor> m_nameEditor;
    QPixmap m_background, m_header;
    QString m_backgroundPath, m_headerPath;
    bool m_isActive = true;

    Mode m_mode = Mode::Resting;
    QPointF m_pressedAt;
    QString m_pressed;          // the item under the button, or the connection whose end or corner moves
    bool m_wasSelected = false; // it was the only selected one before
    bool m_destinationEnd = false;
    QString m_source, m_hovered, m_target;
    QMap<QString, QPointF> m_places; // of the elements that move, when they began
    QStringList m_selectedBefore;    // the frame adds to these
    QStringList m_framed;            // selected when the button is released: nobody else has to follow each step
};

} // namespace Pictora
