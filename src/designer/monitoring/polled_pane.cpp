#include "designer/monitoring/polled_pane.h"

#include <QTimerEvent>

namespace GuiLib {

void PolledPane::showEvent(QShowEvent *event)
{
    QWidget::showEvent(event);
    m_timer = startTimer(betweenPolls);
    poll();
}

void PolledPane::hideEvent(QHideEvent *event)
{
    QWidget::hideEvent(event);
    killTimer(std::exchange(m_timer, 0));
}

void PolledPane::timerEvent(QTimerEvent *event)
{
    if (event->timerId() == m_timer)
        poll();
}

} // namespace GuiLib
