#pragma once

#include <QIcon>
#include <QWidget>

namespace Pictora {

class FlowView;

// The strip below the canvas that says why the flow cannot be changed, or why it was refused.
class StateBadge : public QWidget
{
    Q_OBJECT

public:
    explicit StateBadge(QWidget *canvas);

    // Hides the strip when there is no flow or nothing to say.
    void showFor(const FlowView *flow);

    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    QIcon m_icon;
};

} // namespace Pictora
