#pragma once

#include <QWidget>

class QAbstractItemView;
class QMenu;

namespace GuiLib {

class PolledPane : public QWidget // asks every 2500 ms while it can be seen
{
    Q_OBJECT

public:
    using QWidget::QWidget;

protected:
    virtual void poll() = 0;
    void showEvent(QShowEvent *event) override;
    void hideEvent(QHideEvent *event) override;
    void timerEvent(QTimerEvent *event) override;

private:
    int m_timer = 0;
};

void addCopyCommands(QMenu &menu, QAbstractItemView &view); // "Copy text", "Copy this field"

} // namespace GuiLib
