#include "designer/monitoring/polled_pane.h"

#include <QTimerEvent>

namespace GuiLib {

void PolledPane::showEvent(QShowEvent *event)
{
    QWidget::showEvent(event);
    m_timer.start(int(betweenPolls.count()), this);
    poll();
}

void PolledPane::hideEvent(QHideEvent *event)
{
    QWidget::hideEvent(event);
    m_timer.stop();
}

void PolledPane::timerEvent(QTimerEvent *event)
{
    if (event->timerId() == m_timer.timerId())
        poll();
}

} // namespace GuiLib
