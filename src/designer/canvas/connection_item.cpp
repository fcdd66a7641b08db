/*
 * Draws a connection between two elements and tells which part of it lies under a point.
 * setConnection() takes over the data and, if something changed, calls reroute(), which rebuilds
 * the path, the line and the bounds that painting and hit testing share. Name, traffic lights and
 * hold sign are laid out in a system of their own, with the origin at the middle of the carrier
 * segment; alongLine() maps it onto the canvas. Changes that affect the geometry have to announce
 * themselves with prepareGeometryChange() first.
 */
#include "designer/canvas/connection_item.h"

#include "designer/canvas/traffic_lights.h"
#include "designer/widgets/tones.h"
#include "env/xml_key.h"

#include <QGuiApplication>
#include <QPainter>

using GuiLib::Tone;
using GuiLib::tone;
using ZECore::XMLKey;

namespace Pictora {

namespace {

constexpr qreal nameReach = 24;
constexpr qreal thinLine = 1.5;
constexpr qreal restedLineOpacity = 0.5;
constexpr int emphasisPercent = 135;

// The sign of a held connection, seen from the middle of its line.
constexpr QRectF holdGap(-7, -4, 14, 8);
// Two bars 3 wide with 3 between them, spanning -4.5 to 4.5. The gap spans -7 to 7, which leaves
// 2.5 free on either side.
constexpr QRectF holdBars[] = {{-4.5, -7, 3, 14}, {1.5, -7, 3, 14}};
// Qt counts dashes in pen widths: with the pen of width 2, the pattern 4 and 2 gives dashes of 8
// and gaps of 4.
constexpr qreal holdDash = 4;

// Width of the clickable band, so a click counts up to 6 to either side of the line.
constexpr qreal grip = 12;
constexpr qreal pinRadius = 4.5;
// Larger than the drawn pins, so that they are easier to catch.
constexpr qreal pinGrip = 8;
constexpr qreal nameGap = 5;
constexpr qreal lightsGap = 5;

bool isNear(const QPointF &one, const QPointF &other)
{
    return QLineF(one, other).length() <= pinGrip;
}

} // namespace

// The two differ only for search hits, where the arrow is filled in another tone than its edge.
struct ConnectionItem::Colours
{
    QColor line;
    QColor arrow;
};

ConnectionItem::ConnectionItem(const ZECore::FlowObject &connection, const ElementItem &source, const ElementItem &destination)
{
    setZValue(ConnectionLayer);
    setConnection(connection, source, destination);
}

void ConnectionItem::setConnection(const ZECore::FlowObject &connection, const ElementItem &source,
                                   const ElementItem &destination)
{
    // Has to be compared before setObject() replaces the former content. Testing m_source keeps
    // the first call from passing as known.
    const bool isKnown = m_source && connection.hasSameContent(object());
    setObject(connection);
    m_source = &source;
    m_destination = &destination;
    // The pointers are renewed even when nothing else changed, as the element items may be new
    // ones. An element that moved or was resized has another outline, so it does not end here.
    if (isKnown && m_from == source.outline() && m_to == destination.outline())
        return;
    m_factor = connection.getFieldAsInt(XMLKey::CORNERINGFACTOR);
    m_isTrafficLight = connection.is(ZECore::ElementType::TrafficLight);
    m_isHeld = connection.getFieldAsBool(XMLKey::HOLD);
    const QString name = connection.getName().trimmed();
    m_name = QStaticText(name);
    m_name.setTextFormat(Qt::PlainText);
    // Zero stands for "no name" in the rest of the class. The width is measured in the font that
    // paintBesides() draws with; both must stay the same.
    m_nameWidth = name.isEmpty() ? 0 : QFontMetricsF(QGuiApplication::font()).horizontalAdvance(name);
    reroute();
}

void ConnectionItem::reroute()
{
    prepareGeometryChange();
    m_from = m_source->outline();
    m_to = m_destination->outline();
    m_path = ConnectionPath(m_from, m_to, m_factor);
    m_line = m_path.line();
    // The margin is the largest need, not the sum. With a name and no lights it is 24, so a corner
    // at (100, 0) and centres at (0, 0) and (100, 80) give bounds from (-24, -24) to (124, 104).
    qreal around = grip;
    if (m_isTrafficLight)
        around = std::max(around, TrafficLights::size.width());
    if (m_nameWidth)
        around = std::max(around, nameReach);
    m_bounds = QPolygonF({m_path.corner, m_source->center(), m_destination->center()})
                   .boundingRect()
                   .adjusted(-around, -around, around, around);
    update();
}

// Changes only the factor used for drawing; the connection object keeps its own CORNERINGFACTOR.
void ConnectionItem::bend(int corneringFactor)
{
    m_factor = corneringFactor;
    reroute();
}

void ConnectionItem::showPins(bool shown)
{
    if (m_hasPins == shown)
        return;
    // The pins are part of shape(), so showing them changes the geometry and not just the look.
    prepareGeometryChange();
    m_hasPins = shown;
    update();
}

ConnectionItem::Part ConnectionItem::partAt(const QPointF &point) const
{
    // Pins come before the line, since they lie on it. Where pins overlap, as on a short
    // connection, the corner wins, then the destination end.
    if (m_hasPins && isNear(point, m_path.corner))
        return Part::Corner;
    if (m_hasPins && isNear(point, m_path.destinationPin))
        return Part::DestinationEnd;
    if (m_hasPins && isNear(point, m_path.sourcePin))
        return Part::SourceEnd;
    return shape().contains(point) ? Part::Line : Part::None;
}

// Points are rotated first and then moved, so (0, 0) lands on the middle of the carrier and the x
// axis runs along it.
QTransform ConnectionItem::alongLine() const
{
    const QPointF middle = m_path.carrier.center();
    return QTransform::fromTranslate(middle.x(), middle.y()).rotate(m_path.carrierAngle());
}

QRectF ConnectionItem::nameBox() const
{
    // The name needs its gap at both ends: one 50 wide shows from a carrier length of 60 on.
    // Otherwise the empty box turns off painting and hit testing alike.
    if (!m_nameWidth || m_nameWidth + 2 * nameGap > m_path.carrier.length())
        return {};
    const qreal height = QFontMetricsF(QGuiApplication::font()).height();
    return {-m_nameWidth / 2, -height - nameGap, m_nameWidth, height};
}

QRectF ConnectionItem::lightsBox() const
{
    if (!m_isTrafficLight || m_path.carrier.length() <= TrafficLights::size.width())
        return {};
    return {QPointF(-TrafficLights::size.width() / 2, lightsGap), TrafficLights::size};
}

bool ConnectionItem::hasNameAt(const QPointF &scenePoint) const
{
    // Maps back through alongLine() without a conversion to item coordinates, so it relies on item
    // and scene coordinates being the same.
    return nameBox().contains(alongLine().inverted().map(scenePoint));
}

QPointF ConnectionItem::namePlace() const
{
    return m_path.carrier.center() - QPointF(0, QFontMetricsF(QGuiApplication::font()).height() + nameGap);
}

QPainterPath ConnectionItem::shape() const
{
    QPainterPathStroker stroker;
    stroker.setWidth(grip);
    QPainterPath path = stroker.createStroke(m_line);
    // With the default odd-even rule, places where the boxes or pins overlap the band would become
    // holes that do not react to clicks.
    path.setFillRule(Qt::WindingFill);
    for (const QRectF &box : {nameBox(), lightsBox()})
        if (!box.isNull())
            path.addPolygon(alongLine().map(QPolygonF(box)));
    if (m_hasPins)
        for (const QPointF &pin : {m_path.corner, m_path.sourcePin, m_path.destinationPin})
            path.addEllipse(pin, pinGrip, pinGrip);
    return path;
}

// The order is the priority: a problem hides a search hit, and both hide the selection. A rested
// selection is drawn at half opacity unless the connection is also a target.
ConnectionItem::Colours ConnectionItem::colours() const
{
    if (marks().testFlag(Problem) || isIncomplete())
        return {tone(Tone::Problem), tone(Tone::Problem)};
    if (marks().testFlag(SearchHit))
        return {tone(Tone::SearchHitEdge), tone(Tone::SearchHit)};
    if (marks() & (Selected | Target)) {
        QColor line = tone(Tone::SelectedConnection);
        line.setAlphaF(marks().testFlag(Rested) && !marks().testFlag(Target) ? restedLineOpacity : 1);
        return {line, line};
    }
    // Lines need more contrast on the grey ground.
    const bool isEmphasized = marks() & (Hovered | OnGrey) || GuiLib::OnPaper::isTrue();
    QColor line = tone(Tone::Connection);
    if (isEmphasized)
        line = GuiLib::isDark() ? line.lighter(emphasisPercent) : line.darker(emphasisPercent);
    return {line, line};
}

void ConnectionItem::paint(QPainter *painter, const QStyleOptionGraphicsItem *, QWidget *)
{
    // One of its ends is being dragged elsewhere.
    if (marks().testFlag(Forbidden))
        return;
    const Colours ink = colours();
    if (m_isHeld)
        paintHeldLine(*painter, ink.line);
    else
        paintLine(*painter, QPen(ink.line, 2, Qt::SolidLine, Qt::FlatCap, Qt::RoundJoin));
    if (!showsDetails(*painter))
        return;
    // A held connection shows the bars in place of the arrow. On a straight line the arrow also
    // gives way while the corner pin is shown.
    if (m_isHeld) {
        paintHold(*painter);
    } else if (!isStraight() || !showsCorner()) {
        painter->setPen(QPen(ink.line, thinLine, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
        painter->setBrush(ink.arrow);
        painter->drawPolygon(m_path.arrow);
    }
    if (m_nameWidth || m_isTrafficLight)
        paintBesides(*painter, marks() & (Selected | Target | SearchHit | Problem) ? ink.line : tone(Tone::Quiet));
    if (m_hasPins && !PlainLook::isOn())
        paintPins(*painter);
}

// On a straight line it would cover the arrow: there it shows under the pointer only.
bool ConnectionItem::showsCorner() const
{
    return m_hasPins && (!isStraight() || marks().testFlag(Hovered));
}

void ConnectionItem::paintBesides(QPainter &painter, const QColor &ink) const
{
    painter.save();
    // Combined with the painter's present transform, so zoom and scrolling are kept.
    painter.setTransform(alongLine(), true);
    if (!nameBox().isNull() && !marks().testFlag(Naming)) {
        painter.setFont(QGuiApplication::font());
        painter.setPen(ink);
        painter.drawStaticText(nameBox().topLeft(), m_name);
    }
    if (!lightsBox().isNull())
        TrafficLights(object()).paint(painter, lightsBox().topLeft());
    painter.restore();
}

void ConnectionItem::paintLine(QPainter &painter, const QPen &pen) const
{
    painter.setPen(pen);
    painter.setBrush(Qt::NoBrush);
    if (isStraight() && !m_path.second.isNull() && !m_path.first.isNull())
        painter.drawPolyline(QPolygonF({m_path.first.p1(), m_path.corner, m_path.second.p2()}));
    else
        painter.drawPath(m_line);
}

// Dashed, with a gap for the bars.
void ConnectionItem::paintHeldLine(QPainter &painter, const QColor &ink) const
{
    QPainterPath room;
    room.addRect(m_bounds);
    // The path is filled by the odd-even rule, so the second shape inside the first cuts a hole,
    // and the clip leaves the middle of the line undrawn.
    room.addPolygon(alongLine().map(QPolygonF(holdGap)));
    QPen pen(ink, 2, Qt::CustomDashLine, Qt::FlatCap, Qt::RoundJoin);
    pen.setDashPattern({holdDash, holdDash / 2});
    painter.save();
    painter.setClipPath(room, Qt::IntersectClip);
    paintLine(painter, pen);
    painter.restore();
}

// Two bars across the line, as on a closed road.
void ConnectionItem::paintHold(QPainter &painter) const
{
    painter.save();
    painter.setTransform(alongLine(), true);
    painter.setPen(Qt::NoPen);
    painter.setBrush(tone(Tone::Warning));
    for (const QRectF &bar : holdBars)
        painter.drawRoundedRect(bar, bar.width() / 2, bar.width() / 2);
    painter.restore();
}

void ConnectionItem::paintPins(QPainter &painter) const
{
    painter.setPen(QPen(tone(Tone::SelectedConnection), thinLine));
    painter.setBrush(tone(Tone::Canvas));
    // End pins are smaller and filled with the canvas tone, at radius 3.5 against 4.5 for the
    // solid corner pin, which tells them apart.
    painter.drawEllipse(m_path.sourcePin, pinRadius - 1, pinRadius - 1);
    painter.drawEllipse(m_path.destinationPin, pinRadius - 1, pinRadius - 1);
    painter.setBrush(tone(Tone::SelectedConnection));
    if (showsCorner())
        painter.drawEllipse(m_path.corner, pinRadius, pinRadius);
}

} // namespace Pictora
