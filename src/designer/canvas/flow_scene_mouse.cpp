// Mouse and keys of the canvas: one switch over the mode for each event.
#include "designer/canvas/backing_folders.h"
#include "designer/canvas/band.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/connection_rules.h"
#include "designer/canvas/flow_view.h"
#include "designer/canvas/name_editor.h"
#include "designer/canvas/traffic_lights.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QGraphicsSceneMouseEvent>
#include <QGraphicsView>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QStyleHints>

using namespace Qt::StringLiterals;
using ZECore::FlowObject;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

namespace {

// The pixels stepOn() keeps free around an item that it scrolls into sight.
constexpr int marginInSight = 24;

// Either key is enough, and further modifiers do not matter. The press, the drag and the click
// share this test, so a gesture keeps its meaning while the key is held.
bool adds(Qt::KeyboardModifiers modifiers)
{
    return modifiers & (Qt::ControlModifier | Qt::ShiftModifier);
}

// The list is a copy, so the selection stays as it is until select() gets the result. With {a, b},
// toggling b gives {a}, and toggling c gives {a, b, c}.
QStringList toggled(QStringList ids, const QString &id)
{
    if (!ids.removeOne(id))
        ids << id;
    return ids;
}

} // namespace

void FlowScene::mousePressEvent(QGraphicsSceneMouseEvent *event)
{
    // press() takes this back for any button but the left one.
    event->accept();
    switch (m_mode) {
    case Mode::Naming:
        // A click in the editor belongs to the editor. A click elsewhere finishes the name first
        // and then acts as an ordinary press at that place.
        if (m_nameEditor && m_nameEditor->sceneBoundingRect().contains(event->scenePos()))
            return QGraphicsScene::mousePressEvent(event);
        leaveMode();
        return press(event);
    case Mode::Connecting:
        return event->button() == Qt::LeftButton ? finishConnecting(event->scenePos()) : leaveMode();
    // Another button pressed during a drag comes here too. press() ignores it, so the drag goes
    // on.
    default:
        return press(event);
    }
}

void FlowScene::mouseMoveEvent(QGraphicsSceneMouseEvent *event)
{
    const QPointF point = event->scenePos();
    // A dialog that has opened during a drag gets the release.
    const bool isDrag = m_mode != Mode::Resting && m_mode != Mode::Connecting && m_mode != Mode::Naming;
    // Without the button the drag is cancelled, not finished. The switch below then finds Resting
    // and only hovers. Connecting is no drag in this sense, because it goes on between two clicks
    // with no button held.
    if (isDrag && !event->buttons().testFlag(Qt::LeftButton))
        leaveMode();
    switch (m_mode) {
    case Mode::Resting:
        return hover(point);
    case Mode::Pressed:
        return drag(event);
    case Mode::Framing:
        return frame(point);
    case Mode::Moving:
        // The distance counts from the press, not from the last move, so rounding to whole
        // positions does not add up.
        return moveBy(point - m_pressedAt);
    case Mode::MovingEnd:
        // Ctrl must be the only modifier here, unlike in adds(). The key handlers cover the case
        // that Ctrl changes while the pointer rests.
        showCopying(event->modifiers() == Qt::ControlModifier);
        return followTarget(point);
    case Mode::Connecting:
        return followTarget(point);
    case Mode::Bending: {
        ConnectionItem &bent = *m_connections[m_pressed];
        // Only the item bends. The flow gets the factor in release().
        return bent.bend(corneringFactorFor(bent.source().center(), bent.destination().center(), point));
    }
    case Mode::Naming:
        return QGraphicsScene::mouseMoveEvent(event);
    }
}

void FlowScene::mouseReleaseEvent(QGraphicsSceneMouseEvent *event)
{
    if (event->button() == Qt::LeftButton)
        release(event);
    else if (m_mode == Mode::Naming)
        QGraphicsScene::mouseReleaseEvent(event);
    // A finished gesture leaves the cursor and the marks of its mode behind, so they are renewed
    // without waiting for the next move.
    if (m_mode == Mode::Resting)
        hover(event->scenePos());
}

