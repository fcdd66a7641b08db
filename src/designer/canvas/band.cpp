/*
 * Draws the temporary shape that follows the pointer in the flow scene. The item is either a line
 * or a frame: each show function sets one and clears the other, and both boundingRect() and
 * paint() decide by whether the frame is null. The copying state is kept apart from both and only
 * changes the colour of an allowed line.
 */
#include "designer/canvas/band.h"

#include "designer/canvas/element_picture.h"
#include "designer/canvas/flow_item.h"
#include "designer/widgets/tones.h"
#include "env/xml_values.h"

#include <QPainter>

using GuiLib::Tone;
using GuiLib::tone;
using ZECore::XMLValues;

namespace Pictora {

namespace {

constexpr QMarginsF bandReach(16, 16, 16, 16);
constexpr float bandOpacity = 0.35f;
constexpr qreal bandDash = 3;
constexpr qreal bandEndRadius = 2.5;
constexpr QRectF folderOnBand(-12, -12, 24, 24);

} // namespace

FlowScene::Band::Band()
{
    setZValue(BandLayer);
}

void FlowScene::Band::showLine(const QLineF &line, bool isAllowed, bool withFolder)
{
    // Has to come before the members change, because the scene still needs the old bounding
    // rectangle to clear that area.
    prepareGeometryChange();
    m_line = line;
    m_frame = {};
    m_isAllowed = isAllowed;
    m_withFolder = withFolder;
    update();
}

void FlowScene::Band::showFrame(const QRectF &frame)
{
    prepareGeometryChange();
    m_frame = frame;
    m_line = {};
    update();
}

void FlowScene::Band::setCopying(bool copies)
{
    m_copies = copies;
    update();
}

QRectF FlowScene::Band::boundingRect() const
{
    // The margin of 16 leaves room for the folder picture, which reaches 12 from the middle of the
    // line, and for the dot at its end, even when the line is level and has no height.
    return m_frame.isNull() ? QRectF(m_line.p1(), m_line.p2()).normalized().marginsAdded(bandReach)
                            : m_frame.adjusted(-1, -1, 1, 1);
}

void FlowScene::Band::paint(QPainter *painter, const QStyleOptionGraphicsItem *, QWidget *)
{
    if (!m_frame.isNull()) {
        QColor ground = tone(Tone::Selection);
        ground.setAlphaF(bandOpacity);
        // A pen of width 0 stays one pixel wide at any zoom.
        painter->setPen(QPen(tone(Tone::SelectionEdge), 0));
        painter->setBrush(ground);
        painter->drawRect(m_frame);
        return;
    }
    const Tone allowed = m_copies ? Tone::Success : Tone::SelectedConnection;
    const QColor ink = tone(m_isAllowed ? allowed : Tone::Connection);
    QPen pen(ink, 2, m_isAllowed ? Qt::SolidLine : Qt::CustomDashLine, Qt::RoundCap);
    if (!m_isAllowed)
        pen.setDashPattern({bandDash, bandDash});
    painter->setPen(pen);
    painter->drawLine(m_line);
    painter->setBrush(pen.color());
    painter->drawEllipse(m_line.p2(), bandEndRadius, bandEndRadius);
    if (m_withFolder)
        ElementPicture::of(XMLValues::FOLDER)->paint(*painter, folderOnBand.translated(m_line.center()));
}

} // namespace Pictora
