#include "designer/canvas/state_badge.h"

#include "designer/canvas/flow_view.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/tones.h"

#include <QPainter>

using namespace Qt::StringLiterals;
using GuiLib::space;

namespace Pictora {

StateBadge::StateBadge(QWidget *canvas) : QWidget(canvas)
{
    setObjectName(u"stateBadge"_s);
    setAttribute(Qt::WA_TransparentForMouseEvents);
    hide();
}

void StateBadge::showFor(const FlowView *flow, const QRect &room)
{
    QString text = flow ? flow->whyNotEditable() : QString();
    if (flow && flow->shownState() == ShownState::Invalid)
        text = problemLines(*flow->flow(), flow->validator()).value(0);
    setAccessibleName(text);
    setHidden(text.isEmpty());
    if (text.isEmpty())
        return;
    m_icon = GuiLib::icon(iconNameOf(flow->shownState()));
    const int width = std::min(fontMetrics().horizontalAdvance(text) + space(12), room.width() - space(4));
    setGeometry(room.left() + space(2), room.bottom() - space(9), width, space(7));
    update();
}

void StateBadge::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(GuiLib::tone(GuiLib::Tone::Line));
    painter.setBrush(palette().window());
    painter.drawRoundedRect(QRectF(rect()).adjusted(0.5, 0.5, -0.5, -0.5), height() / 2.0, height() / 2.0);
    m_icon.paint(&painter, QRect(space(2), (height() - space(4)) / 2, space(4), space(4)));
    const QRect line = rect().adjusted(space(8), 0, -space(3), 0);
    painter.setPen(palette().color(QPalette::WindowText));
    painter.drawText(line, Qt::AlignVCenter, fontMetrics().elidedText(accessibleName(), Qt::ElideRight, line.width()));
}

} // namespace Pictora