void FlowScene::release(QGraphicsSceneMouseEvent *event)
{
    const QPointF point = event->scenePos();
    switch (m_mode) {
    case Mode::Pressed:
        // The press never became a move, so it counts as a click. After a drag with Ctrl or Shift
        // the mode is still Pressed too, but clicked() returns early while the key is held.
        m_mode = Mode::Resting;
        return clicked(point, event->modifiers());
    case Mode::Framing:
        // leaveMode() removes the band and restores the marks of the old selection, but keeps
        // m_framed for the next line.
        leaveMode();
        return m_view.select(m_framed);
    case Mode::Moving:
        return finishMoving();
    case Mode::MovingEnd:
        return finishMovingEnd(point, event->modifiers() == Qt::ControlModifier);
    case Mode::Bending: {
        // The mode is set by hand, because leaveMode() would bend the connection back to the
        // factor stored in the flow.
        const int factor = m_connections[m_pressed]->corneringFactor();
        m_mode = Mode::Resting;
        return edits::bendConnections(m_view, {m_pressed}, factor);
    }
    // The release of the double click that started the connection comes here as well. It is close
    // to m_pressedAt, so the connection stays open.
    case Mode::Connecting:
        // The connection is drawn in one go from the handle, or else the next click ends it.
        if (QLineF(point, m_pressedAt).length() > ElementItem::pictureSize)
            finishConnecting(point);
        return;
    case Mode::Naming:
        return QGraphicsScene::mouseReleaseEvent(event);
    case Mode::Resting:
        return;
    }
}

void FlowScene::mouseDoubleClickEvent(QGraphicsSceneMouseEvent *event)
{
    if (m_mode == Mode::Naming && m_nameEditor && m_nameEditor->sceneBoundingRect().contains(event->scenePos()))
        return QGraphicsScene::mouseDoubleClickEvent(event);
    event->accept();
    const QString element = elementAt(event->scenePos());
    // Double clicks with a modifier, or on a connection, start nothing.
    if (event->button() == Qt::LeftButton && !event->modifiers() && !element.isEmpty())
        startConnection(element);
}

void FlowScene::keyPressEvent(QKeyEvent *event)
{
    // While a name is typed, Delete, Escape and the arrows must not reach the selection.
    if (m_mode == Mode::Naming)
        return QGraphicsScene::keyPressEvent(event);
    switch (event->key()) {
    case Qt::Key_Control:
        if (m_mode == Mode::MovingEnd)
            showCopying(true);
        return;
    case Qt::Key_Return:
    case Qt::Key_Enter:
        // The centre of the target stands in for a click, because finishConnecting() looks up the
        // element at a point. Without a target the key is ignored.
        if (m_mode == Mode::Connecting && !m_target.isEmpty())
            return finishConnecting(m_elements[m_target]->center());
        if (m_mode == Mode::Resting)
            return emit propertiesWanted();
        return event->ignore();
    case Qt::Key_F2:
        return editName(m_view.selectedIds().value(0));
    case Qt::Key_Escape:
        // Escape first cancels what is going on. Pressed again at rest, it clears the selection.
        return m_mode == Mode::Resting ? m_view.select({}) : leaveMode();
    case Qt::Key_Delete:
    case Qt::Key_Backspace:
        return edits::removeSelection(m_view);
    case Qt::Key_Left:
        return moveByKey(event, {-1, 0});
    case Qt::Key_Right:
        return moveByKey(event, {1, 0});
    case Qt::Key_Up:
        return moveByKey(event, {0, -1});
    case Qt::Key_Down:
        return moveByKey(event, {0, 1});
    default:
        event->ignore();
    }
}

// The canvas scrolls when there is nothing to move.
void FlowScene::moveByKey(QKeyEvent *event, QPoint by)
{
    if (!edits::nudgeSelection(m_view, by))
        event->ignore();
}

