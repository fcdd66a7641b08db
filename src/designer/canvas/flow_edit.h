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

    // What is selected after the step and after each redo of it.
    void select(const QStringList &ids);

    // Joins this step to the one before it when that has the same key.
    void mergeAs(const QString &key);

    // False when nothing has changed or the flow is no longer editable.
    bool commit();

private:
    FlowView &m_view;
    const ZECore::FlowPtr m_before;
    const std::shared_ptr<ZECore::Flow> m_flow;
    const QString m_historyText;
    QStringList m_selection;
    QString m_mergeKey;
};

} // namespace Pictora
