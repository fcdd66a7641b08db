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

    // The names of the three lights: "Success", "Warning" and "Error".
    static const QStringList outcomes;

    explicit TrafficLights(const ZECore::FlowObject &connection) : m_connection(connection) {}

    // The type is "Data", "Log" or "Data with log".
    bool offersTraffic(const QString &type) const;

    bool isOn(const QString &outcome) const;

    // Changes the type and sets the lights to its defaults.
    void turnTo(const QString &type);

    void paint(QPainter &painter, const QPointF &corner) const;

private:
    ZECore::FlowObject m_connection;
};

} // namespace Pictora