// The elements from left to right, and after each the connections that leave it. While a connection is drawn, only its possible
// targets.
QList<FlowItem *> FlowScene::wayOfSteps() const
{
    QList<ElementItem *> elements = m_elements.values();
    // Elements with the same x are ordered from top to bottom. With A at (0, 0), B at (0, 100), C
    // at (200, 0) and a connection from A to C, the way is A, the connection, B, C.
    std::sort(elements.begin(), elements.end(), [](const ElementItem *one, const ElementItem *other) {
        return std::pair(one->x(), one->y()) < std::pair(other->x(), other->y());
    });
    QMultiMap<QString, FlowItem *> leaving;
    // The map stays empty while connecting, so the way below has elements only.
    if (m_mode != Mode::Connecting)
        for (ConnectionItem *connection : m_connections)
            leaving.insert(connection->source().id(), connection);
    QList<FlowItem *> way;
    for (ElementItem *element : std::as_const(elements)) {
        // showAllowed() does not mark the source as forbidden, so it is left out by its id.
        const bool isNoTarget = element->marks().testFlag(FlowItem::Forbidden) || element->id() == m_source;
        if (m_mode != Mode::Connecting || !isNoTarget)
            way << element << leaving.values(element->id());
    }
    return way;
}

// Stepping back without a selection leaves the canvas.
bool FlowScene::stepOn(bool forward)
{
    // A drag or a name being typed ends before the step. A connection being drawn goes on, and the
    // step chooses its target.
    if (m_mode != Mode::Connecting)
        leaveMode();
    const QList<FlowItem *> way = wayOfSteps();
    const QString now = m_mode == Mode::Connecting ? m_target : m_view.selectedIds().value(0);
    // With nothing current the index is -1. Stepping forward then gives 0, the first item, and
    // stepping back gives -2, which is out of range.
    const qsizetype index = way.indexOf(flowItem(now));
    const qsizetype next = index + (forward ? 1 : -1);
    // Beyond either end, false tells the caller that no step was taken. While connecting the
    // answer is true, so the step counts as used although the target stays.
    if (next < 0 || next >= way.size())
        return m_mode == Mode::Connecting;
    if (m_mode == Mode::Connecting)
        followTarget(way[next]->center());
    else
        m_view.select({way[next]->id()});
    for (QGraphicsView *shown : views())
        shown->ensureVisible(way[next], marginInSight, marginInSight);
    return true;
}

void FlowScene::keyReleaseEvent(QKeyEvent *event)
{
    // The line and the allowed ends change as soon as Ctrl is let go, even if the pointer does not
    // move.
    if (m_mode == Mode::MovingEnd && event->key() == Qt::Key_Control)
        showCopying(false);
    QGraphicsScene::keyReleaseEvent(event);
}

// Cancels a drag, and puts back what was being moved.
void FlowScene::leaveMode()
{
    // The mode is at rest before anything is undone, so a call that comes back here while the name
    // is being finished does not undo it twice.
    const Mode left = std::exchange(m_mode, Mode::Resting);
    if (left == Mode::Naming && m_nameEditor)
        m_nameEditor->finish(true);
    // A drag changes only the position of the items. Each is set again from its object, which
    // still has the old place. An element that has gone in the meantime is skipped.
    if (left == Mode::Moving)
        for (auto place = m_places.begin(); place != m_places.end(); ++place)
            if (ElementItem *element = m_elements.value(place.key()))
                element->setElement(element->object());
    // The frame marked elements without changing the selection of the view, so the marks are taken
    // from there again.
    if (left == Mode::Framing)
        showSelection();
    // The check comes first because the subscript would insert a null item for a connection that
    // no longer exists.
    if (left == Mode::Bending && m_connections.contains(m_pressed))
        m_connections[m_pressed]->bend(m_connections[m_pressed]->object().getFieldAsInt(XMLKey::CORNERINGFACTOR));
    if (m_band->scene())
        removeItem(m_band.get());
    m_band->setCopying(false);
    // The places, the source and the target are cleared here, so the finishing methods copy what
    // they need before they call this. m_pressed, m_framed and m_destinationEnd are kept, and some
    // callers read them afterwards.
    m_places.clear();
    m_source.clear();
    m_target.clear();
    const auto unmark = [](FlowItem &item) {
        item.setMark(FlowItem::Target, false);
        item.setMark(FlowItem::Forbidden, false);
    };
    for (ElementItem *element : std::as_const(m_elements))
        unmark(*element);
    for (ConnectionItem *connection : std::as_const(m_connections)) {
        unmark(*connection);
        // The elements are back in their places by now, so the lines are routed to the right ends.
        if (left == Mode::Moving)
            connection->reroute();
    }
}

