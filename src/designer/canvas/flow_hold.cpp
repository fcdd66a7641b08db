/*
 * Holds or releases a connection together with those that heldTogether() names for it. While the
 * flow does not run, the change is an ordinary edit with an undo step. While it runs, the server
 * is asked for one connection after the other, and each one it agrees to is changed in the flow at
 * once, without a step.
 */
#include "corekit/xml/xml_node.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/flow_edit.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/widgets/await.h"
#include "designer/widgets/dialogs.h"
#include "env/env_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

using namespace Qt::StringLiterals;
using ZECore::FlowObject;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

namespace {

QString opposite(const FlowObject &connection)
{
    return connection.getFieldAsBool(XMLKey::HOLD) ? XMLValues::NO : XMLValues::YES;
}

QString holdOrder(const QString &flowId, const QString &connectionId, const QString &hold)
{
    ZECore::XmlNode order{XMLKey::HOLDRELEASEDESCRIPTION};
    order.setAttribute(XMLKey::FLOWID, flowId).setAttribute(XMLKey::CONNECTIONID, connectionId).setAttribute(XMLKey::HOLD, hold);
    return QString::fromUtf8(order.toXml());
}

} // namespace

bool FlowView::canHold(const QString &connectionId) const
{
    // A running flow is let through although it is not editable. Objects without the field are
    // refused in either case.
    return (isEditable() || m_state == ZECore::FlowState::Running) && m_flow->getFlowObject(connectionId).hasField(XMLKey::HOLD);
}

QFuture<void> FlowView::holdRelease(QString connectionId)
{
    // The given connection alone decides the new value for the whole group: if it is held and
    // another is not, both are released.
    const QString hold = opposite(m_flow->getFlowObject(connectionId));
    const QStringList ids = heldTogether(*m_flow, connectionId);
    if (m_state != ZECore::FlowState::Running) {
        edits::changeFields(*this, ids, {{XMLKey::HOLD, hold, {}}}, tr("Hold/release"));
        co_return;
    }
    const ZECore::Lease waiting = holdMainWindow(ServerOperationDialog::tr("holding/releasing connection"));
    bool refused = false;
    for (const QString &id : ids) {
        const auto agreed = co_await m_connection.setHoldProperty(holdOrder(flowId(), id, hold));
        if (agreed == Reply::Yes)
            changeWithoutStep([&](ZECore::Flow &flow) { flow.getFlowObject(id).getField(XMLKey::HOLD).setValue(hold); });
        else
            refused = true;
    }
    // One message covers any number of refusals; connections already agreed to keep their new
    // value.
    if (refused)
        GuiLib::tell(tr("Cannot hold/release now"),
                     tr("%1 was unable to perform hold/release operation at this time. Please try again later.")
                         .arg(ZECore::EnvManager::displayServerName()));
}

} // namespace Pictora
