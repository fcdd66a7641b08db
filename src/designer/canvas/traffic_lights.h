#pragma once

#include "corekit/flow/flow_object.h"

#include <QSizeF>

class QPainter;

namespace Pictora {

// What a traffic-light connection carries, and for which outcomes.
class TrafficLights
{
public:
    static constexpr QSizeF size{38, 11};
    static const QStringList outcomes; // "Success", "Warning", "Error"

    explicit TrafficLights(const ZECore::FlowObject &connection) : m_connection(connection) {}

    bool offersTraffic(const QString &type) const; // "Data", "Log", "Data with log"
    bool isOn(const QString &outcome) const;
    void turnTo(const QString &type); // with the lights that this type begins with
    void paint(QPainter &painter, const QPointF &corner) const;

private:
    ZECore::FlowObject m_connection;
};

} // namespace Pictora
