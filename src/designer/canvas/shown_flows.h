#pragma once

#include <QObject>
#include <QPointer>

namespace Pictora {

class FlowView;

// Which flows are on the canvas; flows pane, canvas and properties explorer listen.
class ShownFlows : public QObject
{
    Q_OBJECT

public:
    using QObject::QObject;

    void show(const QList<FlowView *> &flows);
    QList<FlowView *> flows() const;

    // The flow when exactly one is shown, else null.
    FlowView *current() const;

    // Picks one of several tiles, or none.
    void pick(FlowView *tile);

    // The flow whose properties are shown: the current one, or the picked tile.
    FlowView *inHand() const;

signals:
    void changed();
    void picked();

private:
    QList<QPointer<FlowView>> m_flows;
    QPointer<FlowView> m_picked;
};

} // namespace Pictora
