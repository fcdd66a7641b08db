/*
 * Keeps the state that a canvas item is painted from. Each newer object passes through
 * setObject(), which drops the cached answer of isIncomplete() when the content or the number of
 * connections differs, so the check runs again only once it is asked for.
 */
#include "designer/canvas/flow_item.h"

#include "designer/canvas/flow_checks.h"
#include "designer/widgets/tones.h"

#include <QPainter>
#include <QStyleOptionGraphicsItem>

namespace Pictora {

namespace {

constexpr qreal leastScaleForDetails = 0.34;

} // namespace

void FlowItem::setObject(const ZECore::FlowObject &object, qsizetype connections)
{
    // Compares with the old values, so it must come before they are replaced. The count starts at
    // -1, so the first call rechecks.
    if (connections != m_connections || !object.hasSameContent(m_object))
        recheck();
    m_connections = connections;
    m_object = object;
}

void FlowItem::recheck()
{
    m_isIncomplete.reset();
    update();
}

bool FlowItem::isIncomplete() const
{
    if (!m_isIncomplete)
        m_isIncomplete = !FlowObjectChecker::validateElement(m_object).isEmpty();
    return *m_isIncomplete;
}

bool FlowItem::showsDetails(const QPainter &painter)
{
    return GuiLib::OnPaper::isTrue() ||
           QStyleOptionGraphicsItem::levelOfDetailFromTransform(painter.worldTransform()) > leastScaleForDetails;
}

void FlowItem::setMark(Mark mark, bool on)
{
    if (m_marks.testFlag(mark) == on)
        return;
    m_marks.setFlag(mark, on);
    update();
}

} // namespace Pictora
