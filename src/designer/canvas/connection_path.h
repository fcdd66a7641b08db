#pragma once

#include <QLineF>
#include <QPainterPath>
#include <QPolygonF>
#include <QRectF>

#include <array>

namespace Pictora {

// What an element covers: its picture, and its name below.
using Outline = std::array<QRectF, 2>;

// The way of a connection, in scene coordinates: two straight segments that meet at a corner, cut where they leave one element
// and reach the other. The longer one carries arrow, name and lights.
struct ConnectionPath
{
    // The corner goes by the factor: 0 straight, 90 horizontal first, -90 vertical first, between them it bends accordingly.
    ConnectionPath(const Outline &source, const Outline &destination, int corneringFactor);
    ConnectionPath() = default;

    QPointF corner;
    QLineF first, second; // a null line is not drawn
    QPainterPath bend;    // rounds the corner; empty for a line that is nearly straight
    QPolygonF arrow;      // empty when there is no room
    QLineF carrier;       // where arrow, name and lights are, from left to right
    QPointF sourcePin, destinationPin;

    qreal carrierAngle() const; // degrees, -90 to 90: texts never stand on their heads
    QPainterPath line() const;
};

// The factor whose corner is nearest to the point.
int corneringFactorFor(const QPointF &source, const QPointF &destination, const QPointF &corner);

} // namespace Pictora
