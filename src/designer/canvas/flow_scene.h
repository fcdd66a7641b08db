#pragma once

#include "designer/canvas/connection_item.h"

#include <QFuture>
#include <QGraphicsScene>
#include <QPointer>

class OstrelConnection;

namespace Pictora {

class CanvasCommands;
class FlowView;
class JobCounter;
class NameEditor;
enum class Allowed;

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

    // Counts the jobs at the elements in the rectangle. An empty one stops the counting.
    void countJobs(const QRectF &visible);

    // Takes the dashboard's messages, keyed by element id. They show while the flow runs.
    void showProblems(const QMap<QString, QString> &problems);

    // True for an element that the dashboard reports a problem with.
    bool hasProblem(const QString &element) const;

    // True for a problem jobs element with jobs, and where hasProblem() is.
    bool canRetry(const QString &element) const;

    void retry(const QString &element);

    // Tells whether the canvas has the keyboard focus.
    void setActiveLook(bool active);

    // The bounds of what is drawn. Empty without elements.
    QRectF contentRect() const;

    // The colour below the drawing. It tells whether the flow can be changed.
    QColor ground() const;

    bool isEmpty() const { return m_elements.isEmpty() && m_header.image.isNull(); }

    FlowView &view() const { return m_view; }
    CanvasCommands &commands() { return *m_commands; }
    FlowItem *flowItem(const QString &id) const;
    FlowItem *flowItemAt(const QPointF &point) const;
    QString elementAt(const QPointF &point) const;
    QStringList connectionsUnder(const QString &element) const;

    bool isNaming() const { return m_mode == Mode::Naming; }
    void editName(const QString &id);

    // Begins to draw a connection from the element, if it can have one more. A click on a target or on free ground ends it.
    void startConnection(const QString &source);

    // Selects the next or the previous element or connection. False when there is none.
    bool stepOn(bool forward);

    void leaveMode();
    void pointerLeft();

    // A position for a new element: at the point, or to the right of what lies there.
    QPoint freePlace(QPointF middle) const;

    // Scrolls to the objects unless one of them is visible.
    void reveal(const QStringList &ids);

    // Scrolls to the flow's upper left corner unless some of it is visible.
    void revealAny();

    bool followsPointer() const { return m_mode > Mode::Pressed && m_mode != Mode::Naming; }
    void makeRoomFor(const QRectF &rect);

    // Fits the scene to the flow and the visible area, so that the view does not jump.
    void fitSceneRect();

    void showToolTip(const QPointF &point, const QPoint &globalPlace, QWidget *over) const;

signals:
    void folderChosen(const QString &path);

    // The user goes on to the properties of what is selected.
    void propertiesWanted();

    // The user wants to retry what the dashboard reported for the element.
    void retryProcess(const QString &element);

    // While a connection is drawn, another element would be its target. An empty id means none.
    void targetChanged(const QString &id);

    // A new connection could carry data or logs, and the user has to choose.
    void trafficTypeWanted(const QString &connection);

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
    // A point at which no item lies.
    static constexpr QPointF nowhere{-1e6, -1e6};

    enum class Mode { Resting, Pressed, Framing, Moving, Connecting, MovingEnd, Bending, Naming };
    class Band;
    struct Picture
    {
        QString path;

        // Null until it has been read.
        QPixmap image;
    };

    QRectF partToSee(const QString &id) const;
    bool isAnySeen(const QStringList &ids, const QRectF &inSight) const;
    void showState();
    void showElements();
    void showConnections();
    void showBackground();

    // Shows the picture, which is one of ours, as soon as it has been read: from a share, that may take a while.
    QFuture<void> showPicture(Picture *, QString path);

    void forgetJobs();
    bool isCounted(const ZECore::FlowObject &element) const;
    void setRoom(const QRectF &room);
    void hover(const QPointF &point);
    void followTarget(const QPointF &point);
    void showCopying(bool copies);

    void press(QGraphicsSceneMouseEvent *event);
    void pressItem(FlowItem &item, QGraphicsSceneMouseEvent *event);
    void drag(QGraphicsSceneMouseEvent *event);
    void moveByKey(QKeyEvent *event, QPoint by);
    QList<FlowItem *> wayOfSteps() const;
    void beginMoving();
    void moveBy(const QPointF &distance);
    void frame(const QPointF &point);
    void release(QGraphicsSceneMouseEvent *event);
    void clicked(const QPointF &point, Qt::KeyboardModifiers modifiers);
    void finishMoving();
    void finishConnecting(const QPointF &point);
    void finishMovingEnd(const QPointF &point, bool copy);
    void showAllowed();
    Allowed allowedAt(const QString &element) const;
    void showCursor(Qt::CursorShape shape);
    QString connectionFor(const QString &newType, const QPointF &point) const;

    FlowView &m_view;
    CanvasCommands *const m_commands;
    QMap<QString, ElementItem *> m_elements;
    QMap<QString, ConnectionItem *> m_connections;
    ZECore::FlowPtr m_shown;
    QMap<QString, QString> m_problems;
    std::unique_ptr<JobCounter> m_jobCounter;
    std::unique_ptr<Band> m_band;
    QPointer<NameEditor> m_nameEditor;
    Picture m_background;
    Picture m_header;
    bool m_isActive = true;

    Mode m_mode = Mode::Resting;
    QPointF m_pressedAt;

    // The item under the button, or the connection whose end or corner moves.
    QString m_pressed;

    // True when the pressed item was the only selected one before.
    bool m_wasSelected = false;

    bool m_destinationEnd = false;

    // True while the connection stays and a copy of it is led elsewhere.
    bool m_copies = false;

    QString m_source;
    QString m_hovered;
    QString m_target;

    // Where the moving elements were when the drag began.
    QMap<QString, QPointF> m_places;

    // The rubber band adds to this selection.
    QStringList m_selectedBefore;

    // Inside the rubber band. They are selected when the button is released, to spare the listeners each step.
    QStringList m_framed;
};

} // namespace Pictora