// Resting: what is under the pointer shows what can be done with it.
void FlowScene::hover(const QPointF &point)
{
    FlowItem *item = flowItemAt(point);
    const QString id = item ? item->id() : QString();
    showCursor(item ? Qt::PointingHandCursor : Qt::ArrowCursor);
    // Marks and handle change only when the pointer reaches another item. Either lookup can fail:
    // the old item may have been removed, or it may be a connection, which has no handle.
    if (id != m_hovered) {
        if (FlowItem *left = flowItem(m_hovered))
            left->setMark(FlowItem::Hovered, false);
        if (ElementItem *left = m_elements.value(m_hovered))
            left->showHandle(false);
        m_hovered = id;
        if (item)
            item->setMark(FlowItem::Hovered);
        // The rules are asked once on entering, not at each move. startConnection() checks them
        // again.
        if (ElementItem *element = m_elements.value(id))
            element->showHandle(m_view.isEditable() && ConnectionRules::acceptsOutgoingConnection(*m_view.flow(), id));
    }
}

void FlowScene::press(QGraphicsSceneMouseEvent *event)
{
    if (event->button() != Qt::LeftButton)
        return event->ignore();
    m_pressedAt = event->scenePos();
    FlowItem *item = flowItemAt(m_pressedAt);
    if (item)
        return pressItem(*item, event);
    // The frame adds to this list, which is empty without Ctrl or Shift. m_framed starts with the
    // same ids, so a press and release without a move selects just these.
    m_framed = m_selectedBefore = adds(event->modifiers()) ? m_view.selectedIds() : QStringList();
    m_view.select(m_selectedBefore);
    m_mode = Mode::Framing;
}

void FlowScene::pressItem(FlowItem &item, QGraphicsSceneMouseEvent *event)
{
    m_pressed = item.id();
    ElementItem *element = m_elements.value(m_pressed);
    if (element && element->hasHandleAt(m_pressedAt))
        return startConnection(m_pressed);
    // An id that is not among the elements belongs to a connection, so the subscript finds it.
    const auto part = element ? ConnectionItem::Part::None : m_connections[m_pressed]->partAt(m_pressedAt);
    if (part == ConnectionItem::Part::Corner) {
        m_mode = Mode::Bending;
        return;
    }
    if (part == ConnectionItem::Part::SourceEnd || part == ConnectionItem::Part::DestinationEnd) {
        m_mode = Mode::MovingEnd;
        m_destinationEnd = part == ConnectionItem::Part::DestinationEnd;
        // The source is the end that stays, whichever way the connection runs. Dragging the
        // destination end of a connection from A to B makes it A, dragging the source end makes it
        // B. followTarget() draws the line from there.
        m_source = (m_destinationEnd ? m_connections[m_pressed]->source() : m_connections[m_pressed]->destination()).id();
        addItem(m_band.get());
        showCopying(event->modifiers() == Qt::ControlModifier);
        // showCopying() renews the forbidden marks only when the copying changes, so they are set
        // here for the start of the drag.
        showAllowed();
        return followTarget(m_pressedAt);
    }
    // This must be read before the selection changes below. clicked() edits the name only if the
    // item was the sole selection before the press.
    m_wasSelected = m_view.selectedIds() == QStringList(m_pressed);
    // A plain press on a selected item keeps the others selected, so that all of them can be
    // dragged. If no drag follows, clicked() narrows the selection to this item.
    if (adds(event->modifiers()))
        m_view.select(toggled(m_view.selectedIds(), m_pressed));
    else if (!m_view.selectedIds().contains(m_pressed))
        m_view.select({m_pressed});
    if (element && hasBackingFolder(element->object()))
        emit folderChosen(backingFolder(element->object()));
    m_mode = Mode::Pressed;
}

