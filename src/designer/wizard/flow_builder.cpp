/*
 * Creates a flow at construction and adds to it call by call. The objects that add() returns are
 * what connect() takes as its ends, so elements come before their connections. add() settles the
 * folder before it writes the fields, connect() afterwards and for the element that the connection
 * leaves.
 */
#include "designer/wizard/flow_builder.h"

#include "designer/elements/new_objects.h"

using ZECore::FlowObject;

namespace Pictora {

namespace {

FlowObject filled(FlowObject object, const FlowBuilder::Fields &fields)
{
    // The map hands out the fields sorted by tag, whatever order the caller wrote them in.
    for (auto field = fields.begin(); field != fields.end(); ++field)
        object.getField(field.key()).setValue(field.value(), true);
    return object;
}

} // namespace

FlowBuilder::FlowBuilder(const QString &flowName) : m_flow(ZECore::Flow::createEmptyFlow(flowName)) {}

FlowObject FlowBuilder::add(ZECore::ElementType type, QPoint position, const Fields &fields)
{
    return add(ZECore::elementTypeText(type), position, fields);
}

FlowObject FlowBuilder::add(const QString &type, QPoint position, const Fields &fields)
{
    const FlowObject element = newElement(*m_flow, type, position);
    settleFolder(*m_flow, element.getId());
    return filled(element, fields);
}

FlowObject FlowBuilder::connect(const FlowObject &from, const FlowObject &to, const Fields &fields)
{
    const FlowObject connection = filled(newConnection(*m_flow, from, to), fields);
    settleFolder(*m_flow, from.getId());
    return connection;
}

} // namespace Pictora
