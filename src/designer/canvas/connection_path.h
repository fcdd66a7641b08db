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
    // The factor of a line that runs horizontally first and then turns at a right angle.
    static constexpr int squareFactor = 90;

    // The corner goes by the factor: 0 straight, 90 horizontal first, -90 vertical first, between them it bends accordingly.
    ConnectionPath(const Outline &source, const Outline &destination, int corneringFactor);
    ConnectionPath() = default;

    QPointF corner;

    // A null segment is not drawn.
    QLineF first;
    QLineF second;

    // Rounds the corner. Empty for a line that is nearly straight.
    QPainterPath bend;

    // Empty when there is no room for it.
    QPolygonF arrow;

    // The segment that carries arrow, name and lights, from left to right.
    QLineF carrier;

    QPointF sourcePin;
    QPointF destinationPin;

    // In degrees from -90 to 90, so that texts are never upside down.
    qreal carrierAngle() const;

    QPainterPath line() const;
};

// The factor whose corner is nearest to the point.
int corneringFactorFor(const QPointF &source, const QPointF &destination, const QPointF &corner);

} // namespace Pictora
