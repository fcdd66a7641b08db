/*
 * Reads, changes and draws the three outcome lights of a connection together with the type of
 * traffic it carries. A light's AVAILABLEFOR property limits it to certain types, and an empty one
 * means no limit. offersTraffic asks what could be carried, isOn what is carried at the current
 * type, and paint draws the result of isOn.
 */
#include "designer/canvas/traffic_lights.h"

#include "designer/widgets/tones.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QPainter>

using namespace Qt::StringLiterals;
using GuiLib::Tone;
using GuiLib::tone;
using ZECore::FlowObjectField;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

// The order matters: paint pairs each position with a colour.
const QStringList TrafficLights::outcomes{XMLKey::SUCCESS, XMLKey::WARNING, XMLKey::ERROR_};

bool TrafficLights::offersTraffic(const QString &type) const
{
    return std::any_of(outcomes.begin(), outcomes.end(), [&](const QString &outcome) {
        const FlowObjectField light = m_connection.getField(outcome);
        const QString types = light.getProperty(XMLKey::AVAILABLEFOR);
        // A light that does not exist also has an empty list, so without the isNull test it would
        // seem to offer every type.
        return !light.isNull() && (types.isEmpty() || types.contains(type));
    });
}

bool TrafficLights::isOn(const QString &outcome) const
{
    const FlowObjectField light = m_connection.getField(outcome);
    const QString types = light.getProperty(XMLKey::AVAILABLEFOR);
    // A light set to "Yes" is still off if it is hidden in the editor or meant for another type
    // than the current one.
    return light.getProperty(XMLKey::EDITOR) != XMLValues::HIDE && light.getValue() == XMLValues::YES &&
           (types.isEmpty() || types == m_connection.getFieldAsString(XMLKey::TRAFFICTYPE));
}

void TrafficLights::turnTo(const QString &type)
{
    // Every type other than plain data takes the log defaults, "Data with log" included. A light
    // without the attribute keeps its value.
    const QString attribute = type == XMLValues::DATA ? XMLKey::DEFAULTDATA : XMLKey::DEFAULTLOG;
    for (const QString &outcome : outcomes) {
        FlowObjectField light = m_connection.getField(outcome);
        if (light.hasProperty(attribute))
            light.setValue(light.getProperty(attribute));
    }
    m_connection.getField(XMLKey::TRAFFICTYPE).setValue(type);
}

namespace {

constexpr qreal lightSize = 6;
constexpr qreal lightStep = 9;
constexpr qreal lightRadius = 1.5;
constexpr QColor errorLight(220, 50, 47);
const QPolygonF sheetOutline{{0, 0}, {5, 0}, {8, 3}, {8, 10}, {0, 10}};
constexpr QLineF sheetLines[] = {{2, 4.5, 6, 4.5}, {2, 7, 6, 7}};
constexpr QPointF secondSheet(4, 0);

// A sheet with a folded corner: full of data, or with the lines of a report.
void paintSheet(QPainter &painter, const QPointF &corner, bool isLog)
{
    const QColor ink = tone(Tone::Quiet);
    painter.setPen(QPen(ink, 1, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.setBrush(isLog ? tone(Tone::Canvas) : ink);
    painter.drawPolygon(sheetOutline.translated(corner));
    if (isLog)
        for (const QLineF &line : sheetLines)
            painter.drawLine(line.translated(corner));
}

} // namespace

void TrafficLights::paint(QPainter &painter, const QPointF &corner) const
{
    const QColor colours[] = {tone(Tone::Success), tone(Tone::Warning), errorLight};
    // The lights start at x = 0, 9 and 18, each 6 wide; the sheets start at 3 * 9 + 2 = 29.
    for (qsizetype i = 0; i < outcomes.size(); ++i) {
        painter.setPen(isOn(outcomes[i]) ? colours[i] : tone(Tone::Connection));
        painter.setBrush(isOn(outcomes[i]) ? QBrush(colours[i]) : Qt::NoBrush);
        painter.drawRoundedRect(QRectF(corner + QPointF(double(i) * lightStep, 2), QSizeF(lightSize, lightSize)), lightRadius,
                                lightRadius);
    }
    const QPointF sheet = corner + QPointF(double(outcomes.size()) * lightStep + 2, 0);
    const QString type = m_connection.getFieldAsString(XMLKey::TRAFFICTYPE);
    // With both kinds the report is drawn first, 4 to the right, so that the data sheet lies over
    // it. A report alone takes the first place.
    if (type != XMLValues::DATA)
        paintSheet(painter, sheet + (type == XMLValues::LOG ? QPointF() : secondSheet), true);
    if (type != XMLValues::LOG)
        paintSheet(painter, sheet, false);
}

} // namespace Pictora
