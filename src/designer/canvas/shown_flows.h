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
    FlowView *current() const; // the only one shown, or null
    void pick(FlowView *tile); // of several; null: none
    FlowView *inHand() const;  // the current one, or the tile that was picked: whose properties are shown

signals:
    void changed();
    void picked();

private:
    QList<QPointer<FlowView>> m_flows;
    QPointer<FlowView> m_picked;
};

} // namespace Pictora