void FlowScene::drag(QGraphicsSceneMouseEvent *event)
{
    if (adds(event->modifiers())) {
        // The drag selects what it passes over. The press has selected or deselected the first one already.
        const QString passed = elementAt(event->scenePos());
        if (!passed.isEmpty() && passed != m_pressed && !m_view.selectedIds().contains(passed))
            m_view.select(m_view.selectedIds() << passed);
        return;
    }
    // The distance is in screen pixels, so the threshold is the same at every zoom. With a start
    // distance of 10, a move by 6 and 4 is enough.
    const QPoint distance = event->screenPos() - event->buttonDownScreenPos(Qt::LeftButton);
    const bool isFar = distance.manhattanLength() >= QGuiApplication::styleHints()->startDragDistance();
    if (isFar && m_view.isEditable() && m_elements.contains(m_pressed)) {
        // The whole distance since the press is applied at once, so the elements catch up with the
        // pointer.
        beginMoving();
        moveBy(event->scenePos() - m_pressedAt);
    }
}

void FlowScene::clicked(const QPointF &point, Qt::KeyboardModifiers modifiers)
{
    const FlowItem *item = flowItemAt(point);
    // A release over something else is no click. With Ctrl or Shift the press has already toggled
    // the item, and selecting it here would undo that.
    if (!item || item->id() != m_pressed || adds(modifiers))
        return;
    if (m_wasSelected && item->hasNameAt(point))
        return editName(m_pressed);
    m_view.select({m_pressed});
}

void FlowScene::frame(const QPointF &point)
{
    // Dragging up or left gives a negative size, which is turned round: from (100, 80) to (40, 20)
    // the frame starts at (40, 20) and is 60 wide and high.
    const QRectF frame = QRectF(m_pressedAt, point).normalized();
    if (!m_band->scene())
        addItem(m_band.get());
    m_band->showFrame(frame);
    // The list is built anew at each move, so elements the frame no longer touches drop out. The
    // view gets it only on release.
    m_framed = m_selectedBefore;
    for (ElementItem *element : std::as_const(m_elements)) {
        const bool wasSelected = m_selectedBefore.contains(element->id());
        const bool isTouched = element->outline()[0].intersects(frame);
        element->setMark(FlowItem::Selected, wasSelected || isTouched);
        if (isTouched && !wasSelected)
            m_framed << element->id();
    }
}

void FlowScene::beginMoving()
{
    m_mode = Mode::Moving;
    // moveBy() counts from these places. Selected connections have none and follow their ends.
    for (const QString &id : m_view.selectedIds())
        if (ElementItem *element = m_elements.value(id))
            m_places.insert(id, element->pos());
}

void FlowScene::moveBy(const QPointF &distance)
{
    QRectF moved;
    for (auto place = m_places.begin(); place != m_places.end(); ++place) {
        ElementItem &element = *m_elements[place.key()];
        element.setPos((place.value() + distance).toPoint());
        moved |= element.sceneBoundingRect();
    }
    makeRoomFor(moved);
    // Only a single element can be dropped into a connection. In this mode m_target is the id of
    // that connection, not of an element.
    const QString into = m_places.size() == 1
                             ? connectionUnder(*m_view.flow(), m_places.firstKey(), connectionsUnder(m_places.firstKey()))
                             : QString();
    for (ConnectionItem *connection : std::as_const(m_connections)) {
        if (m_places.contains(connection->source().id()) || m_places.contains(connection->destination().id()))
            connection->reroute();
        connection->setMark(FlowItem::Target, connection->id() == into);
    }
    m_target = into;
}

void FlowScene::finishMoving()
{
    QMap<QString, QPoint> places;
    for (auto place = m_places.begin(); place != m_places.end(); ++place)
        places.insert(place.key(), m_elements[place.key()]->pos().toPoint());
    // The places and the target are copied before leaveMode() puts the elements back and clears
    // both. The edit then starts from what the flow has.
    const QString into = m_target;
    leaveMode();
    edits::moveElements(m_view, places, into);
}

