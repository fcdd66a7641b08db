#pragma once

#include "designer/canvas/element_item.h"

namespace Pictora {

// Line, arrow, name and lights, and the pins of a selected one. Its place is the scene's corner: all of it is drawn in scene
// coordinates.
class ConnectionItem : public FlowItem
{
public:
    enum class Part { None, Line, Corner, SourceEnd, DestinationEnd };

    ConnectionItem(const ZECore::FlowObject &connection, const ElementItem &source, const ElementItem &destination);

    void setConnection(const ZECore::FlowObject &connection, const ElementItem &source, const ElementItem &destination);

    // Computes the line again after one of its ends has moved.
    void reroute();

    // Shows another corner while it is dragged, without changing the flow.
    void bend(int corneringFactor);

    const ElementItem &source() const { return *m_source; }
    const ElementItem &destination() const { return *m_destination; }
    int corneringFactor() const { return m_factor; }

    void showPins(bool shown);
    Part partAt(const QPointF &scenePoint) const;

    QPointF center() const override { return m_path.carrier.center(); }
    bool hasNameAt(const QPointF &scenePoint) const override;
    QPointF namePlace() const override;
    QRectF boundingRect() const override { return m_bounds; }
    QPainterPath shape() const override;
    void paint(QPainter *painter, const QStyleOptionGraphicsItem *option, QWidget *widget) override;

private:
    struct Colours;
    Colours colours() const;

    // The coordinates of name and lights: beside the middle of the line, and turned with it.
    QTransform alongLine() const;

    // In the coordinates of alongLine(). Null when no name is shown.
    QRectF nameBox() const;

    QRectF lightsBox() const;
    bool isStraight() const { return m_path.bend.isEmpty(); }
    bool showsCorner() const;
    void paintLine(QPainter &painter, const QPen &pen) const;
    void paintHeldLine(QPainter &painter, const QColor &ink) const;
    void paintHold(QPainter &painter) const;

    // Paints the name and the lights.
    void paintBesides(QPainter &painter, const QColor &ink) const;

    void paintPins(QPainter &painter) const;

    const ElementItem *m_source = nullptr;
    const ElementItem *m_destination = nullptr;

    // The outlines of both ends when the line was last computed.
    Outline m_from;
    Outline m_to;

    int m_factor = 0;
    bool m_isHeld = false;
    bool m_isTrafficLight = false;
    bool m_hasPins = false;
    ConnectionPath m_path;
    QRectF m_bounds;
    QPainterPath m_line;
    QStaticText m_name;
    qreal m_nameWidth = 0;
};

} // namespace Pictora
