/*
 * Turns changes to a copy of a flow into steps that can be undone. FlowEdit clones the view's
 * flow, and commit() freezes the changed clone and pushes a FlowStep, whose redo() shows it at
 * once. Later undo and redo switch between the two snapshots.
 */
#include "designer/canvas/flow_edit.h"

#include "designer/canvas/flow_merge.h"

using ZECore::Flow;
using ZECore::FlowObject;
using ZECore::FlowPtr;

namespace Pictora {

namespace {

// The order counts: the same objects in another sequence are a change.
bool isSame(const Flow &one, const Flow &other)
{
    const QList<FlowObject> objects = one.getFlowObjects();
    const QList<FlowObject> others = other.getFlowObjects();
    return one.getHeader().hasSameContent(other.getHeader()) &&
           std::equal(objects.begin(), objects.end(), others.begin(), others.end(),
                      [](const FlowObject &first, const FlowObject &second) { return first.hasSameContent(second); });
}

} // namespace

// Holds the snapshots before and after a step. Undo and redo store the snapshot that they leave, so that an object which is
// removed and restored keeps the changes made to it outside the undo stack.
class FlowStep : public QUndoCommand
{
public:
    FlowStep(FlowView &view, const QString &text, FlowPtr before, FlowPtr after, const QStringList &selection,
             const QString &mergeKey)
        : QUndoCommand(text), m_view(view), m_before{std::move(before), view.selectedIds()}, m_after{std::move(after), selection},
          m_mergeKey(mergeKey)
    {
    }

    void undo() override { change(m_after, m_before); }

    void redo() override
    {
        // Pushing calls redo(). commit() has just checked that the view still has the flow before,
        // so nothing needs carrying over.
        if (m_isNew)
            m_view.show(m_after.flow, m_after.selection);
        else
            change(m_before, m_after);
        m_isNew = false;
    }

    // QUndoStack merges only steps with equal ids other than -1, so mergeWith() can rely on the
    // cast.
    int id() const override { return m_mergeKey.isEmpty() ? -1 : 1; }

    bool mergeWith(const QUndoCommand *other) override
    {
        const auto *next = static_cast<const FlowStep *>(other);
        // The flows differ when the server has changed something between the two steps.
        if (next->m_mergeKey != m_mergeKey || next->m_before.flow != m_after.flow)
            return false;
        // Steps from A to B and from B to C become one from A to C.
        m_after = next->m_after;
        return true;
    }

private:
    struct Side
    {
        FlowPtr flow;
        QStringList selection;
    };

    void change(Side &from, Side &to)
    {
        const FlowPtr now = m_view.flow();
        // Needs the old from.flow to tell what has changed since, so it comes before the
        // assignment below.
        to.flow = moveTo(*to.flow, *from.flow, *now);
        from.flow = now;
        m_view.show(to.flow, to.selection);
        m_view.reveal();
    }

    FlowView &m_view;
    Side m_before;
    Side m_after;
    const QString m_mergeKey;
    bool m_isNew = true;
};

FlowEdit::FlowEdit(FlowView &view, const QString &historyText)
    : m_view(view), m_before(view.flow()), m_flow(m_before->clone()), m_historyText(historyText), m_selection(view.selectedIds())
{
}

void FlowEdit::select(const QStringList &ids)
{
    m_selection = ids;
}

void FlowEdit::mergeAs(const QString &key)
{
    m_mergeKey = key;
}

bool FlowEdit::commit()
{
    // Fails if the view has received another flow meanwhile, whose changes would be lost, and
    // leaves no empty step behind.
    if (!m_view.isEditable() || m_view.flow() != m_before || isSame(*m_before, *m_flow))
        return false;
    m_view.undoStack().push(new FlowStep(m_view, m_historyText, m_before, m_flow->freeze(), m_selection, m_mergeKey));
    return true;
}

} // namespace Pictora
