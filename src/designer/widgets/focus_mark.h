#pragma once

#include <QPointer>
#include <QWidget>

namespace GuiLib {

// Draws a frame around the list, table or canvas that the Tab key has led to. Those without a frame of their own show no focus
// while nothing in them is selected. One serves the whole application.
class FocusMark : public QObject
{
public:
    explicit FocusMark(QObject *application);

protected:
    bool eventFilter(QObject *object, QEvent *event) override;

private:
    QPointer<QWidget> m_frame;

    // True while a key that moves the focus is down. Qt also gives Tab as the reason when it has hidden the focused widget.
    bool m_isNavigating = false;
};

} // namespace GuiLib
