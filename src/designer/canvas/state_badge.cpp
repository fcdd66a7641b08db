/*
 * Shows one line of text with a state icon, or hides itself when there is no text. showFor chooses
 * the text and stores it as the accessible name, from which paintEvent draws it. The strip has no
 * other copy of the text.
 */
#include "designer/canvas/state_badge.h"

#include "designer/canvas/flow_view.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/tones.h"

#include <QPainter>

using namespace Qt::StringLiterals;
using GuiLib::space;

namespace Pictora {

StateBadge::StateBadge(QWidget *canvas) : QWidget(canvas)
{
    setObjectName(u"stateBadge"_s);
    hide();
}

void StateBadge::showFor(const FlowView *flow)
{
    QString text = flow ? flow->whyNotEditable() : QString();
    // For an invalid flow the first problem replaces the reason; value(0) gives an empty text when
    // there are no problems, which hides the strip.
    if (flow && flow->shownState() == ShownState::Invalid)
        text = problemLines(*flow->flow(), flow->validator()).value(0);
    setAccessibleName(text);
    setToolTip(GuiLib::plainToolTip(text));
    setHidden(text.isEmpty());
    // A null flow always has an empty text, so flow is not null below.
    if (text.isEmpty())
        return;
    m_icon = GuiLib::icon(iconNameOf(flow->shownState()));
    update();
}

QSize StateBadge::sizeHint() const
{
    return {0, fontMetrics().height() + space(3)};
}

void StateBadge::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    painter.fillRect(rect(), palette().base()); // the canvas's own ground, which the scroll bars beside it have, too
    painter.fillRect(0, 0, width(), 1, GuiLib::tone(GuiLib::Tone::Line));
    m_icon.paint(&painter, QRect(space(3), (height() - space(4)) / 2, space(4), space(4)));
    const QRect line = rect().adjusted(space(9), 0, -space(3), 0);
    painter.setPen(palette().color(QPalette::WindowText));
    // A text that is too long is cut with an ellipsis; the tooltip still holds all of it.
    painter.drawText(line, Qt::AlignVCenter, fontMetrics().elidedText(accessibleName(), Qt::ElideRight, line.width()));
}

} // namespace Pictora
