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
    void reroute();                 // its ends have moved
    void bend(int corneringFactor); // while the corner is dragged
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
    QTransform alongLine() const; // texts and lights lie beside the middle of the line, turned with it
    QRectF nameBox() const;       // there; null: no name is shown
    QRectF lightsBox() const;
    bool isStraight() const { return m_path.bend.isEmpty(); }
    bool showsCorner() const;
    void paintLine(QPainter &painter, const QPen &pen) const;
    void paintHeldLine(QPainter &painter, const QColor &ink) const;
    void paintHold(QPainter &painter) const;
    void paintBesides(QPainter &painter, const QColor &ink) const; // name and lights
    void paintPins(QPainter &painter) const;

    const ElementItem *m_source = nullptr, *m_destination = nullptr;
    Outline m_from, m_to; // of both, as the line was drawn
    int m_factor = 0;
    bool m_isHeld = false, m_isTrafficLight = false, m_hasPins = false;
    ConnectionPath m_path;
    QRectF m_bounds;
    QPainterPath m_line;
    QStaticText m_name;
    qreal m_nameWidth = 0;
};

} // namespace Pictora
