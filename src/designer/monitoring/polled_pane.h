#pragma once

#include <QBasicTimer>
#include <QWidget>

namespace GuiLib {

// A pane that asks for news every 2500 ms while it can be seen.
class PolledPane : public QWidget
{
    Q_OBJECT

public:
    static constexpr std::chrono::milliseconds betweenPolls{2500};

    using QWidget::QWidget;

protected:
    virtual void poll() = 0;
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;
    void timerEvent(QTimerEvent *event) override;

private:
    QBasicTimer m_timer;
};

} // namespace GuiLib
