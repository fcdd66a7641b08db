#pragma once

#include "designer/canvas/flow_view.h"

namespace Pictora {

// One undo step in the making. It works on a clone: dropped uncommitted it changes nothing.
//
//     FlowEdit edit(view, tr("Move"));
//     edit.flow().getFlowObject(id).getField("Xpos").setValue("64");
//     edit.commit();
class FlowEdit
{
public:
    FlowEdit(FlowView &view, const QString &historyText);

    ZECore::Flow &flow() { return *m_flow; }
    void select(const QStringList &ids); // after each redo
    void mergeAs(const QString &key);    // joins the step before it when that has the same key
    bool commit();                       // false: nothing has changed, or the flow is no longer editable

private:
    FlowView &m_view;
    const ZECore::FlowPtr m_before;
    const std::shared_ptr<ZECore::Flow> m_flow;
    const QString m_historyText;
    QStringList m_selection;
    QString m_mergeKey;
};

} // namespace Pictora
