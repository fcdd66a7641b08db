/*
 * Keeps the flows on the canvas and the tile picked among them, and signals when either changes.
 * Both are held as QPointer, so a destroyed view drops out by itself. Its destroyed signal is
 * passed on as changed(), and by then flows() no longer lists it.
 */
#include "designer/canvas/shown_flows.h"

#include "designer/canvas/flow_view.h"

namespace Pictora {

void ShownFlows::show(const QList<FlowView *> &flows)
{
    // Showing the same flows again keeps the pick.
    if (flows == this->flows())
        return;
    for (const FlowView *flow : this->flows())
        disconnect(flow, &QObject::destroyed, this, &ShownFlows::changed);
    m_flows = QList<QPointer<FlowView>>(flows.begin(), flows.end());
    // The pick is dropped without picked(); listeners learn of it through changed().
    m_picked.clear();
    for (FlowView *flow : flows)
        connect(flow, &QObject::destroyed, this, &ShownFlows::changed, Qt::UniqueConnection);
    emit changed();
}

QList<FlowView *> ShownFlows::flows() const
{
    QList<FlowView *> there;
    for (const QPointer<FlowView> &flow : m_flows)
        if (flow)
            there << flow;
    return there;
}

FlowView *ShownFlows::current() const
{
    const QList<FlowView *> shown = flows();
    return shown.size() == 1 ? shown.first() : nullptr;
}

void ShownFlows::pick(FlowView *tile)
{
    if (m_picked == tile)
        return;
    m_picked = tile;
    emit picked();
}

FlowView *ShownFlows::inHand() const
{
    FlowView *only = current();
    return only ? only : m_picked.get();
}

} // namespace Pictora