void FlowScene::startConnection(const QString &source)
{
    if (!m_view.isEditable() || !m_elements.contains(source) ||
        !ConnectionRules::acceptsOutgoingConnection(*m_view.flow(), source))
        return;
    // This clears m_source, so it comes before the new source is set. A source that is not allowed
    // has returned above and leaves the current mode alone.
    leaveMode();
    hover(nowhere);
    // The mode and the source must be set before showAllowed() and followTarget(), which read
    // both.
    m_mode = Mode::Connecting;
    m_source = source;
    m_view.select({source});
    addItem(m_band.get());
    showAllowed();
    // Until the pointer moves, the line points a little to the right of the source.
    followTarget(m_elements[source]->center() + QPointF(ElementItem::pictureSize, 0));
}

// Dims the elements that cannot be the other end.
void FlowScene::showAllowed()
{
    for (ElementItem *element : std::as_const(m_elements))
        element->setMark(FlowItem::Forbidden, allowedAt(element->id()) == Allowed::No && element->id() != m_source);
}

Allowed FlowScene::allowedAt(const QString &element) const
{
    return m_mode == Mode::MovingEnd
               ? ConnectionRules::canRelocate(*m_view.flow(), m_pressed, m_destinationEnd, element, m_copies)
               : ConnectionRules::canConnect(*m_view.flow(), m_source, element);
}

void FlowScene::followTarget(const QPointF &point)
{
    const QString under = elementAt(point);
    Allowed allowed = Allowed::No;
    if (!under.isEmpty())
        allowed = allowedAt(under);
    // A forbidden element is no target but stays in under, so the cursor can tell it from the
    // empty canvas.
    const QString target = allowed == Allowed::No ? QString() : under;
    const QString before = std::exchange(m_target, target);
    if (ElementItem *left = m_elements.value(before); left && before != target)
        left->setMark(FlowItem::Target, false);
    if (before != target)
        emit targetChanged(target);
    if (ElementItem *reached = m_elements.value(target))
        reached->setMark(FlowItem::Target);
    if (under.isEmpty() || under == m_source)
        showCursor(Qt::ArrowCursor);
    else
        showCursor(target.isEmpty() ? Qt::ForbiddenCursor : Qt::PointingHandCursor);
    m_band->showLine({m_elements[m_source]->center(), point}, !target.isEmpty(), allowed == Allowed::WithFolder);
}

// With Ctrl the connection stays, and a second one leads to the target.
void FlowScene::showCopying(bool copies)
{
    // Ctrl decides whether an end is moved or a connection added, and different elements may be
    // allowed for each.
    if (std::exchange(m_copies, copies) != copies)
        showAllowed();
    // The pressed connection is dimmed while it would give up its place, and clear again while it
    // would stay.
    m_connections[m_pressed]->setMark(FlowItem::Forbidden, !copies);
    m_band->setCopying(copies);
}

void FlowScene::finishConnecting(const QPointF &point)
{
    // The target is looked up again at the final point, since the last move may have been
    // elsewhere.
    followTarget(point);
    const QString from = m_source;
    const QString to = m_target;
    leaveMode();
    const QString made = to.isEmpty() ? QString() : edits::connectElements(m_view, from, to);
    if (made.isEmpty())
        return;
    // The edit may have replaced the flow, so the connection is read from the current one.
    const FlowObject connection = m_view.flow()->getFlowObject(made);
    const TrafficLights lights(connection);
    // The type is asked for only where both kinds are offered and there is a choice.
    if (connection.is(ZECore::ElementType::TrafficLight) && lights.offersTraffic(XMLValues::DATA) &&
        lights.offersTraffic(XMLValues::LOG))
        emit trafficTypeWanted(made);
}

void FlowScene::finishMovingEnd(const QPointF &point, bool copy)
{
    // The keys at the release decide. This comes before followTarget(), which checks the target
    // with m_copies.
    showCopying(copy);
    followTarget(point);
    const QString target = m_target;
    leaveMode();
    if (!target.isEmpty())
        edits::relocateConnection(m_view, m_pressed, m_destinationEnd, target, copy);
}

} // namespace Pictora
