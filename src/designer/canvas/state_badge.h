#pragma once

#include <QIcon>
#include <QWidget>

namespace Pictora {

class FlowView;

// Says in a corner of the canvas why the flow cannot be changed, or why it was refused. Clicks go through it.
class StateBadge : public QWidget
{
    Q_OBJECT

public:
    explicit StateBadge(QWidget *canvas);

    // Hides the badge when there is no flow or nothing to say. `room` is where it may stand, in the canvas's coordinates.
    void showFor(const FlowView *flow, const QRect &room);

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    QIcon m_icon;
};

} // namespace Pictora
